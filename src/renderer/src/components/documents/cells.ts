import type { CellValue, Sheet } from '@loomdesk/ipc/areas/documents'
import { formatDay, readNumber, writeNumber } from '../../i18n/format.ts'
import { i18n } from '../../i18n/index.ts'

export interface CellPlace {
  /** From 0, like the column. */
  row: number
  column: number
}

/** "A" to "Z", then "AA". */
export function getColumnLabel(index: number): string {
  const rest = Math.floor(index / 26) - 1
  return (rest < 0 ? '' : getColumnLabel(rest)) + String.fromCharCode(65 + (index % 26))
}

export const nameCell = ({ row, column }: CellPlace): string => `${getColumnLabel(column)}${row + 1}`

/** What stands in a cell when it is edited: its formula rather than the result. */
export function contentOf({ rows, formulas }: Sheet, place: CellPlace): CellValue {
  const formula = formulas[nameCell(place)]
  return formula === undefined ? (rows[place.row]?.[place.column] ?? null) : `=${formula}`
}

export const isDate = (value: CellValue): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value)

export const isText = (value: CellValue): value is string => typeof value === 'string' && !isDate(value)

/** How people of the interface's language write the values of cells. */
export interface CellTexts {
  write(value: CellValue): string
  /** Answers what a typed text becomes. Among dates, a date does. That is asked of what could be one. */
  read(text: string, isAmongDates: () => boolean): CellValue
}

const byLanguage = new Map<string, CellTexts>()

/** The words and signs of cells in the language that the interface has now. */
export function cellTexts(): CellTexts {
  const texts = byLanguage.get(i18n.language) ?? createTexts()
  byLanguage.set(i18n.language, texts)
  return texts
}

function createTexts(): CellTexts {
  const sample = formatDay('2003-02-01', { year: 'numeric', month: '2-digit', day: '2-digit' })
  const order = sample.match(/\d+/g)!

  function writeDate(date: string): string {
    const time = date.slice(11, 19).replace(/:00$/, '')
    if (date.startsWith(NO_DAY.slice(0, 9))) return time
    const [year = '', month = '', day = ''] = date.slice(0, 10).split('-')
    const written = sample.replace(/\d+/g, (part) => ({ '2003': year, '02': month })[part] ?? day)
    return time === '00:00' ? written : `${written} ${time}`
  }

  function readDate(text: string): string | undefined {
    const [, day = '', time] = /^(.*?)(?:(?:^|,?\s+)(\d{1,2}:\d\d(?::\d\d)?))?$/.exec(text) ?? []
    const numbers = day.split(/[-/.]/)
    const parts = numbers[0]!.length === 4 ? ['2003', '02', '01'] : order
    const pick = (part: string) => numbers[parts.indexOf(part)]?.padStart(2, '0') ?? ''
    const year = pick('2003')
      .replace(/^[012]\d$/, '20$&')
      .replace(/^[3-9]\d$/, '19$&')
    const date = day === '' && time ? NO_DAY : `${year}-${pick('02')}-${pick('01')}`
    const clock = (time ?? '0:00').padStart(5, '0')
    const moment = new Date(`${date}T${clock}${clock.length === 5 ? ':00' : ''}.000Z`)
    // The 31st of a shorter month would be the first of the next.
    const isReal = numbers.length < 4 && !Number.isNaN(moment.getTime()) && moment.toISOString().startsWith(date)
    return isReal ? moment.toISOString() : undefined
  }

  return {
    write(value) {
      // Sums such as 0.1 + 0.2 are off by a trace.
      if (typeof value === 'number') return writeNumber(Number(value.toPrecision(MAX_DIGITS)))
      return isDate(value) ? writeDate(value) : String(value ?? '')
    },
    read(text, isAmongDates) {
      const trimmed = text.trim()
      if (trimmed === '') return null
      if (/^(?:true|false)$/i.test(trimmed)) return trimmed.toLowerCase() === 'true'
      const value = readTypedNumber(trimmed) ?? readDate(trimmed)
      return value === undefined || (isDate(value) && !isAmongDates()) ? text : value
    },
  }
}

/** Spreadsheets keep so many digits of a number. */
const MAX_DIGITS = 15

/** What spreadsheets count days from. It stands before a time of day alone. */
const NO_DAY = '1899-12-30'

/** Codes such as 012 and telephone numbers would not be the same as numbers. */
function readTypedNumber(text: string): number | undefined {
  if (!/^-?[.,]?\d[\d.,]*(?:e[+-]?\d+)?$/i.test(text) || /^-?0\d/.test(text)) return undefined
  const digits = text.replace(/e.*/i, '').replace(/\D/g, '').replace(/^0+/, '')
  const size = readNumber(text.replace(/^-/, ''), { isExact: true })
  if (digits.length > MAX_DIGITS || !Number.isFinite(size)) return undefined
  return text.startsWith('-') ? -size : size
}
