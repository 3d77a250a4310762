export { composeAiSdkProviderOptions } from './compose.ts'
export { wrapFetchForStickySession } from './stickySession.ts'
export { inferProviderOptionsTarget, type ProviderOptionsTarget } from './target.ts'
