import { formatError } from '@loomdesk/engine-shared/browser'
import type { DocumentEntry, DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { PROJECTS_DIRECTORY, SESSIONS_DIRECTORY } from '../../../../shared/documents/innerLibraries.ts'
import { TEMPORARY_DIRECTORY, temporaryFile } from '../../../../shared/documents/temporaryFile.ts'
import { invoke, onReconnect } from '../../ipc/index.ts'
import { joinStops, Store, storePerKey } from '../../store/index.ts'
import { followLibrary } from './libraries.ts'

interface TreeState {
  /** What lies in each folder that was read, by its path. The library itself is "". */
  folders: ReadonlyMap<string, readonly DocumentEntry[]>
  /** The folders that are open: at first, that of what agents have handed over. */
  open: ReadonlySet<string>
  /** Why the library could not be read the last time. */
  error: string | null
}

export interface DocumentRow {
  key: string
  entry: DocumentEntry
  depth: number
  isOpen?: boolean
  parentKey?: string
}

/** The documents of a library. They are followed as long as somebody shows them. */
export class LibraryTree {
  readonly library: DocumentLibrary
  readonly #store = new Store<TreeState>(
    { folders: new Map(), open: new Set([TEMPORARY_DIRECTORY]), error: null },
    () => {
      const reload = () => void this.reload()
      const stop = joinStops([onReconnect(reload), followLibrary(this.library, reload)])
      reload()
      return stop
    },
  )
  readonly getState = this.#store.getState
  readonly subscribe = this.#store.subscribe
  /** Only the answer to the last request counts. */
  #request = 0

  constructor(library: DocumentLibrary) {
    this.library = library
  }

  readonly reload = async (): Promise<void> => {
    const request = ++this.#request
    try {
      const folders = new Map<string, readonly DocumentEntry[]>()
      await this.#read('', folders)
      if (request === this.#request) this.#store.set({ ...this.getState(), folders, error: null })
    } catch (error) {
      if (request === this.#request) this.#store.set({ ...this.getState(), error: formatError(error) })
    }
  }

  toggle(path: string): void {
    const open = new Set(this.getState().open)
    if (!open.delete(path)) open.add(path)
    this.#store.set({ ...this.getState(), open })
    if (open.has(path) && !this.getState().folders.has(path)) void this.reload()
  }

  /** Opens the folders on the way to a document. */
  openWayTo(path: string): void {
    const names = path.split('/').slice(0, -1)
    const way = names.map((_, index) => names.slice(0, index + 1).join('/'))
    const { open } = this.getState()
    if (way.some((folder) => !open.has(folder)))
      this.#store.set({ ...this.getState(), open: new Set([...open, ...way]) })
  }

  /** A large library answers with some folders only. Of the others, those that are open are read as well. */
  async #read(path: string, folders: Map<string, readonly DocumentEntry[]>): Promise<void> {
    const entries = await invoke('documents:list', path ? { ...this.library, path } : this.library)
    const unread: string[] = []
    const add = (folder: string, listed: readonly DocumentEntry[]) => {
      folders.set(folder, listed)
      for (const { kind, path: inner, children } of listed) {
        if (children) add(inner, children)
        else if (kind === 'folder' && this.getState().open.has(inner)) unread.push(inner)
      }
    }
    const isOfFolder = this.library.folderPath !== undefined
    const own = path === '' && isOfFolder ? entries.filter(isOwnEntry) : entries
    add(path, path === '' ? own.flatMap(gatherTemporary) : own)
    for (const folder of unread) await this.#read(folder, folders)
  }
}

const trees = storePerKey((library) => new LibraryTree(JSON.parse(library) as DocumentLibrary))

export const libraryTreeOf = (library: DocumentLibrary): LibraryTree => trees(JSON.stringify(library))

/** The lines from top to bottom. */
export function listDocumentRows({ folders, open }: TreeState): DocumentRow[] {
  const list = (folder: string, depth: number): DocumentRow[] =>
    (folders.get(folder) ?? []).flatMap((entry) => {
      const row = { entry, key: entry.path, depth, ...(folder && { parentKey: folder }) }
      if (entry.kind === 'file') return [row]
      const isOpen = open.has(entry.path)
      return [{ ...row, isOpen }, ...(isOpen ? list(entry.path, depth + 1) : [])]
    })
  return list('', 0)
}

/** The documents of projects and conversations are found there, and not among those of their folder. */
function isOwnEntry({ path, children }: DocumentEntry): boolean {
  if (path === SESSIONS_DIRECTORY) return children?.some(({ name }) => name !== 'sesiones') ?? true
  return path !== PROJECTS_DIRECTORY
}

/** What agents have handed over for a day lies in folders of its own, which nobody needs to see. */
function gatherTemporary(entry: DocumentEntry): DocumentEntry[] {
  if (entry.path !== TEMPORARY_DIRECTORY) return [entry]
  const files = (entry.children ?? []).flatMap(({ children = [] }) => children)
  const current = files.filter(({ path }) => (temporaryFile(path)?.expiresAt ?? 0) > Date.now())
  return current.length > 0 ? [{ ...entry, children: current }] : []
}

/** What lies there for a day is known by its name. */
export const canBeRenamed = ({ path }: DocumentEntry) => path !== TEMPORARY_DIRECTORY && temporaryFile(path) === null
