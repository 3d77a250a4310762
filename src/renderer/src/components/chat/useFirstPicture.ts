import { useEffect, useLayoutEffect, useMemo, useState, type RefObject } from 'react'
import type { ChatEvent } from './chatEvent.ts'

interface FirstPictureNeeds {
  timeline: readonly ChatEvent[]
  /** The timeline is whole. */
  isReady: boolean
  beginsAtEnd: boolean
  /** Holds the list. */
  frame: RefObject<HTMLElement | null>
}

/**
 * For who begins at the end: gives the list only the rows that fill the window, and all others as soon as these are in a
 * picture. Among all rows the list would first have to find the last one, which takes it several pictures.
 */
export function useFirstPicture({ timeline, isReady, beginsAtEnd, frame }: FirstPictureNeeds) {
  const [start, setStart] = useState<number>()
  const [isDrawn, setDrawn] = useState(false)
  const hasRows = isReady && timeline.length > 0
  if (start === undefined && hasRows) setStart(beginsAtEnd ? findLastRows(timeline) : 0)
  useLayoutEffect(() => {
    const log = frame.current?.querySelector('[role=log]')
    if (hasRows && beginsAtEnd && log) log.scrollTop = log.scrollHeight
  }, [hasRows, beginsAtEnd, frame])
  useEffect(() => {
    if (!isReady) return undefined
    const timer = setTimeout(() => setDrawn(true), 100)
    return () => clearTimeout(timer)
  }, [isReady])

  const firstRow = isDrawn ? 0 : (start ?? 0)
  const rows = useMemo(() => (firstRow === 0 ? timeline : timeline.slice(firstRow)), [timeline, firstRow])
  return { rows, firstRow, isDrawn }
}

/** Where the last rows begin that surely fill the window. */
function findLastRows(timeline: readonly ChatEvent[]): number {
  const room = window.innerHeight - HEADER_AND_COMPOSER
  let height = 0
  return Math.max(
    0,
    timeline.findLastIndex((row) => (height += estimateLeastHeight(row)) >= room),
  )
}

/** In pixels, as all heights here: what they take at least. */
const HEADER_AND_COMPOSER = 120

/** Each row that is drawn for nothing delays the picture. */
function estimateLeastHeight(row: ChatEvent): number {
  if (row.kind === 'user') return 48
  if (row.kind !== 'assistant') return 32
  // A line has room for some 100 characters, and not all of them are seen. Blocks have a space between them.
  return row.markdown.split(/\n{2,}/).reduce((height, { length }) => height + 24 * Math.ceil(length / 130) + 8, 0)
}
