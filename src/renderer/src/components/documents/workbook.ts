import { formatError } from '@loomdesk/engine-shared/browser'
import type { CellValue, Sheet, SheetChanges } from '@loomdesk/ipc/areas/documents'
import { Store } from '../../store/index.ts'
import { deleteFileDraft, readFileDraft, saveFileDraft } from '../files/fileDrafts.ts'
import { describeProblem, type SaveProblem } from '../files/saveProblem.ts'
import { contentOf, nameCell, type CellPlace } from './cells.ts'

export interface WorkbookSource {
  /** With the path, it tells the file from all others, also after a restart. */
  readonly owner: string
  readonly path: string
  read(how: { known?: string }): Promise<{ digest: string }>
  readSpreadsheet(): Promise<{ sheets: Sheet[]; digest: string; isReadOnly?: true }>
  writeSpreadsheet(sheets: SheetChanges[], expectedDigest: string | null): Promise<{ digest: string }>
}

type WorkbookState = { kind: 'reading' } | { kind: 'failed'; message: string } | SheetsState

export interface SheetsState {
  kind: 'sheets'
  /** As they are in the file. */
  sheets: readonly Sheet[]
  edits: Edits
  /** The file would lose what it holds besides values. */
  isReadOnly: boolean
  isSaving: boolean
  /** For a moment afterwards. */
  isSaved: boolean
  problem?: SaveProblem | undefined
}

type Cell = SheetChanges['cells'][number]

/** The cells that are not saved, by the name of their sheet and their own. */
type Edits = ReadonlyMap<string, ReadonlyMap<string, Cell>>

/** One thing that a person has done. */
interface Step {
  sheet: string
  before: readonly Cell[]
  after: readonly Cell[]
}

/**
 * An open spreadsheet. What is typed into its cells stays until it is saved, also while the person looks at something else and
 * after a restart.
 */
export class Workbook {
  readonly #source: WorkbookSource
  readonly #store = new Store<WorkbookState>({ kind: 'reading' })
  readonly getState = this.#store.getState
  readonly subscribe = this.#store.subscribe
  /** The digest of the file as it was when the cells were typed. */
  #digest: string | null = null
  /** Reading and saving take turns, so that neither takes the other's cells for somebody else's. */
  #lane: Promise<void> = Promise.resolve()
  #done: Step[] = []
  #undone: Step[] = []

  #isFocusDue = false

  constructor(source: WorkbookSource) {
    this.#source = source
    void this.refresh()
  }

  /** For one that the person has just made: its cells get the focus as soon as they are there. */
  focusNext(): void {
    this.#isFocusDue = true
  }

  /** Answers whether the cells have to take it now. */
  takeFocus(): boolean {
    const isDue = this.#isFocusDue
    this.#isFocusDue = false
    return isDue
  }

  findSheet(sheetName: string): Sheet | undefined {
    const state = this.getState()
    return state.kind === 'sheets' ? state.sheets.find(({ name }) => name === sheetName) : undefined
  }

  valueOf(sheet: string, place: CellPlace): CellValue {
    return this.#find(sheet, place, ({ rows }) => rows[place.row]?.[place.column] ?? null)
  }

  /** What the person edits in a cell: its formula rather than the result. */
  contentOf(sheet: string, place: CellPlace): CellValue {
    return this.#find(sheet, place, (found) => contentOf(found, place))
  }

  /** Cells that stay the same count for nothing. */
  write(sheet: string, cells: readonly Cell[]): void {
    const after = cells.filter((cell) => this.contentOf(sheet, cell) !== cell.value)
    if (after.length === 0) return
    const before = after.map((cell) => ({ ...cell, value: this.contentOf(sheet, cell) }))
    this.#done.push({ sheet, before, after })
    this.#undone = []
    this.#put(sheet, after)
  }

  undo(): void {
    const step = this.#done.pop()
    if (!step) return
    this.#undone.push(step)
    this.#put(step.sheet, step.before)
  }

  redo(): void {
    const step = this.#undone.pop()
    if (!step) return
    this.#done.push(step)
    this.#put(step.sheet, step.after)
  }

  save(): Promise<void> {
    return this.#inTurn(() => this.#save())
  }

  /** Follows the file, unless there are cells that are not saved. */
  refresh(): Promise<void> {
    return this.#inTurn(async () => {
      try {
        const state = this.getState()
        if (state.kind !== 'sheets') await this.#open()
        else if (state.edits.size === 0 && (await this.#hasChanged())) await this.#follow()
      } catch (error) {
        this.#store.set({ kind: 'failed', message: formatError(error) })
      }
    })
  }

  /** Writes the cells into the file that somebody else has changed. All others stay as they are there. */
  overwrite(): Promise<void> {
    return this.#inTurn(async () => {
      this.#digest = (await this.#source.readSpreadsheet()).digest
      await this.#save()
    })
  }

  /** Gives up the cells that are not saved. */
  takeOther(): Promise<void> {
    return this.#inTurn(() => this.#follow({ givesUpEdits: true }))
  }

  #find(sheetName: string, place: CellPlace, readSaved: (sheet: Sheet) => CellValue): CellValue {
    const state = this.getState()
    if (state.kind !== 'sheets') return null
    const edit = state.edits.get(sheetName)?.get(nameCell(place))
    const sheet = this.findSheet(sheetName)
    return edit ? edit.value : sheet ? readSaved(sheet) : null
  }

  async #open(): Promise<void> {
    const [{ sheets, digest, isReadOnly = false }, draft] = await Promise.all([
      this.#source.readSpreadsheet(),
      readFileDraft(this.#source).catch(() => undefined),
    ])
    this.#digest = draft ? draft.digest : digest
    this.#store.set({
      kind: 'sheets',
      sheets,
      edits: draft ? toEdits(JSON.parse(draft.content) as SheetChanges[]) : noEdits,
      isReadOnly,
      isSaving: false,
      isSaved: false,
      problem: this.#digest === digest ? undefined : { kind: 'changed' },
    })
  }

  /** Most changes of a library are those of other files. */
  async #hasChanged(): Promise<boolean> {
    const known = this.#digest ?? undefined
    return (await this.#source.read({ known })).digest !== known
  }

  async #follow({ givesUpEdits = false } = {}): Promise<void> {
    const { sheets, digest } = await this.#source.readSpreadsheet()
    const state = this.getState()
    if (state.kind !== 'sheets' || (state.edits.size > 0 && !givesUpEdits)) return
    if (digest !== this.#digest || givesUpEdits) {
      // Rows may have moved.
      this.#done = []
      this.#undone = []
    }
    this.#digest = digest
    this.#change({ sheets, edits: noEdits, problem: undefined })
  }

  async #save(): Promise<void> {
    const state = this.getState()
    if (state.kind !== 'sheets' || state.edits.size === 0) return
    const changes = toChanges(state.edits)
    this.#change({ isSaving: true })
    try {
      this.#digest = (await this.#source.writeSpreadsheet(changes, this.#digest)).digest
      const sheets = applyChanges(state.sheets, changes)
      // What was typed meanwhile is still to be saved.
      const edits = findUnsaved(sheets, this.#edits())
      this.#change({ sheets, edits, isSaving: false, isSaved: true, problem: undefined })
      setTimeout(() => this.#change({ isSaved: false }), SAVED_MS)
    } catch (error) {
      const problem = describeProblem(error)
      // The file cannot be written anew from the changed cells alone.
      const isGone = problem.kind === 'gone'
      const edits = findUnsaved(state.sheets, this.#edits())
      this.#change({
        edits,
        isSaving: false,
        problem: isGone ? { kind: 'failed', message: formatError(error) } : problem,
      })
      return
    }
    // The cells may have changed the results of formulas.
    await this.#follow()
  }

  #put(sheet: string, cells: readonly Cell[]): void {
    const state = this.getState()
    if (state.kind !== 'sheets') return
    const own = new Map(state.edits.get(sheet))
    for (const cell of cells) own.set(nameCell(cell), cell)
    const edits = new Map(state.edits).set(sheet, own)
    // During a saving, a value that equals the file counts as unsaved, too: the saving may be replacing it.
    this.#change({ edits: state.isSaving ? edits : findUnsaved(state.sheets, edits) })
  }

  #edits(): Edits {
    const state = this.getState()
    return state.kind === 'sheets' ? state.edits : noEdits
  }

  #change(changes: Partial<Omit<SheetsState, 'kind'>>): void {
    const state = this.getState()
    if (state.kind !== 'sheets') return
    this.#store.set({ ...state, ...changes })
    if (changes.edits) this.#keep(changes.edits)
  }

  #keep(edits: Edits): void {
    const content = JSON.stringify(toChanges(edits))
    const kept =
      edits.size > 0
        ? saveFileDraft(this.#source, { content, encoding: { name: 'utf-8', bom: false }, digest: this.#digest })
        : deleteFileDraft(this.#source)
    // Where the page may store nothing, it works without.
    kept.catch(() => {})
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    this.#lane = this.#lane.then(work).catch((error: unknown) => this.#change({ problem: describeProblem(error) }))
    return this.#lane
  }
}

const workbooks = new Map<string, Workbook>()

/** Each may hold hundreds of thousands of cells. What is not saved of the others is kept for the next time. */
const MAX_WORKBOOKS = 5

/** The workbook of a file. The last ones stay as they were left. */
export function workbookOf(source: WorkbookSource): Workbook {
  const key = `${source.owner}/${source.path}`
  const workbook = workbooks.get(key) ?? new Workbook(source)
  workbooks.delete(key)
  workbooks.set(key, workbook)
  if (workbooks.size > MAX_WORKBOOKS) workbooks.delete(workbooks.keys().next().value!)
  return workbook
}

export function forgetWorkbook(owner: string, path: string): void {
  workbooks.delete(`${owner}/${path}`)
}

/** So long the person is told that the cells are saved. */
const SAVED_MS = 2500

const noEdits: Edits = new Map()

/** Leaves out cells that stand in the file as they are. */
function findUnsaved(sheets: readonly Sheet[], edits: Edits): Edits {
  const unsaved = [...edits].map(([name, cells]) => {
    const sheet = sheets.find((candidate) => candidate.name === name)
    const others = [...cells].filter(([, cell]) => !sheet || contentOf(sheet, cell) !== cell.value)
    return [name, new Map(others)] as const
  })
  return new Map(unsaved.filter(([, cells]) => cells.size > 0))
}

const toChanges = (edits: Edits): SheetChanges[] =>
  [...edits].map(([name, cells]) => ({ name, cells: [...cells.values()] }))

const toEdits = (changes: readonly SheetChanges[]): Edits =>
  new Map(changes.map(({ name, cells }) => [name, new Map(cells.map((cell) => [nameCell(cell), cell]))]))

/** The sheets as they are in the file once it has been saved. */
function applyChanges(sheets: readonly Sheet[], changes: readonly SheetChanges[]): Sheet[] {
  return sheets.map((sheet) => {
    const change = changes.find(({ name }) => name === sheet.name)
    if (!change) return sheet
    const rows = sheet.rows.map((row) => [...row])
    const formulas = { ...sheet.formulas }
    for (const cell of change.cells) {
      const { row, column, value } = cell
      while (rows.length <= row) rows.push([])
      while (rows[row]!.length < column) rows[row]!.push(null)
      rows[row]![column] = value
      delete formulas[nameCell(cell)]
      if (typeof value === 'string' && value.startsWith('=')) formulas[nameCell(cell)] = value.slice(1)
    }
    return { ...sheet, rows, formulas, rowCount: Math.max(sheet.rowCount, rows.length) }
  })
}
