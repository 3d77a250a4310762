import { findRipgrep } from '../ripgrep/index.ts'
import { FileIndexWorkerClient } from './fileIndexWorkerClient.ts'
import { listFilesWithRg, walkFolder } from './listFiles.ts'

const DEFAULT_INDEX_TTL_MS = 3000
const FORGET_AFTER_MS = 5 * 60_000

/** The files of a folder as relative paths with "/", less those that its ignore files name. */
export type FileIndex = readonly string[]

/** Tells what changes in a folder, or that anything may have, until the answer is called. It begins with "rescan". */
type WatchFolder = (
  folder: string,
  listener: (changes: readonly { path: string; kind: 'added' | 'changed' | 'removed' }[] | 'rescan') => void,
) => () => void

interface CacheEntry {
  files: FileIndex
  /** Nothing when there is no list, or none that still holds. */
  lastBuiltAt?: number
  pending?: Promise<FileIndex>
  isWatched?: boolean
  endWatch?: () => void
  forgetting?: NodeJS.Timeout
}

const cache = new Map<string, CacheEntry>()
let watchFolder: WatchFolder | undefined

/** From then on, lists are kept until something comes or goes. */
export function watchIndexedFolders(watch: WatchFolder): void {
  watchFolder = watch
}

/** The list is at most `ttlMs` old, or still holds; 0 asks for a new one. Callers at the same time share one listing. */
export async function getFileIndex(
  cwd: string,
  { ttlMs = DEFAULT_INDEX_TTL_MS }: { ttlMs?: number } = {},
): Promise<FileIndex> {
  const entry = cache.get(cwd) ?? openEntry(cwd)
  clearTimeout(entry.forgetting)
  entry.forgetting = setTimeout(() => {
    entry.endWatch?.()
    cache.delete(cwd)
  }, FORGET_AFTER_MS).unref()
  const { files, lastBuiltAt, isWatched } = entry
  const holds = lastBuiltAt !== undefined && (isWatched === true || performance.now() - lastBuiltAt <= ttlMs)
  // A folder that was empty is about to get its first files.
  if (ttlMs > 0 && holds && files.length > 0) return files
  return entry.pending ?? rebuild(cwd, entry)
}

/** For whoever has changed files. A listing that is still under way may have missed them, so nobody joins it any more. */
export function forgetFileIndexes(): void {
  for (const entry of cache.values()) forgetList(entry)
}

function openEntry(cwd: string): CacheEntry {
  const entry: CacheEntry = { files: [] }
  cache.set(cwd, entry)
  entry.endWatch = watchFolder?.(cwd, (changes) => {
    entry.isWatched = true
    const isOther =
      changes === 'rescan' || changes.some(({ path, kind }) => kind !== 'changed' || path.endsWith('ignore'))
    if (isOther) forgetList(entry)
  })
  return entry
}

function forgetList(entry: CacheEntry): void {
  entry.lastBuiltAt = undefined
  entry.pending = undefined
}

function rebuild(cwd: string, entry: CacheEntry): Promise<FileIndex> {
  const listing = buildIndexInBackground(cwd)
    .then((files) => {
      if (entry.pending === listing) Object.assign(entry, { files, lastBuiltAt: performance.now() })
      return files
    })
    .finally(() => {
      if (entry.pending === listing) entry.pending = undefined
    })
  entry.pending = listing
  return listing
}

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
