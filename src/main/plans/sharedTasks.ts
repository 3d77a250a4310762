import { isDeepStrictEqual } from 'node:util'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ProjectPlanTask } from '@loomdesk/ipc/areas/project'
import { isWork, planTree } from '../../shared/plans/planGraph.ts'
import { removeItem } from './applyPlanEdits.ts'

/** What the account service keeps of a task. All else that an item says stays on its computer. */
export type SharedTask = Pick<ProjectPlanTask, 'id' | 'title' | 'status' | 'dependsOn' | 'origin'>

/** The tasks of a plan in the order in which people read them, whatever their status. */
export function toSharedTasks(items: readonly PlanItem[]): SharedTask[] {
  const statuses = new Map(items.map(({ id, status }) => [id, status]))
  return planTree(items.map((item) => ({ ...item, status: 'pending' }))).flatMap(({ item }) => {
    if (!isWork(item)) return []
    const { id, title, dependsOn = [], origin = 'planned' } = item
    return { id, title, status: statuses.get(id) ?? 'pending', dependsOn, origin }
  })
}

/** Brings items to how others have left their tasks. Answers the same ones when there is nothing new. */
export function followSharedTasks(items: readonly PlanItem[], tasks: readonly SharedTask[]): readonly PlanItem[] {
  const theirs = tasks.map(({ id, title, status, dependsOn, origin }) => ({ id, title, status, dependsOn, origin }))
  const places = new Map(theirs.map(({ id }, index) => [id, index]))
  const repeated = theirs.find(({ id }, index) => places.get(id) !== index)
  if (repeated) throw new Error(`The account service repeats task "${repeated.id}".`)

  const own = toSharedTasks(items)
  if (isDeepStrictEqual(own, theirs)) return items
  const isReordered = own.length !== theirs.length || own.some(({ id }, index) => places.get(id) !== index)
  const kept = own.reduce((left, { id }) => (places.has(id) ? left : removeItem(left, id)), items)
  const known = new Set(kept.map(({ id }) => id))
  const followed = kept.map((item) => {
    const order = places.get(item.id)
    if (order === undefined || !isWork(item)) return item
    return { ...item, ...theirs[order], ...(isReordered && { order }) }
  })
  const added = theirs.flatMap((task, order): PlanItem[] =>
    known.has(task.id) ? [] : [{ ...task, type: 'task', order }],
  )
  return [...followed, ...added]
}
