import { useEffect, useRef } from 'react'

// Both buttons stand in a corner of the window: in the strip of what they hide while that is there, else in the session's.
export const panelToggleId = 'panel-toggle'
export const sidebarToggleId = 'sidebar-toggle'

/** When it opens or closes and the control with the focus is gone, the keyboard goes on at the other button. */
export function useToggleFocus(isOpen: boolean, toggleId: string): void {
  const wasOpen = useRef(isOpen)
  useEffect(() => {
    if (wasOpen.current === isOpen) return
    wasOpen.current = isOpen
    if (document.activeElement === document.body) document.getElementById(toggleId)?.focus()
  }, [isOpen, toggleId])
}
