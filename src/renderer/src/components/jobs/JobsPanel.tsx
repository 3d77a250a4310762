import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import { ChevronRight, Square } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { formatDuration, formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { cn, EmptyState, Icon, IconButton, ScrollArea, tellFailure, useVisibleNow } from '../ui/index.ts'
import { describeJob, JobMark } from './JobMark.tsx'
import { isRunning, useSessionJobs } from './sessionJobs.ts'
import { useJobLog } from './useJobLog.ts'

/** What goes on for a session outside of its turns, running work first. */
export function JobsPanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const jobs = useSessionJobs(sessionId)
  if (jobs.length === 0) return <EmptyState title={t('jobs.none')} description={t('jobs.noneHint')} />
  return (
    <ul className="divide-y divide-border">
      {[...jobs.filter(isRunning), ...jobs.filter((job) => !isRunning(job))].map((job) => (
        <JobRow key={job.jobId} job={job} />
      ))}
    </ul>
  )
}

function JobRow({ job }: { job: BackgroundJobSummary }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [isStopping, setStopping] = useState(false)
  const { jobId, sessionId, name, remoteHost } = job
  const runs = isRunning(job)
  const stop = async () => {
    setStopping(true)
    await tellFailure(invoke('backgroundJob:cancel', { jobId, sessionId }), t('jobs.stopFailed', { name }))
    setStopping(false)
  }
  return (
    <li>
      <div className="flex items-center gap-1 pr-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="focus-ring flex min-h-11 min-w-0 flex-1 cursor-default items-center gap-2 py-1 pl-3 text-left -outline-offset-2 transition-colors hover:bg-fg/4"
        >
          <Icon
            icon={ChevronRight}
            size="sm"
            className={cn('text-subtle transition-transform duration-180', isOpen && 'rotate-90')}
          />
          <JobMark job={job} />
          <span className="min-w-0 flex-1">
            <span className="block truncate">{name}</span>
            <span className="block truncate text-secondary text-muted tabular-nums">
              {[isStopping ? t('jobs.stopping') : describeJob(job, t), remoteHost].filter(Boolean).join(' · ')}
              {' · '}
              <JobTime job={job} />
            </span>
          </span>
        </button>
        {runs && (
          <IconButton
            icon={Square}
            label={t('jobs.stop', { name })}
            disabled={isStopping}
            onClick={() => void stop()}
          />
        )}
      </div>
      {isOpen && <JobOutput job={job} />}
    </li>
  )
}

/** How long it has been running, or how long it took and when it has ended. */
function JobTime({ job }: { job: BackgroundJobSummary }) {
  const { startedAt, createdAt, endedAt } = job
  const now = useVisibleNow(1_000, isRunning(job))
  const duration = formatDuration((endedAt ?? now) - (startedAt ?? createdAt))
  return endedAt === undefined ? duration : `${duration} · ${formatTime(endedAt, now)}`
}

/** It stays at its end while it grows, unless the person reads further up. */
function JobOutput({ job }: { job: BackgroundJobSummary }) {
  const { t } = useTranslation()
  const log = useJobLog(job)
  const text = log.isGone ? job.stdoutTail : log.text
  const area = useRef<HTMLDivElement>(null)
  const isAtEnd = useRef(true)
  useLayoutEffect(() => {
    if (area.current && isAtEnd.current) area.current.scrollTop = area.current.scrollHeight
  })
  return (
    <div className="flex flex-col gap-2 px-3 pb-3">
      {job.error && <p className="text-secondary wrap-anywhere text-muted">{job.error}</p>}
      {log.isGone && <p className="text-secondary text-muted">{t('jobs.onlyTail')}</p>}
      {text !== undefined && (
        <ScrollArea
          ref={area}
          aria-label={t('jobs.outputOf', { name: job.name })}
          onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
            isAtEnd.current = scrollHeight - scrollTop - clientHeight < 8
          }}
          className="max-h-96 rounded-block border border-border bg-sunken px-3 py-2"
        >
          <pre className="font-mono text-code wrap-anywhere whitespace-pre-wrap">{text || t('jobs.noOutput')}</pre>
        </ScrollArea>
      )}
    </div>
  )
}
