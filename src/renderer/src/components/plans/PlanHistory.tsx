/*
 * Shows the plan's revisions, newest first, under a summary of tokens and cost. PlanHistory reads
 * the revisions through a SharedReading that session events keep up to date, and pairs each
 * revision with the one before it. Revision draws one line and remembers whether it is open; while
 * it is, Changes compares the pair and lists what was added, changed or removed. Spending works
 * from the plan's current items and not from the revisions, so it does not wait for the reading.
 */
import type { PlanItem, PlanRevision } from '@loomdesk/ipc/areas/plan'
import { ArrowLeft, Minus, Pencil, Plus } from 'lucide-react'
import { useState } from 'react'
import { isWork } from '../../../../shared/plans/planGraph.ts'
import { formatPlanCost, sessionPlanCostSummary } from '../../../../shared/plans/sessionPlanCost.ts'
import { formatTime, formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { onEvent } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { Button, Icon, IconButton, InlineError, Skeleton, takeFocus } from '../ui/index.ts'
import { diffRevisions } from './diffRevisions.ts'
import { replanCount } from './planRows.ts'
import type { KnownPlan } from './useSessionPlan.ts'

/** How many are shown at first. */
const PAGE = 50

/** How the plan has come about, the latest change on top, and what the work on it has taken. */
export function PlanHistory({ plan, edits, onBack }: KnownPlan & { onBack(): void }) {
  const { t } = useTranslation()
  // Made in a state initializer, so that renders share one reading instead of starting a new one
  // each time. It keeps the `edits` and the session id of the first render for as long as the
  // history stays mounted.
  const [reading] = useState(
    () =>
      new SharedReading({
        read: edits.loadRevisions,
        follow: (onChange) =>
          onEvent(({ kind, payload }) => {
            // Events arrive for other sessions and of other kinds too. Without this check, each of
            // them would report a change to this reading.
            if (kind === 'session-work-updated' && payload.sessionId === plan.sessionId) onChange()
          }),
      }),
  )
  const { value: revisions, error } = useStore(reading)
  // Counts from the newest revision. The list is paired up in its original order, then reversed,
  // and cut last, so that even the lowest line shown is compared with its true predecessor. Of 120
  // revisions, 50 are shown, then 100, then all, and the button goes away.
  const [shown, setShown] = useState(PAGE)
  return (
    <>
      <header className="flex items-center gap-2 border-b border-border py-1 pr-2 pl-1">
        <IconButton ref={takeFocus} icon={ArrowLeft} label={t('planPanel.backToPlan')} onClick={onBack} />
        <h2 className="font-medium">{t('planPanel.history')}</h2>
        <span className="text-secondary text-muted">
          {t('planPanel.replans', { count: replanCount(plan.revisionCount) })}
        </span>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain pb-4">
        <Spending items={plan.items} />
        {error !== null && (
          <InlineError className="p-3" onRetry={reading.reload}>
            {error}
          </InlineError>
        )}
        {!revisions && error === null && <Skeleton className="m-3 h-24" />}
        <ol>
          {revisions
            ?.map((revision, index) => (
              <Revision key={revision.revision} previous={revisions[index - 1]} revision={revision} />
            ))
            .toReversed()
            .slice(0, shown)}
        </ol>
        {revisions && revisions.length > shown && (
          <Button variant="ghost" className="m-2" onClick={() => setShown(shown + PAGE)}>
            {t('planPanel.earlier')}
          </Button>
        )}
      </div>
    </>
  )
}

interface RevisionProps {
  /**
   * Undefined for the first revision of the list, which has nothing before it.
   */
  previous: PlanRevision | undefined
  revision: PlanRevision
}

function Revision({ previous, revision }: RevisionProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const { timestamp, source, reason, changes } = revision
  return (
    <li className="border-b border-border px-2 py-1">
      <DisclosureButton isOpen={isOpen} onClick={() => setOpen(!isOpen)}>
        <span className="min-w-0 flex-1 truncate">{reason || describeCounts()}</span>
        <span className="shrink-0 text-secondary text-subtle tabular-nums">
          {t(`planPanel.sources.${source}`)} · {formatTime(timestamp)}
        </span>
      </DisclosureButton>
      {isOpen && <Changes previous={previous} revision={revision} />}
    </li>
  )

  // Stands in as the title of a revision that gives no reason. Counts of 0 are left out: 2 added,
  // 0 changed and 1 removed name just the added and the removed. Without `changes`, the text is
  // empty.
  function describeCounts(): string {
    const { added = 0, changed = 0, removed = 0 } = changes ?? {}
    return [
      added > 0 && t('planPanel.added', { count: added }),
      changed > 0 && t('planPanel.changed', { count: changed }),
      removed > 0 && t('planPanel.removed', { count: removed }),
    ]
      .filter(Boolean)
      .join(', ')
  }
}

function Changes({ previous, revision }: RevisionProps) {
  const { t } = useTranslation()
  // Only the latest revisions are kept whole.
  if (revision.itemsTrimmed || previous?.itemsTrimmed) {
    return <p className="py-1 pl-6 text-secondary text-muted">{t('planPanel.trimmed')}</p>
  }
  const { added, changed, removed } = diffRevisions(previous, revision)
  // Adds the step from the old status to the new one. It is empty if the status is the same, so a
  // task that differs in something else shows its title alone.
  const statusOf = (before: PlanItem, after: PlanItem) =>
    before.status === after.status ? '' : `: ${t(`plan.status.${before.status}`)} → ${t(`plan.status.${after.status}`)}`
  // Brings the three kinds of change into one shape, in the order added, changed, removed. The
  // item's id becomes the key of the line, so an id may appear in just one of the three groups.
  const lines = [
    ...added.map(({ id, title }) => ({ id, icon: Plus, label: t('planPanel.marks.added'), text: title })),
    ...changed.map(({ before, after }) => ({
      id: after.id,
      icon: Pencil,
      label: t('planPanel.marks.changed'),
      text: after.title + (isWork(after) ? statusOf(before, after) : ''),
    })),
    ...removed.map(({ id, title }) => ({ id, icon: Minus, label: t('planPanel.marks.removed'), text: title })),
  ]
  return (
    <ul className="py-1 pl-6 text-secondary text-muted">
      {lines.map(({ id, icon, label, text }) => (
        <li key={id} className="flex items-start gap-1.5 py-0.5">
          <Icon icon={icon} size="xs" label={label} className="mt-1" />
          <span className="min-w-0 wrap-anywhere">{text}</span>
        </li>
      ))}
    </ul>
  )
}

/** Tells of a cost only where all of it is known. */
function Spending({ items }: { items: readonly PlanItem[] }) {
  const { t } = useTranslation()
  const { itemsWithUsage, totalInputTokens, totalOutputTokens, totalCostUsd, byAgent } = sessionPlanCostSummary(items)
  // Without usage on any item there is nothing to sum up, and the whole block is left out.
  if (itemsWithUsage === 0) return null
  // An undefined cost is told as unknown, while 0 is a known cost and gets formatted. Input and
  // output are added up first: 1200 and 300 are shown as 1500 tokens, in the form that
  // `formatTokens` gives them.
  const describe = (inputTokens: number, outputTokens: number, costUsd: number | undefined) =>
    [
      t('taskDetails.tokens', { tokens: formatTokens(inputTokens + outputTokens) }),
      costUsd === undefined ? t('taskDetails.costUnknown') : formatPlanCost(costUsd),
    ].join(' · ')
  return (
    <dl className="grid grid-cols-[1fr_auto] gap-x-3 border-b border-border px-3 py-2 text-secondary tabular-nums">
      <dt className="font-medium">{t('planPanel.spent')}</dt>
      <dd>{describe(totalInputTokens, totalOutputTokens, totalCostUsd)}</dd>
      {byAgent.map(({ agent, inputTokens, outputTokens, costUsd }) => (
        <div key={agent} className="contents text-muted">
          <dt className="truncate">{agent ?? t('planPanel.unknownAgent')}</dt>
          <dd>{describe(inputTokens, outputTokens, costUsd)}</dd>
        </div>
      ))}
    </dl>
  )
}
