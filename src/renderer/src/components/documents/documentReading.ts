import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { SharedReading } from '../../store/index.ts'
import type { DocumentSource } from './documentSource.ts'
import { followLibrary } from './libraries.ts'

interface DocumentReadingNeeds<Shown> {
  library: DocumentLibrary
  source: DocumentSource
  read(): Promise<Shown>
}

/** What a document is shown from, where that is not its text. It is read again when the file has changed, and only then. */
export function followDocument<Shown>({ library, source, read }: DocumentReadingNeeds<Shown>): SharedReading<Shown> {
  let shown: { digest: string; bytes: number; value: Shown } | undefined
  return new SharedReading({
    async read() {
      // Of a very large file, the digest is that of its beginning.
      const { digest, bytes } = await source.read({ known: shown?.digest })
      if (shown?.digest !== digest || shown.bytes !== bytes) shown = { digest, bytes, value: await read() }
      return shown.value
    },
    follow: (onChange) => followLibrary(library, onChange),
  })
}
