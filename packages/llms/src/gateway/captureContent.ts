import { createHash } from 'node:crypto'
import {
  estimateTokens,
  isRecord,
  maskCredentials,
  parseJson,
  safeJsonStringify,
  SECRET_KEY,
} from '@loomdesk/engine-shared'

const REDACTED = '[REDACTED]'

/** Under these names stand the words of people and models, and whatever they have looked at. */
const PROMPT_KEY =
  /^(?:arguments|bytes|content|data|description|file_data|image|image_url|input|instructions|output|prompt|query|reasoning|reasoning_content|summary|system|systemprompt|text|thinking|value)$/i

/** What stands under these names was said or seen as a whole, such as the command that a tool was called with. */
const PROMPT_OBJECT_KEY = /^(?:args|arguments|input|output|response|result|value)$/i

/** A key that an address carries, as in "?key=…". */
const ADDRESS_SECRET = /(?<=[?&](?:[\w-]*(?:key|secret|signature|token)|sig)=)[^&#\s"]+/gi

interface ContentSummary {
  bytes: number
  estimatedTokens: number
  sha256: string
  kind: string
}

/** How large a request is, and in which of its messages, without a word of it. */
export function summarizeMessages(messages: unknown) {
  if (!Array.isArray(messages)) return summarizeContent(messages)
  const all = messages.map((message, index) => {
    const { role, content } = isRecord(message) ? message : {}
    const { bytes: contentBytes, estimatedTokens, sha256 } = summarizeContent(content)
    const parts: unknown[] = Array.isArray(content) ? content : [content]
    const entry = { index, role, contentParts: parts.length, contentBytes, estimatedTokens, sha256 }
    return { entry, role: typeof role === 'string' ? role : 'unknown', parts: parts.filter(isRecord) }
  })
  const { bytes: totalBytes, estimatedTokens, sha256 } = summarizeContent(messages)
  return {
    messageCount: all.length,
    roleCounts: Object.fromEntries(
      [...Map.groupBy(all, ({ role }) => role)].map(([role, { length }]) => [role, length]),
    ),
    totalBytes,
    estimatedTokens,
    sha256,
    reasoningBlockCount: all.flatMap(({ parts }) => parts).filter(({ type }) => type === 'reasoning').length,
    toolResultCount: all.flatMap(({ role, parts }) =>
      parts.filter(({ type }) => role === 'tool' || type === 'tool-result'),
    ).length,
    messages: all.map(({ entry }) => entry),
    largestMessages: all
      .map(({ entry }) => entry)
      .toSorted((a, b) => b.contentBytes - a.contentBytes)
      .slice(0, 5),
  }
}

/** How large a value is, without a word of it. */
export function summarizeContent(value: unknown): ContentSummary {
  const text = value === undefined ? '' : typeof value === 'string' ? value : safeJsonStringify(value)
  const bytes = Buffer.byteLength(text)
  const kind = Array.isArray(value) ? 'array' : typeof value
  return { bytes, estimatedTokens: estimateTokens(bytes), sha256: digest(text), kind }
}

/** A payload without secrets and without what was said, cut where it would be longer than the limit. */
export function previewValue(value: unknown, maxBytes: number): unknown {
  const sanitized = sanitizeCaptureValue(value)
  const text = safeJsonStringify(sanitized)
  const bytes = Buffer.byteLength(text)
  if (bytes <= maxBytes) return sanitized
  // A character that was cut in two is left out.
  const preview = new TextDecoder().decode(Buffer.from(text).subarray(0, maxBytes), { stream: true })
  return { truncated: true, bytes, sha256: digest(text), preview }
}

function sanitizeCaptureValue(value: unknown, key = '', seen = new Set<object>()): unknown {
  if (value !== undefined && value !== null && SECRET_KEY.test(key)) return REDACTED
  if (typeof value === 'string') {
    if (/^body$/i.test(key)) {
      const body = parseJson(value)
      return body === undefined ? '[REDACTED BODY]' : sanitizeCaptureValue(body, '', seen)
    }
    const isSaid = PROMPT_KEY.test(key) || value.startsWith('data:')
    return isSaid ? describeText(value) : redactCaptureString(value)
  }
  if (typeof value !== 'object' || value === null) return value
  if (seen.has(value)) return '[REDACTED CIRCULAR]'
  seen.add(value)
  if (ArrayBuffer.isView(value)) return { redacted: true, bytes: value.byteLength }
  if (Array.isArray(value)) {
    return value.map((item) => sanitizeCaptureValue(item, typeof item === 'string' ? key : '', seen))
  }
  if (PROMPT_OBJECT_KEY.test(key)) return describeText(safeJsonStringify(value))
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, sanitizeCaptureValue(member, name, seen)]),
  )
}

function describeText(text: string) {
  return { redacted: true, bytes: Buffer.byteLength(text), sha256: digest(text) }
}

function redactCaptureString(text: string): string {
  return maskCredentials(text, REDACTED).replaceAll(ADDRESS_SECRET, REDACTED)
}

export function digest(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
