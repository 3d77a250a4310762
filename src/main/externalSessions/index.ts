export { openExternalSessions } from './openExternalSessions.ts'
