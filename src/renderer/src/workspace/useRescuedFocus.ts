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
      if (document.activeElement !== document.body) return
      const current = area.current?.querySelector<HTMLElement>('button[aria-current]')
      const first = current ?? area.current?.querySelector<HTMLElement>('button')
      first?.focus()
      // The mark lets a view that is still loading take the focus, until the person presses a key.
      first?.setAttribute('data-rescued', '')
      for (const event of ['keydown', 'blur']) {
        first?.addEventListener(event, () => first.removeAttribute('data-rescued'), { once: true })
      }
    }, 50)
    return () => clearTimeout(timer)
  }, [place])
  return area
}
