import { randomUUID } from 'node:crypto'
import { withFileLockSync } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { Logger } from '../../platform/index.ts'
import { readDurableRecord, type RecordSchema, writeDurableRecord } from '../durableRecord.ts'

export const ownerSchema = z.object({
  pid: z.int().positive(),
  /** Tells the process from a later one with the same id. */
  processIdentity: z.string().min(1),
  token: z.string().min(1),
})

/** One registry in one process, or one cleanup that it runs. */
export type SurfaceOwner = z.infer<typeof ownerSchema>

/** "legacy": from before the registry, so there may be surfaces that stand nowhere. */
export const registrationSchema = z.enum(['current', 'legacy'])

/** What the parts of one registry share. */
export interface SurfaceContext {
  folder: string
  log: Pick<Logger, 'error'>
  /** Only the desktop can clear what browsers have stored, and so vouch for sessions from before the registry. */
  hostKind: 'desktop' | 'headless'
  owner: SurfaceOwner
  ownerIsAlive(owner: SurfaceOwner): boolean
  /** How long another process may take to let go of a session. */
  requestTimeoutMs: number
  /** Throws when no process has initialised the registry on this data. */
  requireActive(): void
}

export function newClaim({ owner }: SurfaceContext): SurfaceOwner {
  return { ...owner, token: randomUUID() }
}

export function isOwnedByOther(context: SurfaceContext, owner: SurfaceOwner | undefined): owner is SurfaceOwner {
  return owner !== undefined && owner.token !== context.owner.token && context.ownerIsAlive(owner)
}

/**
 * Replaces a record by what `change` answers, under the record's lock. The same object, or nothing, means that nothing
 * changes. When `change` throws or the record is damaged, nothing is written.
 */
export function changeRecord<T>(
  path: string,
  name: string,
  schema: RecordSchema<T>,
  change: (record: T | undefined) => T | undefined,
): void {
  withFileLockSync(path, () => {
    const record = readDurableRecord(path, name, schema)
    const next = change(record)
    if (next && next !== record) writeDurableRecord(path, next)
  })
}
