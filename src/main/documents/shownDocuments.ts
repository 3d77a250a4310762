import { posix } from 'node:path'
import type { DocumentBytes, Sheet, WordPreview } from '@loomdesk/ipc/areas/documents'
import { office } from './office/index.ts'
import { MAX_PANEL_FILE_BYTES, type OpenLibrary } from './openLibrary.ts'

// Documents as the page takes them.

export async function readBytes(library: OpenLibrary, path: string): Promise<DocumentBytes> {
  const { content, ...document } = await library.readBinary(path, { maxBytes: MAX_PANEL_FILE_BYTES })
  return { ...document, contentBase64: content.toString('base64') }
}

export async function readSheets(
  library: OpenLibrary,
  path: string,
): Promise<{ sheets: Sheet[]; digest: string; isReadOnly?: true }> {
  const { content, digest } = await library.readBinary(path, { maxBytes: MAX_PANEL_FILE_BYTES })
  const { sheets, isChangeable } = await office.readWorkbook(content)
  return { sheets, digest, ...((!isChangeable || library.isReadOnly) && { isReadOnly: true as const }) }
}

export async function readWordPage(library: OpenLibrary, path: string): Promise<WordPreview> {
  const { content } = await library.readBinary(path, { maxBytes: MAX_PANEL_FILE_BYTES })
  return office.readWordAsHtml(content, posix.basename(path))
}
