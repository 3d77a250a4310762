/*
 * Turns the bytes of a Word file into plain text or into an HTML page. Both readers hand their
 * mammoth call to one helper, which opens the file as an Office package first and gives failures
 * of either step the same localized error.
 */
import { formatError } from '@loomdesk/engine-shared'
import { localizedError, withoutMark } from '@loomdesk/ipc'
import type { WordPreview } from '@loomdesk/ipc/areas/documents'
import mammoth from 'mammoth'
import { composeLayoutHtml, LOOM_BASE_LAYOUT } from '../../layouts/index.ts'
import { OfficePackage } from './officePackage.ts'

export interface WordText {
  text: string
  paragraphs: string[]
}

export async function readWord(bytes: Uint8Array): Promise<WordText> {
  const { value } = await convert(bytes, (buffer) => mammoth.extractRawText({ buffer }))
  // Mammoth ends each paragraph with two line breaks, so an empty paragraph only makes the run
  // longer. "A\n\n\n\nB" splits once, into A and B, and `text` becomes "A\n\nB".
  const paragraphs = value
    .split(/\n{2,}/)
    .map((paragraph) => paragraph.trim())
    .filter((paragraph) => paragraph !== '')
  return { text: paragraphs.join('\n\n'), paragraphs }
}

/** Its title is only the name of the file, which the document does not show. */
const WORD_TEMPLATE = '<!doctype html><title>{{titulo}}</title><main>{{contenido}}</main>'

/** Makes a page that people read. Files that the document only links to stay out of it. */
export async function readWordAsHtml(bytes: Uint8Array, title: string): Promise<WordPreview> {
  const options = { externalFileAccess: false }
  const { value, messages } = await convert(bytes, (buffer) => mammoth.convertToHtml({ buffer }, options))
  return {
    html: composeLayoutHtml({ title, content: value, template: WORD_TEMPLATE, styles: LOOM_BASE_LAYOUT.styles }),
    conversionErrors: messages.filter(({ type }) => type === 'error').map(({ message }) => message),
  }
}

async function convert<Result>(bytes: Uint8Array, read: (buffer: Buffer) => Promise<Result>): Promise<Result> {
  try {
    const document = await OfficePackage.open(bytes)
    if (!document) throw new Error('It is no .docx file.')
    // The `await` has to stay: a bare `return read(...)` would let a rejected promise leave the
    // `try` without passing through `catch`.
    return await read(Buffer.from(await document.unpack()))
  } catch (error) {
    const message = `No se pudo leer el documento de Word: ${withoutMark(formatError(error))}`
    throw localizedError(message, 'documentFailures.office.word', undefined, error)
  }
}
