import { type DOMAttributes, type RefObject, useEffect, useRef } from 'react'
import { isMac } from '../../ipc/index.ts'

export interface BoardActions {
  undo?(): void
  redo?(): void
  delete?(): void
  selectAll?(): void
  duplicate?(): void
  copy?(): void
  paste?(): void
  edit?(): void
  /** Takes back the selection. */
  deselect?(): void
  move?(x: number, y: number): void
}

/** Runs the board's shortcuts while the focus is in its frame, and not in a field. Answers the listeners of the frame. */
export function useBoardShortcuts(
  frame: RefObject<HTMLElement | null>,
  canvas: RefObject<HTMLElement | null>,
  actions: BoardActions,
): Pick<DOMAttributes<HTMLElement>, 'onPointerDownCapture' | 'onFocusCapture'> {
  const latest = useRef(actions)
  // Whether the board was used last. When a button or dialog closes with the focus, the next key is still for the board.
  const isLast = useRef(false)
  useEffect(() => {
    latest.current = actions
  })
  useEffect(() => {
    const follow = (event: KeyboardEvent) => {
      // An open menu has handled the key, or the focused box, which moves the whole selection by itself.
      if (event.defaultPrevented) return
      const focused = document.activeElement
      const isLost = focused === document.body && isLast.current
      if (!focused || isField(focused) || !(isLost || frame.current?.contains(focused))) return
      // Enter presses a button.
      if (event.key === 'Enter' && focused.closest('button, [role=menuitem]')) return
      const [x, y] = ARROWS[event.key] ?? []
      if (x !== undefined && y !== undefined) {
        if (isLost || canvas.current?.contains(focused)) {
          const step = event.shiftKey ? 20 : 5
          latest.current.move?.(x * step, y * step)
        }
        return
      }
      const name = findAction(event)
      const action = name && latest.current[name]
      if (!action) return
      event.preventDefault()
      action()
      requestAnimationFrame(() => {
        if (document.activeElement === document.body) canvas.current?.focus({ preventScroll: true })
      })
    }
    const leave = () => {
      isLast.current = false
    }
    window.addEventListener('keydown', follow)
    window.addEventListener('pointerdown', leave, true)
    window.addEventListener('focusin', leave, true)
    return () => {
      window.removeEventListener('keydown', follow)
      window.removeEventListener('pointerdown', leave, true)
      window.removeEventListener('focusin', leave, true)
    }
  }, [frame, canvas])
  const enter = () => {
    isLast.current = true
  }
  return { onPointerDownCapture: enter, onFocusCapture: enter }
}

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowUp: [0, -1],
  ArrowRight: [1, 0],
  ArrowDown: [0, 1],
  ArrowLeft: [-1, 0],
}

function findAction(event: KeyboardEvent): Exclude<keyof BoardActions, 'move'> | undefined {
  const hasModifier = isMac ? event.metaKey : event.ctrlKey
  const key = event.key.toLowerCase()
  if (key === 'delete' || key === 'backspace') return 'delete'
  if (!hasModifier) return ({ enter: 'edit', escape: 'deselect' } as const)[key]
  if (key === 'z') return event.shiftKey ? 'redo' : 'undo'
  if (key === 'y' && !isMac) return 'redo'
  return ({ a: 'selectAll', d: 'duplicate', c: 'copy', v: 'paste' } as const)[key]
}

function isField(element: Element): boolean {
  return (
    ['INPUT', 'TEXTAREA', 'SELECT'].includes(element.tagName) ||
    (element instanceof HTMLElement && element.isContentEditable)
  )
}
