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
  let height = 0
  return Math.max(
    0,
    timeline.findLastIndex((row) => (height += estimateLeastHeight(row)) >= window.innerHeight),
  )
}

function estimateLeastHeight(row: ChatEvent): number {
  return row.kind === 'assistant' ? 24 * Math.ceil(row.markdown.length / 100) : 32
}
