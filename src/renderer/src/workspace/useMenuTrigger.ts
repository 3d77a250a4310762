import { useState, type PointerEvent } from 'react'

/**
 * Opens a menu when its button is let go. In a narrow window the menu covers the button: opened by the press itself, it
 * would take the end of that press for the choice of an entry.
 */
export function useMenuTrigger() {
  const [open, setOpen] = useState(false)
  return {
    menu: { open, onOpenChange: setOpen },
    trigger: {
      onPointerDown: (event: PointerEvent) => event.preventDefault(),
      onClick: () => setOpen(true),
    },
  }
}
