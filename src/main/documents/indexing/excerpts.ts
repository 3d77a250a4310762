/*
 * Turns a document into a short text that a model can summarize, or into a fixed sentence where
 * there is nothing to read. The extension picks the way: Word files and workbooks go through the
 * office readers, everything else through the ordinary reading of the library. Text is cut to a
 * fixed length, and workbooks also to their first sheets, rows and columns.
 */
import { extname } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'
import type { Sheet } from '@loomdesk/ipc/areas/documents'
import { office } from '../office/index.ts'
import type { OpenLibrary } from '../openLibrary.ts'

/** What a model is told of a document, or what is said of one in its place. */
export interface Excerpt {
  /** Null when there is nothing for a model to read. */
  excerpt: string | null
  /**
   * Serves as the summary in the index when `excerpt` is null, so no model is asked about such a
   * document.
   */
  staticSummary?: string
  kindLabel?: string
}

const MAX_EXCERPT_CHARS = 3000
const MAX_SHEETS = 6
const MAX_SHEET_ROWS = 40
const MAX_SHEET_COLUMNS = 20

export async function prepareExcerpt(library: OpenLibrary, path: string): Promise<Excerpt> {
  const extension = extname(path).toLowerCase()
  // Office files are told apart first, because the ordinary reading below would not extract their
  // text.
  if (extension === '.docx') return describeOfficeFile('Documento Word', () => readWord(library, path))
  if (extension === '.xlsx' || extension === '.xlsm') {
    return describeOfficeFile('Hoja de cálculo', () => readSheets(library, path))
  }
  const { binary, content, truncated, mime, bytes } = await library.read(path)
  if (binary) {
    const kindLabel = labelBinary(mime, extension)
    return { excerpt: null, kindLabel, staticSummary: `${kindLabel} (${formatSize(bytes)}).` }
  }
  const text = content.trim()
  if (text === '') return { excerpt: null, staticSummary: 'Documento de texto vacío.' }
  // The note tells that the library itself read only a part. A text that is merely cut to 3000
  // characters here gets none.
  return { excerpt: text.slice(0, MAX_EXCERPT_CHARS) + (truncated ? '\n\n[Extracto de archivo grande]' : '') }
}

/**
 * Reads an office file, or says what is wrong with it: one damaged file must not keep all others from being described.
 */
async function describeOfficeFile(kindLabel: string, read: () => Promise<Excerpt>): Promise<Excerpt> {
  try {
    return { kindLabel, ...(await read()) }
  } catch (error) {
    // The index keeps a summary on one line and reads back no more than that, so line breaks in
    // the error have to go.
    return { excerpt: null, kindLabel, staticSummary: toSingleLine(withoutMark(formatError(error))) }
  }
}

async function readWord(library: OpenLibrary, path: string): Promise<Excerpt> {
  const { content } = await library.readBinary(path)
  const { text } = await office.readWord(content)
  if (text === '') return { excerpt: null, staticSummary: 'Documento Word sin texto extraíble.' }
  return { excerpt: text.slice(0, MAX_EXCERPT_CHARS) }
}

async function readSheets(library: OpenLibrary, path: string): Promise<Excerpt> {
  const { content } = await library.readBinary(path)
  const { sheets } = await office.readWorkbook(content)
  const text = formatSheets(sheets)
  // Counts all sheets, also those beyond the six that are looked at.
  const staticSummary = `Hoja de cálculo (${sheets.length} hoja(s)) sin datos visibles.`
  return text === '' ? { excerpt: null, staticSummary } : { excerpt: text.slice(0, MAX_EXCERPT_CHARS) }
}

function formatSheets(sheets: readonly Sheet[]): string {
  return sheets
    .slice(0, MAX_SHEETS)
    .flatMap(({ name, rows }) => {
      // Rows are cut before empty ones are dropped, so a sheet whose first 40 rows are empty adds
      // nothing, whatever follows.
      const lines = rows
        .slice(0, MAX_SHEET_ROWS)
        .map((row) => row.slice(0, MAX_SHEET_COLUMNS).map((cell) => toSingleLine(String(cell ?? ''))))
        .filter((cells) => cells.some((cell) => cell !== ''))
        .map((cells) => cells.join(' | '))
      return lines.length > 0 ? `Hoja "${name}":\n${lines.join('\n')}` : []
    })
    .join('\n\n')
}

export function toSingleLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim()
}

function labelBinary(mime: string, extension: string): string {
  // Without an extension the name is empty, and the label falls back to the MIME type.
  const name = extension.slice(1).toUpperCase()
  if (mime.startsWith('image/')) return `Imagen (${name || mime})`
  if (mime === 'application/pdf') return 'Documento PDF'
  if (/^\.pptx?$/.test(extension) || /presentation|powerpoint/.test(mime)) return 'Presentación'
  if (mime === 'application/msword') return 'Documento Word (.doc)'
  if (mime === 'application/vnd.ms-excel') return 'Hoja de cálculo (.xls)'
  return `Archivo binario (${extension || mime})`
}

function formatSize(bytes: number): string {
  const units = ['bytes', 'KB', 'MB', 'GB']
  // Each unit is 2 to the power of 10: 1536 bytes have a logarithm of about 10.6, which gives unit
  // 1 and `1.5 KB`. The inner `Math.max` keeps 0 bytes from yielding minus infinity, and sizes
  // beyond the last unit stay in GB.
  const unit = Math.min(units.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10))
  return `${Number((bytes / 1024 ** unit).toFixed(1))} ${units[unit]}`
}
