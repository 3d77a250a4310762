import type { FolderEntry } from '@loomdesk/ipc/areas/fs'
import { formatError } from '@loomdesk/engine-shared/browser'
import { invoke, onEvent } from '../../ipc/index.ts'
import { Store, storePerKey } from '../../store/index.ts'

interface FileTree {
  /** What lies in each folder that was read, by the folder's path. */
  folders: ReadonlyMap<string, readonly FolderEntry[]>
  /** The folders that the person has opened. */
  open: ReadonlySet<string>
  /** Why the last folder could not be read. */
  error?: string
}

export interface TreeRow extends FolderEntry {
  key: string
  depth: number
  isOpen?: boolean
  parentKey?: string
}

const MAX_OPENED = 50

/** The files of each session's folder, as far as the person has looked at them. */
export const fileTreeOf = storePerKey(() => new Store<FileTree>({ folders: new Map(), open: new Set() }))

/** The latest request for each folder. The answer to an earlier one may be older. */
const latestRequests = new Map<string, symbol>()

export async function readFolder(sessionId: string, path: string): Promise<void> {
  const tree = fileTreeOf(sessionId)
  const folder = `${sessionId}/${path}`
  const request = Symbol(folder)
  latestRequests.set(folder, request)
  try {
    const entries = await invoke('fs:tree', { sessionId, path })
    if (latestRequests.get(folder) !== request) return
    const { folders, ...rest } = tree.getState()
    tree.set({ ...rest, folders: new Map(folders).set(path, entries), error: undefined })
    if (path === '' && !folders.has('')) openFirstFolders(sessionId, entries)
  } catch (error) {
    if (latestRequests.get(folder) !== request) return
    if (path === '') tree.set({ ...tree.getState(), error: formatError(error) })
    else forgetFolder(sessionId, path)
  }
}

/** People see at once what a project is made of, unless its folders alone would fill the list. */
function openFirstFolders(sessionId: string, entries: readonly FolderEntry[]): void {
  const { open } = fileTreeOf(sessionId).getState()
  const closed = entries.filter(({ isFolder, path }) => isFolder && !open.has(path))
  if (closed.length <= MAX_OPENED) for (const { path } of closed) toggleFolder(sessionId, path)
}

export function toggleFolder(sessionId: string, path: string): void {
  const tree = fileTreeOf(sessionId)
  const open = new Set(tree.getState().open)
  if (!open.delete(path)) {
    open.add(path)
    void readFolder(sessionId, path)
  }
  tree.set({ ...tree.getState(), open })
}

/** Opens the folders on the way to a file. */
export function openWayTo(sessionId: string, path: string): void {
  const tree = fileTreeOf(sessionId)
  const names = path.split('/').slice(0, -1)
  const closed = names
    .map((_, index) => names.slice(0, index + 1).join('/'))
    .filter((folder) => !tree.getState().open.has(folder))
  for (const folder of closed) toggleFolder(sessionId, folder)
}

/** The lines of the tree from top to bottom. */
export function listTreeRows({ folders, open }: FileTree): TreeRow[] {
  const list = (folder: string, depth: number): TreeRow[] =>
    (folders.get(folder) ?? []).flatMap((entry) => {
      const row = { ...entry, key: entry.path, depth, ...(folder && { parentKey: folder }) }
      if (!entry.isFolder) return [row]
      const isOpen = open.has(entry.path)
      return [{ ...row, isOpen }, ...(isOpen ? list(entry.path, depth + 1) : [])]
    })
  return list('', 0)
}

function forgetFolder(sessionId: string, path: string): void {
  const tree = fileTreeOf(sessionId)
  const folders = new Map(tree.getState().folders)
  if (folders.delete(path)) tree.set({ ...tree.getState(), folders })
}

onEvent(({ kind, sessionId, payload }) => {
  if (kind !== 'files-changed') return
  const read = [...fileTreeOf(sessionId).getState().folders.keys()]
  const { changes } = payload
  const changed =
    changes === 'rescan'
      ? read
      : changes
          .filter(({ kind }) => kind !== 'changed')
          .map(({ path }) => path.slice(0, Math.max(0, path.lastIndexOf('/'))))
  for (const folder of new Set(changed)) if (read.includes(folder)) void readFolder(sessionId, folder)
})
