import { join } from 'node:path'
import type { PermissionCode } from '@loomdesk/access'
import { isRecord } from '@loomdesk/engine-shared'
import { type FileDamage, StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

/** One check of a permission. */
export interface AccessLogEntry {
  /** When, as ISO 8601. */
  at: string
  permission: PermissionCode
  sessionId: string | null
  allowed: boolean
  actorId: string | null
  role: string | null
  organizationId: string | null
}

const AccessLogFile = z.looseObject({ entries: z.array(z.custom<AccessLogEntry>(isRecord)) })

const MAX_ENTRIES = 1000

type Needs = Pick<ServiceBase, 'dataDir' | 'log' | 'now'>

/** Keeps the last permission checks in `access-log.json`, the oldest first. */
export class AccessLog {
  readonly #path: string
  readonly #base: Needs
  readonly #unwritten: AccessLogEntry[] = []
  #lastWrite = Promise.resolve()

  constructor(base: Needs) {
    this.#path = join(base.dataDir, 'access-log.json')
    this.#base = base
  }

  /**
   * Never fails: on a full disk the person must still be able to delete things. Calls end in their order, for what waits for
   * them has to go on in the same one.
   */
  record(check: Omit<AccessLogEntry, 'at'>): Promise<void> {
    this.#unwritten.push({ at: new Date(this.#base.now()).toISOString(), ...check })
    this.#lastWrite = this.#lastWrite.then(() => this.#write(this.#unwritten.splice(0)))
    return this.#lastWrite
  }

  async #write(added: readonly AccessLogEntry[]): Promise<void> {
    if (added.length === 0) return
    const { log } = this.#base
    try {
      const file = this.#open((damage) => log.error(damage, 'The access log is unreadable; a new one begins'))
      await file.change(({ entries, ...rest }) => ({ ...rest, entries: [...entries, ...added].slice(-MAX_ENTRIES) }))
    } catch (error) {
      log.error({ err: error, checks: added }, 'Permission checks could not be recorded')
    }
  }

  /** The oldest first. Fails when the file is damaged: an empty list would say that nobody was ever checked. */
  readAccessLog(): AccessLogEntry[] {
    const file = this.#open(({ error }) => {
      const fault =
        error instanceof SyntaxError
          ? `no es JSON válido (${this.#path}): ${error.message}`
          : `tiene una forma inesperada (${this.#path})`
      throw new Error(`El historial de permisos ${fault}`, { cause: error })
    })
    return file.read().entries
  }

  #open(onDamage: (damage: FileDamage) => void): StoredFile<z.infer<typeof AccessLogFile>> {
    return new StoredFile(this.#path, { schema: AccessLogFile, empty: { entries: [] }, onDamage })
  }
}
