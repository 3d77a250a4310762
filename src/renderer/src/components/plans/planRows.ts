import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { isWork, planTree } from '../../../../shared/plans/planGraph.ts'

export interface PlanRow {
  item: PlanItem
  /** How far it is indented. */
  depth: number
  /** Tasks can be moved among those with the same parent, which this names. */
  level: string
  /** How many tasks stand right below it. */
  children: number
  childrenDone: number
}

/** The lines of a plan. Tasks hide what is below them until they are open; milestones only part the list. */
export function arrangePlan(items: readonly PlanItem[], openIds: ReadonlySet<string>): PlanRow[] {
  const levelOf = findLevels(items)
  const below = Map.groupBy(items.filter(isListedTask), levelOf)
  /** What the tasks around the current one mean for it. */
  const around: { isHidden: boolean; depth: number }[] = []
  return planTree(items).flatMap(({ item, depth: treeDepth }) => {
    around.length = treeDepth
    const { isHidden, depth } = around.at(-1) ?? { isHidden: false, depth: 0 }
    const opens = !isListedTask(item) || openIds.has(item.id)
    around.push({ isHidden: isHidden || !opens, depth: isListedTask(item) ? depth + 1 : depth })
    if (isHidden || item.status === 'dropped') return []
    const children = below.get(item.id) ?? []
    const childrenDone = children.filter(({ status }) => status === 'done').length
    return { item, depth, level: levelOf(item), children: children.length, childrenDone }
  })
}

/**
 * Moves a task to the place of another one, past those between them, and numbers their whole level. Milestones keep their
 * places. Nothing when the two do not stand side by side.
 */
export function moveTask(
  items: readonly PlanItem[],
  movedId: string,
  targetId: string,
): { id: string; order: number }[] | undefined {
  const levelOf = findLevels(items)
  const target = items.find(({ id }) => id === targetId)
  const siblings = planTree(items)
    .map(({ item }) => item)
    .filter((item) => item.status !== 'dropped' && target && levelOf(item) === levelOf(target))
  const tasks = siblings.filter(isWork).map(({ id }) => id)
  const [from, to] = [tasks.indexOf(movedId), tasks.indexOf(targetId)]
  if (from === to || from === -1 || to === -1) return undefined
  const moved = tasks.toSpliced(from, 1).toSpliced(to, 0, movedId)
  return siblings.map((item, order) => ({ id: isWork(item) ? moved.shift()! : item.id, order }))
}

/** Answers the parent of each task as its level. A task whose parent is missing is at the top. */
function findLevels(items: readonly PlanItem[]) {
  const ids = new Set(items.map(({ id }) => id))
  return ({ parentId }: PlanItem): string => (parentId && ids.has(parentId) ? parentId : '')
}

export function planProgress(items: readonly PlanItem[]): { done: number; total: number } {
  const tasks = items.filter(isListedTask)
  return { done: tasks.filter(({ status }) => status === 'done').length, total: tasks.length }
}

/** How often the plan was changed after it was first written. */
export const replanCount = (revisionCount: number): number => Math.max(0, revisionCount - 1)

/** Whether the task does not say yet when it is done. */
export function needsRefinement(item: PlanItem): boolean {
  return isWork(item) && !item.doneWhen?.trim()
}

/** What was dropped is no longer shown. */
function isListedTask(item: PlanItem): boolean {
  return isWork(item) && item.status !== 'dropped'
}
