import { isDeepStrictEqual } from 'node:util'
import type { PlanEdit, PlanItem, PlanRevision } from '@loomdesk/ipc/areas/plan'
import { isWork } from '../../shared/plans/planGraph.ts'

/** How many revisions keep their items, and how many items these may have together. */
export const PLAN_FULL_REVISIONS = 30
const PLAN_FULL_ITEMS_BUDGET = 1000

/** Lets older revisions keep only what has changed in them. The last one stays whole. */
export function trimHistory(revisions: readonly PlanRevision[]): PlanRevision[] {
  const described = revisions.map((revision, index) => {
    const previous = revisions[index - 1]
    if (revision.changes || revision.itemsTrimmed || previous?.itemsTrimmed) return revision
    return { ...revision, changes: summarizeChanges(previous?.items ?? [], revision.items) }
  })
  let kept = 0
  let items = 0
  let isFull = false
  return described
    .toReversed()
    .map((revision) => {
      if (revision.itemsTrimmed) return revision
      const count = revision.items.length
      isFull ||= kept > 0 && (kept >= PLAN_FULL_REVISIONS || items + count > PLAN_FULL_ITEMS_BUDGET)
      if (isFull) return { ...revision, items: [], itemsTrimmed: true as const }
      kept++
      items += count
      return revision
    })
    .toReversed()
}

/** Opens the tasks again that agents have finished since a time, for when their work is taken back. */
export function reopenTasks(revisions: readonly PlanRevision[], since: number): PlanEdit[] {
  const before = revisions.findLast(({ timestamp }) => timestamp < since)
  const byAgents = revisions.filter(({ timestamp, source }) => timestamp >= since && source === 'agent')
  const touched = new Set(byAgents.flatMap(({ changes }) => changes?.taskIds ?? []))
  return (revisions.at(-1)?.items ?? []).flatMap(({ id, status, pinnedFields }) => {
    if (status !== 'done' || !touched.has(id) || pinnedFields?.includes('status')) return []
    // A long history no longer tells how they stood. Then each is taken for one that was open.
    const { status: earlier = 'pending' } = before?.items.find((item) => item.id === id) ?? {}
    return earlier === 'done' ? [] : [{ op: 'update', id, status: earlier }]
  })
}

function summarizeChanges(before: readonly PlanItem[], after: readonly PlanItem[]): PlanRevision['changes'] {
  const [old, current] = [before, after].map((items) => new Map(items.map((item) => [item.id, item]))) as [
    Map<string, PlanItem>,
    Map<string, PlanItem>,
  ]
  const added = after.filter(({ id }) => !old.has(id))
  const changed = after.filter((item) => old.has(item.id) && !isDeepStrictEqual(old.get(item.id), item))
  const removed = before.filter(({ id }) => !current.has(id))
  const touched = new Set([...added, ...changed])
  return {
    added: added.length,
    changed: changed.length,
    removed: removed.length,
    taskIds: [...after.filter((item) => touched.has(item)), ...removed].filter(isWork).map(({ id }) => id),
  }
}
