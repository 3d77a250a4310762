import { truncateMiddleByChars, TRUNCATE_MARKER_DEFAULT } from '@loomdesk/engine-shared'
import type { TaskSummary } from '@loomdesk/ipc/areas/task'

/** One agent's work for another. Records are replaced, never changed in place. */
export type AgentTask = Readonly<Omit<TaskSummary, 'detailTruncated' | 'durationMs'>>

/** How much of a text the lists and events carry. */
const SHORT_TEXT = 600

/** The news wait in the list of sessions, which is written often. */
const LONGEST_NEWS = 4000

/** The texts that may be long. */
export const DETAILS = ['taskDescription', 'resultText', 'errorMessage'] as const

/** Whether its agent may still do something. */
export function isLive({ status }: Pick<AgentTask, 'status'>): boolean {
  return status === 'running' || status === 'stop_requested'
}

export function toTaskSummary(task: AgentTask, now: number): TaskSummary {
  return { ...task, durationMs: Math.max(0, (task.endedAt ?? now) - task.startedAt) }
}

/** Tells an agent how its background agent has ended, in one line of JSON. */
export function describeEnd({ taskId, title, status, resultText, errorMessage, copy }: AgentTask): string {
  const [result, error] = [resultText, errorMessage].map((text) => text && shorten(text, LONGEST_NEWS))
  const note = 'The whole answer is in agent_output.'
  const isCut = (resultText ?? errorMessage ?? '').length > LONGEST_NEWS
  return JSON.stringify({ agent: title, taskId, status, result, error, copy, ...(isCut && { note }) })
}

/** The summary with its long texts shortened, for lists and events. */
export function toShortSummary(task: AgentTask, now: number): TaskSummary {
  const summary = toTaskSummary(task, now)
  for (const detail of DETAILS) {
    const text = summary[detail]
    if (text === undefined || text.length <= SHORT_TEXT) continue
    summary[detail] = shorten(text, SHORT_TEXT)
    summary.detailTruncated = true
  }
  return summary
}

function shorten(text: string, limit: number): string {
  return truncateMiddleByChars(text, limit, TRUNCATE_MARKER_DEFAULT)
}
