import { formatError, TimeoutError, withTimeout, type AgentToolContext } from '@loomdesk/engine-shared'

/** What came of one operation. A call may hold several, and the failure of one leaves the others alone. */
export interface ToolOperationResult<Output = string> {
  /** Names the operation: the pattern, the command, the file. */
  query: string
  /** Empty when there is nothing to show. */
  result: Output | ''
  success: boolean
  error?: string
}

/** Runs an operation whose failure is a result, too. */
export async function reportOperation<Output>(
  query: string,
  failure: string,
  operation: Promise<Output>,
): Promise<ToolOperationResult<Output>> {
  try {
    return { query, result: await operation, success: true }
  } catch (error) {
    return { query, result: '', success: false, error: `${failure}: ${formatError(error)}` }
  }
}

/** Gives an executor a time limit. Once it has passed, the executor is told to stop. */
export async function runWithin<Output>(
  label: string,
  timeoutMs: number,
  context: AgentToolContext,
  execute: (context: AgentToolContext) => Promise<Output>,
): Promise<Output> {
  const timeout = new AbortController()
  const signal = context.signal ? AbortSignal.any([context.signal, timeout.signal]) : timeout.signal
  try {
    return await withTimeout(execute({ ...context, signal }), timeoutMs, `${label} timed out after ${timeoutMs}ms`)
  } catch (error) {
    if (error instanceof TimeoutError) timeout.abort(error)
    throw error
  }
}
