import { execFileSync } from 'node:child_process'
import { appendFileSync, cpSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/** A small disk that can be filled. */
export class SmallDisk {
  isFull = false
  readonly #folder: string
  readonly #filler: string

  /** Mounts a small disk over a folder, with a copy of its files. Undefined where this process may not mount one. */
  static mount(folder: string, megabytes = 8): SmallDisk | undefined {
    mkdirSync(folder, { recursive: true })
    const hidden = `${folder}-hidden`
    cpSync(folder, hidden, { recursive: true })
    try {
      execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${megabytes}m,mode=700`, 'tmpfs', folder], { stdio: 'ignore' })
      cpSync(hidden, folder, { recursive: true })
      return new SmallDisk(folder)
    } catch {
      return undefined
    } finally {
      rmSync(hidden, { recursive: true })
    }
  }

  private constructor(folder: string) {
    this.#folder = folder
    this.#filler = join(folder, 'filler')
  }

  /** Leaves not a single byte. */
  fill(): void {
    this.isFull = true
    for (const size of [64 * 1024, 1024, 1]) {
      try {
        while (true) appendFileSync(this.#filler, Buffer.alloc(size))
      } catch (error) {
        if (!hasErrorCode(error, 'ENOSPC')) throw error
      }
    }
  }

  free(): void {
    rmSync(this.#filler, { force: true })
    this.isFull = false
  }

  unmount(): void {
    execFileSync('umount', ['--lazy', this.#folder])
  }
}
