import { type AgentToolContext, type EngineLogger, leveledLog, type ToolContextMetadata } from '@loomdesk/engine-shared'
import { redactBackgroundText } from './redactBackgroundText.ts'
import type { ToolArtifactStore } from './toolArtifactStore.ts'

/** All that evidence consists of. */
const mimeTypes = {
  'steps.json': 'application/json',
  'observed.json': 'application/json',
  'console.log': 'text/plain',
  'screenshot.png': 'image/png',
  'cleanup.json': 'application/json',
} as const
export type EvidenceFile = keyof typeof mimeTypes

const RUN_ID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i
const MAX_TEXT_CHARS = 50_000
/** As they stand in the errors of pages. */
const sentSecrets = /(authorization|api key)\s*[:=]\s*(?:(?:basic|bearer)\s+)?[^\s,;]+/gi

type Store = Pick<ToolArtifactStore, 'write'>
type Call = Partial<Pick<AgentToolContext, 'metadata' | 'sessionId' | 'toolCallId'>>

/** The turn in which an agent proves that something works. Calls of other turns leave no evidence. */
export function verificationRunId(metadata: ToolContextMetadata | undefined): string | undefined {
  const id = metadata?.['verificationRunId']
  return typeof id === 'string' && RUN_ID.test(id) ? id : undefined
}

/** Keeps a file of evidence and answers its id, or nothing outside of a verification run. What is no text is kept as JSON. */
export async function writeVerificationArtifact(
  store: Store | undefined,
  { metadata, sessionId, toolCallId }: Call,
  fileName: EvidenceFile,
  content: object | string,
): Promise<string | undefined> {
  // Other programs use this as well, not all of them with types.
  if (!Object.hasOwn(mimeTypes, fileName)) throw new Error(`unsupported_verification_artifact:${fileName}`)
  const runId = verificationRunId(metadata)
  if (runId === undefined) return undefined
  if (!store || !sessionId || !toolCallId) throw new Error('artifact_store_unavailable')
  const mimeType = mimeTypes[fileName]
  const { artifactId } = await store.write({
    sessionId,
    ownerId: sessionId,
    toolCallId: `${runId}:${toolCallId}:${fileName}`,
    content: serialize(content),
    mimeType,
    retention: 'session',
    caption: `verify/${runId}/${fileName}`,
    presentation: mimeType === 'image/png' ? 'attach' : 'render',
  })
  return artifactId
}

/** Keeps the evidence of a tool call that has done its work already. */
export type EvidenceRecorder = (
  toolName: string,
  ...evidence: [context: Call, fileName: EvidenceFile, content: object | string]
) => Promise<string | undefined>

export function createEvidenceRecorder(store: Store | undefined, logger: EngineLogger | undefined): EvidenceRecorder {
  return async (toolName, context, fileName, content) => {
    try {
      return await writeVerificationArtifact(store, context, fileName, content)
    } catch (error) {
      // A failure would have the agent do the work again, such as a click.
      const { sessionId } = context
      const message = `${toolName}: no se pudo guardar el registro de pasos`
      leveledLog(logger, 'warn', message, { err: error, sessionId, fileName })
      return undefined
    }
  }
}

/** What names a page, without what it was asked or who asked. */
export function sanitizeVerificationUrl(text: string): string {
  const url = URL.parse(text)
  return url ? url.origin + url.pathname : '[invalid-url]'
}

/** What pages and programs have written, without what stands behind names such as "password". */
export function sanitizeVerificationText(text: string): string {
  return redactBackgroundText(text).replaceAll(sentSecrets, '$1=[REDACTED]').slice(0, MAX_TEXT_CHARS)
}

function serialize(content: object | string): string | Uint8Array {
  return typeof content === 'string' || content instanceof Uint8Array ? content : JSON.stringify(content)
}
