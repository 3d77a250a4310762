import { isRecord } from '@loomdesk/engine-shared/browser'

/** What came of one operation of a call. */
export interface ToolOperation {
  /** Names the operation: the command, the file, the pattern. */
  query: string
  success: boolean
  result?: unknown
  error?: string
}

/** The built-in tools that tell of each operation by itself. */
const operationTools: ReadonlySet<string> = new Set([
  'run_commands',
  'read_files',
  'search_codebase',
  'editor',
  'apply_patch',
  'fetch_web_content',
])

/** Tools that run an agent and answer with how it ended. */
const agentTools = /^(?:spawn_agent$|subagent_)/

/** How a call ended. A tool that was able to answer may still tell of a failure. */
export function getToolCompletionState(
  toolName: string,
  output: unknown,
  isError: boolean,
): 'ok' | 'error' | 'cancelled' {
  if (isError) return 'error'
  if (operationTools.has(toolName)) return readToolOperations(output)?.some(({ success }) => !success) ? 'error' : 'ok'
  if (!agentTools.test(toolName)) return 'ok'
  const result = parseOutput(output)
  // A background agent has only begun.
  if (isRecord(result) && result.background === true) return 'ok'
  const reason = isRecord(result) ? result.finishReason : undefined
  if (reason === 'completed') return 'ok'
  return reason === 'aborted' ? 'cancelled' : 'error'
}

/** A call that was denied or stopped has failed only for the agent. Both are told by the engine's own words. */
export function readRefusal(output: string): 'rejected' | 'cancelled' | undefined {
  if (/^denied by user$/.test(output)) return 'rejected'
  return stopped.test(output) ? 'cancelled' : undefined
}

/** The engine's results of calls that were stopped. The second is written where the application was closed meanwhile. */
const stopped =
  /^(?:Tool "[^"\n]+" was (?:stopped before it finished|not run, because the run ended before)\.|\{"error":"[^"\n]*","code":"tool_result_missing")/

/** The operations that an output tells of one by one, if it does. */
export function readToolOperations(output: unknown): ToolOperation[] | undefined {
  const parsed = parseOutput(output)
  const operations = Array.isArray(parsed) ? parsed : [parsed]
  return operations.length > 0 && operations.every(isOperation) ? operations : undefined
}

/** The exit code of the command of a failed call, if the command has ended by itself. */
export function readExitCode(output: unknown): number | undefined {
  const failed = readToolOperations(output)?.find(({ success }) => !success)
  const [, code] = /^Command exited with code (\d+)$/.exec(failed?.error ?? '') ?? []
  return code === undefined ? undefined : Number(code)
}

/** The operations as indented JSON, in which images are named but not held. */
export function formatToolOperationResults(toolName: string, output: unknown): string | undefined {
  const operations = operationTools.has(toolName) ? readToolOperations(output) : undefined
  return operations && JSON.stringify(operations, omitImageData, 2)
}

function omitImageData(_key: string, value: unknown): unknown {
  if (!isRecord(value) || value.type !== 'image') return value
  const { data: _, ...image } = value
  return image
}

function isOperation(value: unknown): value is ToolOperation {
  return isRecord(value) && typeof value.query === 'string' && typeof value.success === 'boolean'
}

/** What a tool wrote as JSON; what it answered otherwise stays as it is. Nothing for other text. */
export function parseOutput(output: unknown): unknown {
  if (typeof output !== 'string') return output
  try {
    return JSON.parse(output)
  } catch {
    return undefined
  }
}
