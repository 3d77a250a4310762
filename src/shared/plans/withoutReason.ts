import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { withoutMark } from '@loomdesk/ipc/page'

/** Answers the note of a task without the reason that its last block has put above it. */
export function withoutReason(
  { note = '' }: Pick<PlanItem, 'note'>,
  { reason }: { reason?: string | undefined },
): string {
  const text = reason && withoutMark(reason)
  return text && note.startsWith(text) ? note.slice(text.length).trimStart() : note
}
