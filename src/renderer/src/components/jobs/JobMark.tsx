/*
 * Turns the status of a job into a coloured mark and into words. JobMark takes its label from
 * describeJob, which other components call for the visible text, so mark and words cannot drift
 * apart.
 */
import type { BackgroundJobStatus, BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import type { TFunction } from 'i18next'
import { CircleSlash, Hourglass, type LucideIcon } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { StatusMark, type Tone } from '../ui/index.ts'

/**
 * The Record type demands an entry for every status, so a new one fails the type check until it
 * gets a look here.
 */
const looks: Record<BackgroundJobStatus, { tone: Tone; icon?: LucideIcon }> = {
  queued: { tone: 'neutral' },
  running: { tone: 'accent' },
  passed: { tone: 'success' },
  failed: { tone: 'error' },
  cancelled: { tone: 'neutral', icon: CircleSlash },
  timeout: { tone: 'warning', icon: Hourglass },
  unknown: { tone: 'warning' },
}

/** How a job stands. The words stand beside it. */
export function JobMark({ job }: { job: Pick<BackgroundJobSummary, 'exitCode' | 'status'> }) {
  const { t } = useTranslation()
  return <StatusMark {...looks[job.status]} label={describeJob(job, t)} />
}

/** The state of a job in a few words: "failed with code 7". */
export function describeJob(
  { status, exitCode }: Pick<BackgroundJobSummary, 'exitCode' | 'status'>,
  t: TFunction,
): string {
  // The check is for a number and not for truth, so a code of 0 would be shown too. "failed" with
  // code 1 gives "failed with code 1"; without a code it falls back to the plain "failed".
  return status === 'failed' && typeof exitCode === 'number'
    ? t('jobs.failedWith', { code: exitCode })
    : t(`jobs.status.${status}`)
}
