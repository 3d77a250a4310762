export { CoreSessionService } from './coreSessionService.ts'
export { type CoreSessionEventListener, RuntimeHostEventBus, type SubscribeOptions } from './eventBus.ts'
export {
  isCompactionSummary,
  isContextMessage,
  isKeptCopy,
  isRequestToAgent,
  mergeTranscriptMessages,
} from './mergeTranscript.ts'
export { resolveSessionPath } from './sessionPath.ts'
export type * from './types.ts'
