import { existsSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, maskSecrets, parseJson, type PromptCacheDiagnosis } from '@loomdesk/engine-shared'
import { writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { GatewayRequest } from '../request/index.ts'
import { digest, previewValue, summarizeContent, summarizeMessages } from './captureContent.ts'

/** Once as the request is handed to the adapter, and once as it really goes out. */
type CaptureStage = 'ai_sdk_prompt' | 'wire_request'

interface Capture {
  stage: CaptureStage
  request: GatewayRequest
  payload: object
  promptCache?: PromptCacheDiagnosis
  /** What no file may hold. */
  secrets: readonly string[]
}

const EXTENSION = '.capture.json'
const TIME_TO_LIVE_MS = 7 * 24 * 3_600_000
const MAX_PREVIEW_BYTES = 256 * 1024
const CORRELATION_KEYS = [
  'captureId',
  'agentSource',
  'cacheStrategy',
  'memoryIndex',
  'sessionId',
  'runId',
  'conversationId',
  'iteration',
]

const cleanedDirectories = new Set<string>()

/**
 * Writes what a request looks like into the folder that LOOMDESK_CAPTURE_DIR names, to find out what a provider does not
 * like. With LOOMDESK_CAPTURE_MODE=full the file holds the request itself, without secrets and without what was said. It
 * never fails.
 */
export function recordProviderRequestCapture({ stage, request, payload, promptCache, secrets }: Capture): void {
  const { LOOMDESK_CAPTURE_DIR: directory, LOOMDESK_CAPTURE_MODE: mode = 'summary' } = process.env
  if (!directory || mode === 'off') return
  try {
    const { bytes: payloadBytes, estimatedTokens, sha256 } = summarizeContent(payload)
    const tools = 'tools' in payload && isRecord(payload.tools) ? Object.keys(payload.tools).length : 0
    const correlation = captureCorrelation(request)
    const record = {
      timestamp: new Date().toISOString(),
      captureStage: stage,
      mode,
      correlation,
      summary: {
        payloadBytes,
        estimatedTokens,
        sha256,
        toolCount: Math.max(tools, request.tools?.length ?? 0),
        messages: summarizeMessages(extractProviderMessages(payload)),
      },
      promptCache,
      payload: mode === 'full' ? previewValue(payload, MAX_PREVIEW_BYTES) : undefined,
    }
    cleanupOldCaptures(directory)
    const name = `${captureIdFor(correlation)}.${stage}`
    const attempt = findAttempt(directory, name)
    const line = `${maskSecrets(JSON.stringify({ ...record, attempt }), secrets, '[REDACTED]')}\n`
    writeFileAtomic(join(directory, `${name}.${attempt}${EXTENSION}`), line, { mode: 0o600 })
  } catch {
    // The request matters more than its picture.
  }
}

/** With LOOMDESK_CAPTURE_WIRE=1, records each request once more as it goes out. */
export function wrapFetchForProviderRequestCapture(
  send: typeof fetch,
  request: GatewayRequest,
  secrets: readonly string[],
): typeof fetch {
  if (!process.env.LOOMDESK_CAPTURE_DIR || process.env.LOOMDESK_CAPTURE_WIRE !== '1') return send
  return async (input, init) => {
    const { url, method } = input instanceof Request ? input : { url: String(input), method: 'GET' }
    const payload = { url, method: init?.method ?? method, body: await readRequestBody(input, init) }
    recordProviderRequestCapture({ stage: 'wire_request', request, payload, secrets })
    return send(input, init)
  }
}

/** The body as text, or what kind of body it is. */
async function readRequestBody(input: Parameters<typeof fetch>[0], init?: RequestInit): Promise<unknown> {
  const body = init?.body
  if (typeof body === 'string') return body
  if (body instanceof URLSearchParams) return body.toString()
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return new TextDecoder().decode(body)
  if (body) return { type: body.constructor.name }
  if (!(input instanceof Request)) return undefined
  return input
    .clone()
    .text()
    .catch(() => ({ type: 'Request', bodyReadable: false }))
}

function captureCorrelation({ providerId, modelId, metadata = {} }: GatewayRequest): Record<string, unknown> {
  const known = CORRELATION_KEYS.map((key) => [key, metadata[key]] as const)
  const plain = known.filter(([, value]) => ['string', 'number', 'boolean'].includes(typeof value))
  return { providerId, modelId, ...Object.fromEntries(plain) }
}

/** The beginning of the names of a request's files. */
function captureIdFor({ captureId, runId, iteration, ...rest }: Record<string, unknown>): string {
  const own = toFileName(captureId)
  if (own) return own
  const hash = digest(JSON.stringify({ ...rest, runId, iteration })).slice(0, 16)
  return ['cap', toFileName(runId), toFileName(iteration), hash].filter(Boolean).join('_')
}

function toFileName(value: unknown): string {
  if (typeof value !== 'string' && typeof value !== 'number') return ''
  return `${value}`.replaceAll(/[^\w-]+/g, '-').slice(0, 64)
}

function findAttempt(directory: string, name: string): number {
  let attempt = 1
  while (existsSync(join(directory, `${name}.${attempt}${EXTENSION}`))) attempt++
  return attempt
}

/** Removes captures that are older than a week, once for each folder and process. */
function cleanupOldCaptures(directory: string): void {
  if (cleanedDirectories.has(directory)) return
  cleanedDirectories.add(directory)
  if (!existsSync(directory)) return
  for (const name of readdirSync(directory).filter((file) => file.includes(EXTENSION))) {
    const path = join(directory, name)
    if (statSync(path).mtimeMs < Date.now() - TIME_TO_LIVE_MS) rmSync(path)
  }
}

function extractProviderMessages(payload: object): unknown {
  if ('messages' in payload) return payload.messages
  const body = 'body' in payload && typeof payload.body === 'string' ? parseJson(payload.body) : undefined
  return isRecord(body) ? (body.messages ?? body.prompt ?? body.contents ?? body.input) : undefined
}
