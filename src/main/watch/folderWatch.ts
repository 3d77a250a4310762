import { type FSWatcher, watch } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { toSlashes } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { leaveOutFolders, liesInLeftOutFolder } from './leaveOutFolders.ts'
import type { FileChange, WatchListener } from './watchFolder.ts'

const COLLECT_MS = 50
const FOLDERS_AT_ONCE = 32
/** How soon a folder that is gone is looked for again. */
const RETRY_MS = 3000
/** A folder may be somebody's home. The system allows all programs of a person some 200,000 together, and old ones 8000. */
const MAX_FOLDERS = 20_000
/** How often everything counts as changed where the system watches no more folders. */
const BLIND_RESCAN_MS = 10_000

/** Linux watches single folders, the others all below as well. */
const watchesTrees = process.platform === 'darwin' || process.platform === 'win32'

/**
 * Watches a folder and all below. Node's own recursive watch would block the process on Linux until it has seen each
 * file.
 */
export class FolderWatch {
  readonly #root: string
  readonly #tell: WatchListener
  readonly #withIgnored: boolean
  /** The watchers by the folder's path, "" for the root. */
  readonly #watchers = new Map<string, FSWatcher>()
  /** The paths that have changed, and whether they came or went. */
  readonly #pending = new Map<string, boolean>()
  #isStale = true
  #isAtWork = false
  #isClosed = false
  /** Whether the system has refused to watch a folder since the last start. */
  #lacksWatchers = false
  #blindRescan: NodeJS.Timeout | undefined
  isWatching = false

  constructor(root: string, tell: WatchListener, withIgnored: boolean) {
    this.#root = root
    this.#tell = tell
    this.#withIgnored = withIgnored
    openWatches.add(this)
    void this.#work()
  }

  close(): void {
    this.#isClosed = true
    openWatches.delete(this)
    this.#unwatch('')
    this.#endBlindness()
  }

  /** Begins anew, because changes were missed. */
  renew(): void {
    this.#isStale = true
    void this.#work()
  }

  async #work(): Promise<void> {
    if (this.#isAtWork) return
    this.#isAtWork = true
    while (!this.#isClosed && (this.#isStale || this.#pending.size > 0)) {
      await (this.#isStale ? this.#start() : this.#tellPending())
    }
    this.#isAtWork = false
  }

  async #start(): Promise<void> {
    this.#isStale = false
    this.#unwatch('')
    this.#pending.clear()
    this.#lacksWatchers = false
    if (watchesTrees) this.#watch('')
    else await this.#enter([''])
    if (!this.#lacksWatchers) this.#endBlindness()

    const wasWatching = this.isWatching
    this.isWatching = this.#watchers.has('')
    if (this.isWatching || wasWatching) this.#tell('rescan')
    if (this.isWatching) return
    await sleep(RETRY_MS, undefined, { ref: false })
    this.#isStale = true
  }

  async #tellPending(): Promise<void> {
    await sleep(COLLECT_MS, undefined, { ref: false })
    const pending = [...this.#pending]
    this.#pending.clear()
    const changes = new Map<string, FileChange['kind']>()
    const newFolders: string[] = []
    const replaced = new Set<string>()
    await Promise.all(
      pending.map(async ([path, hasComeOrGone]) => {
        const stats = await lstat(join(this.#root, path)).catch(() => undefined)
        if (!stats) changes.set(path, 'removed')
        else if (hasComeOrGone) changes.set(path, 'added')
        else if (!stats.isDirectory()) changes.set(path, 'changed')
        // All that was in a folder is gone, also when there is another one already.
        if (hasComeOrGone && stats && this.#watchers.has(path)) replaced.add(path)
        if (hasComeOrGone) this.#unwatch(path)
        if (hasComeOrGone && stats?.isDirectory()) newFolders.push(path)
      }),
    )
    for (const path of await this.#enter(await this.#leaveOut(newFolders))) changes.set(path, 'added')
    if (this.#isStale) return

    // The deletion of a folder covers everything inside.
    const hasGoneWithFolder = (path: string) =>
      !watchesTrees && (replaced.has(parentOf(path)) || !this.#watchers.has(parentOf(path)))
    const told = [...replaced].map((path): FileChange => ({ path, kind: 'removed' }))
    for (const [path, kind] of changes) if (kind !== 'removed' || !hasGoneWithFolder(path)) told.push({ path, kind })
    if (told.length > 0) this.#tell(told)
  }

  /** Watches the folders and all below, and answers what lies in them. */
  async #enter(folders: readonly string[]): Promise<string[]> {
    const found: string[] = []
    for (let level = folders; level.length > 0;) {
      const below: string[] = []
      if (this.#watchers.size + level.length > MAX_FOLDERS) {
        this.#goBlind()
        return found
      }
      for (let at = 0; at < level.length && !this.#isClosed; at += FOLDERS_AT_ONCE) {
        const listings = level.slice(at, at + FOLDERS_AT_ONCE).map(async (folder) => {
          // First, so that nothing is missed that comes while the folder is read.
          if (!watchesTrees) this.#watch(folder)
          const entries = await readdir(join(this.#root, folder), { withFileTypes: true }).catch(() => [])
          for (const entry of entries) {
            const path = folder ? `${folder}/${entry.name}` : entry.name
            found.push(path)
            if (entry.isDirectory()) below.push(path)
          }
        })
        await Promise.all(listings)
      }
      level = await this.#leaveOut(below)
    }
    return found
  }

  async #leaveOut(folders: readonly string[]): Promise<string[]> {
    return leaveOutFolders(this.#root, folders, this.#withIgnored)
  }

  #watch(folder: string): void {
    try {
      const watcher = watch(join(this.#root, folder), { persistent: false, recursive: watchesTrees })
      watcher.on('change', (event, name) => this.#note(folder, event, name?.toString()))
      watcher.on('error', () => this.renew())
      this.#watchers.get(folder)?.close()
      this.#watchers.set(folder, watcher)
    } catch (error) {
      // Otherwise it is gone already, or not for us to read.
      if (hasErrorCode(error, 'ENOSPC', 'EMFILE', 'ENFILE')) this.#goBlind()
    }
  }

  /** Whether the system watches only a part of the folder. Listeners are then told to rescan every ten seconds. */
  get isBlind(): boolean {
    return this.#blindRescan !== undefined
  }

  get root(): string {
    return this.#root
  }

  #goBlind(): void {
    if (this.#isClosed) return
    this.#lacksWatchers = true
    this.#blindRescan ??= setInterval(() => this.#tell('rescan'), BLIND_RESCAN_MS).unref()
  }

  #endBlindness(): void {
    clearInterval(this.#blindRescan)
    this.#blindRescan = undefined
  }

  #unwatch(folder: string): void {
    if (!this.#watchers.has(folder)) return
    for (const [path, watcher] of this.#watchers) {
      if (folder !== '' && path !== folder && !path.startsWith(`${folder}/`)) continue
      watcher.close()
      this.#watchers.delete(path)
    }
  }

  #note(folder: string, event: string, name: string | undefined): void {
    countEvent()
    const hasComeOrGone = event === 'rename'
    // Windows names nothing once it has lost events. The root itself has gone when it is named as if it lay in itself.
    if (name === undefined || (hasComeOrGone && folder === '' && name === basename(this.#root))) {
      this.renew()
      return
    }
    const path = toSlashes(folder ? `${folder}/${name}` : name)
    if (liesInLeftOutFolder(path)) return
    this.#pending.set(path, hasComeOrGone || this.#pending.get(path) === true)
    void this.#work()
  }
}

const openWatches = new Set<FolderWatch>()

/** The folders whose changes are noticed late. */
export function listUnwatchedFolders(): string[] {
  return [...openWatches].filter(({ isBlind }) => isBlind).map(({ root }) => root)
}

/** Linux keeps 16,384 events at most and drops the others without a word. Node takes all that are there in one go. */
const FLOOD = 8000
let eventsInOneGo = 0

function countEvent(): void {
  eventsInOneGo += 1
  if (eventsInOneGo > 1) return
  setImmediate(() => {
    if (eventsInOneGo >= FLOOD) for (const watch of openWatches) watch.renew()
    eventsInOneGo = 0
  })
}

function parentOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}
