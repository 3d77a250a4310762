export { isLocalServer, isLocalUrl, webLookup } from './networkGuard.ts'
export { collectStrings, isPrivateNetworkTarget } from './networkTargets.ts'
export { createWebFetchExecutor } from './webFetch.ts'
export type { WebFetchExecutor, WebFetchOptions } from './webFetch.ts'
