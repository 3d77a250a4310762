import type { Dirent } from 'node:fs'
import { readdir, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, parse, resolve } from 'node:path'
import { formatError, isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { FolderListing } from '@loomdesk/ipc/areas/folder'
import { IGNORED_NAMES } from './ignoredNames.ts'

/**
 * Lists the folders in a folder, for a person who looks for one, or for a file with this ending. It must lie in one of the
 * roots, also behind links.
 */
export async function browseFolders(
  target: string | undefined,
  allowedRoots: readonly string[],
  fileEnding?: string,
): Promise<FolderListing> {
  const { requested, resolved, isRoot } = await resolveBrowsableDirectory(target, allowedRoots)
  const entries = await readdir(resolved, { withFileTypes: true }).catch((error) => refuseUnreadable(requested, error))
  const folders = await Promise.all(
    entries
      .filter(({ name }) => !name.startsWith('.') && !IGNORED_NAMES.has(name))
      .map(async (entry) => {
        const path = join(requested, entry.name)
        if (entry.isDirectory()) return { name: entry.name, path }
        return entry.isSymbolicLink() && (await isBrowsable(path, allowedRoots)) ? { name: entry.name, path } : []
      }),
  )
  return {
    path: requested,
    parent: isRoot || dirname(requested) === requested ? null : dirname(requested),
    home: homedir(),
    drives: await listDrives(),
    folders: folders.flat().toSorted(byName),
    ...(fileEnding !== undefined && { files: await listFiles(requested, entries, fileEnding) }),
  }
}

async function listFiles(folder: string, entries: readonly Dirent[], ending: string): Promise<FolderListing['files']> {
  const files = await Promise.all(
    entries
      .filter(({ name }) => !name.startsWith('.') && name.toLowerCase().endsWith(ending.toLowerCase()))
      .map(async ({ name }) => {
        const path = join(folder, name)
        // The entry may be a link, even a broken one.
        const found = await stat(path).catch(() => undefined)
        return found?.isFile() ? { name, path, sizeBytes: found.size } : []
      }),
  )
  return files.flat().toSorted(byName)
}

function byName(a: { name: string }, b: { name: string }): number {
  return a.name.localeCompare(b.name, undefined, { numeric: true })
}

/** Fails for what lies in none of the roots, also behind links. */
export async function resolveBrowsableDirectory(target: string | undefined, allowedRoots: readonly string[]) {
  const requested = resolve(target ?? homedir())
  const outside = localizedError(
    `Directory "${requested}" is outside the folders this device may browse`,
    'folderBrowser.outside',
    { path: requested },
  )
  const roots = allowedRoots.map((root) => resolve(root)).filter((root) => isPathInside(root, requested))
  if (roots.length === 0) throw outside

  const resolved = await realpath(requested).catch((error) => refuseUnreadable(requested, error))
  const realRoots = (await Promise.all(roots.map(realpathUnlessGone))).filter((root) => root !== undefined)
  if (!realRoots.some((root) => isPathInside(root, resolved))) throw outside
  return { requested, resolved, isRoot: roots.includes(requested) || realRoots.includes(resolved) }
}

async function isBrowsable(path: string, allowedRoots: readonly string[]): Promise<boolean> {
  try {
    const { resolved } = await resolveBrowsableDirectory(path, allowedRoots)
    // Reading it is the cheapest way to learn that it is a folder which the person may see.
    await readdir(resolved)
    return true
  } catch {
    return false
  }
}

async function realpathUnlessGone(root: string): Promise<string | undefined> {
  try {
    return await realpath(root)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'EACCES', 'EPERM')) return undefined
    throw error
  }
}

/** Says in the person's language why a folder cannot be read. */
export function refuseUnreadable(path: string, error: unknown): never {
  const reason = formatError(error)
  throw localizedError(
    `Cannot read directory "${path}": ${reason}`,
    hasErrorCode(error, 'ENOENT') ? 'folderBrowser.missing' : 'folderBrowser.unreadable',
    { path, reason },
    error,
  )
}

async function listDrives(): Promise<string[]> {
  if (process.platform !== 'win32') return ['/']
  const letters = Array.from({ length: 26 }, (_, index) => `${String.fromCharCode(65 + index)}:\\`)
  const found = await Promise.all(letters.map((drive) => realpathUnlessGone(drive)))
  return letters.filter((_, index) => found[index] !== undefined)
}

/** The top of the file system that holds the path: the window may look at the whole of it. */
export function driveOf(path: string | undefined): string {
  return parse(resolve(path ?? homedir())).root
}
