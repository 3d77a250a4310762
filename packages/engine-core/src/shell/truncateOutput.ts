import { captureSdkError, getToolContextTelemetry, type AgentToolContext } from '@loomdesk/engine-shared'

/** How many characters of a command's or a search's output a model is shown. */
export const COMMAND_OUTPUT_LIMIT = 30_000

/** The part of the session's artifact store that keeps long outputs. */
export interface OutputStore {
  write(artifact: {
    sessionId: string
    ownerId: string
    toolCallId: string
    content: string
    mimeType: string
    retention: 'session'
  }): Promise<{ artifactId: string; sizeBytes: number }>
}

export interface TruncateOptions {
  maxChars?: number
  /** How long the output was when the text is already without its middle. */
  totalChars?: number
  /** What the text is, for the notice in place of its middle. */
  label?: string
  /** Where the whole text is kept when it is cut. */
  artifact?: { store: OutputStore; sessionId: string; ownerId: string; toolCallId: string }
}

export interface TruncatedOutput {
  content: string
  truncated: boolean
  artifactId?: string
}

/** Long outputs are kept by the id of their call, and of a call that does several things, each may have one. */
export function numberToolCall(context: AgentToolContext, index: number): AgentToolContext {
  const { toolCallId } = context
  return index > 0 && toolCallId ? { ...context, toolCallId: `${toolCallId}:${index + 1}` } : context
}

/** What a model is shown of a tool's output. The store, if there is one, keeps the whole of a text that is too long. */
export async function shortenOutput(
  text: string,
  { sessionId, toolCallId, metadata }: Pick<AgentToolContext, 'sessionId' | 'toolCallId' | 'metadata'>,
  store: OutputStore | undefined,
  limits: Omit<TruncateOptions, 'artifact'>,
): Promise<string> {
  if (store && sessionId && toolCallId) {
    const artifact = { store, sessionId, ownerId: sessionId, toolCallId }
    try {
      return (await truncateWithOverflowFile(text, { ...limits, artifact })).content
    } catch (error) {
      reportUnsavedOutput(metadata, error)
    }
  }
  return (await truncateWithOverflowFile(text, limits)).content
}

/** The tool itself has done its work, and a model that is told of a failure would call it again. */
export function reportUnsavedOutput(metadata: AgentToolContext['metadata'], error: unknown): void {
  captureSdkError(getToolContextTelemetry(metadata), {
    component: 'core',
    operation: 'tools.save_output',
    error,
    severity: 'warn',
    handled: true,
  })
}

/**
 * Takes the middle out of a text that is too long for a model. How an output begins tells what ran, how it ends tells
 * what came of it.
 */
export async function truncateWithOverflowFile(text: string, options: TruncateOptions = {}): Promise<TruncatedOutput> {
  const { maxChars = COMMAND_OUTPUT_LIMIT, totalChars = text.length, label = 'output', artifact } = options
  if (text.length <= maxChars && totalChars <= maxChars) return { content: text, truncated: false }

  const headLimit = Math.ceil(maxChars / 2)
  const tailLimit = Math.max(1, maxChars - headLimit)
  // Some model APIs refuse half a surrogate pair.
  const head = text.slice(0, headLimit).toWellFormed()
  const tail = text.slice(Math.max(headLimit, text.length - tailLimit)).toWellFormed()
  const cut = `${label} truncated: ${totalChars} chars total`
  if (!artifact) {
    const notice = `[... ${cut}, and no session artifact store was configured to save the elided middle — it is lost. Refine the command/query (grep, head, tail) to view it instead of retrying ...]`
    return { content: `${head}\n${notice}\n${tail}`, truncated: true }
  }

  const { store, ...owner } = artifact
  const { artifactId, sizeBytes } = await store.write({
    ...owner,
    content: text,
    mimeType: 'text/plain',
    retention: 'session',
  })
  const notice = `[... ${cut}. Full ${label} saved as tool artifact ${artifactId} (${sizeBytes} bytes) — list/read the session's tool artifacts to inspect it instead of retrying ...]`
  return { content: `${head}\n${notice}\n${tail}`, truncated: true, artifactId }
}
