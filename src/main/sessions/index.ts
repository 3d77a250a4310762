export { openSessions } from './openSessions.ts'
export type { SessionManager } from './sessionManager.ts'
export type { SessionModule } from './sessionModule.ts'
