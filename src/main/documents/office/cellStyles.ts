import { SSF } from '@e965/xlsx'
import { readAttribute } from './xml.ts'

const TEXT_FORMAT = 49

/** Knows the number formats of a workbook's cells. */
export class CellStyles {
  /** The id of the number format, by the style of a cell. */
  readonly #formats: number[]
  readonly #custom: ReadonlyMap<number, string>

  constructor(stylesXml: string) {
    const list = (name: string, item: string) => {
      const [, content = ''] =
        new RegExp(String.raw`<(?:\w+:)?${name}\b[^>]*>(.*?)</(?:\w+:)?${name}>`, 's').exec(stylesXml) ?? []
      return content.match(new RegExp(String.raw`<(?:\w+:)?${item}\b[^>]*>`, 'g')) ?? []
    }
    this.#formats = list('cellXfs', 'xf').map((tag) => Number(readAttribute(tag, 'numFmtId') ?? 0))
    this.#custom = new Map(
      list('numFmts', 'numFmt').map((tag) => [
        Number(readAttribute(tag, 'numFmtId')),
        readAttribute(tag, 'formatCode') ?? '',
      ]),
    )
  }

  isDate(style: string | undefined): boolean {
    const format = this.#formats[Number(style ?? 0)] ?? 0
    const code: unknown = this.#custom.get(format) ?? SSF.get_table()[format]
    return typeof code === 'string' && SSF.is_date(code)
  }

  isText(style: string | undefined): boolean {
    const format = this.#formats[Number(style ?? 0)] ?? 0
    return format === TEXT_FORMAT || this.#custom.get(format) === '@'
  }
}

const DAY_MS = 24 * 60 * 60 * 1000
/** Day 0 of a workbook, for all dates from March 1900 on. */
const EPOCH = Date.UTC(1899, 11, 30)
const DAYS_UNTIL_1904 = 1462

/** The number by which a workbook has a moment. Nothing for a text that is none. */
export function toSerialDate(text: string, is1904: boolean): number | undefined {
  if (!/^\d{4}-\d\d-\d\d(?:T\d\d:\d\d(?::\d\d(?:\.\d+)?)?Z?)?$/.test(text)) return undefined
  const time = Date.parse(text.includes('T') && !text.endsWith('Z') ? `${text}Z` : text)
  return Number.isNaN(time) ? undefined : (time - EPOCH) / DAY_MS - (is1904 ? DAYS_UNTIL_1904 : 0)
}

export function fromSerialDate(serial: number, is1904: boolean): string | undefined {
  // A second is a long number of a day, and would not come back whole.
  const time = EPOCH + Math.round((serial + (is1904 ? DAYS_UNTIL_1904 : 0)) * DAY_MS)
  return Number.isFinite(time) && Math.abs(time) < 8e15 ? new Date(time).toISOString() : undefined
}
