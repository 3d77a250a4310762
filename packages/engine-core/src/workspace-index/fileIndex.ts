import { findRipgrep } from '../ripgrep/index.ts'
import { FileIndexWorkerClient } from './fileIndexWorkerClient.ts'
import { listFilesWithRg, walkFolder } from './listFiles.ts'
import { type FolderChanges, WatchedFolders } from './watchedFolders.ts'

const DEFAULT_INDEX_TTL_MS = 3000

/** The files of a folder as relative paths with "/", less those that its ignore files name. */
export type FileIndex = readonly string[]

/** The list is at most `ttlMs` old, or still holds; 0 asks for a new one. Callers at the same time share one listing. */
export async function getFileIndex(
  cwd: string,
  { ttlMs = DEFAULT_INDEX_TTL_MS }: { ttlMs?: number } = {},
): Promise<FileIndex> {
  return folders.get(cwd).list(ttlMs)
}

/** For whoever has changed files. A listing that is still under way may have missed them, so nobody joins it any more. */
export function forgetFileIndexes(): void {
  for (const listing of folders.list()) listing.forget()
}

class FileListing {
  readonly #cwd: string
  #files: FileIndex = []
  /** Nothing when there is no list, or none that still holds. */
  #builtAt: number | undefined
  #pending: Promise<FileIndex> | undefined
  #isWatched = false

  constructor(cwd: string) {
    this.#cwd = cwd
  }

  async list(ttlMs: number): Promise<FileIndex> {
    const builtAt = this.#builtAt
    const holds = builtAt !== undefined && (this.#isWatched || performance.now() - builtAt <= ttlMs)
    // A folder that was empty is about to get its first files.
    if (ttlMs > 0 && holds && this.#files.length > 0) return this.#files
    return this.#pending ?? this.#rebuild()
  }

  follow(changes: FolderChanges): void {
    this.#isWatched = true
    // A changed ignore file lets other files through.
    const isOther =
      changes === 'rescan' || changes.some(({ path, kind }) => kind !== 'changed' || path.endsWith('ignore'))
    if (isOther) this.forget()
  }

  forget(): void {
    this.#builtAt = undefined
    this.#pending = undefined
  }

  #rebuild(): Promise<FileIndex> {
    const listing = buildIndexInBackground(this.#cwd)
      .then((files) => {
        if (this.#pending === listing) {
          this.#files = files
          this.#builtAt = performance.now()
        }
        return files
      })
      .finally(() => {
        if (this.#pending === listing) this.#pending = undefined
      })
    this.#pending = listing
    return listing
  }
}

const folders = new WatchedFolders((cwd) => new FileListing(cwd))

/** Ripgrep is a process of its own already. Where it does not run or fails, a worker thread walks the folder. */
async function buildIndexInBackground(cwd: string): Promise<FileIndex> {
  const ripgrep = await findRipgrep()
  const files = ripgrep ? await listFilesWithRg(ripgrep, cwd).catch(() => undefined) : undefined
  return files ?? (await walkInWorker(cwd)) ?? walkFolder(cwd)
}

let workerClient: FileIndexWorkerClient | undefined

async function walkInWorker(cwd: string): Promise<FileIndex | undefined> {
  const client = (workerClient ??= new FileIndexWorkerClient())
  const files = await client.requestIndex(cwd).catch(() => undefined)
  if (files) return files
  client.dispose()
  if (workerClient === client) workerClient = undefined
  return undefined
}
