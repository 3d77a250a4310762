import { existsSync, rmdirSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  assertSafeSessionId,
  type ProviderMessage,
  SessionNotFoundError,
  withoutUndefined,
} from '@loomdesk/engine-shared'
import { readJsonFile, withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { resolveSessionPath } from '../../sessions/index.ts'
import {
  type ContinuityRecord,
  type ContinuitySections,
  createContinuityRecord,
  normalizeContinuityRecord,
  SessionContinuityError,
} from './continuityRecord.ts'

interface SessionContinuityStoreOptions {
  sessionsDir: string
  now: () => string
  /** What becomes of an account that is archived. It stays unless told otherwise. */
  archivePolicy?: 'delete' | 'preserve'
}

type ContinuityInput = Partial<
  Pick<ContinuityRecord, 'coveredMessageId' | 'extractionStatus' | 'tokenEstimate'> & {
    sections: Partial<ContinuitySections>
  }
>

/** Keeps the continuity record of each session beside its transcript, with which it is deleted. */
export class SessionContinuityStore {
  readonly #sessionsDir: string
  readonly #now: () => string
  readonly #archivePolicy: SessionContinuityStoreOptions['archivePolicy']

  constructor({ sessionsDir, now, archivePolicy = 'preserve' }: SessionContinuityStoreOptions) {
    this.#sessionsDir = sessionsDir
    this.#now = now
    this.#archivePolicy = archivePolicy
  }

  /** Fails for a record that is damaged or belongs to another version. */
  get(sessionId: string): ContinuityRecord | undefined {
    const stored = readJsonFile(this.#locate(sessionId))
    return stored === undefined ? undefined : normalizeContinuityRecord(stored)
  }

  /** Begins an account. Fails where there is one. */
  create(sessionId: string, input: ContinuityInput = {}): Promise<ContinuityRecord> {
    return this.#edit(sessionId, (stored, now) => {
      if (stored) throw new SessionContinuityError(`Continuity already exists for "${sessionId}".`)
      return lay(input, createContinuityRecord(sessionId, now), now)
    })
  }

  /** Changes what the input names. Fails where there is no account, and for an archived one. */
  update(sessionId: string, input: ContinuityInput): Promise<ContinuityRecord> {
    return this.#edit(sessionId, (stored, now) => lay(input, renew(requireActive(sessionId, stored), now), now))
  }

  /** Keeps the account from being told to the agent until there is a new one. */
  markStale(sessionId: string): Promise<ContinuityRecord> {
    return this.update(sessionId, { extractionStatus: 'stale' })
  }

  /** Answers nothing where there is no account any more. */
  async archive(sessionId: string): Promise<ContinuityRecord | undefined> {
    if (this.#archivePolicy === 'delete') {
      await this.delete(sessionId)
      return undefined
    }
    if (!this.get(sessionId)) return undefined
    return this.#edit(sessionId, (stored, now) => {
      const record = renew(requireStored(sessionId, stored), now)
      return { ...record, state: 'archived', timestamps: { ...record.timestamps, archivedAt: now } }
    })
  }

  /** Also for a session that is gone. Answers whether there was an account. */
  async delete(sessionId: string): Promise<boolean> {
    const path = this.#locate(sessionId)
    if (!existsSync(path)) return false
    await withFileLock(path, () => rmSync(path, { force: true }))
    try {
      rmdirSync(dirname(path))
    } catch {
      // Other files of the session are left.
    }
    return true
  }

  /** Makes the record where there is none. Answers nothing where nothing is kept any more. */
  markExtraction(
    sessionId: string,
    extractionStatus: 'pending' | 'failed' | 'complete',
  ): Promise<ContinuityRecord | undefined> {
    return this.#change(sessionId, (record) => ({ ...record, extractionStatus }))
  }

  /** Puts a new account in the place of the old one. */
  rebuild(
    sessionId: string,
    input: { coveredMessageId: string; sections: ContinuitySections; tokenEstimate: number },
  ): Promise<ContinuityRecord | undefined> {
    return this.#change(sessionId, (record, now) => ({
      ...record,
      ...input,
      timestamps: { createdAt: record.timestamps.createdAt, updatedAt: now, extractedAt: now },
      extractionStatus: 'complete',
    }))
  }

  /** Forgets an account that tells of more than is left of the conversation. */
  cut(sessionId: string, messages: readonly ProviderMessage[]): void {
    const path = this.#locate(sessionId)
    const covered = this.get(sessionId)?.coveredMessageId
    if (covered && !messages.some(({ id }) => id === covered)) rmSync(path, { force: true })
  }

  /** Every change raises the revision by one. Nothing is written for a session that is deleted meanwhile. */
  async #change(
    sessionId: string,
    change: (record: ContinuityRecord, now: string) => ContinuityRecord,
  ): Promise<ContinuityRecord | undefined> {
    const path = this.#locate(sessionId)
    if (!existsSync(dirname(path))) return undefined
    return withFileLock(path, () => {
      const now = this.#now()
      const stored = this.get(sessionId)
      if (stored?.state === 'archived') return undefined
      return this.#write(path, change(stored ? renew(stored, now) : createContinuityRecord(sessionId, now), now))
    })
  }

  async #edit(
    sessionId: string,
    change: (stored: ContinuityRecord | undefined, now: string) => ContinuityRecord,
  ): Promise<ContinuityRecord> {
    const path = this.#locate(sessionId)
    if (!existsSync(dirname(path))) throw new SessionNotFoundError(sessionId)
    return withFileLock(path, () => this.#write(path, change(this.get(sessionId), this.#now())))
  }

  #write(path: string, changed: ContinuityRecord): ContinuityRecord {
    const record = normalizeContinuityRecord(changed)
    writeFileAtomic(path, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o600 })
    return record
  }

  #locate(sessionId: string): string {
    const name = `${assertSafeSessionId(sessionId)}.continuity.json`
    return resolveSessionPath(this.#sessionsDir, sessionId, name)
  }
}

function requireStored(sessionId: string, stored: ContinuityRecord | undefined): ContinuityRecord {
  if (stored) return stored
  throw new SessionContinuityError(`Continuity does not exist for "${sessionId}".`)
}

function requireActive(sessionId: string, stored: ContinuityRecord | undefined): ContinuityRecord {
  const record = requireStored(sessionId, stored)
  if (record.state === 'active') return record
  throw new SessionContinuityError(`Continuity of "${sessionId}" is archived.`)
}

function renew(record: ContinuityRecord, now: string): ContinuityRecord {
  return { ...record, revision: record.revision + 1, timestamps: { ...record.timestamps, updatedAt: now } }
}

/** Lays what a caller has given over a record. */
function lay({ sections, coveredMessageId, ...input }: ContinuityInput, record: ContinuityRecord, now: string) {
  const { extractionStatus } = input
  return {
    ...record,
    ...withoutUndefined(input),
    coveredMessageId: coveredMessageId ?? record.coveredMessageId,
    sections: { ...record.sections, ...withoutUndefined(sections ?? {}) },
    timestamps: {
      ...record.timestamps,
      ...(extractionStatus === 'complete' && { extractedAt: now }),
      ...(extractionStatus === 'stale' && { staleAt: now }),
    },
  }
}
