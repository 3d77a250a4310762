import { isPathInside } from '@loomdesk/engine-shared'
import { watchFolder } from './watchFolder.ts'

/** A program that saves, or an agent at work, changes several files at a time. */
const QUIET_MS = 120
/** People look at a few folders at a time, and one that is shown is asked about again with each change. */
const MAX_WATCHED = 40

interface Watched<Name> {
  name: Name
  root: string
  stop(): void
  timer?: NodeJS.Timeout
}

/** Tells once changes in a folder that people look at have come to rest, also where git ignores them. */
export class ShownFolders<Name> {
  readonly #onChanged: (name: Name, path?: string) => void
  /** By the folder's name, the one that was asked about last at the end. */
  readonly #watched = new Map<string, Watched<Name>>()

  /** Of several changes, the path is that of the last one. Without it, all may have changed. */
  constructor(onChanged: (name: Name, path?: string) => void) {
    this.#onChanged = onChanged
  }

  /** Watches a folder, which need not be there yet. */
  watch(name: Name, root: string): void {
    const key = JSON.stringify(name)
    const known = this.#watched.get(key)
    this.#watched.delete(key)
    if (known?.root === root) {
      this.#watched.set(key, known)
      return
    }
    if (known) close(known)
    const watched: Watched<Name> = { name, root, stop: () => {} }
    watched.stop = watchFolder(
      root,
      (changes) => this.#await(watched, changes === 'rescan' ? undefined : changes.at(-1)?.path),
      { withIgnored: true },
    )
    this.#watched.set(key, watched)
    const [oldest] = this.#watched.keys()
    if (this.#watched.size > MAX_WATCHED) this.#end(oldest!)
  }

  /**
   * For what the application itself has changed: a folder begins with its first file, which nobody can watch before. Without
   * a path, all may have changed.
   */
  note(realPath?: string): void {
    for (const watched of this.#watched.values()) {
      if (realPath === undefined || isPathInside(watched.root, realPath)) this.#await(watched)
    }
  }

  /** Without a condition, all end. */
  close(isOver: (name: Name) => boolean = () => true): void {
    for (const [key, { name }] of this.#watched) if (isOver(name)) this.#end(key)
  }

  #await(watched: Watched<Name>, path?: string): void {
    clearTimeout(watched.timer)
    watched.timer = setTimeout(() => this.#onChanged(watched.name, path), QUIET_MS)
  }

  #end(key: string): void {
    const watched = this.#watched.get(key)
    this.#watched.delete(key)
    if (watched) close(watched)
  }
}

function close({ stop, timer }: Pick<Watched<unknown>, 'stop' | 'timer'>): void {
  clearTimeout(timer)
  stop()
}
