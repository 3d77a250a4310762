import { useEffect, useRef, useState, type KeyboardEvent, type RefObject } from 'react'
import type { VirtuosoHandle } from 'react-virtuoso'

export interface RovingRow {
  key: string
  /** Only for a row that holds others, which lie below it while it is open. */
  isOpen?: boolean
  /** What it lies in. */
  parentKey?: string
}

interface RovingRows<Row extends RovingRow> {
  rows: readonly Row[]
  list: RefObject<VirtuosoHandle | null>
  /** Where the Tab key enters the list at first. */
  entry: string | null
  onToggle(key: string): void
  onEdit?(row: Row): void
}

/**
 * Lets the arrow keys walk through the lines of a list, of which only those in sight exist in the page. Each line has its key
 * as `data-row`.
 */
export function useRovingRows<Row extends RovingRow>({ rows, list, entry, onToggle, onEdit }: RovingRows<Row>) {
  const [lastFocused, setLastFocused] = useState<string | null>(null)
  const indexOf = (key: string | null) => rows.findIndex((row) => row.key === key)
  const tabStop = [lastFocused, entry].find((key) => indexOf(key) !== -1) ?? rows[0]?.key

  const focusRow = (index: number) => {
    const row = rows[index]
    if (!row) return
    setLastFocused(row.key)
    list.current?.scrollIntoView({ index, done: () => findMainButton(row.key)?.focus({ preventScroll: true }) })
  }

  // Restores the focus that a row loses when it moves. When the row is gone, its neighbour gets the focus.
  const place = useRef(-1)
  useEffect(() => {
    const index = rows.findIndex(({ key }) => key === lastFocused)
    const next = rows[place.current]
    const row = rows[index] ?? (next && next.isOpen === undefined ? next : rows[place.current - 1])
    if (index !== -1) place.current = index
    const timer = setTimeout(() => {
      // Whoever has clicked on a text meanwhile is left there, unless the row has just gone.
      const isWanted = index === -1 || document.documentElement.dataset.focusSource === 'keyboard'
      if (row && isWanted && document.activeElement === document.body) {
        findMainButton(row.key)?.focus({ preventScroll: true })
      }
      if (index === -1) place.current = -1
    }, 50)
    return () => clearTimeout(timer)
  }, [rows, lastFocused])

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Menus of the lines lie outside the list, but their keys arrive here too.
    if (!event.currentTarget.contains(event.target as Node)) return
    const key = (event.target as HTMLElement).closest<HTMLElement>('[data-row]')?.dataset.row
    const index = indexOf(key ?? null)
    const row = rows[index]
    if (!row) return

    if (event.key === 'ArrowDown') focusRow(index + 1)
    else if (event.key === 'ArrowUp') focusRow(index - 1)
    else if (event.key === 'Home') focusRow(0)
    else if (event.key === 'End') focusRow(rows.length - 1)
    else if (event.key === 'ArrowLeft' && row.isOpen) onToggle(row.key)
    else if (event.key === 'ArrowLeft' && row.parentKey !== undefined) focusRow(indexOf(row.parentKey))
    else if (event.key === 'ArrowRight' && row.isOpen === false) onToggle(row.key)
    else if (event.key === 'ArrowRight' && row.isOpen) focusRow(index + 1)
    else if (event.key === 'F2' && onEdit) onEdit(row)
    else return
    event.preventDefault()
  }

  const onFocus = (event: { target: EventTarget }) => {
    const key = (event.target as HTMLElement).closest<HTMLElement>('[data-row]')?.dataset.row
    if (key) setLastFocused(key)
  }
  return { tabStop, onKeyDown, onFocus }
}

function findMainButton(key: string): HTMLElement | null {
  return document.querySelector(`[data-row="${CSS.escape(key)}"] button`)
}
