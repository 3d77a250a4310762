import type { ArtifactScope } from '@loomdesk/ipc/areas/artifacts'
import type { DocumentBytes, DocumentLibrary, DocumentReading, WordPreview } from '@loomdesk/ipc/areas/documents'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import type { FileSource, ReadingOptions } from '../files/fileSource.ts'
import { decodeBase64 } from '../ui/base64.ts'
import { followLibrary } from './libraries.ts'
import type { WorkbookSource } from './workbook.ts'
import { externalOwner } from './externalOwner.ts'

/** Where a document is read and written, whatever it is. */
export interface DocumentSource extends FileSource, WorkbookSource {
  /** Where other documents stand beside it. */
  readonly library?: DocumentLibrary
  read(how?: ReadingOptions): Promise<DocumentReading>
  readBinary(): Promise<DocumentBytes>
  readWord(): Promise<WordPreview>
  /** Shows it in the system's file manager. Absent for what is no file of the person's. */
  reveal?(): Promise<void>
}

/** A document of a library. */
export function documentLibrarySource(library: DocumentLibrary, path: string): DocumentSource {
  const place = { ...library, path }
  const readBinary = () => invoke('documents:readBinary', place)
  return {
    library,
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

/** A file outside of all documents that an agent has opened for the person. */
export function externalFileSource(
  sessionId: string,
  { fileId, name }: { fileId: string; name: string },
): DocumentSource {
  const place = { sessionId, fileId }
  const readBinary = async () => ({ ...(await invoke('externalFile:readBinary', place)), path: name })
  return {
    owner: externalOwner(sessionId, fileId),
    path: name,
    read: () => invoke('externalFile:read', place),
    readBinary,
    readPicture: async () => toDataUrl(await readBinary()),
    readWord: () => invoke('externalFile:readWord', place),
    readSpreadsheet: () => invoke('externalFile:readSpreadsheet', place),
    write: ({ content, digest }) =>
      invoke('externalFile:write', { ...place, content, expectedDigest: digest ?? undefined }),
    writeSpreadsheet: (sheets, digest) =>
      invoke('externalFile:writeSpreadsheet', { ...place, sheets, expectedDigest: digest ?? undefined }),
    reveal: () => invoke('externalFile:reveal', place),
  }
}

export interface ArtifactExport {
  view: ArtifactScope
  artifactId: string
  fileName: string
}

/** A file that an artifact was exported to. It can only be read. */
export function artifactExportSource({ view, artifactId, fileName }: ArtifactExport): DocumentSource {
  const place = { ...view, artifactId, fileName }
  const readBinary = () => invoke('artifacts:readExportBinary', place)
  const refuse = () => Promise.reject(new Error(i18n.t('documents.exportedFile', { name: fileName })))
  return {
    owner: `export:${JSON.stringify(view)}:${artifactId}`,
    path: fileName,
    read: async () => ({ ...(await invoke('artifacts:readExport', place)), isReadOnly: true }),
    readBinary,
    readPicture: async () => toDataUrl(await readBinary()),
    readWord: refuse,
    readSpreadsheet: refuse,
    write: refuse,
    writeSpreadsheet: refuse,
    reveal: () => invoke('artifacts:revealExport', place),
  }
}

/** Longer texts are not shown, as with files elsewhere. */
const MAX_TEXT_BYTES = 10 * 1024 * 1024

/** What a tool has kept for the person. It can only be read. */
export function deliverableSource(
  sessionId: string,
  { artifactId, name }: { artifactId: string; name: string },
): DocumentSource {
  const readBinary = async () => {
    const { contentBase64, preview } = await invoke('session:artifactOpen', { sessionId, artifactId })
    return { path: name, mime: preview.mimeType, bytes: preview.sizeBytes, digest: preview.digest, contentBase64 }
  }
  const refuse = () => Promise.reject(new Error(i18n.t('documents.onlyDownloaded', { name })))
  return {
    owner: `deliverable:${sessionId}:${artifactId}`,
    path: name,
    async read() {
      const { contentBase64, ...file } = await readBinary()
      const truncated = file.bytes > MAX_TEXT_BYTES
      const text = truncated ? '' : decodeText(decodeBase64(contentBase64))
      return {
        ...file,
        content: file.mime === 'application/json' ? indentJson(text ?? '') : (text ?? ''),
        truncated,
        binary: text === undefined,
        encoding: { name: 'utf-8', bom: false },
        isReadOnly: true,
      }
    },
    readBinary,
    readPicture: async () => toDataUrl(await readBinary()),
    readWord: refuse,
    readSpreadsheet: refuse,
    write: refuse,
    writeSpreadsheet: refuse,
  }
}

/** Answers nothing for what is no text. */
function decodeText(bytes: Uint8Array): string | undefined {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return text.includes('\0') ? undefined : text
  } catch {
    return undefined
  }
}

/** Programs write it on one line. */
function indentJson(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), null, 2)
  } catch {
    return text
  }
}

/** Calls back when it may have changed. Of files outside of all libraries nobody is told. Answers a function that ends it. */
export function followSource({ library }: DocumentSource, onChange: () => void): () => void {
  return library ? followLibrary(library, onChange) : () => {}
}

function toDataUrl({ mime, contentBase64 }: DocumentBytes): string {
  if (!mime.startsWith('image/')) throw new Error('It is no picture.')
  return `data:${mime};base64,${contentBase64}`
}
