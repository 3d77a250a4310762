/*
 * Holds the reader's place in a virtualized list. Measuring stores the row at the upper edge in a
 * ref; when `rows` changes, a layout effect looks up that row's key and scrolls it back to the
 * same offset. The caller has to pass the scrolling element to `setScroller` and measure again
 * after scrolling, or the stored place is out of date.
 */
import { useCallback, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import type { VirtuosoHandle } from 'react-virtuoso'
import type { ChangeRow, FileRow } from './changeRows.ts'

/** Knows the file whose lines are at the upper edge, and keeps what is there in its place while the rows before it change. */
export function useTopOfPage(rows: readonly ChangeRow[], list: RefObject<VirtuosoHandle | null>) {
  const scroller = useRef<HTMLElement | null>(null)
  const top = useRef({ key: '', index: 0, offset: 0 })
  const [topFileKey, setTopFileKey] = useState<string>()

  const measure = useCallback(() => {
    if (!scroller.current) return
    const edge = scroller.current.getBoundingClientRect().top
    for (const element of scroller.current.querySelectorAll<HTMLElement>('[data-row]')) {
      const place = element.getBoundingClientRect()
      if (place.bottom <= edge) continue
      const { row: key = '', file } = element.dataset
      const index = Number(element.closest<HTMLElement>('[data-item-index]')?.dataset.itemIndex)
      // The offset is how far the row starts above the edge: an edge at 100 and a row at 70 give
      // 30.
      top.current = { key, index, offset: edge - place.top }
      setTopFileKey(scroller.current.scrollTop > 0 ? file : undefined)
      return
    }
  }, [])

  useLayoutEffect(() => {
    const { key, index, offset } = top.current
    const page = scroller.current
    if (!page || page.scrollTop === 0) return undefined
    const next = rows.findIndex((row) => row.key === key)
    if (next === -1 || next === index) return undefined
    list.current?.scrollToIndex({ index: next, align: 'start', offset })
    // The list guesses the heights of the rows that it has not drawn.
    let frame = 0
    // Each run adds what is still missing. With the page at 100, an offset of 30 and the row at
    // 90, it scrolls by 20, which puts the row at 70. It repeats over later frames because heights
    // can change as rows are drawn.
    const correct = (framesLeft: number) => {
      const row = page.querySelector(`[data-row="${CSS.escape(key)}"]`)
      if (row) page.scrollTop += row.getBoundingClientRect().top + offset - page.getBoundingClientRect().top
      if (framesLeft > 0) frame = requestAnimationFrame(() => correct(framesLeft - 1))
    }
    frame = requestAnimationFrame(() => correct(10))
    const release = new AbortController()
    const stop = () => {
      cancelAnimationFrame(frame)
      release.abort()
    }
    // A gesture of the reader ends the correction, which would otherwise pull the page back
    // against it.
    for (const gesture of ['wheel', 'touchmove', 'keydown']) {
      page.addEventListener(gesture, stop, { passive: true, signal: release.signal })
    }
    return stop
  }, [rows, list])

  const setScroller = useCallback((element: HTMLElement | Window | null) => {
    scroller.current = element instanceof HTMLElement ? element : null
  }, [])
  const topFile = rows.find((row): row is FileRow => row.kind === 'file' && row.key === topFileKey)
  // After a long way, the rows are drawn later than the page scrolls.
  const measureSoon = useCallback(() => void requestAnimationFrame(measure), [measure])
  return { topFile, setScroller, measure, measureSoon }
}
