import { existsSync, lstatSync, realpathSync } from 'node:fs'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'

/** The longest name that the usual file systems take. */
const MAX_SAFE_PATH_SEGMENT_LENGTH = 255

export class SafePathError extends Error {
  override name = 'SafePathError'
}

/**
 * Joins names to a path below a directory that the caller owns, and throws a `SafePathError` when the result could lead
 * anywhere else. The path need not exist yet.
 */
export function resolveSafePath(root: string, segments: readonly string[]): string {
  if (!isAbsolute(root) || root.includes('\0')) {
    throw new SafePathError('Safe path root must be an absolute path without null bytes.')
  }
  const base = resolve(root)
  if (!existsSync(base)) throw new SafePathError(`Safe path root does not exist: "${root}".`)

  let candidate = base
  for (const segment of segments) {
    candidate = join(candidate, assertSafePathSegment(segment))
    if (!isPathInside(base, candidate)) throw new SafePathError(`Path escapes its owned root: "${candidate}".`)
    if (lstatSync(candidate, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new SafePathError(`Symlinked path components are not allowed: "${candidate}".`)
    }
  }
  if (existsSync(candidate) && !isPathInside(realpathSync.native(base), realpathSync.native(candidate))) {
    throw new SafePathError(`Path resolves outside its owned root: "${candidate}".`)
  }
  return candidate
}

/** Answers the trimmed text when it can only be a single name inside a directory. */
export function assertSafePathSegment(segment: string, label = 'path segment'): string {
  const name = segment.trim()
  const isSafe =
    name !== '' &&
    name !== '.' &&
    name !== '..' &&
    name.length <= MAX_SAFE_PATH_SEGMENT_LENGTH &&
    // eslint-disable-next-line no-control-regex -- control characters are what it looks for
    !/[/\\\u0000-\u001f]/.test(name)
  if (!isSafe) throw new SafePathError(`${label} is not a safe relative path component.`)
  return name
}

/** Whether a path is the root or lies below it, judged by its text: links are not followed. */
export function isPathInside(root: string, path: string): boolean {
  const way = relative(root, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
