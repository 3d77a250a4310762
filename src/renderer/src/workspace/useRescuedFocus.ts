import { useEffect, useRef } from 'react'

/** When another place takes the whole area, and with it the control that had the focus, the keyboard goes on in the new one. */
export function useRescuedFocus(place: string) {
  const area = useRef<HTMLDivElement>(null)
  const shown = useRef(place)
  useEffect(() => {
    if (shown.current === place) return undefined
    shown.current = place
    // A menu that closes gives the focus back first, where it can.
    const timer = setTimeout(() => {
      const current = area.current?.querySelector<HTMLElement>('button[aria-current]')
      rescueFocus(current ?? area.current?.querySelector<HTMLElement>('button'))
    }, 50)
    return () => clearTimeout(timer)
  }, [place])
  return area
}

/** Lets the keyboard go on there, if nothing has the focus. */
export function rescueFocus(element: HTMLElement | null | undefined): void {
  if (!element || document.activeElement !== document.body) return
  element.focus()
  // The mark lets a view that is still loading take the focus, until the person presses a key.
  element.setAttribute('data-rescued', '')
  for (const event of ['keydown', 'blur']) {
    element.addEventListener(event, () => element.removeAttribute('data-rescued'), { once: true })
  }
}
