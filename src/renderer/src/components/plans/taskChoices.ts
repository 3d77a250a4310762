import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { isEqual } from '../../store/index.ts'
import type { TaskDetails } from './planEdits.ts'

type Choice = 'agent' | 'model' | 'effort'

/** What the person has chosen. What only agents have written is no choice, and neither is nothing. */
export function chosenOf(item: PlanItem, field: Choice): string | null {
  return item.pinnedFields?.includes(field) ? (item[field] ?? null) : null
}

/** The part of a draft that is not as it was: everything else stays with the agents. */
export function findChanges(item: PlanItem, draft: TaskDetails): TaskDetails {
  const entries = Object.entries(draft).map(([field, value]) => [
    field,
    typeof value === 'string' ? value.trim() : value,
  ]) as [keyof TaskDetails, TaskDetails[keyof TaskDetails]][]
  return Object.fromEntries(
    entries.filter(([field, value]) => value !== undefined && !isEqual(value, readField(item, field))),
  )
}

function readField(item: PlanItem, field: keyof TaskDetails): unknown {
  if (field === 'agent' || field === 'model' || field === 'effort') return chosenOf(item, field)
  if (field === 'attachments' || field === 'dependsOn') return item[field] ?? []
  return item[field] ?? ''
}
