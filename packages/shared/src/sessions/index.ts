export type * from './executionEnvironment.ts'
export { assertSafeSessionId, createSessionId, SessionNotFoundError } from './sessionId.ts'
export {
  findRootSession,
  makeSquadTaskSubSessionId,
  makeSubSessionId,
  parseSquadTaskSubSessionId,
  parseSubSessionId,
} from './subSessionId.ts'
export { deriveSubsessionStatus } from './subSessionStatus.ts'
