import {
  createStructuredError,
  type FinishEvent,
  formatError,
  isRecord,
  type StructuredError,
} from '@loomdesk/engine-shared'
import { ReliabilityError } from './reliabilityError.ts'

/** The longest time that a timer can wait, about 25 days. */
const MAX_DELAY_MS = 2 ** 31 - 1

/** The codes of a failed connection, as they stand in messages. */
const CONNECTION_CODE = /\b(?:E(?:AI_AGAIN|CONN|HOST|NET|NOTFOUND|PIPE|TIMEDOUT)|UND_ERR_)\w*/

/** Says in the fields of a "finish" event what went wrong, whichever client of a provider threw the error. */
export function describeFailure(error: unknown): Pick<FinishEvent, 'error' | 'status' | 'retryAfterMs'> {
  const fields = isRecord(error) ? error : {}
  const headers = isRecord(fields.responseHeaders) ? fields.responseHeaders : {}
  const retryAfterMs = parseRetryAfter(fields.retryAfterMs ?? headers['retry-after'], Date.now())
  return {
    error: describeWithCode(error, fields.cause),
    status: [fields.status, fields.statusCode].find((status) => typeof status === 'number'),
    retryAfterMs: retryAfterMs === undefined ? undefined : Math.min(retryAfterMs, MAX_DELAY_MS),
  }
}

/** Classifies the failure of a provider. Its HTTP status is kept for `httpStatus`. */
export function normalizeProviderError(error: unknown): StructuredError {
  if (error instanceof ReliabilityError) return error.structured
  const { error: message = '', status, retryAfterMs } = describeFailure(error)
  const code = CONNECTION_CODE.exec(message)?.[0]
  return createStructuredError(
    { message, status, code, cause: error },
    { scope: 'provider', message, retryAfterMs, safeMetadata: { httpStatus: status } },
  )
}

export function httpStatus(error: StructuredError): number | undefined {
  const { httpStatus: status } = error.safeMetadata
  return typeof status === 'number' ? status : undefined
}

/** Reads how many milliseconds to wait from a number of them or from the value of a "Retry-After" header. */
export function parseRetryAfter(value: unknown, nowMs: number): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) && value >= 0 ? Math.ceil(value) : undefined
  const text = typeof value === 'string' ? value.trim() : ''
  if (/^\d+(?:\.\d+)?$/.test(text)) return Math.ceil(Number(text) * 1000)
  const date = Date.parse(text)
  return Number.isNaN(date) ? undefined : Math.max(0, date - nowMs)
}

/** Whether the provider refused the credentials. The same request would be refused again. */
export function isAuthenticationFailure(error: StructuredError): boolean {
  return error.reasonCode === 'unauthorized' || error.reasonCode === 'forbidden'
}

/** "fetch failed" alone tells neither a person what is wrong nor the retry rules whether it passes. */
function describeWithCode(error: unknown, cause: unknown): string {
  const message = formatError(error)
  const code = isRecord(cause) ? cause.code : undefined
  return typeof code === 'string' && !message.includes(code) ? `${message} (${code})` : message
}
