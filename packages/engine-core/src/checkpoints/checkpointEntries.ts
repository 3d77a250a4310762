import type { ProviderMessage } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { opensTurn } from '../sessions/index.ts'

/** A checkpoint as the engine's metadata of the session keep it. */
const CheckpointEntry = z.object({
  /** Names it for git. */
  ref: z.string().trim().min(1),
  createdAt: z.number(),
  runCount: z.int().min(0),
  /** The files, as a commit without a parent. */
  kind: z.literal('commit').optional(),
  /** The message that was sent then. It is found again when the oldest messages have been removed. */
  messageId: z.string(),
  /** Where the session worked. Earlier versions have not noted it. */
  folder: z.string().optional(),
  /** The files as the agent had left them, when somebody had changed them by then. */
  left: z.string().optional(),
})
export type CheckpointEntry = z.infer<typeof CheckpointEntry>

/** Reads the checkpoints whose message is still there, oldest first, with the number of runs that come before it now. */
export function readCheckpoints(
  metadata: Readonly<Record<string, unknown>> | undefined,
  messages: readonly ProviderMessage[],
): CheckpointEntry[] {
  const runs = new Map(messages.filter(opensTurn).map(({ id }, index) => [id, index]))
  return readHistory(metadata).flatMap((entry) => {
    const runCount = runs.get(entry.messageId)
    return runCount === undefined ? [] : { ...entry, runCount }
  })
}

export function addCheckpoint(
  metadata: Readonly<Record<string, unknown>>,
  entry: CheckpointEntry,
): Record<string, unknown> {
  return {
    ...metadata,
    checkpointEnabled: true,
    checkpoint: { latest: entry, history: [...readHistory(metadata), entry] },
  }
}

/** The newest that is no later than a run. */
export function findCheckpointForRun(
  history: readonly CheckpointEntry[],
  runCount: number,
): CheckpointEntry | undefined {
  return history.findLast((entry) => entry.runCount <= runCount)
}

function readHistory(metadata: Readonly<Record<string, unknown>> | undefined): CheckpointEntry[] {
  const { data } = z.object({ history: z.array(z.unknown()) }).safeParse(metadata?.checkpoint)
  return (data?.history ?? []).flatMap((entry) => CheckpointEntry.safeParse(entry).data ?? [])
}
