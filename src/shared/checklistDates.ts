import type { ChecklistItem } from '@loomdesk/ipc/areas/checklist'

const DAY_MS = 86_400_000

/** Today's date where the person is, as "2026-12-31". */
export function readLocalDate(now = new Date()): string {
  const [year, month, day] = [now.getFullYear(), now.getMonth() + 1, now.getDate()]
  return [year, month, day].map((part) => String(part).padStart(2, '0')).join('-')
}

/** How many days after its due date a task has ended, or is still open. Fewer than 0 when it was early. */
export function countDaysLate(
  { dueDate, endDate }: Pick<ChecklistItem, 'dueDate' | 'endDate'>,
  today: string,
): number | undefined {
  return dueDate ? (Date.parse(endDate ?? today) - Date.parse(dueDate)) / DAY_MS : undefined
}
