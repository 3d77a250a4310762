/*
 * Tells in a session's composer that a model is still being loaded, and offers to stop the turn.
 * Each session has one shared reading, which asks for the current state and then follows the
 * events for that session. The line adds the elapsed time and the stop button only while the page
 * does not know of a running turn.
 */
import type { ModelLoading } from '@loomdesk/ipc/areas/ollama'
import type { ComposerPlace } from '../../contributions/index.ts'
import { formatDuration } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, storePerKey, tellFailure, useStore } from '../../store/index.ts'
import { nameProvider } from '../providers/index.ts'
import { stopTurn } from '../sessions/stopTurn.ts'
import { runOf } from '../sessions/useLiveRun.ts'
import { Button, NoticeLine, useVisibleNow } from '../ui/index.ts'

/**
 * Keyed by session, so that all who ask for the same session share one reading. The callback
 * refers to loadingOf itself, which works because it runs after the constant has been assigned.
 */
const loadingOf = storePerKey(
  (sessionId) =>
    new SharedReading<ModelLoading | null>({
      // Gives the state for a page that opens in the middle of a load and has missed the event
      // that announced it.
      read: () => invoke('ollama:loading', { sessionId }),
      follow: () =>
        onEvent((event) => {
          // Events of every kind and session arrive here. Without the comparison of the session,
          // one session would show the loading of another.
          if (event.kind === 'ollama-loading' && event.sessionId === sessionId)
            loadingOf(sessionId).publish(event.payload.loading)
        }),
    }),
)

/** A message waits until its model is in memory, which may take minutes. */
export function LoadingLine({ sessionId }: ComposerPlace) {
  // Without a session there is nothing to read. The inner component exists so that its hooks
  // always get a defined id.
  return sessionId !== undefined && <SessionLoading sessionId={sessionId} />
}

function SessionLoading({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { value: loading } = useStore(loadingOf(sessionId))
  // While this page knows the turn, the composer shows the loading and can stop it.
  const isKnown = useStore(runOf(sessionId), ({ turn }) => turn !== null)
  // Ticks once a second only while the elapsed time is on show, which spares renders otherwise. It
  // has to stand above the early return, as hooks may not be skipped.
  const now = useVisibleNow(1000, Boolean(loading) && !isKnown)
  // Covers both null, when nothing is loading, and a value that has not been read yet.
  if (!loading) return null
  const { model, providerName, startedAt } = loading
  return (
    <NoticeLine
      tone="accent"
      action={
        !isKnown && (
          <>
            <span className="text-muted tabular-nums">{formatDuration(now - startedAt)}</span>
            <Button
              size="sm"
              variant="secondary"
              onClick={() => void tellFailure(stopTurn(sessionId), t('ollama.notStopped'))}
            >
              {t('ollama.stop')}
            </Button>
          </>
        )
      }
    >
      {t('ollama.modelLoads', { model, server: nameProvider(providerName) })}
    </NoticeLine>
  )
}
