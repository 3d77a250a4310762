import type { DocumentBytes, DocumentLibrary, DocumentReading, WordPreview } from '@loomdesk/ipc/areas/documents'
import { invoke } from '../../ipc/index.ts'
import type { FileSource, ReadingOptions } from '../files/fileSource.ts'
import type { WorkbookSource } from './workbook.ts'

/** Where a document is read and written, whatever it is. */
export interface DocumentSource extends FileSource, WorkbookSource {
  read(how?: ReadingOptions): Promise<DocumentReading>
  readBinary(): Promise<DocumentBytes>
  readWord(): Promise<WordPreview>
  /** Shows it in the system's file manager. */
  reveal(): Promise<void>
}

/** A document of a library. */
export function documentLibrarySource(library: DocumentLibrary, path: string): DocumentSource {
  const place = { ...library, path }
  const readBinary = () => invoke('documents:readBinary', place)
  return {
    owner: JSON.stringify(library),
    path,
    read: (how) => invoke('documents:read', { ...place, ...how }),
    readBinary,
    readPicture: async () => toDataUrl(await readBinary()),
    readWord: () => invoke('documents:readWord', place),
    readSpreadsheet: () => invoke('documents:readSpreadsheet', place),
    write: ({ content, encoding, digest }) =>
      invoke('documents:write', { ...place, content, encoding, expectedDigest: digest ?? undefined }),
    writeSpreadsheet: (sheets, digest) =>
      invoke('documents:writeSpreadsheet', { ...place, sheets, expectedDigest: digest ?? undefined }),
    reveal: () => invoke('documents:reveal', place),
  }
}

export function toBytes({ contentBase64 }: Pick<DocumentBytes, 'contentBase64'>): Uint8Array<ArrayBuffer> {
  // Browsers of 2025 may lack it. The other way takes twenty times as long.
  const { fromBase64 } = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> }
  return fromBase64?.(contentBase64) ?? Uint8Array.from(atob(contentBase64), (character) => character.charCodeAt(0))
}

function toDataUrl({ mime, contentBase64 }: DocumentBytes): string {
  if (!mime.startsWith('image/')) throw new Error('It is no picture.')
  return `data:${mime};base64,${contentBase64}`
}
