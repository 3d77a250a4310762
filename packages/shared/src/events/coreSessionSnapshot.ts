import type { ProviderMessage } from '../messages/index.ts'
import type { SessionStatus } from './coreSessionEvent.ts'

/** All that a program needs to show a session, or to go on with it elsewhere. */
export interface CoreSessionSnapshot {
  version: 1
  sessionId: string
  /** Who started it. */
  source: string
  status: SessionStatus
  /** ISO times, as all here. */
  createdAt: string
  updatedAt: string
  endedAt: string | null
  exitCode: number | null
  interactive: boolean
  workspace: { cwd: string; root: string }
  model: { providerId: string; modelId: string }
  capabilities: { enableTools: boolean; enableSpawn: boolean; enableSquads: boolean }
  /** For whom it works. */
  lineage: {
    parentSessionId?: string
    parentAgentId?: string
    agentId?: string
    conversationId?: string
    isSubagent: boolean
  }
  squad?: { name: string }
  /** The first one. */
  prompt?: string
  metadata?: Record<string, unknown>
  artifacts?: { messagesPath: string }
  messages?: ProviderMessage[]
  /** Of its own agent. */
  usage?: SnapshotUsage
  /** With all agents that have worked for it. */
  aggregateUsage?: SnapshotUsage
  checkpoint?: CheckpointView
}

/** What nobody has reported counts as 0. */
export interface SnapshotUsage {
  inputTokens: number
  outputTokens: number
  cacheReadTokens: number
  cacheWriteTokens: number
  /** US dollars. */
  totalCost: number
}

export interface CheckpointView {
  /** The session takes checkpoints. */
  enabled?: true
  latest?: StoredCheckpoint
  /** Oldest first. */
  history: StoredCheckpoint[]
}

/** A state of the files, as git knows it. */
export interface StoredCheckpoint {
  ref: string
  /** Milliseconds since the epoch. */
  createdAt: number
  /** How many runs had ended then. */
  runCount: number
  /** How git brings it back. "stash" when absent. */
  kind?: 'commit' | 'stash'
}
