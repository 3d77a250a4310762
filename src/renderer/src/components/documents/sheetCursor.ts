import type { CellValue } from '@loomdesk/ipc/areas/documents'
import { Store } from '../../store/index.ts'
import { type CellPlace, type CellTexts, isDate } from './cells.ts'
import { readTable, writeTable } from './clipboardTable.ts'
import { limitOf, measureSheet } from './sheetSizes.ts'
import type { Workbook } from './workbook.ts'

interface CursorState {
  /** The cell that keys go to, in one corner of what is selected. */
  from: CellPlace
  /** The other corner. */
  to: CellPlace
  /** Has to come into view when it is another one. */
  inView: CellPlace
  draft?: Draft | undefined
}

/** What is written into a cell. Where it was begun by typing, the arrow keys lead on to other cells. */
interface Draft {
  text: string
  isTyped: boolean
}

interface KeyPress {
  key: string
  shiftKey: boolean
  /** Control, or Command on a Mac. */
  isCommand: boolean
  /** How many rows are in sight. */
  pageRows: number
}

interface SheetCursorNeeds {
  workbook: Workbook
  sheet: string
  texts: CellTexts
  isReadOnly: boolean
}

const first = { row: 0, column: 0 }

const arrows: Readonly<Record<string, CellPlace>> = {
  ArrowUp: { row: -1, column: 0 },
  ArrowDown: { row: 1, column: 0 },
  ArrowLeft: { row: 0, column: -1 },
  ArrowRight: { row: 0, column: 1 },
}

/** Where a person is in a sheet, and what their keys do there. */
export class SheetCursor {
  readonly #needs: SheetCursorNeeds
  readonly #store = new Store<CursorState>({ from: first, to: first, inView: first })
  readonly getState = this.#store.getState
  readonly subscribe = this.#store.subscribe
  /** The Tab key leads out of the sheet behind Escape, as in the code editor. */
  #isLeaving = false
  /** The column in which the person began to go on with the Tab key. Enter leads back to it, a row further down. */
  #tabStart: number | undefined

  constructor(needs: SheetCursorNeeds) {
    this.#needs = needs
  }

  /** With `extends`, what is selected reaches there. */
  select(place: CellPlace, { extends: isExtended = false } = {}): void {
    this.enter()
    this.#tabStart = undefined
    const last = this.#needs.isReadOnly ? this.#last : { row: Infinity, column: Infinity }
    const limit = this.#limit
    const to = {
      row: Math.max(0, Math.min(place.row, last.row, limit.rows - 1)),
      column: Math.max(0, Math.min(place.column, last.column, limit.columns - 1)),
    }
    this.#store.set({ from: isExtended ? this.getState().from : to, to, inView: to })
  }

  selectRow(row: number): void {
    this.#selectBetween({ row, column: 0 }, { row, column: this.#last.column })
  }

  selectColumn(column: number): void {
    this.#selectBetween({ row: 0, column }, { row: this.#last.row, column })
  }

  selectAll(): void {
    this.#selectBetween(first, this.#last)
  }

  /** Answers whether the sheet has a use for the key. */
  press({ key, shiftKey, isCommand, pageRows }: KeyPress): boolean {
    const { workbook, isReadOnly } = this.#needs
    const { to } = this.getState()
    const how = { extends: shiftKey }
    const arrow = arrows[key]
    const letter = key.toLowerCase()
    const wasLeaving = this.#isLeaving
    this.#isLeaving = key === 'Escape'
    if (arrow) this.select(isCommand ? this.#findEdge(to, arrow) : move(to, arrow), how)
    else if (key === 'PageDown') this.select(move(to, { row: pageRows, column: 0 }), how)
    else if (key === 'PageUp') this.select(move(to, { row: -pageRows, column: 0 }), how)
    else if (key === 'Home') this.select(isCommand ? first : { ...to, column: 0 }, how)
    else if (key === 'End') this.select(isCommand ? this.#last : { ...to, column: this.#last.column }, how)
    else if (isCommand && letter === 'a') this.selectAll()
    else if (isReadOnly) return false
    else if (isCommand && (letter === 'y' || (letter === 'z' && shiftKey))) workbook.redo()
    else if (isCommand && letter === 'z') workbook.undo()
    else if (isCommand) return false
    else if (key === 'Tab' && !wasLeaving) this.#tab(shiftKey ? -1 : 1)
    else if (key === 'Enter' || key === 'F2') this.open()
    else if (key === 'Delete' || key === 'Backspace') this.clear()
    else return false
    return true
  }

  /** Begins to change the cell as it is. */
  open(): void {
    this.#edit({ text: this.#writtenContent(), isTyped: false })
  }

  /** Begins to write something new in its place. */
  type(): void {
    this.#edit({ text: '', isTyped: true })
  }

  write(text: string): void {
    const { draft } = this.getState()
    if (draft) this.#edit({ ...draft, text })
  }

  /** Answers whether the key ends the writing. */
  pressInDraft({ key, shiftKey }: Pick<KeyPress, 'key' | 'shiftKey'>): boolean {
    const { from, draft } = this.getState()
    const arrow = draft?.isTyped ? arrows[key] : undefined
    const by = shiftKey ? -1 : 1
    if (key === 'Escape') this.#edit(undefined)
    else if (key === 'Enter') this.select({ row: from.row + by, column: this.#tabStart ?? from.column })
    else if (key === 'Tab') this.#tab(by)
    else if (arrow) this.select(move(from, arrow))
    else return false
    return true
  }

  /** Takes the text into the cell. */
  enter(): void {
    const { workbook, sheet } = this.#needs
    const { from, draft } = this.getState()
    if (!draft) return
    this.#edit(undefined)
    // A cell that was opened but not changed stays as it is, also when its text would be read as another value.
    if (draft.isTyped || draft.text !== this.#writtenContent()) {
      workbook.write(sheet, [{ ...from, value: this.#read(draft.text, from) }])
    }
  }

  clear(): void {
    const { workbook, sheet, isReadOnly } = this.#needs
    if (isReadOnly) return
    workbook.write(
      sheet,
      this.#listSelected().flatMap((row) => row.map((place) => ({ ...place, value: null }))),
    )
  }

  copy(): string {
    const { workbook, sheet, texts } = this.#needs
    return writeTable(
      this.#listSelected().map((row) => row.map((place) => texts.write(workbook.valueOf(sheet, place)))),
    )
  }

  /** Fills the cells from the upper left one on. A single text fills all that are selected. */
  paste(text: string): void {
    const { workbook, sheet, isReadOnly } = this.#needs
    if (isReadOnly) return
    const table = readTable(text)
    const selected = this.#listSelected()
    const [top] = selected[0]!
    const isSingle = table.length === 1 && table[0]!.length === 1
    const pasted = isSingle
      ? selected.flat().map((place) => ({ place, text: table[0]![0]! }))
      : table.flatMap((cells, row) => cells.map((cell, column) => ({ place: move(top!, { row, column }), text: cell })))
    const { rows, columns } = this.#limit
    const fitting = pasted.filter(({ place }) => place.row < rows && place.column < columns)
    workbook.write(
      sheet,
      fitting.map(({ place, text: cell }) => ({ ...place, value: this.#read(cell, place) })),
    )
    this.#selectBetween(fitting[0]!.place, fitting.at(-1)!.place)
  }

  get #limit(): { rows: number; columns: number } {
    const { workbook, sheet: name } = this.#needs
    const sheet = workbook.findSheet(name)
    return sheet ? limitOf(sheet) : { rows: 1, columns: 1 }
  }

  /** The lower right corner of what is filled. */
  get #last(): CellPlace {
    const { workbook, sheet: name } = this.#needs
    const sheet = workbook.findSheet(name)
    const state = workbook.getState()
    if (state.kind !== 'sheets' || !sheet) return first
    const { rows, columns } = measureSheet(sheet, state.edits.get(name))
    return { row: Math.max(rows - 1, 0), column: Math.max(columns - 1, 0) }
  }

  /** Selects cells without bringing any of them into view. */
  #selectBetween(from: CellPlace, to: CellPlace): void {
    this.enter()
    this.#tabStart = undefined
    this.#store.set({ from, to, inView: this.getState().inView })
  }

  #tab(by: number): void {
    const { from } = this.getState()
    const start = this.#tabStart ?? from.column
    this.select(move(from, { row: 0, column: by }))
    this.#tabStart = start
  }

  #edit(draft: Draft | undefined): void {
    if (!this.#needs.isReadOnly) this.#store.set({ ...this.getState(), draft })
  }

  #writtenContent(): string {
    const { workbook, sheet, texts } = this.#needs
    return texts.write(workbook.contentOf(sheet, this.getState().from))
  }

  #read(text: string, place: CellPlace): CellValue {
    return this.#needs.texts.read(text, () => this.#isAmongDates(place))
  }

  /** The first number around the cell tells, upwards before downwards. Saving goes by the same rule. */
  #isAmongDates({ row, column }: CellPlace): boolean {
    const { workbook, sheet } = this.#needs
    const distances = Array.from({ length: NEIGHBOURS }, (_, index) => index + 1)
    const around = [0, ...distances.map((distance) => -distance), ...distances]
    const values = around.map((distance) => workbook.valueOf(sheet, { row: row + distance, column }))
    return isDate(values.find((value) => typeof value === 'number' || isDate(value)) ?? null)
  }

  #listSelected(): CellPlace[][] {
    const { top, left, bottom, right } = boundsOf(this.getState())
    return Array.from({ length: bottom - top + 1 }, (_, row) =>
      Array.from({ length: right - left + 1 }, (_, column) => ({ row: top + row, column: left + column })),
    )
  }

  /** Where the cells that are filled end in that direction, or begin. */
  #findEdge(place: CellPlace, step: CellPlace): CellPlace {
    const { workbook, sheet } = this.#needs
    const isFilled = (at: CellPlace) => workbook.valueOf(sheet, at) !== null
    const last = this.#last
    const isInside = ({ row, column }: CellPlace) => row >= 0 && column >= 0 && row <= last.row && column <= last.column
    let next = move(place, step)
    if (!isInside(next)) return place
    const isWithin = isFilled(place) && isFilled(next)
    while (isInside(move(next, step)) && (isWithin ? isFilled(move(next, step)) : !isFilled(next)))
      next = move(next, step)
    return next
  }
}

/** How far from a cell others say what is written there. */
const NEIGHBOURS = 100

const move = (place: CellPlace, step: CellPlace): CellPlace => ({
  row: place.row + step.row,
  column: place.column + step.column,
})

/** What is selected, with its edges. */
export const boundsOf = ({ from, to }: Pick<CursorState, 'from' | 'to'>) => ({
  top: Math.min(from.row, to.row),
  bottom: Math.max(from.row, to.row),
  left: Math.min(from.column, to.column),
  right: Math.max(from.column, to.column),
})
