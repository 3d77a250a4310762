import { isRecord } from '../json/index.ts'
import { formatError } from './errorMessage.ts'
import { LONGEST_DELAY_MS } from './timeout.ts'

/** The sentence for a failed request. "fetch failed" alone tells neither a person nor the retry rules what is wrong. */
export function formatRequestError(error: unknown): string {
  const message = formatError(error)
  const code = isRecord(error) && isRecord(error.cause) ? error.cause.code : undefined
  return typeof code === 'string' && !message.includes(code) ? `${message} (${code})` : message
}

/** Reads how many milliseconds to wait from a number of them or from the value of a "Retry-After" header. */
export function parseRetryAfter(value: unknown, nowMs: number): number | undefined {
  const delay = readDelay(value, nowMs)
  return delay === undefined ? undefined : Math.min(delay, LONGEST_DELAY_MS)
}

function readDelay(value: unknown, nowMs: number): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) && value >= 0 ? Math.ceil(value) : undefined
  const text = typeof value === 'string' ? value.trim() : ''
  if (/^\d+(?:\.\d+)?$/.test(text)) return Math.ceil(Number(text) * 1000)
  const date = Date.parse(text)
  return Number.isNaN(date) ? undefined : Math.max(0, date - nowMs)
}
