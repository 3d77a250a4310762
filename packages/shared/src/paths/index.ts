export { resolveExistingFilePath } from './existingFile.ts'
export { assertSafePathSegment, isPathInside, resolveSafePath, SafePathError } from './safePath.ts'
