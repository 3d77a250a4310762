/*
 * Turns a runtime event into a log line, a telemetry event and, when a run has failed, an error
 * report. They share one set of metadata: a base taken from the event's snapshot, plus a few
 * fields that depend on the event's type. Nothing is kept between calls, and pieces of text or
 * reasoning are dropped before any of this work is done.
 */
import { captureSdkError, leveledLog, type LogLevel } from '@loomdesk/engine-shared'
import type { AgentRuntimeConfig, AgentRuntimeEvent } from './types.ts'

/** The events that a log at its usual level should show. */
const LOG_LINES: Partial<Record<AgentRuntimeEvent['type'], [LogLevel, string]>> = {
  'run-started': ['info', 'Agent run started'],
  'tool-finished': ['info', 'Agent tool finished'],
  'run-failed': ['error', 'Agent run failed'],
}

/** Writes an event to the log and to telemetry. */
export function reportEvent(event: AgentRuntimeEvent, config: AgentRuntimeConfig): void {
  const { logger, telemetry, sessionId } = config
  // A long answer has thousands of pieces.
  const isPiece = event.type === 'assistant-text-delta' || event.type === 'assistant-reasoning-delta'
  if (isPiece || (!logger && !telemetry)) return
  const metadata = buildEventMetadata(event)
  const error = event.type === 'run-failed' ? event.error : undefined
  // A type without an entry goes out at debug level: tool-started is logged as Agent event, and
  // the type in its metadata tells it apart.
  const [level, message] = LOG_LINES[event.type] ?? ['debug', 'Agent event']
  leveledLog(logger, level, message, error ? { ...metadata, error } : metadata)
  // With telemetry set, a failed run is reported twice: here as an unhandled error, and below as
  // the event agent.run-failed.
  if (error) {
    const report = { component: 'agents', operation: 'agent.run', severity: 'error', handled: false } as const
    captureSdkError(telemetry, { ...report, error, context: metadata })
  }
  const { runId } = event.snapshot
  // An id that is undefined or empty spreads to nothing, so its key is absent. Before a first run,
  // for example, the snapshot has no runId.
  const correlation = { ...(sessionId && { sessionId }), ...(runId && { runId }) }
  telemetry?.capture({ event: `agent.${event.type}`, properties: metadata, correlation })
}

/** Says what happened where, and nothing of what was said: conversations stay out of logs. */
function buildEventMetadata(event: AgentRuntimeEvent): Record<string, unknown> {
  const { agentId, agentRole, parentAgentId, conversationId, runId, iteration } = event.snapshot
  const metadata = { type: event.type, agentId, agentRole, parentAgentId, conversationId, runId, iteration }
  switch (event.type) {
    case 'usage-updated':
      return { ...metadata, ...event.report }
    case 'assistant-message':
      return { ...metadata, messageId: event.message.id, finishReason: event.finishReason }
    case 'message-added':
      return { ...metadata, messageId: event.message.id, role: event.message.role }
    case 'provider-tool':
    case 'tool-call-begun':
      return { ...metadata, toolName: event.toolName }
    case 'tool-started':
      return { ...metadata, toolCallId: event.toolCall.toolCallId, toolName: event.toolCall.toolName }
    case 'tool-finished': {
      const { toolCallId, toolName } = event.toolCall
      // The flag comes from the tool-result part of the message. Its output is not passed on.
      const isError = event.message.content.some((part) => part.type === 'tool-result' && part.isError === true)
      return { ...metadata, toolCallId, toolName, isError }
    }
    case 'iteration-finished':
      return { ...metadata, toolCallCount: event.toolCallCount }
    case 'run-finished':
      return { ...metadata, status: event.result.status }
    case 'run-started':
    case 'run-failed':
    case 'iteration-started':
    case 'assistant-text-delta':
    case 'assistant-reasoning-delta':
    case 'status-notice':
    default:
      return metadata
  }
}
