const MONTH_NAMES = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const DOW_NAMES = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']

/** The values that a moment may have. It fits when all five have its own. */
export interface CronFields {
  minutes: ReadonlySet<number>
  hours: ReadonlySet<number>
  daysOfMonth: ReadonlySet<number>
  months: ReadonlySet<number>
  /** Sunday is 0. */
  daysOfWeek: ReadonlySet<number>
}

interface FieldRange {
  label: string
  min: number
  max: number
  /** The first one stands for `min`. */
  names?: readonly string[]
}

const RANGES: Record<keyof CronFields, FieldRange> = {
  minutes: { label: 'minute', min: 0, max: 59 },
  hours: { label: 'hour', min: 0, max: 23 },
  daysOfMonth: { label: 'day of month', min: 1, max: 31 },
  months: { label: 'month', min: 1, max: 12, names: MONTH_NAMES },
  daysOfWeek: { label: 'day of week', min: 0, max: 6, names: DOW_NAMES },
}

/**
 * Reads a pattern of five fields. Each is a list of values, ranges and wildcards, these two also with a step: `0,30`, `mon-fri`,
 * `8-18/2`. Months and days of the week may be named by their first three letters.
 */
export function parseCron(pattern: string): CronFields {
  const fields = pattern.trim().split(/\s+/)
  const names = Object.keys(RANGES) as (keyof CronFields)[]
  if (fields.length !== names.length) {
    throw new Error(`Invalid cron pattern "${pattern}": expected 5 fields, got ${fields.length}`)
  }
  const sets = names.map((name, index) => {
    const field = fields[index] ?? ''
    const values = field.split(',').map((part) => readPart(part, RANGES[name]))
    if (values.includes(undefined)) throw new Error(describeFault(pattern, field, RANGES[name]))
    return [name, new Set(values.flatMap((part) => part ?? []))]
  })
  return Object.fromEntries(sets) as CronFields
}

/** Throws what is wrong with a pattern. */
export function validateCronPattern(pattern: string): void {
  parseCron(pattern)
}

/** Nothing when the field has no such part. */
function readPart(part: string, range: FieldRange): number[] | undefined {
  const [, span = '', step] = /^([^/]+)(?:\/(\d+))?$/.exec(part) ?? []
  const [from, to, ...rest] =
    span === '*' ? [range.min, range.max] : span.split('-').map((text) => readValue(text, range))
  if (from === undefined || rest.length > 0 || step === '0') return undefined
  // A value with a step stands for all that follow it.
  const end = span.includes('-') || span === '*' ? to : step === undefined ? from : range.max
  if (end === undefined || end < from) return undefined
  const width = Number(step ?? 1)
  return Array.from({ length: Math.floor((end - from) / width) + 1 }, (_, index) => from + index * width)
}

function readValue(text: string, { min, max, names = [] }: FieldRange): number | undefined {
  const named = names.indexOf(text.toLowerCase())
  if (named !== -1) return min + named
  const value = /^\d+$/.test(text) ? Number(text) : Number.NaN
  return value >= min && value <= max ? value : undefined
}

function describeFault(pattern: string, field: string, { label, min, max, names }: FieldRange): string {
  const allowed = `${min} to ${max}${names ? ` or a name such as ${names[0]}` : ''}`
  return `Invalid cron pattern "${pattern}": "${field}" is no ${label}, which takes ${allowed}`
}
