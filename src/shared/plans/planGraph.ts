import type { PlanItem } from '@loomdesk/ipc/areas/plan'

export interface PlanTreeNode {
  item: PlanItem
  /** 0 for a root. */
  depth: number
}

export type DependencyIssue =
  | { kind: 'missing'; itemId: string; missingIds: string[] }
  /** In the order of the path that closes. */
  | { kind: 'cycle'; itemIds: string[] }

export type TransitionAttribution =
  | { kind: 'none' }
  | { kind: 'item'; itemId: string }
  | { kind: 'ambiguous'; itemIds: string[] }

/** The items in the order in which people read them. What is done sinks to the end of its level, with all that is below it. */
export function planTree(items: readonly PlanItem[]): PlanTreeNode[] {
  const ids = new Set(items.map(({ id }) => id))
  const groups = Map.groupBy(items, ({ parentId }) => (parentId && ids.has(parentId) ? parentId : undefined))
  const nodes: PlanTreeNode[] = []
  const seen = new Set<PlanItem>()
  const add = (roots: readonly PlanItem[]) => {
    // A stack, with the next item at its end.
    const waiting = sortSiblings(roots, 0)
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      if (seen.has(node.item)) continue
      seen.add(node.item)
      nodes.push(node)
      waiting.push(...sortSiblings(groups.get(node.item.id) ?? [], node.depth + 1))
    }
  }
  add(groups.get(undefined) ?? [])
  // Parents that stand below their own children lead to no root.
  for (const item of items) if (!seen.has(item)) add([item])
  return nodes
}

/** Items in reverse order, so that `pop` answers the first one. */
function sortSiblings(items: readonly PlanItem[], depth: number): PlanTreeNode[] {
  return items
    .toSorted(compareSiblings)
    .toReversed()
    .map((item) => ({ item, depth }))
}

function compareSiblings(a: PlanItem, b: PlanItem): number {
  const [first, second] = [a.order ?? Infinity, b.order ?? Infinity]
  return Number(a.status === 'done') - Number(b.status === 'done') || (first === second ? 0 : first - second)
}

/** First the items that depend on unknown ones, then each cycle once. */
export function validatePlanDependencies(items: readonly PlanItem[]): DependencyIssue[] {
  const byId = indexById(items)
  const missing = items.flatMap(({ id, dependsOn = [] }): DependencyIssue[] => {
    const missingIds = dependsOn.filter((dependency) => !byId.has(dependency))
    return missingIds.length > 0 ? [{ kind: 'missing', itemId: id, missingIds }] : []
  })
  return [...missing, ...findCycles(items, byId)]
}

/** Follows the dependencies without recursion, since a long chain would exhaust the stack. */
function findCycles(items: readonly PlanItem[], byId: ReadonlyMap<string, PlanItem>): DependencyIssue[] {
  const cycles = new Map<string, DependencyIssue>()
  const finished = new Set<string>()
  for (const { id: start } of items) {
    if (finished.has(start)) continue
    const path = [{ id: start, next: 0 }]
    const places = new Map([[start, 0]])
    for (let frame = path.at(-1); frame; frame = path.at(-1)) {
      const dependency = byId.get(frame.id)?.dependsOn?.[frame.next++]
      if (dependency === undefined) {
        finished.add(frame.id)
        places.delete(frame.id)
        path.pop()
        continue
      }
      if (finished.has(dependency) || !byId.has(dependency)) continue
      const place = places.get(dependency)
      if (place === undefined) {
        places.set(dependency, path.length)
        path.push({ id: dependency, next: 0 })
        continue
      }
      const itemIds = path.slice(place).map(({ id }) => id)
      const key = itemIds.toSorted().join('\0')
      if (!cycles.has(key)) cycles.set(key, { kind: 'cycle', itemIds })
    }
  }
  return [...cycles.values()]
}

/** One text for every issue, or nothing when there is none. */
export function planDependencyErrorMessage(items: readonly PlanItem[]): string | undefined {
  const byId = indexById(items)
  const label = (id: string) => byId.get(id)?.title ?? id
  const texts = validatePlanDependencies(items).map((issue) => {
    if (issue.kind === 'missing') {
      return `"${label(issue.itemId)}" depends on unknown task(s): ${issue.missingIds.join(', ')}`
    }
    return `dependency cycle: ${[...issue.itemIds, ...issue.itemIds.slice(0, 1)].map(label).join(' → ')}`
  })
  return texts.length > 0 ? texts.join('; ') : undefined
}

/** What each item still waits for. A dropped dependency blocks, too: dropping it has not done it. */
export function unmetDependencies(items: readonly PlanItem[]): Map<string, PlanItem[]> {
  return listDependencies(items, ({ status }) => status !== 'done')
}

export interface DroppedDependencyOrphan {
  item: PlanItem
  droppedDeps: PlanItem[]
}

/** Open work that waits for something which was dropped, and so for ever. */
export function droppedDependencyOrphans(items: readonly PlanItem[]): DroppedDependencyOrphan[] {
  const dropped = listDependencies(items, ({ status }) => status === 'dropped')
  return items.flatMap((item) => {
    const droppedDeps = dropped.get(item.id)
    return droppedDeps && isWork(item) && isOpen(item) ? [{ item, droppedDeps }] : []
  })
}

function listDependencies(items: readonly PlanItem[], isWanted: (dependency: PlanItem) => boolean) {
  const byId = indexById(items)
  return new Map(
    items.flatMap(({ id, dependsOn = [] }) => {
      const dependencies = dependsOn.flatMap((dependency) => byId.get(dependency) ?? []).filter(isWanted)
      return dependencies.length > 0 ? [[id, dependencies] as const] : []
    }),
  )
}

/** What can be worked on now. */
export function readyItems(items: readonly PlanItem[]): PlanItem[] {
  const unmet = unmetDependencies(items)
  return items.filter(
    (item) => isWork(item) && (item.status === 'pending' || item.status === 'in_progress') && !unmet.has(item.id),
  )
}

/** What can be worked on now, in the order in which it is done: begun items first, then those that stand first in the plan. */
export function nextReadyItems(items: readonly PlanItem[]): PlanItem[] {
  const ready = new Set(readyItems(items))
  const inOrder = planTree(items).flatMap(({ item }) => (ready.has(item) ? [item] : []))
  const { begun = [], others = [] } = Object.groupBy(inOrder, ({ status }) =>
    status === 'in_progress' ? 'begun' : 'others',
  )
  return [...begun, ...others]
}

/** How many open items wait for each one, directly or by way of others. */
export function unblockingWeight(items: readonly PlanItem[]): Map<string, number> {
  const links = items.filter(isOpen).flatMap(({ id, dependsOn = [] }) => dependsOn.map((on) => ({ id, on })))
  const dependents = Map.groupBy(links, ({ on }) => on)
  return new Map(
    items.map(({ id }) => {
      const reached = new Set<string>()
      const waiting = [id]
      for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
        for (const dependent of dependents.get(next) ?? []) {
          if (dependent.id === id || reached.has(dependent.id)) continue
          reached.add(dependent.id)
          waiting.push(dependent.id)
        }
      }
      return [id, reached.size]
    }),
  )
}

/** Which item a turn has brought into a status, as far as that can be said. */
export function attributeTransition(
  before: ReadonlyMap<string, PlanItem['status']>,
  items: readonly PlanItem[],
  status: PlanItem['status'],
): TransitionAttribution {
  const changed = items.filter((item) => isWork(item) && item.status === status && before.get(item.id) !== status)
  const [first, ...others] = changed.map(({ id }) => id)
  if (first === undefined) return { kind: 'none' }
  return others.length === 0 ? { kind: 'item', itemId: first } : { kind: 'ambiguous', itemIds: [first, ...others] }
}

/** Milestones separate tasks and are none. */
export function isWork({ type }: PlanItem): boolean {
  return type !== 'milestone'
}

/** Whether it is still to be done, be it blocked or not. */
export function isOpen({ status }: PlanItem): boolean {
  return status !== 'done' && status !== 'dropped'
}

function indexById(items: readonly PlanItem[]): Map<string, PlanItem> {
  return new Map(items.map((item) => [item.id, item]))
}
