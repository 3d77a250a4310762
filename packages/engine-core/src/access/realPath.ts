import { readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/** As many as Linux follows. */
const MAX_LINKS = 40

/**
 * The path that the system would really open or create: links are followed, also those whose target does not exist yet,
 * and names that exist have their true letter case. Every comparison of paths uses it.
 */
export function resolveRealPath(path: string, cwd = process.cwd()): string {
  const absolute = resolve(cwd, path)
  return existingRealPath(absolute) ?? realPathOfMissing(followLinks(absolute))
}

function existingRealPath(path: string): string | undefined {
  try {
    return realpathSync.native(path)
  } catch (error) {
    if (!isMissing(error)) throw error
    return undefined
  }
}

/** The nearest folder that exists tells where a new file will lie. */
function realPathOfMissing(path: string): string {
  const parent = dirname(path)
  if (parent === path) return path
  return join(existingRealPath(parent) ?? realPathOfMissing(parent), basename(path))
}

/**
 * Replaces each link on the way by its target, name by name: ".." in a target leaves the folder where the links before it
 * have led, which is not always the one that the text names.
 */
function followLinks(path: string): string {
  let reached = parse(path).root
  let links = 0
  const names = namesOf(path)
  for (let name = names.shift(); name !== undefined; name = names.shift()) {
    const next = resolve(reached, name)
    const target = name === '..' ? undefined : linkTarget(next)
    if (target === undefined) {
      reached = next
      continue
    }
    links++
    if (links > MAX_LINKS) {
      throw Object.assign(new Error(`Too many symbolic links in "${path}"`), { code: 'ELOOP' })
    }
    reached = resolve(reached, parse(target).root)
    names.unshift(...namesOf(target))
  }
  return reached
}

function namesOf(path: string): string[] {
  const separator = process.platform === 'win32' ? /[\\/]/ : '/'
  return path
    .slice(parse(path).root.length)
    .split(separator)
    .filter((name) => name !== '')
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch (error) {
    // The system's word for something that is there and no link.
    if (isMissing(error) || hasErrorCode(error, 'EINVAL')) return undefined
    throw error
  }
}

function isMissing(error: unknown): boolean {
  return hasErrorCode(error, 'ENOENT', 'ENOTDIR')
}
