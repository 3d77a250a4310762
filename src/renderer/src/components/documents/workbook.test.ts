/*
 * Drives a real `Workbook` and `SheetCursor` against a file held in memory, from key presses to
 * the cells that reach the file. Keys and pasted text go through the cursor into the workbook's
 * edits, and saving hands these to the file together with the digest they are based on. Drafts
 * land in a fake IndexedDB that the tests share, by owner and path, so each test needs a file name
 * of its own.
 */
import type { CellValue, SheetChanges } from '@loomdesk/ipc/areas/documents'
import { waitFor } from '@testing-library/react'
import 'fake-indexeddb/auto'
import { expect, test } from 'vitest'
import { Refusal } from '../../ipc/index.ts'
import { cellTexts } from './cells.ts'
import { SheetCursor } from './sheetCursor.ts'
import { Workbook, type WorkbookSource } from './workbook.ts'

/** A file with one sheet, which others can change as well. */
class PretendFile implements WorkbookSource {
  readonly owner = 'library'
  readonly path: string
  digest = '1'
  rows: CellValue[][] = [
    ['Day', 'Bread'],
    ['2027-01-02T00:00:00.000Z', 40],
    [null, 2],
    ['Total', 42],
  ]
  readonly written: SheetChanges['cells'] = []
  /** Rows behind those that the page gets. */
  unread = 0

  constructor(path: string) {
    this.path = path
  }

  async read() {
    return { digest: this.digest }
  }

  async readSpreadsheet() {
    // Each reading is a snapshot. Without the copy, a later change to `rows` would show in the
    // workbook before it has read the file again.
    const rows = structuredClone(this.rows)
    const sheet = {
      name: 'Sales',
      rows,
      rowCount: rows.length + this.unread,
      columnCount: 2,
      formulas: { B4: 'SUM(B2:B3)' },
    }
    return { sheets: [sheet], digest: this.digest }
  }

  async writeSpreadsheet([changes]: SheetChanges[], expected: string | null) {
    // A save counts only against the state it was based on: after one `change()` the digest is
    // `1+`, and a save that still expects `1` is refused.
    if (expected !== this.digest) throw new Refusal('files.conflict', 'It has changed')
    for (const cell of changes!.cells) {
      this.written.push(cell)
      // The row has to exist already, so a test can save cells in the four rows only.
      this.rows[cell.row]![cell.column] = cell.value
    }
    this.change()
    return { digest: this.digest }
  }

  change(): void {
    this.digest = `${this.digest}+`
  }
}

async function open(file: PretendFile) {
  const workbook = new Workbook(file)
  // The constructor has begun a reading of its own. This one waits in line behind it, so the
  // sheets are there when it ends.
  await workbook.refresh()
  const cursor = new SheetCursor({ workbook, sheet: 'Sales', texts: cellTexts(), isReadOnly: false })
  return { workbook, cursor }
}

const press = (cursor: SheetCursor, ...keys: string[]) => {
  for (const name of keys) {
    // The key is the last part: `Ctrl+ArrowDown` becomes `ArrowDown` with `Ctrl` held.
    const [key = '', ...held] = name.split('+').toReversed()
    cursor.press({ key, shiftKey: held.includes('Shift'), isCommand: held.includes('Ctrl'), pageRows: 10 })
  }
}
const type = (cursor: SheetCursor, text: string, key = 'Enter') => {
  cursor.type()
  cursor.write(text)
  cursor.pressInDraft({ key, shiftKey: false })
}
const unsaved = (workbook: Workbook) => {
  const state = workbook.getState()
  return state.kind === 'sheets' ? [...state.edits.values()].flatMap((cells) => [...cells.keys()]) : undefined
}

test('only the cells that a person has changed are written, and each can be taken back', async () => {
  const file = new PretendFile('keys.xlsx')
  const { workbook, cursor } = await open(file)
  // Down to the end of what is filled, and past it.
  press(cursor, 'Ctrl+ArrowDown')
  // A1 and A2 are filled and A3 is empty, so the jump stops at A2.
  expect(cursor.getState().to).toEqual({ row: 1, column: 0 })
  press(cursor, 'ArrowDown')
  type(cursor, '1/3/2027')
  press(cursor, 'ArrowRight', 'Enter')
  expect(cursor.getState().draft?.text).toBe('=SUM(B2:B3)')
  // The formula was opened but not changed, so B4 does not become an edit.
  cursor.enter()
  press(cursor, 'ArrowUp', 'ArrowUp')
  type(cursor, '41')
  press(cursor, 'Delete', 'Ctrl+z')
  // Delete emptied B3 and undo brought back its 2. That equals the file, so B3 is no longer among
  // the edits.
  expect(unsaved(workbook)).toEqual(['A3', 'B2'])
  await workbook.save()
  expect(file.written).toEqual([
    { row: 2, column: 0, value: '2027-01-03T00:00:00.000Z' },
    { row: 1, column: 1, value: 41 },
  ])
  press(cursor, 'Ctrl+z')
  expect(workbook.contentOf('Sales', { row: 1, column: 1 })).toBe(40)
  // The steps outlast the saving because the digest read afterwards is the one that the writing
  // returned. The file now holds 41, which makes the 40 an edit.
  expect(unsaved(workbook)).toEqual(['B2'])
  press(cursor, 'Ctrl+y')
  expect(unsaved(workbook)).toEqual([])
})

test('rows are filled one after the other with Tab and Enter', async () => {
  const { workbook, cursor } = await open(new PretendFile('rows.xlsx'))
  press(cursor, 'ArrowDown', 'ArrowRight')
  type(cursor, 'a', 'Tab')
  press(cursor, 'Tab')
  // Tab led from B2 to D2, but Enter goes back to column B, where the Tabs began, and one row
  // down.
  type(cursor, 'b')
  type(cursor, 'c', 'Tab')
  // Whoever goes elsewhere begins anew there.
  press(cursor, 'ArrowRight')
  type(cursor, 'd')
  expect(unsaved(workbook)).toEqual(['B2', 'D2', 'B3', 'D3'])
  expect(cursor.getState().to).toEqual({ row: 3, column: 3 })
})

test('a table from another program fills the cells from the selected one on', async () => {
  const { workbook, cursor } = await open(new PretendFile('clipboard.xlsx'))
  press(cursor, 'ArrowDown', 'ArrowRight')
  cursor.paste('7\t"two\nlines"\r\n012\t"said ""no"""\r\n')
  const valueOf = (row: number, column: number) => workbook.valueOf('Sales', { row, column })
  expect([valueOf(1, 1), valueOf(1, 2), valueOf(2, 1), valueOf(2, 2)]).toEqual([7, 'two\nlines', '012', 'said "no"'])
  expect(cursor.copy()).toBe('7\t"two\nlines"\n012\t"said ""no"""')
  // The paste left B2 to C3 selected, so the single 0 fills these four cells and B4 keeps its 42.
  cursor.paste('0')
  expect([valueOf(1, 1), valueOf(2, 2), valueOf(3, 1)]).toEqual([0, 0, 42])
})

test('what lies behind the rows that were read is never replaced', async () => {
  const file = new PretendFile('long.xlsx')
  file.unread = 100
  const { workbook, cursor } = await open(file)
  press(cursor, 'PageDown', 'ArrowDown')
  // Four of 104 rows were read, so row index 3 is the limit for moving, and of the three pasted
  // cells only A4 fits.
  expect(cursor.getState().to.row).toBe(3)
  cursor.paste('a\nb\nc')
  expect(unsaved(workbook)).toEqual(['A4'])
})

test('cells that somebody else was faster with stay, over a restart too, until the person decides', async () => {
  const file = new PretendFile('conflict.xlsx')
  const { workbook, cursor } = await open(file)
  type(cursor, 'Date')
  file.rows[1]![1] = 50
  file.change()
  await workbook.refresh()
  await workbook.save()
  expect(workbook.getState()).toMatchObject({ problem: { kind: 'changed' } })
  // Nobody waits for the draft to be stored, so new workbooks are opened until one finds it.
  await waitFor(async () => expect(unsaved((await open(file)).workbook)).toEqual(['A1']))

  const { workbook: second } = await open(file)
  expect(second.getState()).toMatchObject({ problem: { kind: 'changed' } })
  // Takes over the file's present digest but writes A1 alone, so the 50 in B2 stays.
  await second.overwrite()
  expect(file.rows.slice(0, 2)).toEqual([
    ['Date', 'Bread'],
    ['2027-01-02T00:00:00.000Z', 50],
  ])
  await workbook.takeOther()
  expect(workbook.getState()).toMatchObject({ problem: undefined, edits: new Map() })
})

test('what a person takes back while it is being saved stays taken back', async () => {
  const file = new PretendFile('slow.xlsx')
  const { workbook, cursor } = await open(file)
  press(cursor, 'ArrowDown', 'ArrowRight')
  type(cursor, '41')
  const write = file.writeSpreadsheet.bind(file)
  file.writeSpreadsheet = (...changes) => {
    // Runs while the workbook is saving. The 40 equals the sheet as last read, yet has to stay an
    // edit, as the 41 is about to replace it in the file.
    workbook.undo()
    return write(...changes)
  }
  await workbook.save()
  expect([file.rows[1]![1], workbook.valueOf('Sales', { row: 1, column: 1 })]).toEqual([41, 40])
  expect(unsaved(workbook)).toEqual(['B2'])
})
