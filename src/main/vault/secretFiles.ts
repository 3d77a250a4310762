import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { processExists } from '@loomdesk/engine-shared/storage'

const PREFIX = 'loom-secret-'

/** The folders of commands that this process is running. */
const inUse = new Set<string>()

/** Files of one command, which nobody else on this machine can read. */
export class SecretFiles {
  #folder: string | undefined

  /** Answers the path. Programs refuse keys without their last line feed, so the value is written as it is. */
  write(name: string, value: string): string {
    this.#folder ??= mkdtempSync(join(tmpdir(), `${PREFIX}${process.pid}-`))
    inUse.add(this.#folder)
    const path = join(this.#folder, name)
    writeFileSync(path, value, { mode: 0o600, flag: 'wx' })
    return path
  }

  remove(): void {
    if (this.#folder === undefined) return
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 3 })
    inUse.delete(this.#folder)
  }
}

interface SweepOptions {
  baseDir?: string
  pid?: number
  isAlive?(pid: number): boolean
}

/** Removes what killed processes have left. One of them may have had the id of this one. Answers how much that was. */
export function sweepSecretFiles({
  baseDir = tmpdir(),
  pid = process.pid,
  isAlive = processExists,
}: SweepOptions = {}): number {
  const left = readdirSync(baseDir).filter((name) => {
    if (!name.startsWith(PREFIX) || inUse.has(join(baseDir, name))) return false
    const owner = Number(/^(\d+)-/.exec(name.slice(PREFIX.length))?.[1] ?? pid)
    return owner === pid || !isAlive(owner)
  })
  return left.filter((name) => {
    try {
      rmSync(join(baseDir, name), { recursive: true, force: true })
      return true
    } catch {
      // The folder belongs to another user.
      return false
    }
  }).length
}
