/*
 * Reads a PDF file and has PdfPages draw it into an element of this component. The bytes arrive as
 * base64 through a reading that the store follows, are decoded, and are handed over once both they
 * and the drawing object are there. Until the first drawing has ended, or when something fails, a
 * cover lies over the pages.
 */
import { useEffect, useRef, useState } from 'react'
import { formatError } from '@loomdesk/engine-shared/browser'
import { i18n } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { decodeBase64 } from '../ui/base64.ts'
import { followDocument } from './documentReading.ts'
import type { DocumentSource } from './documentSource.ts'
import { PdfPages } from './pdfPages.ts'
import { ShownReading } from './ShownReading.tsx'

/** The pages of a PDF file, whose text can be marked and whose links can be followed. */
export function PdfView({ source }: { source: DocumentSource }) {
  // The reading is made once, for the source of the first render. Another source needs a newly
  // mounted component.
  const [reading] = useState(() => followDocument({ source, read: source.readBinary }))
  const { value, error } = useStore(reading)
  const place = useRef<HTMLDivElement>(null)
  // Kept as state, since setting it causes the render after which the drawing effect can run.
  const [pages, setPages] = useState<PdfPages>()
  /** How the drawing has ended. */
  const [outcome, setOutcome] = useState<{ failure: string | null }>()
  useEffect(() => {
    // The element exists only after mounting, hence an effect. Its cleanup disposes of the pages.
    const shown = new PdfPages(place.current!)
    setPages(shown)
    return () => shown.dispose()
  }, [])
  // Runs again for each new value. The earlier outcome stays until the new drawing has ended, so
  // good pages are not covered meanwhile.
  useEffect(() => {
    if (!pages || !value) return
    pages.show(decodeBase64(value.contentBase64)).then(
      () => setOutcome({ failure: null }),
      (reason: unknown) => setOutcome({ failure: describeFailure(reason) }),
    )
  }, [pages, value])
  // A failed reading comes before a failed drawing.
  const problem = error ?? outcome?.failure ?? null
  return (
    <div className="relative h-full">
      <div
        ref={place}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- who has no mouse scrolls with the arrow keys
        tabIndex={0}
        aria-label={source.path}
        role="document"
        className="absolute inset-0 overflow-auto bg-sunken outline-none"
      >
        <div className="pdfViewer" />
      </div>
      {(problem !== null || !outcome) && (
        <div className="absolute inset-0 bg-canvas">
          <ShownReading error={problem} isRead={false} onRetry={reading.reload} />
        </div>
      )}
    </div>
  )
}

/**
 * Known failures are told by the name of the error. Anything that is no Error has an empty name
 * here and ends at formatError.
 */
function describeFailure(reason: unknown): string {
  const { name = '' } = reason instanceof Error ? reason : {}
  if (name === 'PasswordException') return i18n.t('documentFailures.office.password')
  if (name === 'InvalidPDFException') return i18n.t('documentFailures.office.damaged')
  return formatError(reason)
}
