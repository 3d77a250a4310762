export { resolveExistingFilePath } from './existingFile.ts'
export { isFileName } from './fileName.ts'
export { assertSafePathSegment, isPathInside, resolveSafePath, SafePathError } from './safePath.ts'
export { toSlashes } from './toSlashes.ts'
