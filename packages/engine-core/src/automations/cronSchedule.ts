import type { DstPolicy } from '@loomdesk/engine-shared'
import { type CronFields, parseCron } from './cronPattern.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
/** With a leap day in each, so that the next 29 February is always found. */
const FOUR_YEARS_MS = 4 * 366 * DAY_MS

interface CronTimeOptions {
  /** An IANA name. This machine's own when absent. */
  timezone?: string | undefined
  dstPolicy?: DstPolicy | undefined
}

/** The first moment after `fromMs` at which the clock of the zone fits the pattern. It is a whole minute. */
export function getNextCronTime(
  pattern: string,
  fromMs: number,
  { timezone = getLocalTimezone(), dstPolicy = 'shift-forward' }: CronTimeOptions = {},
): number {
  return getNextCronTimeByMinuteScan(pattern, fromMs, timezone, dstPolicy)
}

export function getLocalTimezone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
}

/** Throws when there is no such time zone. */
export function validateTimezone(timezone: string): void {
  getTimezoneFormatter(timezone)
}

function getNextCronTimeByMinuteScan(pattern: string, after: number, timezone: string, dstPolicy: DstPolicy): number {
  const fields = parseCron(pattern)
  const start = Math.floor(after / MINUTE_MS) * MINUTE_MS
  let previous = getZonedWallClockMs(start, timezone)
  let instant = start + MINUTE_MS
  while (instant <= after + FOUR_YEARS_MS) {
    const wallClock = getZonedWallClockMs(instant, timezone)
    if (dstPolicy === 'shift-forward' && hasSkippedCronMatch(fields, previous, wallClock)) return instant
    const mismatch = findMismatch(fields, wallClock)
    const isLeftOut = dstPolicy === 'run-once' && isRepeatedWallClockSecondPass(instant, wallClock, timezone)
    if (!mismatch && !isLeftOut) return instant
    const step = chooseStep(mismatch, instant, wallClock, timezone)
    instant += step
    previous = wallClock + step - MINUTE_MS
  }
  throw new Error(`No cron occurrence found within 4 years for pattern "${pattern}" in timezone "${timezone}"`)
}

/** To the end of a day or an hour in which nothing can fit, unless the clock jumps on the way. */
function chooseStep(
  mismatch: 'date' | 'hour' | 'minute' | undefined,
  instant: number,
  wallClock: number,
  timezone: string,
): number {
  const time = new Date(wallClock)
  const toNextHour = (60 - time.getUTCMinutes()) * MINUTE_MS
  const toNextDay = (23 - time.getUTCHours()) * HOUR_MS + toNextHour
  const isSteady = (step: number) => getZonedWallClockMs(instant + step, timezone) === wallClock + step
  if (mismatch === 'date' && isSteady(toNextDay)) return toNextDay
  if ((mismatch === 'date' || mismatch === 'hour') && isSteady(toNextHour)) return toNextHour
  return MINUTE_MS
}

/** The largest part of the time that the pattern refuses. */
function findMismatch(
  { minutes, hours, daysOfMonth, months, daysOfWeek }: CronFields,
  wallClock: number,
): 'date' | 'hour' | 'minute' | undefined {
  const time = new Date(wallClock)
  const isDay =
    months.has(time.getUTCMonth() + 1) && daysOfMonth.has(time.getUTCDate()) && daysOfWeek.has(time.getUTCDay())
  if (!isDay) return 'date'
  if (!hours.has(time.getUTCHours())) return 'hour'
  return minutes.has(time.getUTCMinutes()) ? undefined : 'minute'
}

/** Whether the clock has jumped over a minute that fits. */
function hasSkippedCronMatch(fields: CronFields, previous: number, wallClock: number): boolean {
  for (let skipped = previous + MINUTE_MS; skipped < wallClock; skipped += MINUTE_MS) {
    if (!findMismatch(fields, skipped)) return true
  }
  return false
}

/** Whether the clock shows this minute for the second time, having been turned back. */
function isRepeatedWallClockSecondPass(timestampMs: number, wallClockMs: number, timezone: string): boolean {
  const dayBefore = timestampMs - DAY_MS
  const firstPass = wallClockMs - (getZonedWallClockMs(dayBefore, timezone) - dayBefore)
  return firstPass < timestampMs && getZonedWallClockMs(firstPass, timezone) === wallClockMs
}

/** The date and time that a clock of the zone shows, to the minute, as if it were UTC. */
function getZonedWallClockMs(timestampMs: number, timezone: string): number {
  const parts = getTimezoneFormatter(timezone).formatToParts(timestampMs)
  const read = (type: Intl.DateTimeFormatPartTypes) =>
    Number.parseInt(parts.find((part) => part.type === type)?.value ?? '')
  const [year = 0, month = 0, ...rest] = (['year', 'month', 'day', 'hour', 'minute'] as const).map(read)
  const [day = 0, hour = 0, minute = 0] = rest
  if (![year, month, ...rest].every(Number.isInteger)) {
    throw new Error(`Unable to read the wall clock for timezone "${timezone}"`)
  }
  // `Date.UTC` would take the first hundred years for those after 1900.
  return new Date(0).setUTCFullYear(year, month - 1, day) + hour * HOUR_MS + minute * MINUTE_MS
}

/** The moment at which the clock of the zone shows this date and time, which is given as if it were UTC. */
export function fromWallClock(wallClockMs: number, timezone: string): number {
  const offsetAt = (instant: number) =>
    getZonedWallClockMs(instant, timezone) - Math.floor(instant / MINUTE_MS) * MINUTE_MS
  return wallClockMs - offsetAt(wallClockMs - offsetAt(wallClockMs))
}

/** Making one takes far longer than using it. */
const TIMEZONE_FORMATTERS = new Map<string, Intl.DateTimeFormat>()

function getTimezoneFormatter(timezone: string): Intl.DateTimeFormat {
  const known = TIMEZONE_FORMATTERS.get(timezone)
  if (known) return known
  const formatter = new Intl.DateTimeFormat('en-US-u-ca-gregory-nu-latn', {
    timeZone: timezone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
  })
  TIMEZONE_FORMATTERS.set(timezone, formatter)
  return formatter
}
