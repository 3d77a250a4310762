/** Who has the unsaved text of a file outside of all documents. Those of a session begin alike. */
export const externalOwner = (sessionId: string, fileId: string): string => `external:${sessionId}:${fileId}`
