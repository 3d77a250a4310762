import { useCallback, useSyncExternalStore } from 'react'

const MOBILE_BREAKPOINT_PX = 640
/** Sidebar, conversation and panel at their narrowest, with some room to move. */
const PANEL_BREAKPOINT_PX = 960

const phone = window.matchMedia(`(width < ${MOBILE_BREAKPOINT_PX}px)`)
const narrow = window.matchMedia(`(width < ${PANEL_BREAKPOINT_PX}px)`)

/** Whether the page is too narrow for a sidebar beside its content. */
export const useIsPhone = () => useMatches(phone)

/** Whether a panel fits beside the conversation. Otherwise it lies over the whole window. */
export const hasRoomForPanel = () => !narrow.matches
export const useHasRoomForPanel = () => !useMatches(narrow)

function useMatches(query: MediaQueryList): boolean {
  const subscribe = useCallback(
    (listener: () => void) => {
      query.addEventListener('change', listener)
      return () => query.removeEventListener('change', listener)
    },
    [query],
  )
  return useSyncExternalStore(subscribe, () => query.matches)
}
