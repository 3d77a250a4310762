export { openSessions } from './openSessions.ts'
export type { SessionManager } from './sessionManager.ts'
export type { SessionModule, SessionNote } from './sessionModule.ts'
export { isActive, type BackgroundNotice, type SessionRecord } from './sessionRecord.ts'
