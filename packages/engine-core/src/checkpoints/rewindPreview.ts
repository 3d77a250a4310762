import { createHash } from 'node:crypto'
import type {
  ProviderMessage,
  RewindEffects,
  RewindReport,
  StoredCheckpoint,
  WorkspaceDiffEntry,
} from '@loomdesk/engine-shared'

/** All that an undo would do, for a program that judges it before it lets it happen. */
export interface RewindPreview extends RewindReport {
  checkpoint: StoredCheckpoint
  target: {
    /** Of the last run that stays: "run:<session id>:<number>". */
    runId: string
    /** The first message that goes, and where it stands. */
    messageId: string
    messageIndex: number
  }
  workspace: {
    /** Where the files of its repository lie. */
    root: string
    /** Absent before the first commit. */
    currentHead?: string
    /** What somebody has changed since the last turn. */
    dirtyPaths: string[]
    /** The files that would be put back. */
    diffs: WorkspaceDiffEntry[]
  }
  transcript: {
    currentMessageCount: number
    targetMessageCount: number
    /** Of the conversation as it is. It differs after each change. */
    digest: string
  }
  effects: RewindEffects
}

export function nameRun(sessionId: string, runCount: number): string {
  return `run:${sessionId}:${runCount}`
}

export function describeTranscript(
  messages: readonly ProviderMessage[],
  messagesRemoved: number,
): RewindPreview['transcript'] {
  return {
    currentMessageCount: messages.length,
    targetMessageCount: messages.length - messagesRemoved,
    digest: createHash('sha256').update(JSON.stringify(messages)).digest('hex'),
  }
}
