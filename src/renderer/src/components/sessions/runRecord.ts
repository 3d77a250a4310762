import type { AttachmentReference, TurnFailure } from '@loomdesk/engine-shared/browser'
import type { ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import type { AgentQuestion } from '@loomdesk/ipc/areas/question'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { CompactionFailure, LiveTurn, QueuedPrompt, SessionStateChange } from '@loomdesk/ipc/areas/session'

/** What is known of a session's work beyond its transcript. A record is replaced, never changed. */
export interface RunRecord {
  /** An agent works on a turn, be it in another process. */
  busy: boolean
  /** What is known of that turn: nothing when another process runs it. There is none without `busy`. */
  turn: LiveTurn | null
  /** Turns that have ended, until the transcript that holds them is on screen. */
  endedTurns: readonly LiveTurn[]
  /** The message with which the running turn began, when it was sent from here or came from the queue. */
  opening: OpeningPrompt | null
  lastTurn: { durationMs: number; tokensIn: number; tokensOut: number; wasStopped?: boolean } | null
  /** Why the turn ended, when it failed. */
  turnError: TurnFailure | null
  /** What waits for a person, in the order in which it was asked. */
  approvals: readonly ApprovalRequest[]
  questions: readonly AgentQuestion[]
  /** Since when the turn waits for a person, in milliseconds. */
  pausedAt: number | null
  /** Messages that wait behind the turn. Only the engine's report changes them. */
  queued: readonly QueuedPrompt[]
  /** The tool that runs now, or whose call is being written. */
  activity: { toolName: string; detail?: string } | null
  /** The provider did not answer and is asked again. */
  retrying: ProviderRetry | null
  /** What has ended outside of any turn, oldest first. */
  backgroundJobNotices: readonly SessionNotice[]
  /** The conversation is being summed up for its agent. */
  compacting: boolean
  /** Why that did not work the last time. */
  compactionFailure: CompactionFailure | null
  /** How many tokens the last request had, as far as its provider has said since the page opened. */
  contextTokens: number | null
  /** Rises when the transcript has to be read again. */
  revision: number
}

export interface ProviderRetry {
  /** The one that comes next, counted from 1. */
  attempt: number
  maxAttempts: number
  /** When it comes, in milliseconds since the epoch. */
  at: number
}

export interface OpeningPrompt {
  clientMessageId: string
  text: string
  images?: string[]
  attachments?: readonly AttachmentReference[]
}

export const IDLE_RUN: RunRecord = Object.freeze({
  busy: false,
  turn: null,
  endedTurns: [],
  opening: null,
  lastTurn: null,
  turnError: null,
  approvals: [],
  questions: [],
  pausedAt: null,
  queued: [],
  activity: null,
  retrying: null,
  backgroundJobNotices: [],
  compacting: false,
  compactionFailure: null,
  contextTokens: null,
  revision: 0,
})

export function isWaitingHumanInteraction(run: RunRecord | undefined): boolean {
  return run !== undefined && (run.approvals.length > 0 || run.questions.length > 0)
}

/** Whether the chat's own agent waits. It can go on while those wait that work for it. */
export function isAgentWaiting({ approvals, questions }: RunRecord): boolean {
  return [...approvals, ...questions].some(({ agentSessionId }) => agentSessionId === undefined)
}

/** Whether a session with that state has a turn that runs, be it in another process. */
export function isActive(state: SessionStateChange['state']): boolean {
  return state === 'running' || state === 'waiting_approval'
}
