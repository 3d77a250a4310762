import { isRecord, parseJson } from '@loomdesk/engine-shared/browser'
import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import { memo } from 'react'
import { formatDuration } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { describeJob, JobMark } from '../jobs/index.ts'
import { ScrollArea } from '../ui/index.ts'
import { Collapsible } from './Collapsible.tsx'

/** One line for something that has ended outside of any turn. It opens to all that the agent is told of it. */
export const BackgroundNoticeRow = memo(function BackgroundNoticeRow({ id, payload }: { id: string; payload: string }) {
  const { t } = useTranslation()
  const job = readJob(payload)
  const facts = job && [describeJob(job, t), job.durationMs !== undefined && formatDuration(job.durationMs)]
  return (
    <Collapsible
      id={id}
      header={
        <>
          {job && <JobMark job={job} />}
          <span className="truncate">{job?.name ?? t('jobs.ended')}</span>
          {facts && (
            <span className="ml-auto shrink-0 pl-2 text-secondary text-subtle tabular-nums">
              {facts.filter(Boolean).join(' · ')}
            </span>
          )}
        </>
      }
    >
      <ScrollArea aria-label={job?.name ?? t('jobs.ended')} className="max-h-96 px-3 py-2">
        <pre className="font-mono text-code wrap-anywhere whitespace-pre-wrap">{job ? describe(job) : payload}</pre>
      </ScrollArea>
    </Collapsible>
  )
})

type EndedJob = Pick<BackgroundJobSummary, 'durationMs' | 'exitCode' | 'name' | 'status' | 'stderrTail' | 'stdoutTail'>

/** Nothing for what is told in plain words. */
function readJob(payload: string): EndedJob | undefined {
  const value = parseJson(payload)
  const isJob = isRecord(value) && typeof value.name === 'string' && value.name.trim() !== ''
  return isJob ? (value as unknown as EndedJob) : undefined
}

/** Its output as it was written, and below that the rest. */
function describe({ stdoutTail = '', stderrTail = '', ...facts }: EndedJob): string {
  const lines = Object.entries(facts).flatMap(([name, value]) => (value === null ? [] : [`${name}: ${value}`]))
  return [stdoutTail.trimEnd(), stderrTail.trimEnd(), lines.join('\n')].filter(Boolean).join('\n\n')
}
