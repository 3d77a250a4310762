import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { isWork } from '../../../../shared/plans/planGraph.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { planCache } from '../plans/planCache.ts'
import { Progress } from '../ui/index.ts'

/** How many tasks of all plans are done, and how the others stand. Nothing while there are none. */
export function ProjectProgress({ plans }: { plans: readonly ProjectPlan[] }) {
  const { t } = useTranslation()
  // As a text it is the same until a number changes.
  const counts = useStore(planCache, ({ plans: opened }) =>
    STATUSES.map((status) =>
      plans.reduce((sum, { id, taskCounts }) => {
        // The account service hears of work on this computer a little later.
        const items = opened[id]?.items
        return sum + (items ? countItems(items, status) : (taskCounts?.[status] ?? 0))
      }, 0),
    ).join(),
  )
  const [done = 0, pending = 0, running = 0, blocked = 0] = counts.split(',').map(Number)
  const total = done + pending + running + blocked
  if (total === 0) return null
  const label = t('projectDocument.tasksDone', { done, total })
  const others = [
    pending > 0 && t('projectDocument.pending', { count: pending }),
    running > 0 && t('projectDocument.running', { count: running }),
    blocked > 0 && t('projectDocument.blocked', { count: blocked }),
  ]
  return (
    <div className="mt-3 flex flex-col gap-1.5 text-secondary text-muted tabular-nums">
      <div className="flex flex-wrap justify-between gap-x-4">
        <span>{label}</span>
        <span>{others.filter(Boolean).join(' · ')}</span>
      </div>
      <Progress value={done} total={total} label={label} />
    </div>
  )
}

const STATUSES = ['done', 'pending', 'in_progress', 'blocked'] as const

const countItems = (items: readonly PlanItem[], status: (typeof STATUSES)[number]) =>
  items.filter((item) => isWork(item) && item.status === status).length
