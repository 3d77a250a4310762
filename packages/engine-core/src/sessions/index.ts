export { CoreSessionService } from './coreSessionService.ts'
export { type CoreSessionEventListener, RuntimeHostEventBus } from './eventBus.ts'
export { isCompactionSummary, mergeTranscriptMessages } from './mergeTranscript.ts'
export type * from './types.ts'
