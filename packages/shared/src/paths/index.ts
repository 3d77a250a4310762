export { resolveExistingFilePath, scanDirForCanonicalMatch } from './existingFile.ts'
export { assertSafePathSegment, isPathInside, resolveSafePath, SafePathError } from './safePath.ts'
