import { FolderWatch } from './folderWatch.ts'

/** A path relative to the folder, with "/". */
export interface FileChange {
  path: string
  /**
   * Files are also "added" when another takes their place, as many programs save. A folder that is added comes with a change
   * for all in it; one that is removed stands for all that was in it.
   */
  kind: 'added' | 'changed' | 'removed'
}

/** Gets "rescan" in place of changes when anything may have changed. */
export type WatchListener = (changes: readonly FileChange[] | 'rescan') => void

interface WatchOptions {
  /** Also tells of folders that git ignores. */
  withIgnored?: boolean
}

const watches = new Map<string, { watch: FolderWatch; listeners: Set<WatchListener> }>()

/**
 * Tells what changes in a folder and below, some 50 ms later, until the answer is called. It begins with "rescan" as soon as
 * nothing is missed any more. What git ignores is left out where whole folders are ignored, and so are installed packages
 * and the history. The folder may vanish and come back.
 *
 * All who listen to one folder share one watch.
 */
export function watchFolder(
  folder: string,
  listener: WatchListener,
  { withIgnored = false }: WatchOptions = {},
): () => void {
  const key = `${withIgnored} ${folder}`
  const shared = watches.get(key) ?? openWatch(key, folder, withIgnored)
  // The same function may listen twice.
  const own: WatchListener = (changes) => listener(changes)
  shared.listeners.add(own)
  if (shared.watch.isWatching) queueMicrotask(() => shared.listeners.has(own) && own('rescan'))
  return () => {
    shared.listeners.delete(own)
    if (shared.listeners.size > 0 || watches.get(key) !== shared) return
    watches.delete(key)
    shared.watch.close()
  }
}

function openWatch(key: string, folder: string, withIgnored: boolean) {
  const listeners = new Set<WatchListener>()
  const tell: WatchListener = (changes) => {
    for (const listener of listeners) listener(changes)
  }
  const shared = { watch: new FolderWatch(folder, tell, withIgnored), listeners }
  watches.set(key, shared)
  return shared
}
