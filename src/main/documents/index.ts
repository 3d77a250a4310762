export { DocumentServiceError, type DocumentErrorCode } from './documentError.ts'
export { openDocuments } from './openDocuments.ts'
export { documentDigest, lockDocument, writeChecked } from './writeChecked.ts'
