import type { Monitor, MonitorSource } from '@loomdesk/ipc/areas/monitor'
import { z } from 'zod'

/** A status page is asked less often than a file is read. */
const DEFAULT_INTERVAL_MS = 1_000
const DEFAULT_POLL_INTERVAL_MS = 10_000
const MAX_INTERVAL_MS = 60 * 60_000
const MAX_DEBOUNCE_MS = 60_000
const DEFAULT_MATCHES = 5
const MAX_MATCHES = 50

const webAddress = (protocol: RegExp) => z.url({ protocol })

const Source = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('command'), id: z.string().min(1).describe('The id of a background job.') }),
  z.strictObject({ kind: z.literal('file'), path: z.string().min(1).describe('A file inside the workspace.') }),
  z.strictObject({ kind: z.literal('poll'), url: webAddress(/^https?$/).describe('Fetched again and again.') }),
  z.strictObject({ kind: z.literal('websocket'), url: webAddress(/^wss?$/) }),
]) satisfies z.ZodType<MonitorSource>

/** What an agent says of a monitor. Numbers that are too small or too large are brought to what is possible. */
export const MonitorSettings = z.strictObject({
  source: Source,
  pattern: z.string().describe('A regular expression (ECMAScript). ^ and $ match at each line, letter case counts.'),
  intervalMs: z.number().optional().describe('How often to look. Every second, or for a web address every ten.'),
  cursor: z
    .number()
    .int()
    .nonnegative()
    .optional()
    .describe('Where to begin. Without it, what is there already counts, too.'),
  debounceMs: z.number().optional().describe('How long to wait for further matches after the first.'),
  maxMatches: z.number().optional().describe('How many matching lines to report word for word.'),
})
export type MonitorSettings = z.output<typeof MonitorSettings>

export function normalizeSettings({ source, pattern, ...settings }: MonitorSettings) {
  const { intervalMs = source.kind === 'poll' ? DEFAULT_POLL_INTERVAL_MS : DEFAULT_INTERVAL_MS } = settings
  const { cursor = 0, debounceMs = 0, maxMatches = DEFAULT_MATCHES } = settings
  return {
    source,
    pattern: pattern.trim(),
    intervalMs: clamp(intervalMs, DEFAULT_INTERVAL_MS, MAX_INTERVAL_MS),
    cursor,
    debounceMs: clamp(debounceMs, 0, MAX_DEBOUNCE_MS),
    maxMatches: clamp(maxMatches, 1, MAX_MATCHES),
  }
}

const clamp = (value: number, min: number, max: number) => Math.round(Math.min(Math.max(value, min), max))

const count = z.number().int().nonnegative()

const StoredMonitor = z.looseObject({
  monitorId: z.string().min(1),
  sessionId: z.string().min(1),
  source: Source,
  pattern: z.string(),
  intervalMs: count,
  cursor: count,
  debounceMs: count,
  maxMatches: count,
  status: z.enum(['active', 'triggered', 'stopped']),
  createdAt: count,
  updatedAt: count,
  lastMatch: z.string().optional(),
  lastMatchCount: count.optional(),
  error: z.string().optional(),
  /** The digest of the text before the cursor, for a source that changes without growing. */
  digest: z.string().optional(),
  /** What the conversation tells of it. Absent in files of earlier versions. */
  notices: z.array(z.object({ eventId: z.string(), at: count, message: z.string() })).default([]),
})
export type StoredMonitor = z.infer<typeof StoredMonitor>

export const MonitorFile = z.array(StoredMonitor)

/** What other services and interfaces get of a monitor. */
export function toMonitor(stored: StoredMonitor): Monitor {
  const { digest: _, notices: __, ...monitor } = stored
  return monitor
}
