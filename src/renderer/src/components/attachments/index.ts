export type { PendingUpload } from './attachmentUploads.ts'
export { forgetSessionAttachmentUploads, reconcileAttachmentUploadSessions } from './attachmentUploads.ts'
export { attachFile, deleteAttachment, promoteAttachments } from './uploadProtocol.ts'
export { useAttachmentUploads } from './useAttachmentUploads.ts'
