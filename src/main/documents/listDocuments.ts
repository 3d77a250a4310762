import type { Dirent } from 'node:fs'
import { lstat, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { DocumentEntry } from '@loomdesk/ipc/areas/documents'
import { IGNORED_NAMES } from '../files/index.ts'
import { DocumentServiceError, errorFrom } from './documentError.ts'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'
import { type DocumentRoot, isArtifactsName, locateDocument } from './documentRoot.ts'

/** How many entries are listed, as a library can be a whole disk. */
const MAX_ENTRIES = 50_000
const FOLDERS_AT_ONCE = 32

export interface ListedDocument extends DocumentEntry {
  /** The path, in which no links are left. */
  realPath: string
  children?: ListedDocument[]
}

/** Tells whether an agent may read what really lies there. */
export type MayRead = (realPath: string) => boolean

interface Folder {
  path: string
  realPath: string
  children?: ListedDocument[]
}

/**
 * Lists a folder with all below, folders first. What vanishes meanwhile is left out. A link that leads out of the library fails
 * the whole listing, as it would take anybody's files for documents.
 */
export async function listDocuments(
  root: DocumentRoot,
  path: string,
  mayRead: MayRead = () => true,
): Promise<ListedDocument[]> {
  const list = async (folder: Folder, entries: readonly Dirent[]) => {
    const found = await Promise.all(entries.map((entry) => describe(root, folder, entry)))
    folder.children = found.filter((entry) => entry !== undefined).filter((entry) => mayRead(entry.realPath))
    folder.children.sort(compareEntries)
    return folder.children
  }
  const top: Folder = { path, realPath: locateDocument(root, path) }
  const listed = await list(top, await readFolder(top))
  const isUnlisted = (entry: ListedDocument) => entry.kind === 'folder' && !entry.children
  const folders: Folder[] = listed.filter(isUnlisted)
  let left = MAX_ENTRIES - listed.length
  while (left > 0 && folders.length > 0) {
    const some = folders.splice(0, FOLDERS_AT_ONCE)
    const below = await Promise.all(some.map(async (folder) => list(folder, await readFolder(folder, ignoreClosed))))
    left -= below.flat().length
    folders.push(...below.flat().filter(isUnlisted))
  }
  return listed
}

async function readFolder({ realPath, path }: Folder, onFailure?: (error: unknown) => Dirent[]): Promise<Dirent[]> {
  try {
    return await readdir(realPath, { withFileTypes: true })
  } catch (error) {
    if (onFailure) return onFailure(error)
    throw errorFrom(error, 'leer', path || realPath)
  }
}

/** Lists nothing for a folder that has vanished, or that nobody may enter, so that it does not hide the others. */
function ignoreClosed(error: unknown): Dirent[] {
  if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'EACCES', 'EPERM')) return []
  throw error
}

/** Describes an entry. Nothing for what is neither a file nor a folder, or no document. */
async function describe(root: DocumentRoot, folder: Folder, entry: Dirent): Promise<ListedDocument | undefined> {
  const { name } = entry
  if (IGNORED_NAMES.has(name) || (root.holdsArtifacts && folder.path === '' && isArtifactsName(name))) return undefined
  const isLink = entry.isSymbolicLink()
  if (isLink ? root.link !== undefined : !entry.isFile() && !entry.isDirectory()) return undefined
  const path = folder.path ? `${folder.path}/${name}` : name
  try {
    const realPath = isLink ? locateDocument(root, path) : join(folder.realPath, name)
    const stats = await (isLink ? stat : lstat)(realPath)
    const common = { name, path, realPath, modifiedAt: stats.mtime.toISOString() }
    if (stats.isDirectory()) {
      // A link to a parent folder would recurse for ever.
      const isLoop = isLink && isPathInside(realPath, folder.realPath)
      return { ...common, kind: 'folder', mime: '', bytes: 0, ...(isLoop && { children: [] }) }
    }
    return stats.isFile() ? { ...common, kind: 'file', mime: documentMimeFor(name), bytes: stats.size } : undefined
  } catch (error) {
    const leadsNowhere = error instanceof DocumentServiceError && hasErrorCode(error.cause, 'ELOOP')
    if (leadsNowhere || hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined
    throw errorFrom(error, 'leer', path)
  }
}

function compareEntries(a: DocumentEntry, b: DocumentEntry): number {
  return Number(b.kind === 'folder') - Number(a.kind === 'folder') || collator.compare(a.name, b.name)
}

const collator = new Intl.Collator(undefined, { numeric: true })
