import { findRipgrep } from '../ripgrep/index.ts'
import { FileIndexWorkerClient } from './fileIndexWorkerClient.ts'
import { listFilesWithRg, walkFolder } from './listFiles.ts'

const DEFAULT_INDEX_TTL_MS = 3000
const FORGET_AFTER_MS = 60_000

/** The files of a folder as relative paths with "/", less those that its ignore files name. */
export type FileIndex = readonly string[]

interface CacheEntry {
  files: FileIndex
  /** 0 before the first listing has ended. */
  lastBuiltAt: number
  lastAccessedAt: number
  pending?: Promise<FileIndex>
}

const cache = new Map<string, CacheEntry>()

/** The list is at most `ttlMs` old; 0 asks for a new one. Callers at the same time share one listing. */
export async function getFileIndex(
  cwd: string,
  { ttlMs = DEFAULT_INDEX_TTL_MS }: { ttlMs?: number } = {},
): Promise<FileIndex> {
  const now = performance.now()
  pruneStaleCacheEntries(now)
  const entry = cache.get(cwd) ?? { files: [], lastBuiltAt: 0, lastAccessedAt: now }
  cache.set(cwd, entry)
  entry.lastAccessedAt = now
  // A folder that was empty is about to get its first files.
  const isFresh = ttlMs > 0 && now - entry.lastBuiltAt <= ttlMs && entry.files.length > 0
  if (isFresh) return entry.files
  entry.pending ??= rebuild(cwd, entry)
  return entry.pending
}

/** For whoever has changed files. A listing that is still under way may have missed them, so nobody joins it any more. */
export function forgetFileIndexes(): void {
  cache.clear()
}

async function rebuild(cwd: string, entry: CacheEntry): Promise<FileIndex> {
  try {
    entry.files = await buildIndexInBackground(cwd)
    entry.lastBuiltAt = entry.lastAccessedAt = performance.now()
    return entry.files
  } finally {
    entry.pending = undefined
  }
}

function pruneStaleCacheEntries(now: number): void {
  for (const [cwd, { pending, lastAccessedAt }] of cache) {
    if (!pending && now - lastAccessedAt > FORGET_AFTER_MS) cache.delete(cwd)
  }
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
