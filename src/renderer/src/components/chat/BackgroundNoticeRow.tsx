import { isRecord, parseJson } from '@loomdesk/engine-shared/browser'
import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import type { MonitorSource } from '@loomdesk/ipc/areas/monitor'
import { memo, type ReactNode } from 'react'
import { formatDuration } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { LookMark } from '../agents/TaskFacts.tsx'
import { describeJob, JobMark, MonitorMark, monitorSourceLabel, sessionJobs } from '../jobs/index.ts'
import { isSideAnswer, SideAnswerRow } from '../sideQuestions/SideAnswerRow.tsx'
import { ScrollArea } from '../ui/index.ts'
import { Collapsible } from '../ui/Collapsible.tsx'

/** One line for something that has happened outside of any turn. It opens to all that the agent is told of it. */
export const BackgroundNoticeRow = memo(function BackgroundNoticeRow({ id, payload }: { id: string; payload: string }) {
  const { t } = useTranslation()
  const news = parseJson(payload)
  if (isJob(news)) {
    const facts = [describeJob(news, t), news.durationMs !== undefined && formatDuration(news.durationMs)]
    return (
      <NoticeRow id={id} mark={<JobMark job={news} />} name={news.name} facts={facts.filter(Boolean).join(' · ')}>
        {describe(news)}
      </NoticeRow>
    )
  }
  if (isSideAnswer(news)) return <SideAnswerRow result={news} />
  if (isMonitorNews(news)) return <MonitorNoticeRow id={id} news={news} />
  if (isAgentNews(news)) return <AgentNoticeRow id={id} news={news} />
  if (isPushFailure(news)) {
    const name = t('projectPlans.notPublished', { remote: news.remote })
    return (
      <NoticeRow id={id} mark={<LookMark look="failed" />} name={name} facts={news.unpublishedBranch}>
        {news.error}
      </NoticeRow>
    )
  }
  return (
    <NoticeRow id={id} name={t('jobs.ended')}>
      {payload}
    </NoticeRow>
  )
})

interface MonitorNews {
  source: MonitorSource
  pattern: string
  match?: string
  error?: string
}

function MonitorNoticeRow({ id, news }: { id: string; news: MonitorNews }) {
  const { t } = useTranslation()
  const { source, pattern, match, error } = news
  const place = useStore(sessionJobs.store, () => monitorSourceLabel(source))
  return (
    <NoticeRow
      id={id}
      mark={<MonitorMark monitor={{ status: error ? 'stopped' : 'triggered', error }} />}
      name={match ?? t('monitors.noLonger', { pattern })}
      facts={place}
    >
      {match ?? error}
    </NoticeRow>
  )
}

interface AgentNews {
  agent: string
  status: 'cancelled' | 'completed' | 'failed'
  result?: string
  error?: string
}

function AgentNoticeRow({ id, news }: { id: string; news: AgentNews }) {
  const { t } = useTranslation()
  const { agent, status, result, error } = news
  return (
    <NoticeRow id={id} mark={<LookMark look={status} />} name={agent} facts={t(`agents.look.${status}`)}>
      {[error, result].filter(Boolean).join('\n\n')}
    </NoticeRow>
  )
}

function isAgentNews(news: unknown): news is AgentNews {
  return isRecord(news) && typeof news.agent === 'string' && typeof news.taskId === 'string'
}

/** What a plan's agent has finished, and others do not get. */
interface PushFailure {
  unpublishedBranch: string
  remote: string
  error: string
}

function isPushFailure(news: unknown): news is PushFailure {
  return isRecord(news) && typeof news.unpublishedBranch === 'string'
}

interface NoticeRowProps {
  id: string
  mark?: ReactNode
  name: string
  facts?: string
  children: ReactNode
}

function NoticeRow({ id, mark, name, facts, children }: NoticeRowProps) {
  return (
    <Collapsible
      id={id}
      header={
        <>
          {mark}
          <span className="truncate">{name}</span>
          {facts && (
            <span className="ml-auto max-w-1/2 shrink-0 truncate pl-2 text-secondary text-subtle tabular-nums">
              {facts}
            </span>
          )}
        </>
      }
    >
      <ScrollArea aria-label={name} className="max-h-96 px-3 py-2">
        <pre className="font-mono text-code wrap-anywhere whitespace-pre-wrap">{children}</pre>
      </ScrollArea>
    </Collapsible>
  )
}

type EndedJob = Pick<BackgroundJobSummary, 'durationMs' | 'exitCode' | 'name' | 'status' | 'stderrTail' | 'stdoutTail'>

function isJob(news: unknown): news is EndedJob {
  return isRecord(news) && typeof news.name === 'string' && news.name.trim() !== ''
}

function isMonitorNews(news: unknown): news is MonitorNews {
  return isRecord(news) && typeof news.monitorId === 'string'
}

/** Its output as it was written, and below that the rest. */
function describe({ stdoutTail = '', stderrTail = '', ...facts }: EndedJob): string {
  const lines = Object.entries(facts).flatMap(([name, value]) => (value === null ? [] : [`${name}: ${value}`]))
  return [stdoutTail.trimEnd(), stderrTail.trimEnd(), lines.join('\n')].filter(Boolean).join('\n\n')
}
