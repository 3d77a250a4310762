import { SharedReading } from '../../store/index.ts'
import { followSource, type DocumentSource } from './documentSource.ts'

interface DocumentReadingNeeds<Shown> {
  source: DocumentSource
  read(): Promise<Shown>
}

/** What a document is shown from, where that is not its text. It is read again when the file has changed, and only then. */
export function followDocument<Shown>({ source, read }: DocumentReadingNeeds<Shown>): SharedReading<Shown> {
  let shown: { digest: string; value: Shown } | undefined
  return new SharedReading({
    async read() {
      const { digest } = await source.read({ known: shown?.digest })
      if (shown?.digest !== digest) shown = { digest, value: await read() }
      return shown.value
    },
    follow: (onChange) => followSource(source, onChange),
  })
}
