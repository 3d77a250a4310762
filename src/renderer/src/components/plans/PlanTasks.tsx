import { closestCenter, type CollisionDetection } from '@dnd-kit/core'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { useEffect, useMemo, useRef, useState } from 'react'
import { isWork, unmetDependencies } from '../../../../shared/plans/planGraph.ts'
import { useWorkbench } from '../../contributions/index.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { sendMessage } from '../composer/outbox.ts'
import { SortingArea, type IsPlace } from '../sorting/index.ts'
import { EmptyState, tellFailure } from '../ui/index.ts'
import { type CachedPlan, findWorker, type PlanPlace } from './planCache.ts'
import type { PlanEdits } from './planEdits.ts'
import { arrangePlan, moveTask } from './planRows.ts'
import { PlanMilestone, PlanTask, type TaskActions } from './PlanTask.tsx'
import { TaskComposer } from './TaskComposer.tsx'
import { TaskDefaultsDialog } from './TaskDefaultsDialog.tsx'
import { TaskDependenciesDialog } from './TaskDependenciesDialog.tsx'
import { TaskDetailsDialog } from './TaskDetailsDialog.tsx'

interface PlanTasksProps {
  place: PlanPlace
  plan: CachedPlan
  edits: PlanEdits
}

/** The tasks of a plan, with room for a new one. */
export function PlanTasks({ place, plan, edits }: PlanTasksProps) {
  const { t } = useTranslation()
  const { items } = plan
  const [openIds, setOpenIds] = useState<ReadonlySet<string>>(() => new Set())
  const [seenIds, setSeenIds] = useState<ReadonlySet<string>>(() => new Set(items.map(({ id }) => id)))
  const rows = useMemo(() => arrangePlan(items, openIds), [items, openIds])
  const unmet = useMemo(() => unmetDependencies(items), [items])
  const taskIds = useMemo(() => rows.flatMap(({ item }) => (isWork(item) ? [item.id] : [])), [rows])

  const { now, openDialog, togglePanel } = useWorkbench()
  const { sessionId, projectId, executionSessionId } = place
  const workerId = findWorker(place)
  const actions = useMemo((): TaskActions => {
    const change = (work: Promise<void>) => void tellFailure(work, t('planPanel.notChanged'))
    const place = { sessionId, projectId, executionSessionId }
    return {
      workerId,
      toggle(id) {
        setOpenIds((openIds) =>
          openIds.has(id) ? new Set([...openIds].filter((other) => other !== id)) : new Set(openIds).add(id),
        )
        setSeenIds((seenIds) => new Set(seenIds).add(id))
      },
      setStatus: (id, status) => change(edits.setStatus(id, status)),
      setAgent: (id, agent) => change(edits.setTaskDetails(id, { agent })),
      openDetails: (item) => openDialog(TaskDetailsDialog, { ...place, item }),
      openDependencies: (item) => openDialog(TaskDependenciesDialog, { ...place, item }),
      async send(item) {
        if (workerId === undefined) return
        const title = now().session?.title ?? ''
        await sendMessage({ id: workerId, title }, { text: describeTask(item), images: item.images ?? [] })
        // There the panel covers the conversation.
        if (now().isPhone && now().isPanelOpen) togglePanel()
      },
    }
  }, [sessionId, projectId, executionSessionId, workerId, edits, t, now, openDialog, togglePanel])

  const move = (movedId: string, targetId: string) => {
    const places = moveTask(items, movedId, targetId)
    if (places) void tellFailure(edits.reorder(places), t('planPanel.notChanged'))
  }

  const list = useRef<HTMLUListElement>(null)
  const added = useRef<string>(undefined)
  useEffect(() => {
    const row = added.current && list.current?.querySelector(`[data-task="${added.current}"]`)
    if (!row) return
    added.current = undefined
    row.scrollIntoView({ block: 'nearest' })
  })

  return (
    <>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain pb-4">
        {rows.length === 0 && <EmptyState title={t('planPanel.none')} description={t('planPanel.noneHint')} />}
        <SortingArea
          ids={taskIds}
          nameOf={(id) => items.find((item) => item.id === id)?.title ?? ''}
          isPlace={isNeighbour}
          collisionDetection={findNeighbour}
          onDragEnd={({ active, over }) => over && move(String(active.id), String(over.id))}
        >
          <ul ref={list} aria-label={t('planPanel.tab')}>
            {rows.map((row) =>
              isWork(row.item) ? (
                <PlanTask
                  key={row.item.id}
                  {...row}
                  isOpen={openIds.has(row.item.id)}
                  isNew={!seenIds.has(row.item.id)}
                  blockedBy={unmet
                    .get(row.item.id)
                    ?.map(({ title }) => title)
                    .join(', ')}
                  actions={actions}
                />
              ) : (
                <PlanMilestone key={row.item.id} item={row.item} depth={row.depth} />
              ),
            )}
          </ul>
        </SortingArea>
      </div>
      <TaskComposer
        planId={plan.sessionId}
        edits={edits}
        onOpenDefaults={() => openDialog(TaskDefaultsDialog, { sessionId: workerId ?? '' })}
        onAdd={(id) => {
          added.current = id
          setSeenIds((seenIds) => new Set(seenIds).add(id))
        }}
      />
    </>
  )
}

/** What the agent is told of the task. */
function describeTask({ title, doneWhen, note, agent }: PlanItem): string {
  return [
    i18n.t('planPanel.message', { title }),
    doneWhen && i18n.t('planPanel.messageCriterion', { text: doneWhen }),
    note && i18n.t('planPanel.messageNote', { text: note }),
    agent && i18n.t('planPanel.messageAgent', { text: agent }),
  ]
    .filter(Boolean)
    .join('\n')
}

const isNeighbour: IsPlace = (moved, container) => container.data.current?.level === moved?.data.current?.level

const findNeighbour: CollisionDetection = (move) =>
  closestCenter({
    ...move,
    droppableContainers: move.droppableContainers.filter((container) => isNeighbour(move.active, container)),
  })
