export { ChangeCache } from './changeCache.ts'
export { findFiles, type FoundFile } from './findFiles.ts'
export { openInstructions } from './openInstructions.ts'
export { resolveHooksConfigSearchPaths, type SearchOptions } from './searchPaths.ts'
