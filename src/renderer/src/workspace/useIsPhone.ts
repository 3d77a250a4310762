import { useSyncExternalStore } from 'react'

const MOBILE_BREAKPOINT_PX = 640

const narrow = window.matchMedia(`(width < ${MOBILE_BREAKPOINT_PX}px)`)

/** Whether the page is too narrow for a sidebar beside its content. */
export function useIsPhone(): boolean {
  return useSyncExternalStore(subscribe, () => narrow.matches)
}

function subscribe(listener: () => void) {
  narrow.addEventListener('change', listener)
  return () => narrow.removeEventListener('change', listener)
}
