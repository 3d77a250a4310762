/*
 * Sums up the history of a task in one muted line, with a box above it when the task was escalated
 * from one agent to another. Facts that are not known are left out of the line, while an unknown
 * cost in the box is said to be unknown. With neither facts nor attempts nothing is drawn.
 */
import type { PlanItem, PlanItemUsage } from '@loomdesk/ipc/areas/plan'
import { escalationAttemptCosts } from '../../../../shared/planEscalation.ts'
import { formatPlanCost, planAgentMismatch } from '../../../../shared/plans/sessionPlanCost.ts'
import { formatDateTime, formatDuration, formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'

/** When a task was worked on, by whom, and what it took. */
export function TaskRecord({ item }: { item: PlanItem }) {
  const { t } = useTranslation()
  const { createdAt, startedAt, completedAt, durationMs, usage } = item
  const mismatch = planAgentMismatch(item)
  const attempts = escalationAttemptCosts(item)
  // The order here is the order on the line. A missing value leaves false or undefined behind,
  // which the filter drops before the join. Times, durations and costs are compared with
  // undefined, so that a zero still shows.
  const facts = [
    createdAt !== undefined && t('taskDetails.created', { time: formatDateTime(createdAt) }),
    startedAt !== undefined && t('taskDetails.started', { time: formatDateTime(startedAt) }),
    completedAt !== undefined && t('taskDetails.completed', { time: formatDateTime(completedAt) }),
    durationMs !== undefined && t('taskDetails.duration', { duration: formatDuration(durationMs) }),
    usage && t('taskDetails.tokens', { tokens: formatTokens(usage.inputTokens + usage.outputTokens) }),
    usage?.costUsd !== undefined && t('taskDetails.cost', { cost: formatPlanCost(usage.costUsd) }),
    mismatch && t('taskDetails.mismatch', mismatch),
  ].filter((fact) => typeof fact === 'string')
  // A missing attempt and one without a price read the same, but a cost of 0 is formatted as a
  // price.
  const costOf = (attempt: PlanItemUsage | undefined) =>
    attempt?.costUsd === undefined ? t('taskDetails.costUnknown') : formatPlanCost(attempt.costUsd)
  return (
    <>
      {attempts && (
        <div className="rounded-block border border-border px-3 py-2 text-secondary">
          <p className="font-medium">{t('taskDetails.escalated')}</p>
          <p>{t('taskDetails.escalatedFailed', { name: attempts.failedAgent, cost: costOf(attempts.failed) })}</p>
          <p>{t('taskDetails.escalatedRetried', { name: attempts.retriedAgent, cost: costOf(attempts.retried) })}</p>
        </div>
      )}
      {facts.length > 0 && <p className="text-secondary text-muted tabular-nums">{facts.join(' · ')}</p>}
    </>
  )
}
