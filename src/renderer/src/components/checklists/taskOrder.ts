import type { ChecklistCategory, ChecklistDetail, ChecklistItem } from '@loomdesk/ipc/areas/checklist'

export interface TaskPlace {
  itemId: string
  categoryId: string | null
}

export interface TaskGroup {
  /** Null for the tasks outside of all categories. */
  category: ChecklistCategory | null
  items: readonly ChecklistItem[]
}

/** The tasks as the panel shows them: those without a category first. `kept` stays in sight when somebody has deleted it. */
export function groupTasks({ categories, items }: ChecklistDetail, kept?: ChecklistItem): TaskGroup[] {
  const isKeptGone = kept && items.every(({ id }) => id !== kept.id)
  const all = isKeptGone ? [...items, kept] : items
  const known = new Set(categories.map(({ id }) => id))
  const isOutside = ({ categoryId }: ChecklistItem) => categoryId === null || !known.has(categoryId)
  return [
    { category: null, items: all.filter(isOutside) },
    ...categories.map((category) => ({ category, items: all.filter(({ categoryId }) => categoryId === category.id) })),
  ]
}

/** Where a task is dropped: beside another one, or at the end of a group. */
export type TaskTarget = { itemId: string; side: 'before' | 'after' } | { categoryId: string | null }

/** All tasks in their new order, or undefined where nothing changes. */
export function moveTask(groups: readonly TaskGroup[], movedId: string, target: TaskTarget): TaskPlace[] | undefined {
  const places = groups.flatMap(({ category, items }) =>
    items.map(({ id }) => ({ itemId: id, categoryId: category?.id ?? null })),
  )
  const others = places.filter(({ itemId }) => itemId !== movedId)
  let index: number
  let categoryId: string | null
  if ('itemId' in target) {
    if (target.itemId === movedId) return undefined
    const beside = others.findIndex(({ itemId }) => itemId === target.itemId)
    if (beside === -1) return undefined
    index = target.side === 'after' ? beside + 1 : beside
    categoryId = others[beside]!.categoryId
  } else {
    categoryId = target.categoryId
    const last = others.findLastIndex((place) => place.categoryId === categoryId)
    index = last === -1 ? others.length : last + 1
  }
  const moved = others.toSpliced(index, 0, { itemId: movedId, categoryId })
  const isSame = moved.every((place, at) => {
    const before = places[at]
    return before?.itemId === place.itemId && before.categoryId === place.categoryId
  })
  return isSame ? undefined : moved
}

/** How many tasks are to be done at all, and how many of them are done. */
export function countTasks(items: readonly ChecklistItem[]): { done: number; total: number } {
  const wanted = items.filter(({ status }) => status !== 'discarded')
  return { done: wanted.filter(({ status }) => status === 'done').length, total: wanted.length }
}
