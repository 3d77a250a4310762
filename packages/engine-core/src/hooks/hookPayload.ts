/*
 * Turns what the agent runtime reports into the plain objects that hooks read. One function gives
 * the common fields, the others the part that belongs to one kind of event. Nothing is kept
 * between calls: results depend on the arguments and, for the common fields, on environment
 * variables read each time.
 */
import type { AgentRunResult, AgentRuntimeHooks, AgentRuntimeSnapshot } from '@loomdesk/engine-agents'
import {
  type AgentMessage,
  formatDisplayUserInput,
  type HookEvent,
  isRecord,
  safeJsonStringify,
  type WorkspaceInfo,
} from '@loomdesk/engine-shared'

export interface HookContext {
  rootSessionId: string
  /** Absent where the project lies on another machine. */
  workspacePath: string | undefined
  /** Of its repository. */
  workspaceInfo: WorkspaceInfo | undefined
  now(): number
}

type ToolCall = Parameters<NonNullable<AgentRuntimeHooks['beforeTool']>>[0]
type ToolResult = Parameters<NonNullable<AgentRuntimeHooks['afterTool']>>[0]

/** What every hook reads. Scripts rely on these names. */
export function createPayloadBase(
  hookName: HookEvent,
  snapshot: AgentRuntimeSnapshot,
  { rootSessionId, workspacePath, workspaceInfo, now }: HookContext,
) {
  // For the user id, || passes over blank variables until 'unknown' is left. The parent is null
  // rather than undefined because JSON drops undefined keys, as it does with an absent
  // workspaceInfo.
  return {
    tarvoVersion: process.env.TARVO_VERSION?.trim() ?? '',
    timestamp: new Date(now()).toISOString(),
    taskId: snapshot.conversationId,
    sessionContext: { rootSessionId },
    workspaceRoots: workspacePath === undefined ? [] : [workspacePath],
    workspaceInfo,
    userId: process.env.TARVO_USER_ID?.trim() || process.env.USER?.trim() || 'unknown',
    agent_id: snapshot.agentId,
    parent_agent_id: snapshot.parentAgentId ?? null,
    hookName,
  }
}

/** `stripNotes` leaves what the person has written of a text. */
export function describePrompt(message: AgentMessage, stripNotes: (text: string) => string) {
  const { typedText } = message.metadata ?? {}
  // Files that the person has attached stand behind it.
  const written = message.content.find((part) => part.type === 'text')?.text
  // An empty typedText still counts as what was typed, since ?? only passes over null and
  // undefined.
  const prompt = typedText ?? stripNotes(formatDisplayUserInput(written))
  return { userPromptSubmit: { prompt, attachments: [] } }
}

export function describeToolCall({ toolCall, input, snapshot }: ToolCall) {
  const { toolCallId: id, toolName: name } = toolCall
  return {
    iteration: snapshot.iteration,
    tool_call: { id, name, input },
    preToolUse: { toolName: name, parameters: toParameters(input) },
  }
}

/** A call with several operations succeeds as a whole, and each says of itself whether it has failed. */
export function hasFailed({ isError, output }: ToolResult['result']): boolean {
  // A single output is wrapped so that it is checked like a list. With isError unset, [{ query:
  // 'a', success: true }, { query: 'b', success: false }] fails because of its second entry.
  return isError === true || [output].flat().some(isFailedOperation)
}

/**
 * Without a query key, success: false is the tool's own data and marks no failure.
 */
function isFailedOperation(value: unknown): boolean {
  return isRecord(value) && 'query' in value && value.success === false
}

export function describeToolResult({ toolCall, input, result, snapshot, ...times }: ToolResult) {
  const { toolCallId: id, toolName: name } = toolCall
  const { durationMs, startedAt, endedAt } = times
  const { output } = result
  const isFailure = hasFailed(result)
  const text = typeof output === 'string' ? output : safeJsonStringify(output)
  // tool_result keeps the output as it came, postToolUse has it as text. On success the error key
  // is absent, since spreading false adds nothing.
  return {
    iteration: snapshot.iteration,
    tool_result: { id, name, input, output, ...(isFailure && { error: text }), durationMs, startedAt, endedAt },
    postToolUse: {
      toolName: name,
      parameters: toParameters(input),
      result: text,
      success: !isFailure,
      executionTimeMs: durationMs,
    },
  }
}

export function describeToolFailure({ toolCall, snapshot }: ToolResult) {
  const { toolCallId, toolName } = toolCall
  const eventData = { toolName, iteration: snapshot.iteration, error: 'tool execution failed' }
  return { runId: snapshot.conversationId, correlationId: toolCallId, eventData }
}

export function describeEnd({ iterations: iteration, outputText, status }: AgentRunResult) {
  return { iteration, turn: { outputText, status }, taskComplete: { taskMetadata: {} } }
}

/**
 * The fields are picked by hand because JSON.stringify leaves out an Error's message and stack.
 */
export function describeError({ iterations: iteration }: AgentRunResult, { name, message, stack }: Error) {
  return { iteration, error: { name, message, stack } }
}

/**
 * Keeps parameters an object: the input 'ls' becomes { input: 'ls' }.
 */
function toParameters(input: unknown): Record<string, unknown> {
  return isRecord(input) ? input : { input }
}
