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

/** Reports changes in the folders that people look at, debounced. It includes what git ignores. */
export class ShownFolders<Name> {
  readonly #onChanged: (name: Name, path?: string) => void
  /** The watched folders by their names, the one that was asked about last at the end. */
  readonly #watched = new Map<string, Watched<Name>>()

  /** `onChanged` gets the path of the last change. Without one, anything may have changed. */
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
   * Reports a change by the application itself. A folder that begins with its first file could not be watched before.
   * Without a path, anything may have changed.
   */
  note(realPath?: string): void {
    for (const watched of this.#watched.values()) {
      if (realPath === undefined || isPathInside(watched.root, realPath)) this.#await(watched)
    }
  }

  /** Ends the watches for which `isOver` holds, or all of them. */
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
