import { existsSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { assertSafeSessionId, type ProviderMessage } from '@loomdesk/engine-shared'
import { readJsonFile, withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { resolveSessionPath } from '../../sessions/index.ts'
import {
  type ContinuityRecord,
  type ContinuitySections,
  createContinuityRecord,
  normalizeContinuityRecord,
} from './continuityRecord.ts'

/** Keeps what each session has come to beside its transcript, and goes with it. */
export class SessionContinuityStore {
  readonly #sessionsDir: string
  readonly #now: () => string

  constructor({ sessionsDir, now }: { sessionsDir: string; now: () => string }) {
    this.#sessionsDir = sessionsDir
    this.#now = now
  }

  /** Fails for a record that is damaged or belongs to another version. */
  get(sessionId: string): ContinuityRecord | undefined {
    const stored = readJsonFile(this.#locate(sessionId))
    return stored === undefined ? undefined : normalizeContinuityRecord(stored)
  }

  /** Makes the record where there is none. */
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
      const base = stored
        ? { ...stored, revision: stored.revision + 1, timestamps: { ...stored.timestamps, updatedAt: now } }
        : createContinuityRecord(sessionId, now)
      const record = normalizeContinuityRecord(change(base, now))
      writeFileAtomic(path, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o600 })
      return record
    })
  }

  #locate(sessionId: string): string {
    const name = `${assertSafeSessionId(sessionId)}.continuity.json`
    return resolveSessionPath(this.#sessionsDir, sessionId, name)
  }
}
