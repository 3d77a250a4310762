import { stripVTControlCharacters } from 'node:util'
import { type ImageBlock, isRecord, truncateMiddleByChars } from '@loomdesk/engine-shared'
import { type Cell, joinText } from './notebookFile.ts'

/** A cell as agents read it. */
interface ShownCell {
  index: number
  id?: unknown
  cell_type: string
  source: string
  execution_count?: unknown
  outputs?: (string | ImageBlock)[]
  attachments?: (string | ImageBlock)[]
}

interface View {
  maxOutputChars: number
  /** Pictures are named where they are not shown. */
  showsPictures: boolean
}

/** What one answer to a model may hold. */
const MAX_CHARS = 80_000
const OVERVIEW: View = { maxOutputChars: 1_000, showsPictures: false }

/** The whole notebook. Once it gets too long, only the beginnings and ends of the cells are left. */
export function showCells(cells: readonly Cell[]): ShownCell[] {
  let room = MAX_CHARS
  return cells.map((cell, index) => {
    const shown = showCell(cell, index, OVERVIEW)
    room -= JSON.stringify(shown).length
    if (room >= 0) return shown
    const source = truncateMiddleByChars(
      shown.source,
      200,
      (count) => `[... ${count} characters left out, read this cell alone]`,
    )
    return { index, cell_type: cell.cell_type, source }
  })
}

/** Whether an agent writes back what it has read only in part. The engine cuts results that are too long in the same words. */
export function isCut(source: string): boolean {
  return /\[\.\.\. \d+ characters left out/.test(source)
}

/** Shows one cell, with its pictures for a model that sees them. */
export function showWholeCell(cell: Cell, index: number, showsPictures: boolean): ShownCell {
  return showCell(cell, index, { maxOutputChars: MAX_CHARS / 4, showsPictures })
}

function showCell(cell: Cell, index: number, view: View): ShownCell {
  const { id, cell_type, execution_count, outputs, attachments } = cell
  const shownOutputs = listRecords(outputs).flatMap((output) => showOutput(output, view))
  const shownAttachments = isRecord(attachments)
    ? Object.entries(attachments).flatMap(([name, data]) => showData(data, view, name))
    : []
  return {
    index,
    ...(id !== undefined && { id }),
    cell_type,
    source: withoutFiles(joinText(cell.source)),
    ...(typeof execution_count === 'number' && { execution_count }),
    ...(shownOutputs.length > 0 && { outputs: shownOutputs }),
    ...(shownAttachments.length > 0 && { attachments: shownAttachments }),
  }
}

function showOutput(output: Record<string, unknown>, view: View): (string | ImageBlock)[] {
  if (output.output_type === 'stream') return [showText(joinText(output.text), view)]
  if (output.output_type !== 'error') return showData(output.data, view)
  const traceback = Array.isArray(output.traceback) ? output.traceback.join('\n') : ''
  return [showText(traceback || `${String(output.ename)}: ${String(output.evalue)}`, view)]
}

/** Shows a result. It often stands there in several forms, of which one says all. */
function showData(data: unknown, view: View, name = ''): (string | ImageBlock)[] {
  if (!isRecord(data)) return []
  const types = Object.keys(data)
  const picture = types.find((type) => type.startsWith('image/'))
  if (picture !== undefined) return [showPicture(joinText(data[picture]), picture, view, name)]
  const text = types.find((type) => type === 'text/plain') ?? types.find((type) => type.startsWith('text/'))
  if (text !== undefined) return [showText(joinText(data[text]), view)]
  return types.map((type) => `[${type}]`)
}

function showPicture(content: string, mediaType: string, { showsPictures }: View, name: string): string | ImageBlock {
  const isDrawing = mediaType.startsWith('image/svg')
  if (showsPictures && !isDrawing) return { type: 'image', data: content.replaceAll(/\s/g, ''), mediaType }
  const kilobytes = Math.ceil((isDrawing ? content.length : content.length * 0.75) / 1_000)
  return `[${[name, mediaType].filter(Boolean).join(', ')}, ${kilobytes} kB]`
}

function showText(text: string, { maxOutputChars }: View): string {
  return truncateMiddleByChars(
    withoutFiles(stripVTControlCharacters(text)),
    maxOutputChars,
    (count) => `\n[... ${count} characters left out ...]\n`,
  )
}

const EMBEDDED_FILE = /data:([\w.+-]+\/[\w.+-]+);base64,[\w+/=]{100,}/g

/**
 * Names the files that stand in a text. Some editors write its pictures there, and some results are pages with all that
 * belongs to them.
 */
function withoutFiles(text: string): string {
  let count = 0
  return text.replaceAll(EMBEDDED_FILE, (_, mediaType: string) => `[embedded ${mediaType} ${++count}]`)
}

/** Puts the files of the old text back where an agent has left their names. */
export function restoreFiles(text: string, previous: string): string {
  const files = previous.match(EMBEDDED_FILE) ?? []
  return text.replaceAll(/\[embedded \S+ (\d+)\]/g, (name, count: string) => files[Number(count) - 1] ?? name)
}

function listRecords(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
