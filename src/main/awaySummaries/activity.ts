/*
 * Turns the stream events of an agent into short notes on what its session has done.
 * `activityFromAgentEvent` lets `agentEventKind` pick the kind, drops an event that has none, and
 * adds what the kind calls for, such as a tool's name, an error code or a reason to wait. Ids,
 * counters and time come from the caller and pass through unchanged; `AwaySummaries` fills in the
 * real counters only when it appends a turn.
 */
import type { SessionStreamEvent } from '@loomdesk/engine-shared'
import type { AwayLink } from '@loomdesk/ipc/areas/away'

type ActivityKind =
  | 'turn_started'
  | 'turn_finished'
  | 'tool_started'
  | 'tool_finished'
  | 'error'
  | 'waiting'
  | 'job_finished'

/** One thing that a session has done. */
export interface ActivityEvent {
  /**
   * `AwaySummaries` builds it from session and cursor, such as `s:12`. A summary counts each id
   * once.
   */
  eventId: string
  sessionId: string
  /** Counts the events of the session. */
  cursor: number
  /** Counts its turns. */
  revision: number
  occurredAt: number
  kind: ActivityKind
  turnId?: string
  toolName?: string
  toolCallId?: string
  /** The tool changes something, going by its name. */
  mutation?: boolean
  /**
   * Its presence is what marks a failure, also on a tool or a turn that has finished.
   */
  errorCode?: string
  waitReason?: string
  links: AwayLink[]
  artifactId?: string
  approvalState?: string
  jobStatus?: string
}

type EventPlace = Pick<ActivityEvent, 'cursor' | 'eventId' | 'occurredAt' | 'revision' | 'sessionId'>

/**
 * Matches anywhere in the name and in any letter case: `apply_patch` counts because of `patch`,
 * `editor` because of `edit`, while `read_files` does not.
 */
const MUTATION = /write|edit|patch|delete|move|rename|create|execute|run/i
/**
 * Typed as unknown so that `includes` accepts whatever reason a notice has.
 */
const FAILURES: readonly unknown[] = ['tool_execution_failed', 'api_error']

function agentEventKind(event: SessionStreamEvent): ActivityKind | undefined {
  switch (event.type) {
    // Iterations count as well as whole turns, so one turn can be noted as started and finished
    // several times.
    case 'message_added':
    case 'iteration_start':
      return 'turn_started'
    case 'iteration_end':
    case 'done':
      return 'turn_finished'
    case 'content_start':
      return event.contentType === 'tool' ? 'tool_started' : undefined
    case 'content_end':
      return event.contentType === 'tool' ? 'tool_finished' : undefined
    case 'error':
      return 'error'
    case 'notice':
      // Goes before the look at the message, so a notice with such a reason is an error even if
      // its text speaks of waiting.
      if (FAILURES.includes(event.reason)) return 'error'
      return event.noticeType === 'status' && /wait|pending|approval/i.test(event.message) ? 'waiting' : undefined
    case 'usage':
    case 'provider_tool':
    case 'tool_call_begun':
      break
  }
  return undefined
}

/** Describes an event of the agent. Nothing for what is not worth a word, such as a piece of text. */
export function activityFromAgentEvent({
  event,
  ...place
}: EventPlace & { event: SessionStreamEvent }): ActivityEvent | undefined {
  const kind = agentEventKind(event)
  if (!kind) return undefined
  const { conversationId: turnId } = event
  // Without a conversation id there is neither a `turnId` nor a link.
  const activity = { ...place, kind, ...(turnId && { turnId }), links: turnId ? [{ kind: 'turn', id: turnId }] : [] }
  if ((event.type === 'content_start' || event.type === 'content_end') && event.contentType === 'tool') {
    const { toolName, toolCallId } = event
    // Only the end of a call can carry an error, so a started tool never gets an error code.
    const hasFailed = event.type === 'content_end' && event.error !== undefined
    return {
      ...activity,
      toolName: toolName || 'unknown tool',
      toolCallId,
      mutation: MUTATION.test(toolName),
      ...(hasFailed && { errorCode: 'tool_failed' }),
    }
  }
  if (event.type === 'error') return { ...activity, errorCode: event.error.name }
  if (event.type === 'notice' && kind === 'error') return { ...activity, errorCode: event.reason }
  // A failed turn ends like any other.
  if (event.type === 'done' && event.reason === 'error') return { ...activity, errorCode: 'agent_error' }
  return kind === 'waiting' ? { ...activity, waitReason: 'provider' } : activity
}
