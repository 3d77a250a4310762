export { ChangeCache } from './changeCache.ts'
export { openInstructions } from './openInstructions.ts'
export { resolveHooksConfigSearchPaths, type SearchOptions } from './searchPaths.ts'
