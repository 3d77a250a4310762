/*
 * Keeps a JSON list in the data folder of which secret was used when, and condenses it by secret
 * id into the last use and a count. Recording adds uses and drops those older than a day in the
 * same file change, so the list cannot grow past a day's worth. Reading makes the same cut in
 * memory and writes nothing back.
 */
import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

const DAY_MS = 24 * 60 * 60 * 1000

const Uses = z.array(z.looseObject({ id: z.string(), at: z.iso.datetime(), sessionId: z.string().optional() }))

export interface SecretUse {
  lastUsedAt: string
  usesLast24h: number
}

/** When agents used which secret, for one day. */
export class SecretUsage {
  readonly #file: StoredFile<z.output<typeof Uses>>
  readonly #log: ServiceBase['log']
  readonly #now: () => number

  constructor({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#file = new StoredFile(join(dataDir, 'vault-usage.json'), {
      schema: Uses,
      empty: [],
      mode: 0o600,
      onDamage: ({ error, preservedPath }) =>
        log.warn({ err: error, preservedPath }, 'vault: registro de usos ilegible, se empieza vacío'),
    })
    this.#log = log
    this.#now = now
  }

  /** The last uses by the secret's id. Where the file cannot be read, or is one of a newer version, no use is known. */
  read(): ReadonlyMap<string, SecretUse> {
    const uses = new Map<string, SecretUse>()
    for (const { id, at } of this.#prune(this.#readFile())) {
      const { lastUsedAt = at, usesLast24h = 0 } = uses.get(id) ?? {}
      // The later time wins, so the order of the list does not matter. The first use of an id is
      // compared with itself.
      uses.set(id, { lastUsedAt: at > lastUsedAt ? at : lastUsedAt, usesLast24h: usesLast24h + 1 })
    }
    return uses
  }

  /**
   * The ids of one call share one time, and an id given twice counts as two uses.
   */
  async record(ids: readonly string[], sessionId?: string): Promise<void> {
    const at = new Date(this.#now()).toISOString()
    await this.#file.change((uses) => [
      ...this.#prune(uses),
      ...ids.map((id) => ({ id, at, ...(sessionId !== undefined && { sessionId }) })),
    ])
  }

  #readFile(): z.output<typeof Uses> {
    try {
      return this.#file.read()
    } catch (error) {
      this.#log.warn({ err: error }, 'The uses of secrets cannot be read')
      return []
    }
  }

  #prune<Use extends { at: string }>(uses: readonly Use[]): Use[] {
    // `record` writes UTC text of one fixed width, so comparing text compares times. A use exactly
    // 24 hours old still counts.
    const oldest = new Date(this.#now() - DAY_MS).toISOString()
    return uses.filter(({ at }) => at >= oldest)
  }
}
