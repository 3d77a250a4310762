/*
 * Shows a checklist with its header and groups, and turns a finished drag into a new order of
 * tasks or categories. `ChecklistPanel` handles loading, errors and leaving the task editor;
 * `Groups` arranges the tasks and handles the drop. The rows describe themselves in their drag
 * data, which `drop` reads back through `placeOf`.
 */
import type { DragEndEvent } from '@dnd-kit/core'
import type { ChecklistDetail } from '@loomdesk/ipc/areas/checklist'
import { useEffect, useMemo } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { ReadingProblem } from '../projects/index.ts'
import { SortingArea } from '../sorting/index.ts'
import { Skeleton } from '../ui/index.ts'
import { checklistOf, useChecklist, type Checklist } from './checklist.ts'
import { ChecklistGroup } from './ChecklistGroup.tsx'
import { ChecklistHeader } from './ChecklistHeader.tsx'
import { dropZoneOf, findDropPlace, isDropPlace, placeOf, targetOf } from './dropPlaces.ts'
import { editorOf } from './taskEditor.ts'
import { groupTasks, moveTask } from './taskOrder.ts'

interface ChecklistPanelProps {
  projectId: string
  checklistId: string
  /** The person has deleted it. */
  onDeleted(): void
}

/** A checklist of a project, on which its people and agents work at the same time. */
export function ChecklistPanel({ projectId, checklistId, onDeleted }: ChecklistPanelProps) {
  const checklist = checklistOf(projectId, checklistId)
  const { checklist: shown, loading, error } = useChecklist(checklist)
  // The effect below depends on this object, so the same checklist must yield the same editor on
  // each render. A new one each time would leave the editor after every render.
  const editor = editorOf(checklist)
  useEffect(() => {
    const leave = () => void editor.leave()
    // Closing the window does not run the cleanup of effects, so the editor is told through this
    // event as well.
    window.addEventListener('pagehide', leave)
    return () => {
      window.removeEventListener('pagehide', leave)
      leave()
    }
  }, [editor])

  const problem = error && <ReadingProblem error={error} onRetry={checklist.reload} />
  // Content that is already there stays in view during a reload or after an error, with the
  // problem above the groups. The placeholder is only for a first load.
  if (!shown) return loading ? <Skeleton className="m-4 h-24" /> : problem
  return (
    <div className="mx-auto max-w-180 pb-12">
      <ChecklistHeader checklist={checklist} shown={shown} onDeleted={onDeleted} />
      {problem}
      <Groups checklist={checklist} shown={shown} />
    </div>
  )
}

function Groups({ checklist, shown }: { checklist: Checklist; shown: ChecklistDetail }) {
  const { t } = useTranslation()
  const openTask = useStore(editorOf(checklist), (edit) => edit?.base)
  const groups = useMemo(() => groupTasks(shown, openTask), [shown, openTask])
  // The ids in the order in which they are drawn, such as t1, A, t2, t3 for an ungrouped task t1
  // and a category A with two tasks. The headings compare these positions to place their marker
  // line.
  const ids = useMemo(
    () => groups.flatMap(({ category, items }) => [...(category ? [category.id] : []), ...items.map(({ id }) => id)]),
    [groups],
  )
  // An id can be that of a task, a category or a category's drop zone. What matches none of them
  // is named as the ungrouped part.
  const nameOf = (id: string) =>
    [...shown.items, ...shown.categories].find((part) => part.id === id || dropZoneOf(part.id) === id)?.title ??
    t('checklists.ungrouped')

  const drop = ({ active, over, collisions }: DragEndEvent) => {
    const moved = placeOf(active)
    const place = placeOf(over)
    if (moved?.kind === 'task') {
      const target = targetOf(place, collisions?.[0])
      // Without a target or a resulting order, nothing is sent.
      const order = target && moveTask(groups, moved.itemId, target)
      if (order) void tellFailure(checklist.reorderItems(order), t('checklists.failed'))
    } else if (moved?.kind === 'category' && place?.kind === 'category' && moved.categoryId !== place.categoryId) {
      const order = shown.categories.map(({ id }) => id)
      const others = order.filter((id) => id !== moved.categoryId)
      // The index is taken from the order before the removal, so the category lands beyond the
      // other one when moved down and before it when moved up. With A, B, C, moving A onto C
      // inserts at 2 and gives B, C, A; moving C onto A inserts at 0 and gives C, A, B.
      const moves = others.toSpliced(order.indexOf(place.categoryId), 0, moved.categoryId)
      void tellFailure(checklist.reorderCategories(moves), t('checklists.failed'))
    }
  }

  return (
    <SortingArea ids={ids} nameOf={nameOf} isPlace={isDropPlace} collisionDetection={findDropPlace} onDragEnd={drop}>
      {groups.map((group) => (
        <ChecklistGroup
          key={group.category?.id ?? 'none'}
          checklist={checklist}
          group={group}
          isOnly={groups.length === 1}
        />
      ))}
    </SortingArea>
  )
}
