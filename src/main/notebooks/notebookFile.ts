/// <reference lib="es2026.json" />
import { hash } from 'node:crypto'
import { formatError, isRecord } from '@loomdesk/engine-shared'
import { findItems, findMembers, type JsonSpan, skipBlanks } from './jsonSpans.ts'

export type CellType = 'code' | 'markdown'

/** A cell as it stands in the file. Nothing but its type and its text is relied on. */
export interface Cell extends Record<string, unknown> {
  cell_type: string
  source: string | string[]
}

export interface Notebook {
  cells: readonly Cell[]
  /** Since format 4.5 each cell has an id. */
  hasIds: boolean
}

export function parseNotebook(json: Buffer): Notebook {
  let notebook: unknown
  try {
    notebook = JSON.parse(json.toString())
  } catch (error) {
    throw new Error(`The notebook is not valid JSON: ${formatError(error)}`, { cause: error })
  }
  if (!isRecord(notebook) || !Array.isArray(notebook.cells) || !notebook.cells.every(isCell)) {
    throw new Error('The file has no list of cells as notebooks of format 4 do. Jupyter can convert older ones.')
  }
  const { cells, nbformat, nbformat_minor: minor } = notebook
  return { cells, hasIds: nbformat === 4 && typeof minor === 'number' && minor >= 5 }
}

/** Tells two states of a notebook apart by what its cells say. Running them changes nothing here. */
export function fingerprint(cells: readonly Cell[]): string {
  return hash('sha256', JSON.stringify(cells.map((cell) => [cell.cell_type, joinText(cell.source)])))
}

/** Joins a text, which stands in the file as a list of its lines. */
export function joinText(text: unknown): string {
  const lines: unknown[] = Array.isArray(text) ? text : [text]
  return lines.filter((line) => typeof line === 'string').join('')
}

/**
 * Changes one cell, and not a byte of the others: written anew by JavaScript, 1.0 would become 1, and large numbers would lose
 * their last digits.
 */
export function replaceCell(json: Buffer, index: number, change: { type: string; source: string }): Buffer {
  const { items, layout } = findCells(json)
  const span = items[index]!
  const cell: Record<string, unknown> = JSON.parse(json.toString('utf8', span.start, span.end), keepSpelling)
  return splice(json, span, writeCell(changeCell(cell, change), layout))
}

export function appendCell(json: Buffer, cell: { type: CellType; source: string; id?: string | undefined }): Buffer {
  const { list, items, layout } = findCells(json)
  const text = layout.beforeCell + writeCell(createCell(cell), layout)
  const last = items.at(-1)
  if (last) return splice(json, { start: last.end, end: last.end }, `,${text}`)
  return splice(json, list, `[${text}${layout.beforeMember}]`)
}

/**
 * Changes a cell. It loses its results, which belong to the earlier code, or the attachments of a text. All the rest
 * stays, and stays in its place.
 */
function changeCell(cell: Record<string, unknown>, { type, source }: { type: string; source: string }) {
  const isCode = type === 'code'
  const foreign = isCode ? ['attachments'] : ['execution_count', 'outputs']
  const results = isCode && { execution_count: null, outputs: [] }
  const changed = { ...cell, ...results, cell_type: type, source: splitLines(source) }
  const members = Object.entries(changed).filter(([name]) => !foreign.includes(name))
  const hasNewMembers = isCode && !('outputs' in cell)
  return hasNewMembers ? inJupyterOrder(members) : Object.fromEntries(members)
}

function createCell({ type, source, id }: { type: CellType; source: string; id?: string | undefined }) {
  const cell = { ...(id !== undefined && { id }), metadata: {} }
  return inJupyterOrder(Object.entries(changeCell(cell, { type, source })))
}

/** Sorts the members of a cell by their names, as Jupyter does each time it saves. */
function inJupyterOrder(members: [name: string, value: unknown][]): Record<string, unknown> {
  return Object.fromEntries(members.toSorted(([one], [other]) => (one < other ? -1 : 1)))
}

/** Splits a text into lines. All but the last keep their line break. */
function splitLines(text: string): string[] {
  return text === '' ? [] : text.split(/(?<=\n)/)
}

function isCell(value: unknown): value is Cell {
  if (!isRecord(value) || typeof value.cell_type !== 'string') return false
  return typeof value.source === 'string' || Array.isArray(value.source)
}

/** Has numbers and texts written as they were read. */
function keepSpelling(_name: string, value: unknown, { source }: { source?: string }): unknown {
  return source === undefined ? value : JSON.rawJSON(source)
}

interface Layout {
  /** The line break and the blanks before each member of the notebook. Empty where all stands in one line. */
  beforeMember: string
  beforeCell: string
  indentation: string
}

function findCells(json: Buffer): { list: JsonSpan; items: JsonSpan[]; layout: Layout } {
  const notebook = { start: skipBlanks(json, 0), end: json.length }
  const list = findMembers(json, notebook).get('cells')!
  const items = findItems(json, list)
  const beforeMember = blanksBehind(json, notebook.start + 1)
  const indentation = beforeMember.split('\n')[1] ?? ''
  const beforeCell = items.length > 0 ? blanksBehind(json, list.start + 1) : beforeMember + indentation
  return { list, items, layout: { beforeMember, beforeCell, indentation } }
}

function blanksBehind(json: Buffer, position: number): string {
  return json.toString('latin1', position, skipBlanks(json, position))
}

function writeCell(cell: object, { beforeCell, indentation }: Layout): string {
  // A line break within a text is written as two other characters.
  return JSON.stringify(cell, null, indentation).replaceAll('\n', beforeCell)
}

function splice(json: Buffer, { start, end }: JsonSpan, text: string): Buffer {
  return Buffer.concat([json.subarray(0, start), Buffer.from(text), json.subarray(end)])
}
