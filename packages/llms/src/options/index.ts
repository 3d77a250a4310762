export { composeAiSdkProviderOptions } from './compose.ts'
export { wrapFetchForStickySession } from './stickySession.ts'
