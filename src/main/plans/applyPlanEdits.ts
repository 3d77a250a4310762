import type { PlanEdit, PlanItem } from '@loomdesk/ipc/areas/plan'
import { planDependencyErrorMessage, validatePlanDependencies } from '../../shared/plans/planGraph.ts'
import {
  applyUserPatch,
  mergeAgentPatch,
  pinnedFieldsForUserAdd,
  type PlanItemPatch,
  type RefusedChange,
} from '../../shared/plans/planPins.ts'

/** What an agent could not change in an item, because the person has. */
export interface RejectedPins {
  id: string
  rejected: RefusedChange[]
}

/** One change of an item. Agents say in which step of their run they have made a new one. */
export type PlanOperation = PlanEdit & Pick<PlanItem, 'createdAtRun'>

/** Makes the changes in their order. When one of them cannot be made, none is. */
export function applyAgentEdits(items: readonly PlanItem[], edits: readonly PlanOperation[]) {
  const rejectedPins: RejectedPins[] = []
  const changed = edits.reduce<readonly PlanItem[]>((current, edit) => {
    const { op, id, unpin, ...patch } = edit
    if (op === 'remove') {
      throw new Error(`Only the user can remove the plan item "${id}". Set its status to "dropped" instead.`)
    }
    if (unpin) throw new Error(`Plan item "${id}": only a user edit can unpin fields.`)
    if (op === 'add') return [...current, createItem(current, id, patch)]
    return replaceItem(current, id, (known) => {
      const { item, rejected } = mergeAgentPatch(known, patch)
      if (rejected.length > 0) rejectedPins.push({ id, rejected })
      return item
    })
  }, items)
  refuseNewFaults(items, changed)
  return { items: changed, rejectedPins }
}

/** Makes the changes of a person, and pins the fields that they set. */
export function applyUserEdits(items: readonly PlanItem[], edits: readonly PlanEdit[]): readonly PlanItem[] {
  const changed = edits.reduce<readonly PlanItem[]>((current, { op, id, unpin, ...patch }) => {
    if (op === 'update') return replaceItem(current, id, (known) => applyUserPatch(known, patch, unpin))
    if (op === 'remove') return removeItem(current, id)
    const item = createItem(current, id, patch)
    return [...current, { ...item, pinnedFields: pinnedFieldsForUserAdd(item) }]
  }, items)
  refuseNewFaults(items, changed)
  return changed
}

/** Says of items whose status has changed when they were begun and finished. */
export function noteTimes(before: readonly PlanItem[], after: readonly PlanItem[], now: number): readonly PlanItem[] {
  const known = new Map(before.map(({ id, status }) => [id, status]))
  return after.map((item) => {
    const { id, status, startedAt, completedAt } = item
    if (status === known.get(id)) return item
    return {
      ...item,
      startedAt: status === 'in_progress' ? (startedAt ?? now) : status === 'pending' ? undefined : startedAt,
      completedAt: status === 'done' ? (completedAt ?? now) : undefined,
    }
  })
}

function createItem(items: readonly PlanItem[], id: string, patch: PlanItemPatch): PlanItem {
  if (items.some((item) => item.id === id)) throw new Error(`A plan item "${id}" already exists.`)
  const { title, status, type } = patch
  if (title === undefined || status === undefined || type === undefined) {
    throw new Error(`Plan item "${id}" is new, which requires title, status and type.`)
  }
  return { ...patch, id, title, status, type }
}

function replaceItem(items: readonly PlanItem[], id: string, change: (item: PlanItem) => PlanItem): PlanItem[] {
  const index = items.findIndex((item) => item.id === id)
  const known = items[index]
  if (!known) {
    throw new Error(`Plan item "${id}": there is no item with that id. Give title, status and type to create it.`)
  }
  return items.with(index, change(known))
}

/** Removes an item. Its children become roots, and nothing depends on it any more. */
export function removeItem(items: readonly PlanItem[], removedId: string): PlanItem[] {
  return items
    .filter(({ id }) => id !== removedId)
    .map((item) => ({
      ...item,
      ...(item.parentId === removedId && { parentId: '' }),
      ...(item.dependsOn && { dependsOn: item.dependsOn.filter((id) => id !== removedId) }),
    }))
}

/** A plan may have come with faults, and those stop nobody from changing something else. */
function refuseNewFaults(before: readonly PlanItem[], after: readonly PlanItem[]): void {
  const faults = listFaults(after)
  if (faults.length === 0) return
  const known = new Set(listFaults(before))
  if (faults.some((fault) => !known.has(fault))) throw new Error(planDependencyErrorMessage(after))
}

function listFaults(items: readonly PlanItem[]): string[] {
  return validatePlanDependencies(items).flatMap((issue) =>
    issue.kind === 'missing'
      ? issue.missingIds.map((id) => JSON.stringify([issue.itemId, id]))
      : JSON.stringify(issue.itemIds.toSorted()),
  )
}
