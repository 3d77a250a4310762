/*
 * Turns news about ended background jobs and about monitors into rows of the same shape: a mark, a
 * name, a line of facts and a body. The news arrives as a general type, and each row casts it to
 * the fields it expects without checking them. A job's row shows its output followed by its
 * remaining fields, while a monitor's row shows the matched text or, failing that, the error.
 */
import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import type { MonitorSource } from '@loomdesk/ipc/areas/monitor'
import type { News } from '../../contributions/index.ts'
import { formatDuration } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { NewsRow } from '../ui/NewsRow.tsx'
import { describeJob, JobMark } from './JobMark.tsx'
import { MonitorMark, monitorSourceLabel } from './MonitorRow.tsx'
import { sessionJobs } from './sessionJobs.ts'

interface NewsProps {
  id: string
  news: News
}

type EndedJob = Pick<BackgroundJobSummary, 'durationMs' | 'exitCode' | 'name' | 'status' | 'stderrTail' | 'stdoutTail'>

export function JobNewsRow({ id, news }: NewsProps) {
  const { t } = useTranslation()
  const job = news as News & EndedJob
  // A missing duration gives false here, which the filter below drops, so no stray separator is
  // left behind.
  const facts = [describeJob(job, t), job.durationMs !== undefined && formatDuration(job.durationMs)]
  return (
    <NewsRow id={id} mark={<JobMark job={job} />} name={job.name} facts={facts.filter(Boolean).join(' · ')}>
      {describe(job)}
    </NewsRow>
  )
}

/** The output of the job as it was written, and below that everything else that is known. */
function describe({ stdoutTail = '', stderrTail = '', ...facts }: EndedJob): string {
  // The cast narrows just the type, so whatever else the news carries at run time is listed too.
  // Null is left out but zero is kept: an exitCode of 0 gives "exitCode: 0".
  const lines = Object.entries(facts).flatMap(([name, value]) => (value === null ? [] : [`${name}: ${value}`]))
  return [stdoutTail.trimEnd(), stderrTail.trimEnd(), lines.join('\n')].filter(Boolean).join('\n\n')
}

interface MonitorNews {
  source: MonitorSource
  pattern: string
  match?: string
  error?: string
}

export function MonitorNewsRow({ id, news }: NewsProps) {
  const { t } = useTranslation()
  const { source, pattern, match, error } = news as News & MonitorNews
  // The selector ignores the state it is given. Subscribing to the jobs store has the label worked
  // out again when the job lists change.
  const place = useStore(sessionJobs.store, () => monitorSourceLabel(source))
  return (
    <NewsRow
      id={id}
      mark={<MonitorMark monitor={{ status: error ? 'stopped' : 'triggered', error }} />}
      name={match ?? t('monitors.noLonger', { pattern })}
      facts={place}
    >
      {match ?? error}
    </NewsRow>
  )
}
