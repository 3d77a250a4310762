import type { Sheet, SheetChanges } from '@loomdesk/ipc/areas/documents'
import { type CellTexts, isText } from './cells.ts'

/** How far a sheet is filled, with what is not saved. */
export function measureSheet(
  { rows }: Sheet,
  edits: ReadonlyMap<string, SheetChanges['cells'][number]> = new Map(),
): { rows: number; columns: number } {
  let columns = 0
  for (const { length } of rows) columns = Math.max(columns, length)
  const size = { rows: rows.length, columns }
  for (const { row, column, value } of edits.values()) {
    if (value === null) continue
    size.rows = Math.max(size.rows, row + 1)
    size.columns = Math.max(size.columns, column + 1)
  }
  return size
}

/** So many columns of a sheet are read at the most. */
const READ_COLUMNS = 256

/** How far cells can be written. What lies behind the rows and columns that were read would be replaced unseen. */
export function limitOf({ rows, rowCount, columnCount }: Sheet): { rows: number; columns: number } {
  return {
    rows: rows.length < rowCount ? rows.length : Infinity,
    columns: columnCount > READ_COLUMNS ? READ_COLUMNS : Infinity,
  }
}

export const MIN_COLUMN_WIDTH = 80
const MAX_COLUMN_WIDTH = 280

/** Enough to judge by. */
const MEASURED_ROWS = 200

/** What fits the texts of the first rows, in pixels. */
export function measureColumns({ rows }: Sheet, texts: CellTexts): number[] {
  const widths: number[] = []
  for (const row of rows.slice(0, MEASURED_ROWS)) {
    for (const [column, value] of row.entries()) {
      // Such a text goes on over the empty cells beside it.
      const width = isText(value) && (row[column + 1] ?? null) === null ? 0 : texts.write(value).length * 7.5 + 20
      widths[column] = Math.min(Math.max(widths[column] ?? MIN_COLUMN_WIDTH, width), MAX_COLUMN_WIDTH)
    }
  }
  return widths
}
