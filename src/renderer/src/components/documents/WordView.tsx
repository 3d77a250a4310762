/*
 * Follows the reading of a word-processing file and shows its HTML in a frame, with the conversion
 * errors as lines beneath.
 */
import { useState } from 'react'
import { useStore } from '../../store/index.ts'
import { followDocument } from './documentReading.ts'
import type { DocumentSource } from './documentSource.ts'
import { HtmlArtifactFrame } from './HtmlArtifactFrame.tsx'
import { ShownReading } from './ShownReading.tsx'

/** A word-processing file as a page. What could not be taken over is said below. */
export function WordView({ source }: { source: DocumentSource }) {
  // The initializer runs once per mount, so a mounted view stays with its first source. Another
  // source needs another key.
  const [reading] = useState(() => followDocument({ source, read: source.readWord }))
  const { value, error } = useStore(reading)
  return (
    <ShownReading error={error} isRead={value !== undefined} onRetry={reading.reload}>
      <HtmlArtifactFrame html={value?.html ?? ''} title={source.path} />
      {value?.conversionErrors.map((message) => (
        <p key={message} className="shrink-0 px-4 py-1 text-secondary text-muted">
          {message}
        </p>
      ))}
    </ShownReading>
  )
}
