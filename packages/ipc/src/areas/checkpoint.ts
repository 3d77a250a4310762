import type { CheckpointSummary, PendingRewind, RewindReport } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

export type { CheckpointSummary, RewindReport } from '@loomdesk/engine-shared/browser'

const CheckpointInput = SessionInput.extend({ checkpointRunCount: z.int().min(0) })

const reading = { permission: LOCAL, remote: ofSession('read') }
const changing = { permission: LOCAL, remote: ofSession('write') }

export const checkpointChannels = {
  /** Oldest first. */
  'checkpoint:list': channel(reading, SessionInput).answers<CheckpointSummary[]>(),
  /** Puts the files back alone. The conversation stays. */
  'checkpoint:restore': channel(changing, CheckpointInput).answers<void>(),
} satisfies ChannelArea<'checkpoint'>

export const rewindChannels = {
  /** What an undo would take back. */
  'rewind:preview': channel(reading, CheckpointInput).answers<RewindReport>(),
  /** Takes back what came after a checkpoint, in the files and in the conversation. */
  'rewind:apply': channel(changing, CheckpointInput).answers<RewindReport>(),
  /** Whether an undo was cut short. */
  'rewind:pendingCheck': channel(reading, SessionInput).answers<PendingRewind>(),
  'rewind:resolvePending': channel(
    changing,
    SessionInput.extend({ action: z.enum(['resume', 'discard']) }),
  ).answers<RewindReport | null>(),
} satisfies ChannelArea<'rewind'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof checkpointChannels>, Contracts<typeof rewindChannels> {}
}
