import { rmSync } from 'node:fs'
import { readJsonFile, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

/** What one undo does. */
const RewindPlan = z.object({
  /** The files as they were, as git names them. */
  before: z.string(),
  /** The files as they are to be. */
  target: z.string(),
  /** The first message that goes. */
  messageId: z.string(),
  /** The files as the agent had left them then. What differs from them is the person's. */
  left: z.string().optional(),
  /** When the first turn began that is taken back. */
  since: z.number().optional(),
})
export type RewindPlan = z.infer<typeof RewindPlan>

const RewindRecord = z.object({
  /** The run that is gone back to: "run:<session id>:<number>". */
  sessionId: z.string(),
  startedAt: z.number(),
  phase: z.string(),
  plan: RewindPlan.optional(),
})
type RewindRecord = z.infer<typeof RewindRecord>

type RewindPhase = 'files' | 'conversation'

/** Follows an undo. */
export interface RewindJournal {
  begin(record: RewindRecord): void
  mark(phase: RewindPhase): void
  /** The undo is done. */
  commit(): void
  /** It was given up. */
  rollback(): void
}

/** Remembers the undo that is being done, so that one that was cut short can be finished. */
export class FileRewindJournal implements RewindJournal {
  readonly #path: string

  constructor(path: string) {
    this.#path = path
  }

  begin(record: RewindRecord): void {
    writeJsonAtomic(this.#path, record, undefined, { mode: 0o600 })
  }

  mark(phase: RewindPhase): void {
    const record = this.pending()
    if (record) this.begin({ ...record, phase })
  }

  commit(): void {
    rmSync(this.#path, { force: true })
  }

  rollback(): void {
    this.commit()
  }

  pending(): RewindRecord | undefined {
    const stored = readJsonFile(this.#path)
    return stored === undefined ? undefined : RewindRecord.parse(stored)
  }
}

/** For a program that follows an undo by itself. One that is cut short cannot be finished then. */
export class InMemoryRewindJournal implements RewindJournal {
  record: RewindRecord | undefined
  committed = false
  rolledBack = false

  begin(record: RewindRecord): void {
    this.record = { ...record }
  }

  mark(phase: RewindPhase): void {
    if (!this.record) throw new Error('Rewind journal was not started')
    this.record = { ...this.record, phase }
  }

  commit(): void {
    this.committed = true
  }

  rollback(): void {
    this.rolledBack = true
  }
}

export function readRunCount({ sessionId }: Pick<RewindRecord, 'sessionId'>): number | undefined {
  const [, digits] = /:(\d+)$/.exec(sessionId) ?? []
  return digits === undefined ? undefined : Number(digits)
}
