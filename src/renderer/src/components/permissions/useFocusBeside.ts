import { type MouseEvent, useEffect, useRef } from 'react'

/**
 * When a line is removed by keyboard, and with it the button that had the focus, the keyboard goes on beside it. The
 * answer is for the button's click.
 */
export function useFocusBeside() {
  const left = useRef<{ list: Element; place: number }>(undefined)
  useEffect(() => {
    if (!left.current || document.activeElement !== document.body) return
    const controls = controlsOf(left.current.list)
    controls[Math.min(left.current.place, controls.length - 1)]?.focus()
    left.current = undefined
  })
  return ({ currentTarget, detail }: MouseEvent<HTMLElement>) => {
    const list = currentTarget.closest('form, section')
    const isByKeyboard = detail === 0
    left.current = list && isByKeyboard ? { list, place: controlsOf(list).indexOf(currentTarget) } : undefined
  }
}

function controlsOf(list: Element): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>('button, input')]
}
