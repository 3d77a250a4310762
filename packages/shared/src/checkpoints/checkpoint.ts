/** The files of a session's folder as they were when a message was sent. */
export interface CheckpointSummary {
  /** How many runs of the agent came before it. */
  runCount: number
  /** Names it in the repository. */
  ref: string
  createdAt: number
  /** Where in the transcript its last run began. */
  messageIndex?: number
  /** The beginning of the message that came after it. */
  nextMessage: string
  /** Set when the application itself went on: the key of the text that tells of it. */
  label?: string
}

export interface RewindReport {
  messagesRemoved: number
  /** Relative to the session's folder. */
  filesRestored: string[]
  /** Those that only the person has changed, between the turns. An undo leaves them, a restore does not. */
  filesKept?: string[]
  /** Those of `filesRestored` that hold changes of the person as well, which go with them. */
  filesShared?: string[]
  /**
   * Those that git ignores and agents have edited: what an undo puts back, and what somebody has changed since. What commands
   * did to such files nobody knows. A restore leaves them all.
   */
  ignoredFiles?: { restored: string[]; kept: string[] }
  /** Changed files of more than 50 MB that are not committed. Nobody knows how they were, so they stay. */
  filesTooLarge?: string[]
  /** Why it cannot be done now. "workspace_dirty": somebody has changed files since the last turn. */
  blockedReasons: 'workspace_dirty'[]
}

/** A file of a session's folder that is no longer as it was at a checkpoint. */
export interface WorkspaceDiffEntry {
  /** Absolute. */
  filePath: string
  /** Relative to the session's folder. */
  relativePath: string
  change: 'added' | 'deleted' | 'modified'
  leftExists: boolean
  rightExists: boolean
  /** The text at the checkpoint. Empty where there was no file. */
  leftContent: string
  /** The text now. */
  rightContent: string
  /** Why neither text is here. Whoever wrote the empty ones into the file would lose it. */
  leftOut?: 'binary' | 'large'
}

export type PendingRewind = { pending: false } | { pending: true; runCount?: number; startedAt: number }
