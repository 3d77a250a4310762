/*
 * Draws one plan as lines that can be opened, sorted and acted on, followed by a composer unless
 * the plan stands in a list. The items are arranged into rows, each row gets its display state,
 * and the result goes into a store that the single lines follow. The list element depends on the
 * order of the ids rather than on the rows, so a new status or title inside one task leaves the
 * sorting area as it was. Changes to tasks go through the plan's edits, and a failed one is told
 * with the same short text.
 */
import { closestCenter, type CollisionDetection } from '@dnd-kit/core'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { useCallback, useMemo, useState } from 'react'
import { isWork, unmetDependencies } from '../../../../shared/plans/planGraph.ts'
import { useWorkbench } from '../../contributions/index.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { useProjectFolder } from '../projects/projects.ts'
import { sendMessage } from '../sessions/outbox.ts'
import { SortingArea, type IsPlace } from '../sorting/index.ts'
import { EmptyState } from '../ui/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { type CachedPlan, findWorker, type PlanPlace } from './planCache.ts'
import type { PlanEdits } from './planEdits.ts'
import { arrangePlan } from './planRows.ts'
import type { PlanLine, TaskActions } from './PlanTask.tsx'
import { TaskComposer } from './TaskComposer.tsx'
import { TaskDefaultsDialog } from './TaskDefaultsDialog.tsx'
import { TaskDependenciesDialog } from './TaskDependenciesDialog.tsx'
import { TaskDetailsDialog } from './TaskDetailsDialog.tsx'
import { TaskLines, useLines } from './TaskLines.tsx'

interface PlanTasksProps {
  place: PlanPlace
  plan: CachedPlan
  edits: PlanEdits
  assignments?: readonly PlanAssignment[]
  /** One of several plans below each other: it has no field for new tasks, and does not scroll by itself. */
  isInList?: boolean
}

/** The tasks of a plan, with room for a new one. */
export function PlanTasks({ place, plan, edits, assignments, isInList = false }: PlanTasksProps) {
  const { t } = useTranslation()
  const { items } = plan
  const [openIds, setOpenIds] = useState<ReadonlySet<string>>(() => new Set())
  // What is there at the first drawing counts as seen, so only items that arrive later are marked
  // as new.
  const [seenIds, setSeenIds] = useState<ReadonlySet<string>>(() => new Set(items.map(({ id }) => id)))
  const [addedId, setAddedId] = useState<string>()
  const current = useMemo(() => {
    // Worked out once for the whole plan, then looked up for each row.
    const unmet = unmetDependencies(items)
    return arrangePlan(items, openIds).map((row): PlanLine => {
      const { id } = row.item
      // Two unmet tasks "A" and "B" become the text "A, B" below. A task without an entry in the
      // map keeps undefined.
      const blockedBy = unmet.get(id)?.map(({ title }) => title)
      return {
        ...row,
        isOpen: openIds.has(id),
        isNew: !seenIds.has(id),
        isAdded: id === addedId,
        blockedBy: blockedBy?.join(', '),
        assignment: assignments?.find(({ itemId }) => itemId === id),
      }
    })
  }, [items, openIds, seenIds, addedId, assignments])
  const { now, openDialog, togglePanel } = useWorkbench()
  const { sessionId, projectId, executionSessionId } = place
  const workerId = findWorker(place)
  // The folder is only needed where no worker exists: with one, the agent names come from its
  // session.
  const folder = useProjectFolder(workerId === undefined ? projectId : undefined)
  const actions = useMemo((): TaskActions => {
    const change = (work: Promise<void>) => void tellFailure(work, t('planPanel.notChanged'))
    // Built again from the three ids, which are dependencies of this memo. The object in the
    // properties may be a new one at each drawing, and depending on it would renew the actions and
    // with them every line.
    const place = { sessionId, projectId, executionSessionId }
    return {
      workerId,
      folder,
      toggle(id) {
        // React compares sets by identity, so both directions make a new one instead of changing
        // the old.
        setOpenIds((openIds) =>
          openIds.has(id) ? new Set([...openIds].filter((other) => other !== id)) : new Set(openIds).add(id),
        )
        // Closing counts as well as opening: once a person has touched the line, it is no longer
        // new.
        setSeenIds((seenIds) => new Set(seenIds).add(id))
      },
      setStatus: (id, status) => change(edits.setStatus(id, status)),
      // The toast with its undo appears only after the status was set. Undo hands back the item as
      // it was before the drop, so its earlier status is still in it.
      async drop(item) {
        const title = t('planPanel.dropped', { title: item.title })
        const undo = { label: t('common.undo'), run: () => change(edits.restore(item)) }
        await tellFailure(
          edits.setStatus(item.id, 'dropped').then(() => pushToast({ title, action: undo })),
          t('planPanel.notChanged'),
        )
      },
      setAgent: (id, agent) => change(edits.setTaskDetails(id, { agent })),
      openDetails: (item) => openDialog(TaskDetailsDialog, { ...place, item }),
      openDependencies: (item) => openDialog(TaskDependenciesDialog, { ...place, item }),
      // Does nothing without a worker. The state of the panel is asked for after the message has
      // gone out, because togglePanel would open a panel that was closed in the meantime. If
      // sending fails, the panel stays as it is.
      async send(item) {
        if (workerId === undefined) return
        const title = now().session?.title ?? ''
        await sendMessage({ id: workerId, title }, { text: describeTask(item), images: item.images ?? [] })
        // On a phone, the panel covers the conversation.
        if (now().isPhone && now().isPanelOpen) togglePanel()
      },
    }
  }, [sessionId, projectId, executionSessionId, workerId, folder, edits, t, now, openDialog, togglePanel])

  // The store stays the same one while this component is mounted, and only its content changes.
  // That is why the list below can depend on it without being drawn again.
  const lines = useLines(current)
  const order = listIds(current)
  // Milestones are drawn in the order above but are left out here, so they can be neither dragged
  // nor dropped on.
  const tasks = listIds(current.filter(({ item }) => isWork(item)))
  // React looks at every line of a list that it draws again, which is most of the work in a long plan.
  const list = useMemo(() => {
    // Takes its text from i18n when a line is dropped, so that t does not have to be a dependency
    // of the list. A line released over no place moves nothing.
    const move = (movedId: string, targetId: string) =>
      void tellFailure(edits.move(movedId, targetId), i18n.t('planPanel.notChanged'))
    return (
      <SortingArea
        ids={tasks.split('\n')}
        nameOf={(id) => lines.getState().get(id)?.item.title ?? ''}
        isPlace={isNeighbour}
        collisionDetection={findNeighbour}
        onDragEnd={({ active, over }) => over && move(String(active.id), String(over.id))}
      >
        <TaskLines order={order} lines={lines} actions={actions} />
      </SortingArea>
    )
  }, [order, tasks, lines, actions, edits])

  // Runs before the plan holds the task. Its id is remembered now, so that the line is marked as
  // added, and not as new, from its first drawing on.
  const expectTask = useCallback((id: string) => {
    setAddedId(id)
    setSeenIds((seenIds) => new Set(seenIds).add(id))
  }, [])
  // Keeps its identity between drawings, as expectTask does. A new function each time would defeat
  // the memo around TaskComposer.
  const openDefaults = useCallback(
    () => openDialog(TaskDefaultsDialog, { sessionId: workerId, folder }),
    [openDialog, workerId, folder],
  )

  // In a list, a plan without tasks draws nothing at all, not even the empty state.
  if (isInList) return order !== '' && list
  return (
    <>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain pt-1 pb-4">
        {order === '' && <EmptyState title={t('planPanel.none')} description={t('planPanel.noneHint')} />}
        {order !== '' && list}
      </div>
      <TaskComposer planId={plan.sessionId} edits={edits} onOpenDefaults={openDefaults} onAdd={expectTask} />
    </>
  )
}

/** What the agent is told of the task. */
function describeTask({ title, doneWhen, note, agent }: PlanItem): string {
  // Missing and empty parts fall out before joining: a task with a title and a note, but no
  // criterion and no agent, gives two lines.
  return [
    i18n.t('planPanel.message', { title }),
    doneWhen && i18n.t('planPanel.messageCriterion', { text: doneWhen }),
    note && i18n.t('planPanel.messageNote', { text: note }),
    agent && i18n.t('planPanel.messageAgent', { text: agent }),
  ]
    .filter(Boolean)
    .join('\n')
}

/** The ids of the tasks as one text, which can be compared. */
const listIds = (lines: readonly PlanLine[]) => lines.map(({ item }) => item.id).join('\n')

/**
 * Lines are places for each other only when their data carry the same level.
 */
const isNeighbour: IsPlace = (moved, container) => container.data.current?.level === moved?.data.current?.level

/**
 * Other levels are taken out before the distance is measured, since the closest line may be one of
 * them. With levels 0, 1, 0, the first line dragged down passes over the second and meets the
 * third.
 */
const findNeighbour: CollisionDetection = (move) =>
  closestCenter({
    ...move,
    droppableContainers: move.droppableContainers.filter((container) => isNeighbour(move.active, container)),
  })
