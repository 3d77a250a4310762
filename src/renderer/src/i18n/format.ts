import { i18n } from './index.ts'

/** A time span as people say it: "14s", "2m 05s", "1h 12m". */
export function formatDuration(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return `${seconds}s`
  return minutes < 60
    ? `${minutes}m ${twoDigits(seconds % 60)}s`
    : `${Math.floor(minutes / 60)}h ${twoDigits(minutes % 60)}m`
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}

/** A count of tokens in little room: "950", "12.3k", "2.0M", "2.0G". */
export function formatTokens(count: number): string {
  const units = [
    [1e9, 'G'],
    [1e6, 'M'],
    [1e3, 'k'],
  ] as const
  // A number that would round up to 1000.0 is written in the next unit.
  const unit = units.find(([size]) => count >= size * 0.99995)
  if (!unit) return String(count)
  return formatNumber(count / unit[0], { minimumFractionDigits: 1, maximumFractionDigits: 1 }) + unit[1]
}

/** The size of a file: "950 B", "12.3 KB", "2.5 MB". */
export function formatBytes(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB']
  const unit = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), units.length - 1)
  return `${formatNumber(bytes / 1024 ** unit, { maximumFractionDigits: 1 })} ${units[unit]}`
}

/** The size of a model, as those who publish it count: in thousands of thousands. */
export function formatModelSize(bytes: number): string {
  const unit = bytes < 1e9 ? 'megabyte' : 'gigabyte'
  const size = bytes / (unit === 'megabyte' ? 1e6 : 1e9)
  return formatNumber(size, { style: 'unit', unit, maximumFractionDigits: 1 })
}

/** An amount in US dollars: "$0.420", "$12.50". */
export function formatUsd(amount: number): string {
  return formatNumber(amount, { style: 'currency', currency: 'USD', ...decimalsOf(amount) })
}

/** An amount of any currency, with its name where there is one: "12.50 USD". */
export function formatAmount(amount: number, currency = ''): string {
  return `${formatNumber(amount, decimalsOf(amount))} ${currency}`.trimEnd()
}

/** Less than a unit is told more exactly, and what is not nothing never reads as 0. */
function decimalsOf(amount: number): Intl.NumberFormatOptions {
  if (amount > 0 && amount < 0.0005) return { maximumSignificantDigits: 1 }
  const digits = amount < 1 ? 3 : 2
  return { minimumFractionDigits: digits, maximumFractionDigits: digits }
}

/** What a unit costs in US dollars, with as many digits as it has: "$3", "$0.435". */
export function formatPrice(price: number): string {
  const digits = { minimumFractionDigits: 2, maximumFractionDigits: 4, trailingZeroDisplay: 'stripIfInteger' } as const
  return formatNumber(price, { style: 'currency', currency: 'USD', ...digits })
}

/** A part of a whole, from 0 to 1: "50%". */
export function formatShare(share: number): string {
  return formatNumber(share, { style: 'percent' })
}

// A format takes far longer to make than to use, and a list of models has hundreds of prices.
const numberFormats = new Map<string, Intl.NumberFormat>()

function formatNumber(value: number, options: Intl.NumberFormatOptions): string {
  const locale = getLocale()
  const key = JSON.stringify([locale, options])
  const format = numberFormats.get(key) ?? new Intl.NumberFormat(locale, options)
  numberFormats.set(key, format)
  return format.format(value)
}

/**
 * A number as people write it: "60.000", "60,000" and "60 000" are sixty thousand, "0.125" and "1,5" are fractions. With
 * `isExact`, a point or comma separates thousands only where that is the sign of the person's language.
 */
export function readNumber(text: string, { isExact = false } = {}): number {
  const written = text.trim()
  const [grouped = '', sign = ''] = /^[1-9]\d{0,2}([.,\s])\d{3}(?:\1\d{3})*(?!\d)/.exec(written) ?? []
  const areThousands = !isExact || sign.trim() === '' || sign === signOfThousands()
  const whole = areThousands ? grouped.replaceAll(sign, '') + written.slice(grouped.length) : written
  return whole === '' ? NaN : Number(whole.replace(',', '.'))
}

/** For a field that `readNumber` reads exactly. */
export function writeNumber(value: number): string {
  return formatNumber(value, { useGrouping: false, maximumFractionDigits: 20 })
}

function signOfThousands(): string | undefined {
  return new Intl.NumberFormat(getLocale()).formatToParts(1e6).find(({ type }) => type === 'group')?.value
}

/** A day of the week in a few letters, from 0 for Sunday to 6 for Saturday. */
export function formatWeekday(day: number): string {
  // The first of 2023 was a Sunday.
  return new Intl.DateTimeFormat(getLocale(), { weekday: 'short', timeZone: 'UTC' }).format(Date.UTC(2023, 0, 1 + day))
}

/** When something happened: the time of day, with the date when it was not today. */
export function formatTime(time: number, now = Date.now()): string {
  const isToday = new Date(time).toDateString() === new Date(now).toDateString()
  return new Intl.DateTimeFormat(getLocale(), {
    ...(!isToday && { day: 'numeric', month: 'short' }),
    hour: 'numeric',
    minute: '2-digit',
  }).format(time)
}

/** When something happened, short enough for a list: the time of today, or only the day. */
export function formatWhen(time: number, now = Date.now()): string {
  const [then, today] = [new Date(time), new Date(now)]
  if (then.toDateString() === today.toDateString()) return formatTime(time, now)
  const isThisYear = then.getFullYear() === today.getFullYear()
  return new Intl.DateTimeFormat(getLocale(), {
    day: 'numeric',
    month: 'short',
    ...(!isThisYear && { year: 'numeric' }),
  }).format(time)
}

/** How long ago something happened: "3 minutes ago", and never more than hours. */
export function formatAge(time: number, now = Date.now()): string {
  const seconds = Math.round((time - now) / 1000)
  const format = new Intl.RelativeTimeFormat(getLocale(), { numeric: 'auto' })
  if (Math.abs(seconds) >= 3600) return format.format(Math.round(seconds / 3600), 'hour')
  if (Math.abs(seconds) >= 60) return format.format(Math.round(seconds / 60), 'minute')
  // Clocks differ a little, so a time just ahead counts as now.
  return format.format(Math.min(seconds, 0), 'second')
}

/** When something ends, to stand behind "until": Spanish puts an article there, which depends on the time. */
export function formatEnd(time: number, now = Date.now()): string {
  const text = formatTime(time, now)
  if (i18n.language !== 'es') return text
  if (!/^\d+:/.test(text)) return `el ${text}`
  return text.startsWith('1:') ? `la ${text}` : `las ${text}`
}

/** When something happened, with its date in any case. */
export function formatDateTime(time: number): string {
  return new Intl.DateTimeFormat(getLocale(), { dateStyle: 'medium', timeStyle: 'short' }).format(time)
}

/** A month like "2026-10" in words: "October 2026". */
export function formatMonth(month: string): string {
  return formatDay(month, { year: 'numeric', month: 'long' })
}

/** A day like "2026-10-31", as people write it. It is the same wherever they are. */
export function formatDay(date: string, parts: Intl.DateTimeFormatOptions = { dateStyle: 'medium' }): string {
  return new Intl.DateTimeFormat(getLocale(), { ...parts, timeZone: 'UTC' }).format(Date.parse(date))
}

/** The person's own way to write the interface's language, such as "en-GB". */
function getLocale(): string {
  return navigator.languages.find((candidate) => candidate.startsWith(i18n.language)) ?? i18n.language
}
