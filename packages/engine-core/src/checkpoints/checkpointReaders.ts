import { type CheckpointView, isRecord, type StoredCheckpoint } from '@loomdesk/engine-shared'
import type { EngineSessionRecord } from '../sessions/index.ts'

type Metadata = Readonly<Record<string, unknown>> | undefined

/** The checkpoints of a session that can be used, oldest first. */
export function readSessionCheckpointHistory({ metadata }: Pick<EngineSessionRecord, 'metadata'>): StoredCheckpoint[] {
  return listEntries(metadata).filter(({ runCount }) => runCount >= 0)
}

/** The checkpoints as they are stored, for a program that wrote them itself. Nothing where the newest is no whole one. */
export function readCheckpointMetadata(
  metadata: Metadata,
): { latest: StoredCheckpoint; history: StoredCheckpoint[] } | undefined {
  const { latest, history } = isRecord(metadata?.checkpoint) ? metadata.checkpoint : {}
  return isStored(latest) && Array.isArray(history) ? { latest, history: history.filter(isStored) } : undefined
}

function isStored(value: unknown): value is StoredCheckpoint {
  if (!isRecord(value)) return false
  const { ref, createdAt, runCount } = value
  return typeof ref === 'string' && typeof createdAt === 'number' && typeof runCount === 'number'
}

/** What others are shown of a session's checkpoints. Nothing for one that takes none and never has. */
export function readCheckpointSnapshot(metadata: Metadata): CheckpointView | undefined {
  const history = listEntries(metadata)
  const latest = history.at(-1)
  const isEnabled = metadata?.checkpointEnabled === true
  if (!isEnabled && !latest) return undefined
  return { ...(isEnabled && { enabled: true }), ...(latest && { latest }), history }
}

/** Metadata may come from other versions and other programs. */
function listEntries(metadata: Metadata): StoredCheckpoint[] {
  const { history } = isRecord(metadata?.checkpoint) ? metadata.checkpoint : {}
  return (Array.isArray(history) ? history : []).flatMap((entry: unknown) => {
    if (!isRecord(entry) || typeof entry.ref !== 'string') return []
    const { kind } = entry
    const [ref, createdAt, runCount] = [entry.ref.trim(), Number(entry.createdAt), Number(entry.runCount)]
    if (ref === '' || !Number.isFinite(createdAt) || !Number.isInteger(runCount)) return []
    return { ref, createdAt, runCount, ...((kind === 'commit' || kind === 'stash') && { kind }) }
  })
}
