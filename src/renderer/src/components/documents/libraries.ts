import type { DocumentLibrary, DocumentsChange } from '@loomdesk/ipc/areas/documents'
import { onEvent } from '../../ipc/index.ts'

/** Whether both name the same documents. As for the main process, the first field that is there counts. */
export function isSameLibrary(a: DocumentLibrary, b: DocumentLibrary): boolean {
  if (a.projectFilesId !== undefined || b.projectFilesId !== undefined) {
    return a.projectFilesId === b.projectFilesId && a.linkedFolderId === b.linkedFolderId
  }
  if (a.sessionId !== undefined || b.sessionId !== undefined) return a.sessionId === b.sessionId
  if (a.folderPath !== undefined || b.folderPath !== undefined) return a.folderPath === b.folderPath
  return a.projectId === b.projectId
}

/** Calls back when something in it has changed. Answers a function that ends it. */
export function followLibrary(library: DocumentLibrary, onChange: (change: DocumentsChange) => void): () => void {
  return onEvent(({ kind, payload }) => {
    if (kind === 'documents-changed' && isSameLibrary(payload, library)) onChange(payload)
  })
}
