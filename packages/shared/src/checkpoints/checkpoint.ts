import type { LabelValues } from '../messages/agentMessage.ts'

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
  labelValues?: LabelValues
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
   * Files that git ignores and agents have edited: those that an undo puts back, and those that somebody has changed since.
   * What commands did to such files is not recorded. A restore leaves them all.
   */
  ignoredFiles?: { restored: string[]; kept: string[] }
  /** Changed files of more than 50 MB that are not committed. Nobody knows how they were, so they stay. */
  filesTooLarge?: string[]
  /**
   * Why it cannot be done now. "workspace_dirty": somebody has changed files since the last turn.
   * "team_memory_decision_required": the caller has to say what becomes of what the team has learnt since.
   */
  blockedReasons: ('team_memory_decision_required' | 'workspace_dirty')[]
  /** Only for a caller that has handed in a `RewindState`. */
  effects?: RewindEffects
}

/** What a program keeps of a session, and an undo makes invalid. */
export interface RewindState {
  runs?: readonly RewindItem[]
  tools?: readonly RewindItem[]
  approvals?: readonly RewindItem[]
  queue?: readonly RewindItem[]
  artifacts?: readonly RewindItem[]
  plans?: readonly RewindItem[]
  tasks?: readonly RewindItem[]
  teamMemory?: readonly RewindItem[]
  /** The session's account of itself, and the last run that it covers. */
  sessionContinuity?: { coveredRunCount?: number }
}

export interface RewindItem {
  id: string
  /** Of the turn that has brought it, from 1 on. What has none is older than all. */
  runCount?: number
}

/** The ids of what comes from turns that are taken back, and what becomes of what is remembered. */
export interface RewindEffects {
  runsInvalidated: string[]
  toolsInvalidated: string[]
  approvalsInvalidated: string[]
  queueCancelled: string[]
  /** They stay where they are kept. */
  artifactsDetached: string[]
  plansInvalidated: string[]
  tasksInvalidated: string[]
  sessionContinuity: 'mark-stale' | 'preserve'
  memory: {
    individual: 'preserve'
    organization: 'preserve'
    /** "rewind" forgets what the team has learnt since. Any other decision of the caller keeps it. */
    team: string
  }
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
  /** Why both texts are empty although there is a file. Never write them back. */
  leftOut?: 'binary' | 'large'
}

export type PendingRewind = { pending: false } | { pending: true; runCount?: number; startedAt: number }
