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

/** Remembers the undo that is being done, so that one that was cut short can be finished. */
export class FileRewindJournal {
  readonly #path: string

  constructor(path: string) {
    this.#path = path
  }

  begin(record: RewindRecord): void {
    writeJsonAtomic(this.#path, record, undefined, { mode: 0o600 })
  }

  mark(phase: 'files' | 'conversation'): void {
    const record = this.pending()
    if (record) this.begin({ ...record, phase })
  }

  /** The undo is over, or was given up. */
  remove(): void {
    rmSync(this.#path, { force: true })
  }

  pending(): RewindRecord | undefined {
    const stored = readJsonFile(this.#path)
    return stored === undefined ? undefined : RewindRecord.parse(stored)
  }
}

export function readRunCount({ sessionId }: Pick<RewindRecord, 'sessionId'>): number | undefined {
  const [, digits] = /:(\d+)$/.exec(sessionId) ?? []
  return digits === undefined ? undefined : Number(digits)
}
