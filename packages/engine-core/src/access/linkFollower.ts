import { lstatSync, opendirSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { resolveRealPath } from './realPath.ts'

/** The longest path that Linux takes. */
const MAX_PATH_LENGTH = 4096

/** Takes a path as `resolve` returns it, and the folder that it lies in, where that is known. */
export type LinkFollower = (absolutePath: string, parent?: string) => string

/**
 * Resolves the many paths of one scope as `resolveRealPath` does a single one, but asks the system only once for what they
 * share. Links change, so each decision needs a new one. A path that nobody can reach stands for itself.
 */
export function createLinkFollower(): LinkFollower {
  // Elsewhere a name can be spelled in several ways, and only the system knows the right one.
  if (process.platform !== 'linux') return (path) => resolveReachable(path)

  const folders = new Map<string, Folder>()

  function locate(path: string): Place {
    if (path === '/' || path.length > MAX_PATH_LENGTH) return { path, isMissing: false }
    const slash = path.lastIndexOf('/')
    const parent = path.slice(0, slash) || '/'
    let folder = folders.get(parent)
    if (!folder) {
      folder = new Folder(locate(parent))
      folders.set(parent, folder)
    }
    const name = path.slice(slash + 1)
    const isLink = folder.holdsLink(name)
    if (isLink) return { path: resolveReachable(path), isMissing: false }
    return { path: folder.path === parent ? path : join(folder.path, name), isMissing: isLink === undefined }
  }
  return (path, parent = '') => {
    const folder = folders.get(parent)
    return folder?.path === parent && folder.isWithoutLinks ? path : locate(path).path
  }
}

interface Place {
  /** Without links. */
  path: string
  /** It does not exist, and so nothing in it does. */
  isMissing: boolean
}

/** After so many questions about a folder, it is quicker to read all of it, unless it holds very much. */
const QUESTIONS_BEFORE_LISTING = 20
const MAX_LISTED_ENTRIES = 2000

class Folder {
  readonly path: string
  readonly #isMissing: boolean
  #questions = 0
  /** The names of all links in the folder, once it was read. */
  #links: ReadonlySet<string> | undefined

  constructor({ path, isMissing }: Place) {
    this.path = path
    this.#isMissing = isMissing
  }

  get isWithoutLinks(): boolean {
    return this.#links?.size === 0
  }

  /** Nothing when it is clear that the folder does not hold the name at all. */
  holdsLink(name: string): boolean | undefined {
    if (this.#isMissing) return undefined
    this.#questions += 1
    if (this.#questions === QUESTIONS_BEFORE_LISTING) this.#links = listLinks(this.path)
    return this.#links ? this.#links.has(name) : isLink(join(this.path, name))
  }
}

/** Nothing when there is no such path. */
function isLink(path: string): boolean | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()
  } catch (error) {
    if (!isUnreachable(error)) throw error
    return undefined
  }
}

/** Nothing when the folder cannot be read, or holds too much. */
function listLinks(path: string): ReadonlySet<string> | undefined {
  const links = new Set<string>()
  try {
    using folder = opendirSync(path)
    for (let count = 0; count < MAX_LISTED_ENTRIES; count++) {
      const entry = folder.readSync()
      if (!entry) return links
      if (entry.isSymbolicLink()) links.add(entry.name)
    }
    return undefined
  } catch {
    // Each name is checked by itself then, which gives a more exact error.
    return undefined
  }
}

/** As `resolveRealPath`, but a path that nobody can reach stands for itself. */
export function resolveReachable(path: string): string {
  try {
    return resolveRealPath(path)
  } catch (error) {
    if (!isUnreachable(error)) throw error
    return path
  }
}

/** The last code is Node's, for a path that holds a zero. */
function isUnreachable(error: unknown): boolean {
  return hasErrorCode(error, 'EACCES', 'ENOTDIR', 'EPERM', 'ELOOP', 'ENAMETOOLONG', 'ERR_INVALID_ARG_VALUE')
}
