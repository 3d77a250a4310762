import { useEffect, useRef } from 'react'
import { isTouch } from './isTouch.ts'

/**
 * For a view that takes the place of another: when what was pressed is gone with that, the focus goes on at what is marked
 * with `data-autofocus`, or else at the heading. With touch it is never a field, since that brings up a keyboard.
 */
export function useFocusOnShow() {
  const view = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { activeElement, body } = document
    if (activeElement !== body && !activeElement?.hasAttribute('data-rescued')) return
    const heading = view.current?.querySelector<HTMLElement>('h2[tabindex]')
    const marked = view.current?.querySelector<HTMLElement>('[data-autofocus]')
    const isAvoided = isTouch() && marked?.matches('input, textarea')
    const next = isAvoided ? heading : (marked ?? heading)
    next?.focus()
  }, [])
  return view
}
