/*
 * Composes a page in a given design and shows it on paper, reading it again whenever artifacts or
 * designs change.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { joinStops, SharedReading, useStore } from '../../store/index.ts'
import { ShownReading } from '../documents/ShownReading.tsx'
import { PanelPage } from '../documents/PanelPage.tsx'
import { followArtifacts } from './artifactFolder.ts'
import { PaperView } from './PaperView.tsx'

interface DesignPreviewProps {
  sessionId: string
  designId: string
  /** Fills the design. Without one, a sample does. */
  artifactId?: string | undefined
  name: string
  onBack(): void
}

/** What a design looks like. */
export function DesignPreview({ sessionId, designId, artifactId, name, onBack }: DesignPreviewProps) {
  const { t } = useTranslation()
  // Made once per mount, with the ids of the first render. Other ids need a new mount, which the
  // key in `ArtifactsPanel` brings about.
  const [reading] = useState(
    () =>
      new SharedReading({
        read: () => invoke('designs:compose', { sessionId, designId, ...(artifactId !== undefined && { artifactId }) }),
        // The page depends on the design and on what fills it, so both are followed, and one stop
        // ends both.
        follow(onChange) {
          return joinStops([followArtifacts(onChange), onEvent(({ kind }) => kind === 'designs-changed' && onChange())])
        },
      }),
  )
  const { value, error } = useStore(reading)
  // The name given by the caller bridges the time until the first answer; after that a renamed
  // design shows its new name.
  const title = value?.design.name ?? name
  return (
    <PanelPage title={title} onBack={onBack}>
      <ShownReading error={error} isRead={value !== undefined} onRetry={reading.reload}>
        {artifactId === undefined && (
          <p className="shrink-0 px-3 pb-2 text-secondary text-muted">{t('designs.sample')}</p>
        )}
        <PaperView html={value?.html ?? ''} title={title} />
      </ShownReading>
    </PanelPage>
  )
}
