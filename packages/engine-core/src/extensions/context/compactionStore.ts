import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { assertSafeSessionId, isRecord, type ProviderMessage } from '@loomdesk/engine-shared'
import { readJsonFile, withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { resolveSessionPath } from '../../sessions/index.ts'

const FORMAT_VERSION = 1

/** Up to where a session's agent has a summary in place of the messages. */
export interface CompactionBoundaryInput extends BoundaryIds {
  sessionId: string
  /** The same for each attempt at one compaction. */
  idempotencyKey: string
  tokensBefore: number
  tokensAfter: number
}

interface BoundaryIds {
  truncatedThroughMessageId: string | null
  retainedFromMessageId: string | null
}

interface CompactionBoundaryRecord extends CompactionBoundaryInput {
  version: typeof FORMAT_VERSION
  /** 0 for the session's first compaction. */
  revision: number
  /** Milliseconds since the epoch. */
  createdAt: number
}

/** Keeps the latest boundary of each session beside its transcript. */
export class CompactionStore {
  readonly #sessionsDir: string

  constructor({ sessionsDir }: { sessionsDir: string }) {
    this.#sessionsDir = sessionsDir
  }

  /** Nothing for a session that was never summed up. */
  async get(sessionId: string): Promise<CompactionBoundaryRecord | undefined> {
    const path = this.path(sessionId)
    return withFileLock(path, () => readJsonFile(path, { validate: isBoundaryRecord }))
  }

  /** Answers what is stored now. A repeated attempt changes nothing. */
  async commit(input: CompactionBoundaryInput): Promise<CompactionBoundaryRecord> {
    const path = this.path(input.sessionId)
    return withFileLock(path, () => {
      const stored = readJsonFile(path, { validate: isBoundaryRecord })
      if (stored?.idempotencyKey === input.idempotencyKey) return stored
      const revision = stored ? stored.revision + 1 : 0
      const record: CompactionBoundaryRecord = { ...input, version: FORMAT_VERSION, revision, createdAt: Date.now() }
      writeFileAtomic(path, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o600 })
      return record
    })
  }

  path(sessionId: string): string {
    const name = `${assertSafeSessionId(sessionId)}.compaction.json`
    const path = resolveSessionPath(this.#sessionsDir, sessionId, name)
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    return path
  }
}

/** Where the messages end that left the agent's context, and where those begin that stayed. */
export function resolveBoundaryIds(before: readonly ProviderMessage[], after: readonly ProviderMessage[]): BoundaryIds {
  const places = new Map(before.flatMap(({ id }, index) => (id ? [[id, index] as const] : [])))
  const place = after.map(({ id }) => places.get(id ?? '')).find((found) => found !== undefined)
  if (place === undefined) return { truncatedThroughMessageId: null, retainedFromMessageId: null }
  return {
    truncatedThroughMessageId: before[place - 1]?.id ?? null,
    retainedFromMessageId: before[place]?.id ?? null,
  }
}

function isBoundaryRecord(value: unknown): value is CompactionBoundaryRecord {
  return isRecord(value) && typeof value.idempotencyKey === 'string' && Number.isSafeInteger(value.revision)
}
