import type { LabelValues, TurnFailure } from '@loomdesk/engine-shared/browser'
import type { ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import type { AgentQuestion } from '@loomdesk/ipc/areas/question'
import type { CompactionBoundary, CompactionFailure } from '@loomdesk/ipc/areas/session'
import type { ProviderRetry } from '../sessions/index.ts'

/** "orphaned" is a call whose turn is over and which never got a result. */
export type ToolState = 'running' | 'queued' | 'ok' | 'error' | 'cancelled' | 'rejected' | 'orphaned'

/** What the conversation consists of, in order. Ids are unique within one conversation. */
export type ChatEvent =
  | UserEvent
  | AssistantEvent
  | ReasoningEvent
  | { kind: 'image'; id: string; src: string }
  | { kind: 'file'; id: string; path: string; label: string }
  | ToolEvent
  | TurnStampEvent
  | TurnCutEvent
  | ApprovalEvent
  | ({ kind: 'question'; id: string } & AgentQuestion)
  | ({ kind: 'retrying'; id: string } & ProviderRetry)
  | CompactionEvent
  | CompactionFailedEvent
  | ErrorEvent
  | ActivityEvent
  | NoticeEvent
  | UltraAgentsEvent

export interface ApprovalEvent extends ApprovalRequest {
  kind: 'approval'
  id: string
  /** How many others wait for their turn. */
  othersWaiting: number
}

export interface UserEvent {
  kind: 'user'
  id: string
  text: string
  /** Set when the application has begun the turn, and no person: the key of the text that says why, unless other rows do. */
  label?: string
  labelValues?: LabelValues
  /** What the application has asked for below a text with values. */
  prompt?: string
  /** Data URLs of images. */
  attachments?: string[]
  clientMessageId?: string
  /** Milliseconds since the epoch. */
  sentAt?: number
  turnStamp?: TurnStampFacts
}

export interface AssistantEvent {
  kind: 'assistant'
  id: string
  markdown: string
  /** The text still arrives. */
  streaming?: boolean
  /** The model was not allowed to write more. */
  cutOff?: boolean
  turnStamp?: TurnStampFacts
}

export interface ReasoningEvent {
  kind: 'reasoning'
  id: string
  /** The first line. */
  summary: string
  text: string
  streaming?: boolean
  /** How long the agent has thought, as a text. */
  duration?: string
}

export type ToolEvent = BashEvent | EditEvent | SearchEvent | CatalogEvent | SubagentEvent

interface ToolCall {
  id: string
  toolCallId: string
  state: ToolState
}

/** Any tool that has no form of its own. */
export interface BashEvent extends ToolCall {
  kind: 'tool-bash'
  /** What ran, or what the tool worked on. */
  command: string
  /** The name of a tool that `command` does not tell. */
  toolName?: string
  output: string
  /** The kind of work, as it was contributed. */
  category: string
  /** The files that a patch names. */
  patchedFiles?: readonly string[]
}

export interface EditEvent extends ToolCall, FileEdit {
  kind: 'tool-edit'
  /** Why it was not applied. */
  error?: string
}

export interface FileEdit {
  file: string
  additions: number
  deletions: number
  diff: DiffLine[]
}

export interface DiffLine {
  type: 'add' | 'del' | 'context'
  text: string
  oldLine?: number
  newLine?: number
}

/** A search in the web. */
export interface SearchEvent extends ToolCall {
  kind: 'tool-search'
  query: string
  results: WebSearchResult[]
}

export interface WebSearchResult {
  title: string
  url: string
  snippet?: string
  publishedAt?: string
  source?: string
}

/** A search for tools that the agent could load, or the loading of one. */
export interface CatalogEvent extends ToolCall {
  kind: 'tool-catalog'
  operation: 'search' | 'load'
  query: string
  results: CatalogEntry[]
  error?: string
}

export interface CatalogEntry {
  name: string
  description: string
  source: string
  loaded: boolean
}

export interface SubagentEvent extends ToolCall {
  kind: 'subagent'
  title: string
  input: string
  output?: string
}

export interface TurnStampFacts {
  /** Milliseconds since the epoch. */
  endedAt: number
  /** As a text, like `tokens`. Absent when the turn took no time worth telling. */
  duration?: string
  /** Absent when none were counted. */
  tokens?: string
}

export interface TurnStampEvent extends TurnStampFacts {
  kind: 'turn-stamp'
  id: string
}

/** The stamp of a turn that did not come to its end, and says why. */
export interface TurnCutEvent extends TurnStampFacts {
  kind: 'turn-cut'
  id: string
  by: 'stopped' | 'closed'
}

/** The conversation before it was summed up for its agent. */
export interface CompactionEvent extends Pick<CompactionBoundary, 'id' | 'tokensAfter' | 'tokensBefore'> {
  kind: 'compaction-boundary'
}

/** The agent goes on with the whole conversation, as long as it fits. */
export interface CompactionFailedEvent extends Pick<CompactionFailure, 'reason'> {
  kind: 'compaction-failed'
  id: string
  /** The person can have old parts left out: nothing else shortens the conversation, and no agent works on it. */
  canPrune: boolean
}

/** Why a turn has failed, or why a message was not taken. */
export interface ErrorEvent {
  kind: 'error'
  id: string
  failure: TurnFailure
  notSent?: true
  /** Nothing has happened since, so it can be tried again. */
  isLast?: true
  turnStamp?: TurnStampFacts
}

/** Something that has ended outside of any turn. */
interface NoticeEvent {
  kind: 'notice'
  id: string
  /** The text that the agent gets. */
  payload: string
}

/** Agents that have begun to work on the plan at this place, without a call of the session's own. */
export interface UltraAgentsEvent {
  kind: 'ultra-agents'
  id: string
  taskIds: readonly string[]
}

/** The work between two things that are said, folded into one line. */
export interface ActivityEvent {
  kind: 'activity'
  id: string
  events: ChatEvent[]
  /** The agent is still at it. */
  active: boolean
}
