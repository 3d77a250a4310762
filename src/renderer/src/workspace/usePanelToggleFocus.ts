import { useEffect, useRef } from 'react'

/** The button stands in the corner of the window: in the panel's strip while that is open, else in the session's. */
export const panelToggleId = 'panel-toggle'

/** When the panel opens or closes and the control with the focus is gone, the keyboard goes on at the other button. */
export function usePanelToggleFocus(isOpen: boolean): void {
  const wasOpen = useRef(isOpen)
  useEffect(() => {
    if (wasOpen.current === isOpen) return
    wasOpen.current = isOpen
    if (document.activeElement === document.body) document.getElementById(panelToggleId)?.focus()
  }, [isOpen])
}
