import { mkdirSync } from 'node:fs'
import type { FolderChanges, WatchFolder } from '../workspace-index/watchedFolders.ts'
import type { CronReconciler } from './cronReconciler.ts'

interface CronWatcherOptions {
  reconciler: Pick<CronReconciler, 'dir' | 'reconcileAll'>
  watchFolder: WatchFolder
  /** How long the folder has to be quiet before it is read. */
  debounceMs?: number
  onReconciled(): void
  /** Told of a failure, after which the watcher goes on. */
  onError(error: unknown): void
}

/** Brings automations up to date as soon as somebody changes their files. */
export class CronWatcher {
  readonly #options: CronWatcherOptions
  #timer: NodeJS.Timeout | undefined
  #endWatch: (() => void) | undefined

  constructor(options: CronWatcherOptions) {
    this.#options = options
  }

  start(): void {
    const { reconciler, watchFolder, onError } = this.#options
    try {
      // A missing folder would have to be looked for again and again.
      mkdirSync(reconciler.dir, { recursive: true })
    } catch (error) {
      onError(error)
    }
    this.#endWatch ??= watchFolder(reconciler.dir, (changes) => this.#follow(changes))
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#endWatch?.()
    this.#endWatch = undefined
  }

  #follow(changes: FolderChanges): void {
    if (changes !== 'rescan' && changes.every(isReport)) return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#reconcile(), this.#options.debounceMs ?? 300)
  }

  async #reconcile(): Promise<void> {
    const { reconciler, onReconciled, onError } = this.#options
    try {
      await reconciler.reconcileAll()
      // The watcher may have been stopped meanwhile.
      if (this.#endWatch) onReconciled()
    } catch (error) {
      onError(error)
    }
  }
}

/** Each run leaves a report in the watched folder. */
function isReport({ path }: { path: string }): boolean {
  return path.split('/').includes('reports')
}
