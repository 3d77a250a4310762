/*
 * Shows the runs of one automation with figures on them, and lets the person read a report, open
 * the conversation, see the files or run the automation again. Runs and stats come from two
 * stores, both looked up by scheduleId. RunRow draws one run and passes the wish for its report
 * up; ResultsPanel then has readReport fetch and tidy the text, and shows it in a single modal,
 * whichever run it belongs to.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { Automation, AutomationRun, AutomationStats } from '@loomdesk/ipc/areas/scheduler'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { formatDuration, formatShare, formatTokens, formatUsd } from '../../i18n/format.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { useSession } from '../sessions/index.ts'
import { Markdown } from '../ui/Markdown.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, cn, InlineError, Modal, Skeleton, StatusMark, useAttempt } from '../ui/index.ts'
import { runNow, tellChange } from './automationChanges.ts'
import { formatIsoTime, runLooks } from './automationLook.ts'
import { runsOf, statsOf } from './automationStore.ts'
import { describeRunError } from './describeRunError.ts'
import { RunFiles } from './RunFiles.tsx'
import { useApprover } from './useApprover.ts'

/** An automation may have run every five minutes for a month. */
const SHOWN_AT_FIRST = 5

/** What has come of an automation, run by run. */
export function ResultsPanel({ scheduleId, enabled }: Pick<Automation, 'enabled' | 'scheduleId'>) {
  const { t } = useTranslation()
  const { value: runs, error } = useStore(runsOf(scheduleId))
  // Its error is not read: without stats just the note is missing, and the runs show all the same.
  const { value: stats } = useStore(statsOf(scheduleId))
  const [showsAll, setShowsAll] = useState(false)
  // Also decides whether the modal is there: undefined means closed.
  const [report, setReport] = useState<Report>()
  const shown = showsAll ? runs : runs?.slice(0, SHOWN_AT_FIRST)
  return (
    <SectionCard title={t('automations.results.title')} note={stats ? describeStats(stats) : undefined}>
      {error !== null && (
        <InlineError onRetry={runsOf(scheduleId).reload}>{t('automations.loadFailed', { error })}</InlineError>
      )}
      {!runs && error === null && <Skeleton className="h-20" />}
      {runs?.length === 0 && error === null && <p className="text-muted">{t('automations.results.empty')}</p>}
      {shown?.map((run) => (
        <RunRow key={run.runId} run={run} canRepeat={enabled} onReport={() => void readReport(run).then(setReport)} />
      ))}
      {runs && shown && shown.length < runs.length && (
        <div>
          <Button variant="ghost" className="-ml-2" onClick={() => setShowsAll(true)}>
            {t('automations.results.more')}
          </Button>
        </div>
      )}
      {report && (
        <Modal open onOpenChange={() => setReport(undefined)} title={report.title} className="max-w-180">
          {report.markdown === undefined ? <p>{report.problem}</p> : <Markdown>{report.markdown}</Markdown>}
        </Modal>
      )}
    </SectionCard>
  )
}

function describeStats({ totalRuns: count, successRate, lastFailureAt, costUsd }: AutomationStats): string | undefined {
  if (count === 0) return undefined
  // A rate of 0 shows only if a run has failed: 3 runs, a successRate of 0 and no lastFailureAt
  // give the number of runs without a rate, while with a lastFailureAt the share of 0 shows. A
  // cost of 0 is left out.
  const facts = [
    i18n.t('automations.results.runs', { count }),
    // Without either, no run has ended yet.
    (successRate > 0 || lastFailureAt) && i18n.t('automations.results.rate', { share: formatShare(successRate) }),
    costUsd && formatUsd(costUsd),
  ]
  return facts.filter(Boolean).join(' · ')
}

/**
 * readReport sets either markdown or problem, not both. The modal tells them apart by whether
 * markdown is undefined, so an empty text still counts as a report.
 */
interface Report {
  title: string
  markdown?: string
  /** Why there is none. */
  problem?: string
}

/** Is for programs. */
const HEAD = /^---\n[^]*?\n---\n/
/** The list of runs says it in people's words. */
const USAGE = /\n## Usage\n\n(?:- \w+: [\d.e-]+\n)+(?=\n## Tool Calls\n|$)/
/**
 * The look-behind keeps the heading out of the match, so just the text below it is replaced. The
 * match may span several lines and ends before the next heading that follows a blank line, or
 * before a line break that closes the report. If 'boom' stands between the Error heading and the
 * next one, it finds 'boom'.
 */
const ERROR_TEXT = /(?<=\n## Error\n\n)[^]+?(?=\n\n## |\n$)/

async function readReport({ scheduleId, runId, triggeredAt }: AutomationRun): Promise<Report> {
  const title = i18n.t('automations.reportTitle', { time: formatIsoTime(triggeredAt) })
  try {
    const report = await invoke('scheduler:report', { scheduleId, runId })
    if (!report) return { title, problem: i18n.t('automations.reportMissing') }
    // HEAD matches at the very start alone. USAGE wants each line to be a name with a number, and
    // the section to be followed by Tool Calls or the end; one of another shape stays as it is.
    // The error text below is put in by a function, since in a plain replacement string a $ can
    // have a meaning of its own.
    const markdown = report.markdown.replace(HEAD, '').replace(USAGE, '')
    // The list of runs says why in the same words.
    return { title, markdown: markdown.replace(ERROR_TEXT, (error) => describeRunError(error)) }
  } catch (error) {
    // A failed request becomes a text for the modal, so the person sees it where they expected the
    // report.
    return { title, problem: i18n.t('automations.reportFailed', { error: formatError(error) }) }
  }
}

interface RunRowProps {
  run: AutomationRun
  canRepeat: boolean
  onReport(): void
}

/** How a run has ended, with the way to all that its agent has done. */
function RunRow({ run, canRepeat, onReport }: RunRowProps) {
  const { t } = useTranslation()
  const { openSession } = useWorkbench()
  const approver = useApprover()
  const [showsFiles, setShowsFiles] = useState(false)
  const { isBusy, attempt } = useAttempt()
  // A hook must run on each render, so a run without a session asks for null instead of skipping
  // the call. The button to the conversation shows only if a session comes back.
  const conversation = useSession(run.sessionId ?? null)
  const { scheduleId, status, triggeredAt, durationMs, costUsd, error, tokensUsed, accessibleLabel } = run
  const { tone, label } = runLooks[status]
  // Duration and cost are tested against undefined, so a 0 still shows; 0 tokens are left out.
  const facts = [
    t(label),
    durationMs !== undefined && t('automations.historyDuration', { duration: formatDuration(durationMs) }),
    tokensUsed && t('chat.turnTokens', { tokens: formatTokens(tokensUsed) }),
    costUsd !== undefined && formatUsd(costUsd),
  ]
  // Repeating is offered for a failed run while the automation is enabled. It starts the
  // automation by its scheduleId and passes nothing of this run on. A long error is cut to two
  // lines, with its whole text in the title. RunFiles mounts when its button is pressed, not with
  // the row.
  return (
    <article aria-label={accessibleLabel} className="flex flex-col gap-1">
      <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
        <div className="flex min-w-0 grow basis-72 items-start gap-2">
          <StatusMark tone={tone} label={t(label)} className="mt-0.5" />
          <div className="min-w-0">
            <p className="tabular-nums">
              {formatIsoTime(triggeredAt)} <span className="text-muted">{facts.filter(Boolean).join(' · ')}</span>
            </p>
            {error !== undefined && (
              <p
                title={describeRunError(error)}
                className={cn(
                  'line-clamp-2 text-secondary wrap-anywhere',
                  tone === 'error' ? 'text-error' : 'text-muted',
                )}
              >
                {describeRunError(error)}
              </p>
            )}
          </div>
        </div>
        <div className="-ml-2 flex flex-wrap max-sm:ml-4">
          {conversation && (
            <Button size="sm" variant="ghost" onClick={() => openSession(conversation.id)}>
              {t('automations.results.conversation')}
            </Button>
          )}
          <Button size="sm" variant="ghost" onClick={onReport}>
            {t('automations.results.view')}
          </Button>
          <Button size="sm" variant="ghost" aria-expanded={showsFiles} onClick={() => setShowsFiles(!showsFiles)}>
            {t('automations.results.deliverables')}
          </Button>
          {status === 'failed' && canRepeat && (
            <Button
              size="sm"
              variant="ghost"
              disabled={isBusy}
              onClick={() =>
                void attempt(() => tellChange(runNow(scheduleId, approver), t('automations.results.notRepeated')))
              }
            >
              {t('automations.results.retry')}
            </Button>
          )}
        </div>
      </div>
      {showsFiles && <RunFiles {...run} />}
    </article>
  )
}
