/*
 * Lists the jobs and monitors of a session in one panel. JobsPanel reads both from their stores,
 * brings them into a common shape for sorting and draws a JobRow or MonitorRow for each. A JobRow
 * puts its state, host and time on the closed row, and its output inside, where JobOutput is
 * mounted once the row is opened. Stopping a job goes out over IPC.
 */
import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import { useLayoutEffect, useRef } from 'react'
import { formatDuration, formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useSessionList } from '../../store/index.ts'
import { EmptyState, ScrollArea, StopIcon, useVisibleNow } from '../ui/index.ts'
import { BackgroundRow } from './BackgroundRow.tsx'
import { describeJob, JobMark } from './JobMark.tsx'
import { MonitorRow } from './MonitorRow.tsx'
import { isRunning, sessionMonitors, useSessionJobs } from './sessionJobs.ts'
import { useJobLog } from './useJobLog.ts'

/** What goes on for a session outside of its turns, running work first. */
export function JobsPanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const jobs = useSessionJobs(sessionId)
  const monitors = useSessionList(sessionMonitors, sessionId)
  if (jobs.length + monitors.length === 0) {
    return <EmptyState title={t('jobs.none')} description={t('jobs.noneHint')} />
  }
  // Jobs and monitors have no common type, so each is wrapped with the two sort keys beside its
  // finished element. The React key sits on the element, so a row keeps its open state when
  // sorting moves it.
  const rows = [
    ...jobs.map((job) => ({ at: job.createdAt, runs: isRunning(job), row: <JobRow key={job.jobId} job={job} /> })),
    ...monitors.map((monitor) => ({
      at: monitor.createdAt,
      runs: monitor.status === 'active',
      row: <MonitorRow key={monitor.monitorId} monitor={monitor} />,
    })),
  ]
  // Running rows come first: for a running "one" and an ended "other" the first difference is 0 -
  // 1 = -1. Equal rows give 0, and the creation time decides, newest first. On a full tie the sort
  // is stable and jobs stay ahead of monitors. toSorted leaves the array as it is.
  return (
    <ul className="divide-y divide-border">
      {rows.toSorted((one, other) => Number(other.runs) - Number(one.runs) || other.at - one.at).map(({ row }) => row)}
    </ul>
  )
}

function JobRow({ job }: { job: BackgroundJobSummary }) {
  const { t } = useTranslation()
  // A job without a remote host loses that part in filter(Boolean), so no empty separator is left
  // in the facts.
  const { jobId, sessionId, name, remoteHost } = job
  return (
    <BackgroundRow
      mark={<JobMark job={job} />}
      name={name}
      facts={
        <>
          {[describeJob(job, t), remoteHost].filter(Boolean).join(' · ')}
          {' · '}
          <JobTime job={job} />
        </>
      }
      action={
        isRunning(job)
          ? {
              icon: StopIcon,
              label: t('jobs.stop', { name }),
              busy: t('jobs.stopping'),
              // The promise is returned so that BackgroundRow can show "stopping" until the call
              // is through.
              run: () =>
                tellFailure(invoke('backgroundJob:cancel', { jobId, sessionId }), t('jobs.stopFailed', { name })),
            }
          : undefined
      }
    >
      <JobOutput job={job} />
    </BackgroundRow>
  )
}

/** How long it has been running, or how long it took and when it has ended. */
function JobTime({ job }: { job: BackgroundJobSummary }) {
  const { startedAt, createdAt, endedAt } = job
  const now = useVisibleNow(1_000, isRunning(job))
  // A job that has not started yet is timed from its creation, one that has not ended up to now.
  // Started at 0 and ended at 420,000 ms, it took seven minutes, however late the panel is opened.
  const duration = formatDuration((endedAt ?? now) - (startedAt ?? createdAt))
  return endedAt === undefined ? duration : `${duration} · ${formatTime(endedAt, now)}`
}

/** What the job has written. The view stays at the end while it grows, unless the person reads further up. */
function JobOutput({ job }: { job: BackgroundJobSummary }) {
  const { t } = useTranslation()
  const log = useJobLog(job)
  // A cancelled job shows no error, as its state already says that it was stopped.
  const error = job.status === 'cancelled' ? undefined : job.error
  // The error goes before the remote diagnostic, which counts only while the job runs.
  const note = error ?? (isRunning(job) ? job.remoteDiagnostic : undefined)
  // Once the log is gone, the tail kept in the job summary stands in. Undefined means there is
  // nothing to show yet and hides the area; an empty string shows it with "No output yet".
  const text = log.isGone ? job.stdoutTail : log.text
  const area = useRef<HTMLDivElement>(null)
  // A ref and not state, because scrolling must not cause a render. It starts as true, so a
  // freshly opened row shows the end of the output.
  const isAtEnd = useRef(true)
  // Without a dependency list this runs after every render, and so after each growth of the text.
  // A layout effect moves the view before the browser paints, which avoids a visible jump.
  useLayoutEffect(() => {
    if (area.current && isAtEnd.current) area.current.scrollTop = area.current.scrollHeight
  })
  return (
    <>
      {note && <p className="text-secondary wrap-anywhere text-muted">{note}</p>}
      {log.isGone && <p className="text-secondary text-muted">{t('jobs.onlyTail')}</p>}
      {text !== undefined && (
        <ScrollArea
          ref={area}
          aria-label={t('jobs.outputOf', { name: job.name })}
          onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
            // Eight pixels of slack absorb rounding. With a height of 1000 and 384 visible, a
            // scrollTop of 610 leaves 6 and still counts as the end; 600 leaves 16, and the view
            // stays where the person reads.
            isAtEnd.current = scrollHeight - scrollTop - clientHeight < 8
          }}
          className="max-h-96 rounded-block border border-border bg-sunken px-3 py-2"
        >
          <pre className="font-mono text-code wrap-anywhere whitespace-pre-wrap">{text || t('jobs.noOutput')}</pre>
        </ScrollArea>
      )}
    </>
  )
}
