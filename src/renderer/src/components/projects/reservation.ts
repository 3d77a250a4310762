import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { useVisibleNow } from '../ui/index.ts'

/** Who keeps the plan right now, and until when. It ends by itself. */
export function useReservation({ reservedBy, reservedByName, reservedUntil }: ProjectPlan) {
  const until = reservedUntil ? Date.parse(reservedUntil) : 0
  const now = useVisibleNow(10_000, until > 0)
  return reservedBy && until > now ? { by: reservedBy, name: reservedByName, until } : undefined
}
