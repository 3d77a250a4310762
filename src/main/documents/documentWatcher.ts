import { isPathInside } from '@loomdesk/engine-shared'
import type { DocumentLibrary, DocumentsChange } from '@loomdesk/ipc/areas/documents'
import { watchFolder } from '../watch/index.ts'

/** A program that saves, or an agent at work, changes several files at a time. */
const QUIET_MS = 120
/** People look at a few libraries at a time, and one that is shown is asked about again with each change. */
const MAX_WATCHED = 40

interface Watched {
  library: DocumentLibrary
  root: string
  stop(): void
  timer?: NodeJS.Timeout
}

/** Tells once changes in a library have come to rest, also in folders that git ignores. */
export class DocumentWatcher {
  readonly #onChanged: (change: DocumentsChange) => void
  /** By the library, the one that was asked about last at the end. */
  readonly #watched = new Map<string, Watched>()

  constructor(onChanged: (change: DocumentsChange) => void) {
    this.#onChanged = onChanged
  }

  /** Watches the library's folder, which need not be there yet. */
  watch(library: DocumentLibrary, root: string): void {
    const key = JSON.stringify(library)
    const known = this.#watched.get(key)
    this.#watched.delete(key)
    if (known?.root === root) {
      this.#watched.set(key, known)
      return
    }
    if (known) close(known)
    const watched: Watched = { library, root, stop: () => {} }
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
   * For what the application itself has changed: a library begins with its first file, which nobody can watch before. Without
   * a path, all may have changed.
   */
  note(realPath?: string): void {
    for (const watched of this.#watched.values()) {
      if (realPath === undefined || isPathInside(watched.root, realPath)) this.#await(watched)
    }
  }

  closeProject(projectId: string): void {
    for (const [key, { library }] of this.#watched) {
      if (library.projectFilesId === projectId || library.projectId === projectId) this.#end(key)
    }
  }

  closeLinkedFolder(linkedFolderId: string): void {
    for (const [key, { library }] of this.#watched) if (library.linkedFolderId === linkedFolderId) this.#end(key)
  }

  closeAll(): void {
    for (const key of this.#watched.keys()) this.#end(key)
  }

  #await(watched: Watched, path?: string): void {
    clearTimeout(watched.timer)
    watched.timer = setTimeout(() => this.#onChanged({ ...watched.library, ...(path && { path }) }), QUIET_MS)
  }

  #end(key: string): void {
    const watched = this.#watched.get(key)
    this.#watched.delete(key)
    if (watched) close(watched)
  }
}

function close({ stop, timer }: Watched): void {
  clearTimeout(timer)
  stop()
}
