/*
 * Shows how code analysis stands for the selected session: the TypeScript version, the state and
 * the last error. A reading asks 'lsp:status' and is repeated on a timer while it is followed, and
 * each new value draws the card again. Without a session or a status nothing is drawn.
 */
import type { LanguageStatus } from '@loomdesk/ipc/areas/lsp'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { InlineError } from '../ui/index.ts'

const REFRESH_MS = 2000

/** What agents can look up in the sources of the open session, and how that goes. */
export function AnalysisSection() {
  const session = useSelectedSession()
  // The key gives each session an Analysis of its own. Its reading is made once and keeps its
  // sessionId, so without the key the status of the session before would go on being shown.
  return session && <Analysis key={session.id} sessionId={session.id} />
}

function Analysis({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const [reading] = useState(() => new SharedReading({ read: () => invoke('lsp:status', { sessionId }), follow }))
  const { value } = useStore(reading)
  // Without a status there is nothing to tell.
  if (!value) return null
  const { state, lastError, providers } = value
  // Stays undefined when no provider has the id 'typescript'.
  const version = providers.find(({ id }) => id === 'typescript')?.version
  return (
    <SectionCard title={t('analysis.title')}>
      <p className="text-pretty text-muted">{t('analysis.hint')}</p>
      <div className="flex flex-wrap items-baseline justify-between gap-x-4">
        <div>
          <p>TypeScript, JavaScript</p>
          <p className="text-secondary text-muted tabular-nums">{t('analysis.typescript', { version })}</p>
        </div>
        <p className="text-muted">{t(stateTexts[state])}</p>
      </div>
      <div>
        <p>{t('analysis.others')}</p>
        <p className="text-secondary text-muted">{t('analysis.declarations')}</p>
      </div>
      {lastError !== undefined && <InlineError>{t('analysis.failed', { reason: lastError })}</InlineError>}
    </SectionCard>
  )
}

/**
 * A state added to LanguageStatus without a text here does not compile.
 */
const stateTexts = {
  off: 'analysis.off',
  ready: 'analysis.ready',
  working: 'analysis.working',
} as const satisfies Record<LanguageStatus['state'], string>

/**
 * Asks again every two seconds, and hands back the function that ends it.
 */
function follow(onChange: () => void): () => void {
  const timer = setInterval(onChange, REFRESH_MS)
  return () => clearInterval(timer)
}
