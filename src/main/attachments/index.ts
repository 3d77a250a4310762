export { openAttachments } from './openAttachments.ts'
