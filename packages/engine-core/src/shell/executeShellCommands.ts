import {
  captureRunCommandsTimeout,
  formatError,
  getToolContextTelemetry,
  TimeoutError,
  withTimeout,
  type AgentToolContext,
} from '@loomdesk/engine-shared'
import { CommandExitError, CommandTimeoutError, type ShellCommand, type ShellExecutor } from './command.ts'
import { formatRunCommandQueryPreview } from './commandQuery.ts'
import { coalesceAdjacentStringHeredocs } from './heredoc.ts'
import { numberToolCall } from './truncateOutput.ts'

/** How long after its time limit a command may still be busy ending. Whoever waits for commands waits longer than that. */
export const COMMAND_ENDING_MS = 5_000

export interface ShellCommandsOptions {
  executor: ShellExecutor
  cwd: string
  context: AgentToolContext
  /** The limit of each command. */
  timeoutMs: number
  /** Who set the limit, for telemetry. */
  timeoutSource?: string
}

export interface ShellCommandResult {
  query: string
  result: string
  error?: string
  success: boolean
}

/** Runs commands side by side and answers a result for each, in their order. One that fails leaves the others alone. */
export async function executeShellCommands(
  commands: readonly ShellCommand[],
  options: ShellCommandsOptions,
): Promise<ShellCommandResult[]> {
  const joined = coalesceAdjacentStringHeredocs(commands)
  const context = joined.length > 1 ? showSideBySide(joined, options.context) : () => options.context
  return Promise.all(
    joined.map((command, index) =>
      executeCommand(command, index, joined.length, { ...options, context: context(index) }),
    ),
  )
}

/** Lets several commands show their last lines, each below its own name. */
function showSideBySide(
  commands: readonly ShellCommand[],
  context: AgentToolContext,
): (index: number) => AgentToolContext {
  const { showOutput } = context
  if (!showOutput) return () => context
  const shown = new Map<number, string>()
  return (index) => ({
    ...context,
    showOutput(lastLines) {
      shown.set(index, lastLines)
      const texts = commands.flatMap((command, position) => {
        const text = shown.get(position)
        return text === undefined ? [] : `${formatRunCommandQueryPreview(command)}\n${text.trimEnd()}`
      })
      showOutput(texts.join('\n\n'))
    },
  })
}

async function executeCommand(
  command: ShellCommand,
  index: number,
  commandCount: number,
  { executor, cwd, context, timeoutMs, timeoutSource }: ShellCommandsOptions,
): Promise<ShellCommandResult> {
  const query = formatRunCommandQueryPreview(command)
  const startedAt = Date.now()
  const ownContext = numberToolCall(context, index)
  try {
    const message = `Command timed out after ${timeoutMs}ms`
    // The executor keeps the limit and ends the command. This is for one that does not.
    const run = executor(command, cwd, ownContext, { timeoutMs })
    return { query, result: await withTimeout(run, timeoutMs + COMMAND_ENDING_MS, message), success: true }
  } catch (error) {
    if (error instanceof TimeoutError) {
      captureRunCommandsTimeoutFromContext(context, {
        effective_timeout_ms: timeoutMs,
        timeout_source: timeoutSource,
        command_count: commandCount,
        duration_ms: Date.now() - startedAt,
      })
    }
    if (error instanceof CommandExitError) return { query, result: error.output, error: error.message, success: false }
    const result = error instanceof CommandTimeoutError ? error.output : ''
    return { query, result, error: `Command failed: ${formatError(error)}`, success: false }
  }
}

interface CommandTimeoutProperties {
  effective_timeout_ms: number
  timeout_source?: string
  command_count: number
  duration_ms: number
}

function captureRunCommandsTimeoutFromContext(context: AgentToolContext, properties: CommandTimeoutProperties): void {
  const { sessionId, agentId, conversationId, runId, iteration, toolCallId, metadata } = context
  captureRunCommandsTimeout(getToolContextTelemetry(metadata), {
    tool_name: 'run_commands',
    ...properties,
    ulid: sessionId,
    mode: textOf(metadata?.mode),
    source: textOf(metadata?.source),
    session_id: sessionId,
    agent_id: agentId,
    conversation_id: conversationId,
    run_id: runId,
    iteration,
    tool_call_id: toolCallId,
  })
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}
