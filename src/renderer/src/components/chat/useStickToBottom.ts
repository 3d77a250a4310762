import { useCallback, useEffect, useRef, useState } from 'react'
import type { VirtuosoHandle } from 'react-virtuoso'

const BOTTOM_TOLERANCE_PX = 24

/** For what is read from its beginning, even when its end is out of sight then. */
export const readFromTop = { 'data-read-from-top': '' }

/** For what still grows, and whose last lines are what people look for. */
export const readAtEnd = { 'data-read-at-end': '' }

const ROOM_ABOVE_PX = 8

/** Keeps the end of a growing list in view for as long as the reader is there. */
export function useStickToBottom({ beginsAtEnd }: { beginsAtEnd: boolean }) {
  const list = useRef<VirtuosoHandle>(null)
  const scroller = useRef<HTMLElement | null>(null)
  const last = useRef({ top: 0, height: 0, view: 0 })
  const isFollowing = useRef(beginsAtEnd)
  /** `isFollowing` as a state, for what is drawn. */
  const [isAtEnd, setAtEnd] = useState(beginsAtEnd)
  const smoothScroll = useRef(0)

  const follow = useCallback((next: boolean) => {
    isFollowing.current = next
    setAtEnd(next)
  }, [])

  const measure = useCallback(() => {
    if (!scroller.current) return
    const { scrollTop, scrollHeight, clientHeight } = scroller.current
    const { top, height, view } = last.current
    // Text that arrives moves the end away, and so does a window that changes. Only a reader who turns back leaves it.
    const hasTurnedBack = scrollTop < top && scrollHeight >= height && clientHeight === view
    last.current = { top: scrollTop, height: scrollHeight, view: clientHeight }
    if (scrollHeight - scrollTop - clientHeight <= BOTTOM_TOLERANCE_PX) follow(true)
    else if (hasTurnedBack) follow(false)
  }, [follow])

  const pinToBottom = useCallback(() => {
    const element = scroller.current
    if (!element) return
    element.scrollTop = element.scrollHeight
    const first = element.querySelector('[data-read-from-top]')
    if (first) {
      const room = first.getBoundingClientRect().top - element.getBoundingClientRect().top
      if (room < ROOM_ABOVE_PX) element.scrollTop += room - ROOM_ABOVE_PX
    }
    // This scrolling does not count as turning back. Later scrolling is compared with the place reached here.
    last.current = { top: element.scrollTop, height: element.scrollHeight, view: element.clientHeight }
  }, [])

  /** For the list: its height has changed. That may bring the end into view. */
  const handleHeightChange = useCallback(() => {
    if (isFollowing.current) pinToBottom()
    else measure()
  }, [measure, pinToBottom])

  /** Stops following when the reader opens a row: they read there, even when its content pushes the end out of view. */
  const stayAtOpenedRow = useCallback(
    ({ target }: Event) => {
      const button = target instanceof Element ? target.closest('[aria-expanded]') : null
      if (!button) return
      isFollowing.current = false
      requestAnimationFrame(() => {
        if (button.parentElement?.querySelector('[data-read-at-end]')) pinToBottom()
        measure()
        setAtEnd(isFollowing.current)
      })
    },
    [measure, pinToBottom],
  )

  const stopWatching = useRef(() => {})
  const setScroller = useCallback(
    (element: HTMLElement | Window | null) => {
      stopWatching.current()
      scroller.current = element instanceof HTMLElement ? element : null
      if (!scroller.current) return
      const watched = scroller.current
      watched.addEventListener('scroll', measure, { passive: true })
      watched.addEventListener('click', stayAtOpenedRow, { capture: true })
      // A composer that grows takes room from the list.
      const resizes = new ResizeObserver(handleHeightChange)
      resizes.observe(watched)
      stopWatching.current = () => {
        watched.removeEventListener('scroll', measure)
        watched.removeEventListener('click', stayAtOpenedRow, { capture: true })
        resizes.disconnect()
      }
    },
    [measure, stayAtOpenedRow, handleHeightChange],
  )

  const scrollToBottom = useCallback(
    (behavior: 'auto' | 'smooth' = 'auto') => {
      cancelAnimationFrame(smoothScroll.current)
      follow(true)
      const end = { index: 'LAST', align: 'end' } as const
      if (behavior === 'smooth') {
        smoothScroll.current = requestAnimationFrame(() => list.current?.scrollToIndex({ ...end, behavior }))
        return
      }
      const { scrollTop = 0, scrollHeight = Infinity, clientHeight = 0 } = scroller.current ?? {}
      if (scrollHeight - scrollTop - clientHeight <= clientHeight) pinToBottom()
      else list.current?.scrollToIndex(end)
    },
    [follow, pinToBottom],
  )

  /** For jumps: what arrives does not pull the reader back. */
  const scrollToRow = useCallback(
    (index: number) => {
      follow(false)
      list.current?.scrollToIndex({ index, align: 'center' })
    },
    [follow],
  )

  /** The row at the upper edge, and how many pixels of it are above that. Nothing for a reader at the end. */
  const findTopRow = useCallback(() => {
    if (isFollowing.current || !scroller.current) return undefined
    const edge = scroller.current.getBoundingClientRect().top
    for (const row of scroller.current.querySelectorAll<HTMLElement>('[data-item-index]')) {
      const { top, bottom } = row.getBoundingClientRect()
      if (bottom > edge) return { index: Number(row.dataset.itemIndex), offset: edge - top }
    }
    return undefined
  }, [])

  useEffect(() => () => cancelAnimationFrame(smoothScroll.current), [])

  return { list, scroller, setScroller, isAtEnd, handleHeightChange, scrollToBottom, scrollToRow, findTopRow }
}
