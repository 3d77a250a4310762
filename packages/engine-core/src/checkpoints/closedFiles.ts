import type { Stats } from 'node:fs'
import { chmod, lstat, mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readJsonFile, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

const READ_BY_OTHERS = 0o004

const Modes = z.record(z.string(), z.number())

/**
 * Knows which files of a folder not everybody may read, such as keys: git keeps no such modes. One that is gone or was
 * replaced stays known, since an undo may bring it back.
 */
export class ClosedFiles {
  readonly #folder: string
  readonly #storePath: string

  constructor(folder: string, storePath: string) {
    this.#folder = folder
    this.#storePath = storePath
  }

  /** Nothing before the first `note`. */
  read(): Readonly<Record<string, number>> | undefined {
    const stored = readJsonFile(this.#storePath)
    return stored === undefined ? undefined : Modes.parse(stored)
  }

  /** Adds to what was known those of some files that are closed now. */
  note(known: Readonly<Record<string, number>>, files: readonly { path: string; found: Stats | undefined }[]): void {
    const closed = files.flatMap(({ path, found }) =>
      found?.isFile() && (found.mode & READ_BY_OTHERS) === 0 ? [[path, found.mode & 0o777] as const] : [],
    )
    const modes = { ...known, ...Object.fromEntries(closed) }
    if (!isDeepStrictEqual(modes, this.read())) writeJsonAtomic(this.#storePath, modes, undefined, { mode: 0o600 })
  }

  /** Runs `write`, which creates files that only their owner may read, and then gives the files their known modes back. */
  async whileWriting(paths: readonly string[], write: () => Promise<unknown>): Promise<void> {
    // Folders that `write` has to make would be closed as well.
    for (const path of paths) await mkdir(dirname(join(this.#folder, path)), { recursive: true }).catch(() => {})
    await write()
    const modes = this.read() ?? {}
    for (const path of paths) {
      const file = join(this.#folder, path)
      const found = await lstat(file).catch(() => undefined)
      if (!found?.isFile()) continue
      const mode = found.mode | ((modes[path] ?? 0) & (found.mode & 0o100 ? 0o077 : 0o066))
      if (mode !== found.mode) await chmod(file, mode)
    }
  }
}
