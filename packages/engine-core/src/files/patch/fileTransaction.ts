import { lstatSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import {
  createFlushedFile,
  hasErrorCode,
  removeQuietly,
  temporaryPath,
  writeFileAtomicPreservingMode,
} from '@loomdesk/engine-shared/storage'

/** Changes to a person's files of which all stay or none. Folders that were made for new files may stay. */
export class FileTransaction {
  readonly #undo: { path: string; run: () => void }[] = []
  /** Removed files, under another name until nothing can fail any more. */
  readonly #removed: string[] = []

  /** Fails when the file exists. */
  create(path: string, contents: Uint8Array, mode?: number): void {
    mkdirSync(dirname(path), { recursive: true })
    createFlushedFile(path, contents, mode)
    this.#undo.push({ path, run: () => rmSync(path) })
  }

  rewrite(path: string, contents: Uint8Array): void {
    const previous = readFileSync(path)
    writeFileAtomicPreservingMode(path, contents)
    this.#undo.push({ path, run: () => writeFileAtomicPreservingMode(path, previous) })
  }

  /** Removes a link, not what it leads to. */
  remove(path: string): void {
    const aside = temporaryPath(path)
    try {
      renameSync(path, aside)
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return
      throw error
    }
    this.#removed.push(aside)
    this.#undo.push({ path, run: () => renameSync(aside, path) })
  }

  /** Gives a file another spelling of its own name, on a disk that ignores letter case. */
  respell(path: string, spelling: string): void {
    if ([path, spelling].some((name) => lstatSync(name).isSymbolicLink())) return
    renameSync(path, spelling)
    this.#undo.push({ path, run: () => renameSync(spelling, path) })
  }

  commit(): void {
    for (const path of this.#removed) removeQuietly(path)
  }

  /** Puts everything back, and throws the reason for it. */
  rollBack(cause: unknown): never {
    const lost: string[] = []
    for (const { path, run } of this.#undo.toReversed()) {
      try {
        run()
      } catch {
        lost.push(path)
      }
    }
    if (lost.length === 0) throw cause
    throw new Error(`${formatError(cause)} These files could not be put back: ${lost.join(', ')}`, { cause })
  }
}
