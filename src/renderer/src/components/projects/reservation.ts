import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { useCallback, useSyncExternalStore } from 'react'
import { useAuth } from '../account/index.ts'

/** The longest delay that a timer takes. */
const LONGEST_MS = 2 ** 31 - 1

/** Who keeps the plan right now, and until when. It ends by itself. */
export function useReservation({ reservedBy, reservedByName, reservedUntil }: ProjectPlan) {
  const until = Date.parse(reservedUntil ?? '')
  const isActive = useSyncExternalStore(
    useCallback((onChange) => waitFor(until, onChange), [until]),
    () => until > Date.now(),
  )
  return reservedBy && isActive ? { by: reservedBy, name: reservedByName, until } : undefined
}

/** The reservation of the plan, if another account holds it. */
export function useHolder(plan: ProjectPlan) {
  const { status } = useAuth()
  const reservation = useReservation(plan)
  return reservation?.by === status?.user?.id ? undefined : reservation
}

function waitFor(time: number, onChange: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = () => {
    const left = time - Date.now()
    if (left > 0) timer = setTimeout(() => (onChange(), wait()), Math.min(left + 1, LONGEST_MS))
  }
  wait()
  return () => clearTimeout(timer)
}
