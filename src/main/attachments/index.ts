export type { MessageAttachments } from './messageAttachments.ts'
export { openAttachments } from './openAttachments.ts'
