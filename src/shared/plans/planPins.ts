import type { PinnableField, PlanItem, PlanItemContentSchema } from '@loomdesk/ipc/areas/plan'
import { PINNABLE_FIELDS } from '@loomdesk/ipc/constants/plan'
import type { z } from 'zod'

/** The fields that a change sets. */
export type PlanItemPatch = Partial<z.infer<typeof PlanItemContentSchema>>

/** What an agent wanted to write into a field that belongs to the person. */
export interface RefusedChange {
  field: PinnableField
  kept: unknown
  attempted: unknown
}

function touchedPinnableFields(patch: PlanItemPatch): PinnableField[] {
  return PINNABLE_FIELDS.filter((field) => patch[field] !== undefined)
}

/** The pinned fields after a change, in their fixed order. Undefined when none stays pinned. */
function nextPinnedFields(
  current: readonly PinnableField[] | undefined,
  toPin: readonly PinnableField[],
  toUnpin: readonly PinnableField[],
): PinnableField[] | undefined {
  const pinned = PINNABLE_FIELDS.filter(
    (field) => !toUnpin.includes(field) && (toPin.includes(field) || current?.includes(field)),
  )
  return pinned.length > 0 ? pinned : undefined
}

/** Who creates an item by hand fixes its content, not its progress. */
export function pinnedFieldsForUserAdd(item: PlanItem): PinnableField[] | undefined {
  return nextPinnedFields(undefined, touchedPinnableFields(item), ['status'])
}

/** What the person has pinned stays, and the rest of the change is applied. Repeating a pinned value is no conflict. */
export function mergeAgentPatch(
  current: PlanItem,
  patch: PlanItemPatch,
): { item: PlanItem; rejected: RefusedChange[] } {
  const fields = touchedPinnableFields(patch).filter((field) => current.pinnedFields?.includes(field))
  const rejected = fields.flatMap((field): RefusedChange[] => {
    const [kept, attempted] = [current[field], patch[field]]
    return isSameValue(kept, attempted) ? [] : [{ field, kept, attempted }]
  })
  const allowed = Object.entries(patch).filter(
    ([field, value]) => value !== undefined && !(fields as string[]).includes(field),
  )
  return { item: { ...current, ...Object.fromEntries(allowed) }, rejected }
}

/** What a person sets is theirs until they release it. An item that they reopen can be moved on by agents again. */
export function applyUserPatch(
  current: PlanItem,
  patch: PlanItemPatch,
  unpin: readonly PinnableField[] = [],
): PlanItem {
  const touched = touchedPinnableFields(patch)
  const contradictory = touched.filter((field) => unpin.includes(field))
  if (contradictory.length > 0) {
    throw new Error(
      `plan edit: item "${current.id}" cannot set and unpin the same field(s): ${contradictory.join(', ')}`,
    )
  }
  const isReopened = patch.status === 'pending' || patch.status === 'in_progress'
  const { pinnedFields, ...item } = { ...current, ...patch }
  const pinned = nextPinnedFields(pinnedFields, touched, isReopened ? [...unpin, 'status'] : unpin)
  return { ...item, ...(pinned && { pinnedFields: pinned }) }
}

function isSameValue(a: unknown, b: unknown): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return a === b
  return a.length === b.length && a.every((value, index) => value === b[index])
}
