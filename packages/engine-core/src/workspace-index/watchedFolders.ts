const FORGET_AFTER_MS = 5 * 60_000

/** Paths are relative to the folder, with "/". With "rescan", anything may have changed. */
export type FolderChanges = readonly { path: string; kind: 'added' | 'changed' | 'removed' }[] | 'rescan'

/** Tells what changes in a folder until the answer is called. It begins with "rescan". */
export type WatchFolder = (folder: string, listener: (changes: FolderChanges) => void) => () => void

let watchFolder: WatchFolder | undefined

/** From then on, what is known of a folder is kept until something changes in it. */
export function watchIndexedFolders(watch: WatchFolder): void {
  watchFolder = watch
}

/** Something that is known of a folder. */
interface Knowledge {
  /** From the first call on, nothing is missed. */
  follow(changes: FolderChanges): void
}

interface Entry<Known> {
  known: Known
  endWatch: (() => void) | undefined
  timer?: NodeJS.Timeout
}

/** Keeps what is known of folders for as long as somebody asks for it. */
export class WatchedFolders<Known extends Knowledge> {
  readonly #create: (folder: string) => Known
  readonly #folders = new Map<string, Entry<Known>>()

  constructor(create: (folder: string) => Known) {
    this.#create = create
  }

  get(folder: string): Known {
    const entry = this.#folders.get(folder) ?? this.#open(folder)
    this.#folders.delete(folder)
    this.#folders.set(folder, entry)
    clearTimeout(entry.timer)
    entry.timer = setTimeout(() => this.#forget(folder, entry), FORGET_AFTER_MS).unref()
    return entry.known
  }

  /** Evicts the least recently used folders until the rest fits into `maxSize`. The last one stays in any case. */
  shrink(maxSize: number, measure: (known: Known) => number): void {
    let size = 0
    for (const [index, [folder, entry]] of [...this.#folders].toReversed().entries()) {
      size += measure(entry.known)
      if (index > 0 && size > maxSize) this.#forget(folder, entry)
    }
  }

  list(): Known[] {
    return [...this.#folders.values()].map(({ known }) => known)
  }

  #open(folder: string): Entry<Known> {
    const known = this.#create(folder)
    return { known, endWatch: watchFolder?.(folder, (changes) => known.follow(changes)) }
  }

  #forget(folder: string, { endWatch, timer }: Entry<Known>): void {
    clearTimeout(timer)
    endWatch?.()
    this.#folders.delete(folder)
  }
}
