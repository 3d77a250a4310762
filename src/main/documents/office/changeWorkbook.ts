/*
 * Applies changes to the cells of an .xlsx workbook and returns the bytes of the new one. Every
 * sheet is opened first, even those without changes, because their formulas may depend on changed
 * cells. Each requested change is then completed with appended rows, matched with table headings,
 * checked against the limits and made in the sheet's XML. Once all sheets are done, outdated
 * formula results are dropped and the changed sheets go into the package. A failure on the way
 * means that no bytes are returned.
 */
import { localizedError } from '@loomdesk/ipc'
import type { CellValue } from '@loomdesk/ipc/areas/documents'
import { SHEET_LIMITS } from '../../../shared/documents/sheetLimits.ts'
import { type CellRange, findSources, type FormulaSources, isInRange, readRange } from './formulas.ts'
import { type CellChange, type FormulaCell, SheetXml } from './sheetXml.ts'
import { listTags, Workbook } from './workbook.ts'
import { readAttribute, setAttribute } from './xml.ts'

export interface SheetChange {
  /** The sheet's name. One that does not exist is added. Without a name, it is the first sheet. */
  name?: string | undefined
  /**
   * Rows and columns count from 0, and a value of null stands for an empty cell.
   */
  cells: readonly CellChange[]
  /** The rows to add below the last one with something in it. */
  appendRows?: readonly (readonly CellValue[])[] | undefined
}

/**
 * A sheet held open during the whole run. `changes` gathers what every request did to it, for the
 * search for outdated results at the end.
 */
interface OpenSheet {
  name: string
  path: string
  xml: SheetXml
  changes: CellChange[]
}

/** Changes single cells of a workbook, or makes one. Everything else in it stays as another program has left it. */
export async function changeWorkbook(
  bytes: Uint8Array | undefined,
  sheets: readonly SheetChange[],
): Promise<Uint8Array> {
  // A new workbook starts with the first requested sheet, so the loop below finds that one by its
  // name instead of adding it.
  const workbook = bytes ? await Workbook.open(bytes) : await Workbook.create(sheets[0]?.name ?? 'Hoja1')
  if (!workbook) {
    const message = 'Only .xlsx files can be changed here. Save the file as one first.'
    throw localizedError(message, 'documentFailures.office.onlyXlsx')
  }
  const dates = { styles: await workbook.readStyles(), is1904: workbook.is1904 }
  const opened: OpenSheet[] = []
  const open = async ({ name, path }: Pick<OpenSheet, 'name' | 'path'>) => {
    const sheet = { name, path, xml: new SheetXml(await workbook.package.read(path)), changes: [] }
    opened.push(sheet)
    return sheet
  }
  // One after the other, as a request without a name means `opened[0]`, the first sheet listed.
  for (const part of workbook.listSheets()) await open(part)
  for (const { name, cells, appendRows = [] } of sheets) {
    const wanted = name?.trim().toLowerCase()
    const known = wanted === undefined ? opened[0] : opened.find((one) => one.name.toLowerCase() === wanted)
    // `open` also registers an added sheet, so a later request with the same name finds it.
    const sheet: OpenSheet = known ?? (await open(await workbook.addSheet(name ?? 'Hoja1')))
    // Appended rows must also go below cells written by the same request. With values up to row 4
    // and a null in row 9, `bottom` is 5. If the sheet uses 3 rows, the first appended row is 5;
    // if it uses 8, it is 8.
    const bottom = cells.reduce((last, { row, value }) => (value === null ? last : Math.max(last, row + 1)), 0)
    const next = Math.max(sheet.xml.countUsedRows(), bottom)
    // A null leaves a gap and the values after it keep their columns: `[1, null, 3]` fills columns
    // 0 and 2.
    const appended = appendRows.flatMap((values, index) =>
      values.flatMap((value, column) => (value === null ? [] : { row: next + index, column, value })),
    )
    const changes = await renameHeadings(workbook, sheet, [...cells, ...appended], opened)
    requireRoom(changes)
    sheet.xml.change(changes, dates)
    sheet.changes.push(...changes)
  }
  // Has to wait for the last request, since a formula in one sheet may read cells that a later
  // request changes in another.
  dropOutdatedResults(opened)
  for (const { path, xml } of opened) if (xml.isChanged) workbook.package.write(path, xml.toBytes())
  return workbook.save()
}

function requireRoom(changes: readonly CellChange[]): void {
  const { rows, columns, characters } = SHEET_LIMITS
  const fits = ({ row, column, value }: CellChange) =>
    row < rows && column < columns && (typeof value !== 'string' || value.length <= characters)
  if (changes.every(fits)) return
  const message = `A sheet has at most ${rows} rows and ${columns} columns, and a cell ${characters} characters.`
  throw localizedError(message, 'documentFailures.office.limits', SHEET_LIMITS)
}

interface OpenFormula extends FormulaCell, FormulaSources {
  sheet: string
}

/** Removes the results of formulas that depend on changed cells. Some programs would go on showing them. */
function dropOutdatedResults(sheets: readonly OpenSheet[]): void {
  // Sheets are looked up in lower case, because a formula may spell a name differently from the
  // sheet itself.
  const changed = new Map(sheets.map(({ name, changes }) => [name.toLowerCase(), new ChangedCells(changes)]))
  let waiting = sheets.flatMap(({ name, xml }) =>
    xml.listFormulas().map((cell): OpenFormula => ({ ...cell, ...findSources(cell.formula, name), sheet: name })),
  )
  const outdated: OpenFormula[] = []
  // Repeats until a pass finds nothing new, as a dropped result makes its own dependents outdated.
  // Say A1 has changed, B1 reads C1 and C1 reads A1: the first pass finds C1, the second B1, and
  // the third ends the loop. Formulas that refer to each other can't keep it going, since each one
  // leaves `waiting` when found.
  for (let found = -1; found !== outdated.length;) {
    found = outdated.length
    waiting = waiting.filter((formula) => {
      // A formula whose sources are unclear counts as outdated in any case.
      const isOutdated =
        formula.isUnclear || formula.ranges.some((range) => changed.get(range.sheet.toLowerCase())?.hasAnyIn(range))
      if (!isOutdated) return true
      // From here on the formula's own cell counts as changed, also for formulas later in this
      // same pass.
      changed.get(formula.sheet.toLowerCase())!.add(formula)
      outdated.push(formula)
      return false
    })
  }
  const bySheet = Map.groupBy(outdated, ({ sheet }) => sheet)
  for (const { name, xml } of sheets) xml.dropResults(bySheet.get(name) ?? [])
}

/**
 * Changed cells by row, so that a range can be checked from whichever side has less to go through.
 */
class ChangedCells {
  readonly #rows = new Map<number, Set<number>>()

  constructor(cells: readonly { row: number; column: number }[]) {
    for (const cell of cells) this.add(cell)
  }

  add({ row, column }: { row: number; column: number }): void {
    const columns = this.#rows.get(row)
    if (columns) columns.add(column)
    else this.#rows.set(row, new Set([column]))
  }

  /**
   * With 3 changed rows, a range over rows 0 to 999 is checked by going through those 3, and one
   * over rows 4 to 5 by looking up its two rows.
   */
  hasAnyIn(range: CellRange): boolean {
    const { top, bottom } = range
    const isTouched = (row: number, columns: Iterable<number> = []) =>
      [...columns].some((column) => isInRange(range, row, column))
    // A running total has thousands of short ranges, a sum one over thousands of rows.
    if (bottom - top >= this.#rows.size) return this.#rows.entries().some(([row, columns]) => isTouched(row, columns))
    for (let row = top; row <= bottom; row++) if (isTouched(row, this.#rows.get(row))) return true
    return false
  }
}

/** The headings of a table also stand in its own part. Where the two differ, Excel calls the file damaged. */
async function renameHeadings(
  workbook: Workbook,
  { path }: OpenSheet,
  changes: readonly CellChange[],
  sheets: readonly OpenSheet[],
): Promise<CellChange[]> {
  // Keyed by the change object itself, so that the result keeps the order and the number of the
  // changes.
  const renamed = new Map<CellChange, CellChange>()
  for (const part of await workbook.listTables(path)) {
    let table = await workbook.package.readText(part)
    const [tag = ''] = listTags(table, 'table')
    const range = readRange(readAttribute(tag, 'ref') ?? '')
    const isHeading = ({ row, column }: CellChange) => row === range.top && isInRange(range, row, column)
    // A table without a header row has data in its top row, which may be changed freely.
    const headings = readAttribute(tag, 'headerRowCount') === '0' ? [] : changes.filter(isHeading)
    for (const change of headings) {
      // Read anew for each heading, as `table` already holds the names given before in this loop.
      const columns = listTags(table, 'tableColumn')
      // The position in the table picks the column: in a table over C3:E9, a change in column 4
      // (E) belongs to the third one, at index 2.
      const old = columns[change.column - range.left]!
      // Emptying a heading gives an empty name, which is refused below. A number becomes text,
      // such as `2024` turning into "2024".
      const name = String(change.value ?? '').trim()
      const others = columns.filter((column) => column !== old).map((column) => readAttribute(column, 'name'))
      if (name === '' || others.some((other) => other?.toLowerCase() === name.toLowerCase())) {
        throw localizedError(
          'Each column of a table needs a heading of its own.',
          'documentFailures.office.tableHeading',
        )
      }
      const oldName = readAttribute(old, 'name') ?? ''
      // Formulas can name a column in brackets, as in `Sales[Amount]`, and this code does not
      // rewrite them. So the heading is looked for in the formulas of every sheet.
      const isUsed = sheets.some(({ xml }) => xml.listFormulas().some(({ formula }) => formula.includes(`${oldName}]`)))
      if (isUsed) {
        throw localizedError(
          `Formulas use the heading "${oldName}". Rename it in a spreadsheet program, which changes them, too.`,
          'documentFailures.office.headingInUse',
          { heading: oldName },
        )
      }
      // The function keeps a `$` in the new name from being read as a replacement pattern.
      table = table.replace(old, () => setAttribute(old, 'name', name))
      // The cell gets the trimmed text as well, so that it equals the name in the table.
      renamed.set(change, { ...change, value: name })
    }
    if (headings.length > 0) workbook.package.write(part, table)
  }
  return changes.map((change) => renamed.get(change) ?? change)
}
