export { CoreSessionService } from './coreSessionService.ts'
export { type CoreSessionEventListener, RuntimeHostEventBus, type SubscribeOptions } from './eventBus.ts'
export {
  isCompactionSummary,
  isContextMessage,
  isKeptCopy,
  isRequestToAgent,
  mergeTranscriptMessages,
} from './mergeTranscript.ts'
export { opensTurn } from './opensTurn.ts'
export { searchSessionTranscript, TRANSCRIPT_TOTAL_CHAR_LIMIT } from './searchTranscript.ts'
export { resolveSessionPath } from './sessionPath.ts'
export { type SessionHistoryOptions, type SessionHistoryRow, listSessionHistory } from './sessionHistory.ts'
export type * from './types.ts'
export * from './usageTotals.ts'
