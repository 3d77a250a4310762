export { composeAiSdkProviderOptions } from './compose.ts'
export { findSayableReasoning } from './sayableReasoning.ts'
export { wrapFetchForStickySession } from './stickySession.ts'
