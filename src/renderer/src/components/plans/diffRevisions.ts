/*
 * Compares two revisions of a plan by the ids of their items. A task whose id is new counts as
 * added and never as changed, and its position in the array alone makes no difference.
 */
import type { PlanItem, PlanRevision } from '@loomdesk/ipc/areas/plan'
import { isEqual } from '../../store/index.ts'

type Items = Pick<PlanRevision, 'items'>

/** What a revision has changed. The first one has added all that it has. */
export function diffRevisions(previous: Items | undefined, next: Items) {
  const before = new Map(previous?.items.map((item) => [item.id, item]))
  const after = new Set(next.items.map(({ id }) => id))
  return {
    added: next.items.filter(({ id }) => !before.has(id)),
    changed: next.items.flatMap((item): { before: PlanItem; after: PlanItem }[] => {
      const known = before.get(item.id)
      // Both states are kept, so that they can be shown side by side.
      return known && !isEqual(known, item) ? [{ before: known, after: item }] : []
    }),
    removed: [...before.values()].filter(({ id }) => !after.has(id)),
  }
}
