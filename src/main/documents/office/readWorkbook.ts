import { type CellObject, read, SSF, type WorkBook, type WorkSheet } from '@e965/xlsx'
import { formatError } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { CellValue, Sheet } from '@loomdesk/ipc/areas/documents'
import { fromSerialDate } from './cellStyles.ts'
import { type CellRange, nameColumn, readRange } from './formulas.ts'
import { type FormulaCell, SheetXml } from './sheetXml.ts'
import { Workbook } from './workbook.ts'

/** How many rows are read, which is more than people look at. For the rest, they open the file in a program for it. */
const MAX_ROWS = 5000
const MAX_COLUMNS = 256
const MAX_CELLS = 250_000
/** How many rows are shown at least, also without anything in them. */
const MIN_ROWS = 5

export interface WorkbookReading {
  sheets: Sheet[]
  /** Only real xlsx packages keep what they hold when single cells change. */
  isChangeable: boolean
}

/** Reads the first rows of all sheets, in any format that spreadsheets have. */
export async function readWorkbook(bytes: Uint8Array): Promise<WorkbookReading> {
  const workbook = await Workbook.open(bytes)
  if (!workbook) return { isChangeable: false, sheets: describeSheets(readOtherFormat(bytes)) }
  const known = new Map<string, KnownSheet>()
  let left = MAX_CELLS
  for (const { name, path } of workbook.listSheets()) {
    const sheet = new SheetXml(await workbook.package.read(path))
    const rowCount = sheet.countUsedRows()
    // A large sheet takes its time, also when only its first rows are wanted.
    left -= sheet.keepFirst(MAX_ROWS, left)
    known.set(name, { rowCount, formulas: sheet.listFormulas() })
    workbook.package.write(path, sheet.toBytes())
  }
  const parts = await workbook.package.unpack(
    (name) => !/\/(?:media|drawings|charts|embeddings|pivotCache)\//.test(name),
  )
  return { isChangeable: true, sheets: describeSheets(read(parts, options), known) }
}

/** What the sheet's own text tells better. */
interface KnownSheet {
  rowCount: number
  formulas: readonly FormulaCell[]
}

const options = { dense: true, cellHTML: false, cellText: false, cellNF: true } as const

function readOtherFormat(bytes: Uint8Array): WorkBook {
  try {
    return read(bytes, { ...options, sheetRows: MAX_ROWS })
  } catch (error) {
    if (!/password/i.test(formatError(error))) throw error
    // Then an .xlsx is no archive.
    throw localizedError('The file has a password.', 'documentFailures.office.password', undefined, error)
  }
}

function describeSheets(book: WorkBook, known?: ReadonlyMap<string, KnownSheet>): Sheet[] {
  const is1904 = book.Workbook?.WBProps?.date1904 === true
  const sheets = book.SheetNames.flatMap((name, index): Sheet[] => {
    const sheet = book.Sheets[name]
    // A chart may fill a sheet of its own.
    if (!sheet || (sheet['!type'] ?? 'sheet') !== 'sheet') return []
    const cells = readCells(sheet)
    const rows = cells.map((row) => row.slice(0, MAX_COLUMNS).map((cell) => toValue(cell, is1904)))
    const { bottom = -1, right = -1 } = readExtent(sheet)
    const { rowCount = bottom + 1, formulas = listFormulas(cells) } = known?.get(name) ?? {}
    for (const { row, column, formula, hasResult } of formulas) {
      if (!hasResult && column < MAX_COLUMNS) (rows[row] ??= [])[column] = `=${formula}`
    }
    const whole = fillHoles(rows, []).map((row) => trimRow(fillHoles(row, null)))
    while (whole.length > MIN_ROWS && whole.at(-1)!.every(isEmpty)) whole.pop()
    return [
      {
        name: name || `Hoja${index + 1}`,
        rows: whole.length > 0 ? whole : [[null]],
        rowCount,
        columnCount: right + 1,
        formulas: Object.fromEntries(
          formulas.map(({ row, column, formula }) => [nameColumn(column) + String(row + 1), formula]),
        ),
      },
    ]
  })
  const nothing = Array.from({ length: 2 }, () => Array.from({ length: 3 }, () => null))
  return sheets.length > 0 ? sheets : [{ name: 'Hoja1', rows: nothing, rowCount: 0, columnCount: 0, formulas: {} }]
}

/** Fills the holes that lists have where a sheet is empty. */
function fillHoles<Item>(list: readonly (Item | undefined)[], filling: Item): Item[] {
  return Array.from(list, (item) => item ?? filling)
}

function readCells(sheet: WorkSheet): (CellObject | undefined)[][] {
  return fillHoles((sheet['!data'] ?? []).slice(0, MAX_ROWS), [])
}

function trimRow(row: CellValue[]): CellValue[] {
  return row.slice(0, row.findLastIndex((value) => value !== null) + 1)
}

/** Reads the extent that the file gives to the sheet, also beyond what was read. */
function readExtent(sheet: WorkSheet): Partial<CellRange> {
  const extent = sheet['!fullref'] ?? sheet['!ref']
  return extent ? readRange(extent) : {}
}

const isEmpty = (value: CellValue) => value === null || value === ''

function toValue(cell: CellObject | undefined, is1904: boolean): CellValue {
  const { t: type, v: value = null, z: format } = cell ?? {}
  if (type === 'e') return errors[Number(value)] ?? '#ERROR!'
  if (value instanceof Date) return value.toISOString()
  if (typeof value !== 'number' || typeof format !== 'string' || !SSF.is_date(format)) return value
  return fromSerialDate(value, is1904) ?? value
}

const errors: Readonly<Record<number, string>> = {
  0: '#NULL!',
  7: '#DIV/0!',
  15: '#VALUE!',
  23: '#REF!',
  29: '#NAME?',
  36: '#NUM!',
  42: '#N/A',
  43: '#GETTING_DATA',
}

function listFormulas(cells: readonly (readonly (CellObject | undefined)[])[]): FormulaCell[] {
  return cells.flatMap((cellsOfRow, row) =>
    cellsOfRow.flatMap((cell, column): FormulaCell[] =>
      cell?.f === undefined ? [] : [{ row, column, formula: cell.f, hasResult: cell.v !== undefined }],
    ),
  )
}
