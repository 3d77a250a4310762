/*
 * Turns a description in words into a cron pattern with a label and an optional end, by asking a
 * model and then checking what it answers. The time zone is checked first, then the answer is
 * searched for a JSON object, whose pattern, label and end are tested in turn. What fails on the
 * way is thrown with a code that names the kind of fault. One reading of the clock serves the
 * prompt and all later comparisons.
 */
import {
  fromWallClock,
  getNextCronTime,
  validateCronPattern,
  validateTimezone,
} from '@loomdesk/engine-core/automations'
import { formatError } from '@loomdesk/engine-shared'
import type { ScheduleDescription } from '@loomdesk/ipc/areas/scheduler'
import { findJsonObject } from './modelAnswer.ts'
import { ModelFailure } from './modelFailure.ts'

export type AskModel = (question: { systemPrompt: string; userPrompt: string }) => Promise<string>

interface DescriptionInput {
  /** When something is to run, in the person's words. */
  description: string
  /**
   * Times without an offset are read on the clock of this zone, and the runs are worked out in it.
   */
  timezone: string
  locale: 'en' | 'es'
}

/**
 * Tells callers what went wrong. 'invalid-pattern' stands for a missing pattern, a malformed one
 * and one without a next run alike.
 */
type Fault =
  | 'invalid-timezone'
  | 'model-unavailable'
  | 'unreadable-response'
  | 'invalid-pattern'
  | 'missing-label'
  | 'invalid-end-date'

class DescribeScheduleError extends ModelFailure<Fault> {
  override readonly name = 'DescribeScheduleError'
}

export const LANGUAGE_NAMES = { en: 'English', es: 'Spanish (castellano)' }

/**
 * The keys named here are those read from the answer below, so both have to change together. The
 * rule about the two day fields is spelled out because standard cron runs when either of them
 * fits.
 */
const SYSTEM_PROMPT = `You translate a description of when something runs into a schedule. Answer with one JSON object and nothing else:
{"cronPattern": "...", "scheduleLabel": "...", "endsAt": "..."}

- cronPattern: EXACTLY five fields, for minute, hour, day of the month, month and day of the week (0 is Sunday). No shortcuts such as "@daily", and no Quartz syntax: no seconds, no "?", "L", "W" or "#". A day has to fit both the day of the month and the day of the week, so "0 9 1-7 * 1" is the first Monday of each month at nine.
- scheduleLabel: one short sentence that says in plain words when it runs, as the pattern does. It is all that the person sees of the schedule.
- endsAt: only when the description names an end, as an ISO 8601 date or time on the clock of the person's time zone. Leave it out otherwise.

Where the description cannot be said with such a pattern, leave out cronPattern. Never answer with another schedule instead.`

/**
 * Has a model say what a description in words stands for. The sentence is the model's own, and not made from the pattern: a
 * person sees by it whether they were understood.
 */
export async function describeSchedule(
  { description, timezone, locale }: DescriptionInput,
  { ask, now = Date.now }: { ask: AskModel; now?: () => number },
): Promise<ScheduleDescription> {
  // Has to come before the formatter below, which would throw a RangeError without a code for an
  // unknown zone, and before the model is asked for nothing.
  refuseAs('invalid-timezone', () => validateTimezone(timezone))
  const time = now()
  // The full date includes the weekday, which the model needs for words such as "until Friday".
  const clock = new Intl.DateTimeFormat(locale, { dateStyle: 'full', timeStyle: 'short', timeZone: timezone })
  const userPrompt = [
    `Description: ${description}`,
    `Timezone: ${timezone}`,
    `Now: ${new Date(time).toISOString()} (${clock.format(time)} there)`,
    `Write scheduleLabel in ${LANGUAGE_NAMES[locale]}.`,
  ].join('\n')
  const answer = await ask({ systemPrompt: SYSTEM_PROMPT, userPrompt }).catch((error: unknown) => {
    throw new DescribeScheduleError('model-unavailable', formatError(error), error)
  })

  const said = findJsonObject(answer)
  if (!said) throw new DescribeScheduleError('unreadable-response', 'The model answer carried no JSON object.')
  const { cronPattern, scheduleLabel } = said
  // The prompt tells the model to leave the pattern out when none fits, so a missing one is an
  // expected answer.
  if (typeof cronPattern !== 'string') {
    throw new DescribeScheduleError('invalid-pattern', 'The model found no schedule for the description.')
  }
  refuseAs('invalid-pattern', () => validateCronPattern(cronPattern))
  if (typeof scheduleLabel !== 'string' || scheduleLabel.trim() === '') {
    throw new DescribeScheduleError('missing-label', 'The model did not say in words when it runs.')
  }
  const endsAt = resolveEndsAt(said.endsAt, timezone, time)
  const nextRunAt = refuseAs('invalid-pattern', () => getNextCronTime(cronPattern, time, { timezone }))
  // A first run at the very moment of the end is still accepted.
  if (endsAt !== undefined && nextRunAt > endsAt) {
    throw new DescribeScheduleError('invalid-end-date', 'The schedule ends before its first run.')
  }
  return {
    cronPattern: cronPattern.trim(),
    timezone,
    scheduleLabel: scheduleLabel.trim(),
    ...(endsAt !== undefined && { endsAt: new Date(endsAt).toISOString() }),
  }
}

/**
 * Passes on the result of a check, or rethrows its error under the given code with the original as
 * cause. The check has to be synchronous: a rejected promise would slip through.
 */
function refuseAs<T>(code: Fault, check: () => T): T {
  try {
    return check()
  } catch (error) {
    throw new DescribeScheduleError(code, formatError(error), error)
  }
}

/**
 * Captures date, time and offset. Seconds, fraction and offset may be missing, and the offset may
 * lack its colon, as in "+0100".
 */
const ISO_TIME = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?$/i

/** A time without an offset is what the person's own clock shows, and a day counts to its end. */
function resolveEndsAt(value: unknown, timezone: string, now: number): number | undefined {
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string') throw badEnd('The model answered a non-text end date.')
  const text = value.trim()
  if (text === '') return undefined
  const isDay = /^[\d-]+$/.test(text)
  const [, date = '', time = '', offset] = ISO_TIME.exec(isDay ? `${text}T23:59:59.999` : text) ?? []
  // Reads the clock time as if it were UTC, which lets the date be compared before any offset
  // moves it to another day. Text that does not match leaves both parts empty and gives NaN, which
  // must be tested first because toISOString throws on it.
  const shown = Date.parse(`${date}T${time}Z`)
  // A date such as 31 February would be one in March.
  if (Number.isNaN(shown) || !new Date(shown).toISOString().startsWith(date)) {
    throw badEnd(`The end date "${text}" is not an ISO 8601 date.`)
  }
  // An offset in the answer wins over the person's zone. In Madrid "2026-10-25T04:30" becomes
  // 03:30Z, while with a "Z" it would stay 04:30Z.
  const instant = offset === undefined ? fromWallClock(shown, timezone) : Date.parse(`${date}T${time}${offset}`)
  if (instant <= now) throw badEnd(`The end date "${text}" is already in the past.`)
  return instant
}

function badEnd(detail: string): DescribeScheduleError {
  return new DescribeScheduleError('invalid-end-date', detail)
}
