/*
 * Lists the downloads under way, each with its progress, the time left and a way to cancel. The
 * pulls come in as props and pass down to TransferBar, while a cancel travels back up with the
 * name of its model.
 */
import type { PullProgress } from '@loomdesk/ipc/areas/ollama'
import { Download } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Icon } from '../ui/index.ts'
import { formatEta, useEta } from './eta.ts'
import { TransferBar } from './TransferBar.tsx'

interface ActivePullsProps {
  pulls: readonly PullProgress[]
  onCancelPull(model: string): void
}

/** What is on its way to a server. */
export function ActivePulls({ pulls, onCancelPull }: ActivePullsProps) {
  const { t } = useTranslation()
  const id = useId()
  // Stands after the hooks, which React needs in the same order on each render, even when the list
  // is empty.
  if (pulls.length === 0) return null
  return (
    <section aria-labelledby={id} className="rounded-block border border-border bg-surface px-4 py-3">
      <h3 id={id} className="flex items-center gap-2 font-semibold">
        <Icon icon={Download} className="text-accent" />
        {t('ollama.activeDownloads', { count: pulls.length })}
      </h3>
      <ul>
        {pulls.map((pull) => (
          <li key={pull.model} className="pt-3">
            <PullRow pull={pull} onCancelPull={onCancelPull} />
          </li>
        ))}
      </ul>
    </section>
  )
}

/**
 * A component for each pull, because useEta is a hook and cannot be called inside map. Keyed by
 * model, a row keeps its state when other downloads end.
 */
function PullRow({ pull, onCancelPull }: { pull: PullProgress; onCancelPull(model: string): void }) {
  const { model } = pull
  return (
    <>
      <div title={model} className="truncate font-mono">
        {model}
      </div>
      <PullProgressBar progress={pull} eta={useEta(pull)} onCancel={() => onCancelPull(model)} />
    </>
  )
}

interface PullProgressBarProps {
  progress: PullProgress
  /** In seconds. */
  eta: number | undefined
  onCancel(): void
}

function PullProgressBar({ progress, eta, onCancel }: PullProgressBarProps) {
  const { t } = useTranslation()
  // Waiting takes precedence over the phase that the pull reports. The result completes a text
  // key, so each phase needs its text under ollama.pullPhase.
  const phase = progress.isWaiting ? 'waiting' : progress.phase
  // The progress is spread first, so that the translated phase replaces the raw one.
  return (
    <TransferBar
      {...progress}
      phase={t(`ollama.pullPhase.${phase}`)}
      rest={eta === undefined ? undefined : t('ollama.etaRemaining', { time: formatEta(eta) })}
      cancelLabel={t('ollama.cancelDownload')}
      onCancel={onCancel}
    />
  )
}
