import type { FailureKind, ProviderMessage } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

/** "stop_requested" goes on until nothing of the agent runs any more. */
export type TaskStatus = 'running' | 'stop_requested' | 'completed' | 'failed' | 'cancelled'

/**
 * What an agent does for another one. Times are milliseconds since the epoch. Lists and events shorten `taskDescription`,
 * `resultText` and `errorMessage`, and say so in `detailTruncated`.
 */
export interface TaskSummary {
  taskId: string
  /** The chat that it belongs to. */
  parentSessionId: string
  /** The task whose agent has handed this one on; absent when the chat's own agent did. */
  parentTaskId?: string
  /** The call in the conversation that has started it. */
  toolCallId?: string
  /** Where its agent works. Approvals and questions of that agent name it, too. */
  agentSessionId: string
  /** A few words by which people know it. */
  title: string
  status: TaskStatus
  /** A queued agent waits until another one has ended, because only so many work at once. */
  phase: 'queued' | 'working'
  /** The conversation goes on without waiting for the result. */
  background: boolean
  startedAt: number
  endedAt?: number
  /** How long it has taken until now. */
  durationMs: number
  /** The attempt at a task of the plan that it works on, where several agents do the tasks. */
  ultraAssignmentId?: string | undefined
  /** The profile by which it works. */
  agentName?: string
  /** The account that pays, as sessions name it. */
  providerId?: string
  modelId?: string
  tokensIn: number
  tokensOut: number
  /** In US dollars. Absent where nobody knows the price, or a plan pays. */
  costUsd?: number
  toolUses: number
  /** What it does now: the name of a tool, and the file, command or address that the tool works on. */
  currentTool?: string
  currentTarget?: string
  /** It waits for a person. */
  pendingApproval: boolean
  /** What it was asked to do. */
  taskDescription: string
  resultText?: string
  errorMessage?: string
  /** Absent where nobody can tell. */
  failureKind?: FailureKind | undefined
  /** It has worked in a copy of the folder, and its changes are there. */
  copy?: { folder: string; branch: string; /** For the agent that takes them over. */ changes: string }
  detailTruncated?: true
}

const TaskInput = SessionInput.extend({ taskId: z.string().min(1) })

const reading = { permission: LOCAL, remote: ofSession('read') } as const

export const taskChannels = {
  /** The oldest first. */
  'task:list': channel(reading, SessionInput).answers<TaskSummary[]>(),
  /** Answers a task with its whole texts. */
  'task:get': channel(reading, TaskInput).answers<TaskSummary>(),
  /** What its agent has done so far, also after a restart. */
  'task:readMessages': channel(reading, TaskInput).answers<ProviderMessage[]>(),
  /** Answers when nothing of the agent runs any more, nor of those that it has started. One that has ended stays as it is. */
  'task:stop': channel({ permission: LOCAL, remote: ofSession('stop') }, TaskInput).answers<TaskSummary>(),
} satisfies ChannelArea<'task'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof taskChannels> {}
  interface SessionEventPayloads {
    /** How a task stands now, whole: it takes the place of what was known. At most twice a second for each, unless its state changes. */
    'task-metrics': TaskSummary
  }
}
