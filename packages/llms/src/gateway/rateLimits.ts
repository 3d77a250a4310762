import {
  LONGEST_RATE_LIMIT_MS,
  type RateLimitSnapshot,
  type RateLimitWindow,
  withoutUndefined,
} from '@loomdesk/engine-shared'

type WindowValues = Partial<Pick<RateLimitWindow, 'limit' | 'remaining' | 'used' | 'resetsAt'>>

/** "anthropic-ratelimit-input-tokens-remaining". */
const ANTHROPIC_HEADER = /^anthropic-ratelimit-(?<id>.+)-(?<field>limit|remaining|reset)$/
/** "x-ratelimit-remaining-tokens". */
const OPENAI_HEADER = /^x-ratelimit-(?<field>limit|remaining|reset|used)-(?<id>.+)$/

const UNIT_MS = { ms: 1, s: 1_000, m: 60_000, h: 3_600_000, d: 86_400_000 }
/** A plain number above it is a moment, and one below it a time to wait. */
const LARGEST_DURATION_S = 1_000_000_000
/** Above it, such a moment is in milliseconds. */
const LARGEST_MOMENT_S = 100_000_000_000

let sink: ((snapshot: RateLimitSnapshot) => void) | undefined

/** Says who is told of the limits that providers report with their answers. There is one listener for the whole process. */
export function setRateLimitSink(listener: typeof sink): void {
  sink = listener
}

/** Never fails, because the answer itself is what counts. */
export function reportRateLimits(
  { headers, status }: Response,
  source: Pick<RateLimitSnapshot, 'providerId' | 'accountId'>,
): void {
  if (!sink) return
  try {
    const now = new Date()
    const windows = parseRateLimitHeaders(headers, { status, now })
    if (windows.length > 0) sink({ ...source, capturedAt: now.toISOString(), status, windows })
  } catch {
    // The next answer brings new headers.
  }
}

export function parseRateLimitHeaders(
  headers: Headers,
  { status, now }: { status: number; now: Date },
): RateLimitWindow[] {
  const windows = new Map<string, WindowValues>()
  for (const [name, value] of headers) {
    const { id, field } = (ANTHROPIC_HEADER.exec(name) ?? OPENAI_HEADER.exec(name))?.groups ?? {}
    if (id === undefined || field === undefined) continue
    const read = field === 'reset' ? { resetsAt: parseResetValue(value, now) } : { [field]: parseNumber(value) }
    windows.set(id, { ...windows.get(id), ...read })
  }
  const retryAfter = headers.get('retry-after')
  if (status === 429 && retryAfter !== null) {
    windows.set('retry-after', { limit: 1, remaining: 0, resetsAt: parseResetValue(retryAfter, now) })
  }
  return [...windows]
    .filter(([, values]) => Object.values(values).some((value) => value !== undefined))
    .map(([id, values]) => completeWindow(id, values))
    .toSorted((a, b) => a.id.localeCompare(b.id))
}

/**
 * Reads a moment, or how long it is until then: "2026-10-31T12:00:00Z", "30" or "1m30s". Nothing for what is further away
 * than any limit lasts.
 */
export function parseResetValue(raw: string, now: Date): string | undefined {
  const time = parseMoment(raw.trim(), now.getTime())
  return time !== undefined && time < now.getTime() + LONGEST_RATE_LIMIT_MS ? new Date(time).toISOString() : undefined
}

function parseMoment(text: string, now: number): number | undefined {
  const value = parseNumber(text)
  if (value !== undefined) {
    if (value > LARGEST_MOMENT_S) return value
    return value > LARGEST_DURATION_S ? value * 1_000 : now + value * 1_000
  }
  const moment = Date.parse(text)
  if (!Number.isNaN(moment)) return moment
  const amounts = [...text.matchAll(/(\d+(?:\.\d+)?)(ms|[smhd])/g)]
  if (amounts.length === 0) return undefined
  return amounts.reduce((sum, [, amount, unit]) => sum + Number(amount) * UNIT_MS[unit as keyof typeof UNIT_MS], now)
}

function completeWindow(id: string, { limit, remaining, used, resetsAt }: WindowValues): RateLimitWindow {
  const known = limit === undefined || remaining === undefined ? undefined : Math.max(0, limit - remaining)
  const spent = used ?? known
  const usedPercent = spent !== undefined && limit ? Math.min(100, (spent / limit) * 100) : undefined
  return withoutUndefined({ id, unit: unitFor(id), limit, remaining, used: spent, usedPercent, resetsAt })
}

function unitFor(id: string): string {
  return /(?:^|-)(requests|tokens)(?:-|$)/.exec(id)?.[1] ?? 'window'
}

function parseNumber(value: string): number | undefined {
  return /^\s*\d+(?:\.\d+)?\s*$/.test(value) ? Number(value) : undefined
}
