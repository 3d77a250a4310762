/*
 * Edits the dependsOn list of one task through checkboxes. The task and its candidates come from
 * the live plan, while the ticks go into a draft that is written only on saving. Tasks that would
 * close a cycle are shown but cannot be ticked. Releasing the pin is separate from the draft and
 * takes effect without saving.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { useMemo, useState } from 'react'
import { isWork, planTree, validatePlanDependencies } from '../../../../shared/plans/planGraph.ts'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { Button, Checkbox, InlineError, Modal, SearchInput, TaskStatusIcon, useAttempt } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { PinBadge } from './PinBadge.tsx'
import type { PlanPlace } from './planCache.ts'
import { useSessionPlan } from './useSessionPlan.ts'

interface TaskDependenciesDialogProps extends PlanPlace, DialogProps {
  /** The task as it was when the dialog was opened. */
  item: PlanItem
}

/** Chooses the tasks that have to be done before this one. */
export function TaskDependenciesDialog({ item: opened, onClose, ...place }: TaskDependenciesDialogProps) {
  const { t } = useTranslation()
  const { plan, edits } = useSessionPlan(place.sessionId, place.projectId, place.executionSessionId)
  const items = plan?.items ?? noItems
  // Follows the plan, and falls back to the opened task while no plan is loaded or when the task
  // is gone from it.
  const item = items.find(({ id }) => id === opened.id) ?? opened
  // Undefined until the first tick, so that the boxes follow the plan up to then. From then on it
  // holds the complete list, not just the differences.
  const [draft, setDraft] = useState<readonly string[]>()
  const [search, setSearch] = useState('')
  const { isBusy, error, attempt } = useAttempt()
  const chosen = draft ?? item.dependsOn ?? []
  // Checks the whole plan once for each other task, so it is kept while only the search or the
  // ticks change.
  const waiting = useMemo(() => findWaiting(items, opened.id), [items, opened.id])
  const candidates = planTree(items).flatMap(({ item: other }) => {
    // Existing dependencies are always listed, so that dropped ones can be removed, too.
    const isKnown = chosen.includes(other.id) || item.dependsOn?.includes(other.id)
    // The stored dependencies count beside the ticked ones, so that a dropped task does not vanish
    // from the list as soon as it is unticked. The task itself is left out.
    const isOffered = other.id !== item.id && (isKnown || (isWork(other) && other.status !== 'dropped'))
    return isOffered && matchesSearch(search, other.title) ? [other] : []
  })

  // Without a tick nothing is written and the dialog just closes. A failed edit never reaches
  // onClose, so the draft is still there for another try.
  const save = () =>
    attempt(async () => {
      if (draft) await edits.setTaskDetails(item.id, { dependsOn: [...draft] })
      onClose()
    })

  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('taskDetails.dependencies')}
      description={
        <>
          {item.title}{' '}
          <PinBadge
            isPinned={item.pinnedFields?.includes('dependsOn') ?? false}
            onRelease={() => void tellFailure(edits.unpinField(item.id, 'dependsOn'), t('planPanel.notChanged'))}
          />
        </>
      }
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isBusy} onClick={() => void save()}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      {items.length > 12 && (
        <SearchInput
          data-autofocus
          label={t('taskDetails.searchTasks')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
          className="mb-2"
        />
      )}
      {candidates.length === 0 && <p className="text-muted">{t('taskDetails.noOthers')}</p>}
      <ul>
        {candidates.map(({ id, title, status }) => {
          // A chosen task stays enabled even if it closes a cycle, as unticking it is the way out.
          const isWaiting = waiting.has(id) && !chosen.includes(id)
          return (
            <li key={id}>
              <Checkbox
                checked={chosen.includes(id)}
                disabled={isWaiting}
                onCheckedChange={(isChosen) =>
                  setDraft(isChosen ? [...chosen, id] : chosen.filter((other) => other !== id))
                }
              >
                <TaskStatusIcon status={status} />
                <span className="min-w-0 py-1 text-pretty wrap-anywhere">
                  {title}
                  {isWaiting && <span className="block text-secondary text-muted">{t('taskDetails.cycle')}</span>}
                </span>
              </Checkbox>
            </li>
          )
        })}
      </ul>
      {error && <InlineError className="mt-3">{error}</InlineError>}
    </Modal>
  )
}

/**
 * One shared array, because a new one at each drawing would make the memo of the waiting tasks run
 * every time.
 */
const noItems: readonly PlanItem[] = []

/** The tasks that wait for this one, directly or not: it can wait for none of them. */
function findWaiting(items: readonly PlanItem[], id: string): ReadonlySet<string> {
  // Tries the other task as the only dependency and asks whether a cycle then runs through this
  // one. If B depends on A and C on B, opening A and trying C gives the circle A, C, B, so C is in
  // the result. The real dependencies are set aside for the trial, so that a cycle through one of
  // them is not blamed on every candidate.
  const closesCycle = (other: PlanItem) =>
    validatePlanDependencies(items.map((item) => (item.id === id ? { ...item, dependsOn: [other.id] } : item))).some(
      (issue) => issue.kind === 'cycle' && issue.itemIds.includes(id),
    )
  return new Set(items.filter((other) => other.id !== id && closesCycle(other)).map((other) => other.id))
}
