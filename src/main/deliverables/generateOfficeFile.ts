/*
 * Turns an input into the bytes of an Office file or a PDF, once its content has passed
 * validation. The format picks the builder, and only a PDF needs the renderer that the caller
 * hands in.
 */
import { office } from '../documents/index.ts'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'
import { isSameTitle } from '../layouts/index.ts'
import { composePage } from './composePage.ts'
import { type OfficeFileInput, validateOfficeContent } from './officeInput.ts'

export interface GeneratedFile {
  content: Uint8Array
  mimeType: string
  /** The title with the extension. */
  caption: string
}

/** Makes a finished file, and writes it nowhere. */
export async function generateOfficeFile(
  input: OfficeFileInput,
  renderHtmlToPdf: (html: string) => Promise<Uint8Array>,
): Promise<GeneratedFile> {
  validateOfficeContent(input)
  // The MIME type is derived from this name, so the format has to stay its extension.
  const caption = `${input.title}.${input.format}`
  return { content: await generate(input, renderHtmlToPdf), mimeType: documentMimeFor(caption), caption }
}

function generate(input: OfficeFileInput, renderHtmlToPdf: (html: string) => Promise<Uint8Array>) {
  const { format, title } = input
  if (format === 'xlsx') return office.createWorkbook(title, input.sheets)
  if (format === 'pptx') return office.createPresentation(title, input.slides)
  const [first] = input.blocks
  // The title stands above the text already.
  const beginsWithTitle = first?.type === 'heading' && isSameTitle(first.text, title)
  // Drops the first block alone; a later heading with the same words stays. An empty list has no
  // first block and passes unchanged.
  const blocks = beginsWithTitle ? input.blocks.slice(1) : input.blocks
  if (format === 'docx') return office.createWord(title, blocks)
  return renderHtmlToPdf(composePage(title, blocks))
}
