export { isLocalServer, isLocalUrl, webLookup } from './networkGuard.ts'
export { createWebFetchExecutor } from './webFetch.ts'
export type { WebFetchExecutor, WebFetchOptions } from './webFetch.ts'
