import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import {
  getCurrentProcessIdentity,
  hasErrorCode,
  isProcessOwnerAlive,
  readJsonFile,
  writeJsonAtomic,
} from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

const recordSchema = z.looseObject({
  pid: z.int().positive(),
  processIdentity: z.string().optional(),
  projectPath: z.string(),
  branch: z.string(),
})

const isUnfinishedCopy = (value: unknown): value is z.infer<typeof recordSchema> =>
  recordSchema.safeParse(value).success

interface CopyPlan {
  projectPath: string
  branch: string
}

/** Notes which copies are being made, so that one whose process dies meanwhile does not stay for ever. */
export class UnfinishedCopies {
  readonly #folder: string
  readonly #log: ServiceBase['log']

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#folder = join(dataDir, 'worktree-creations')
    this.#log = log
  }

  async whileMaking<T>({ projectPath, branch }: CopyPlan, make: () => Promise<T>): Promise<T> {
    const path = join(this.#folder, `${randomUUID()}.json`)
    mkdirSync(this.#folder, { recursive: true })
    writeJsonAtomic(path, { pid: process.pid, processIdentity: getCurrentProcessIdentity(), projectPath, branch })
    try {
      return await make()
    } finally {
      rmSync(path, { force: true })
    }
  }

  /**
   * Hands over the copies that dead processes have left, or only those on `branch`. Each is forgotten once it is removed.
   * When some cannot be removed, the others are all the same, and the first failure is thrown at the end.
   */
  async clear(remove: (copy: CopyPlan) => Promise<void>, branch?: string): Promise<void> {
    const failures: unknown[] = []
    for (const name of this.#list()) {
      const path = join(this.#folder, name)
      const record = readJsonFile(path, {
        validate: isUnfinishedCopy,
        onCorrupt: (corruption) => this.#log.error(corruption, 'A copy that was not finished cannot be cleared away'),
      })
      if (!record || (branch !== undefined && record.branch !== branch) || isProcessOwnerAlive(record)) continue
      try {
        await remove(record)
        rmSync(path, { force: true })
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length > 0) throw failures[0]
  }

  #list(): string[] {
    try {
      return readdirSync(this.#folder).filter((name) => name.endsWith('.json'))
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    }
  }
}
