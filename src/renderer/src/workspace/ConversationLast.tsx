import { useEffect, useState, type ReactNode } from 'react'
import { useSessionsLoaded } from '../components/sessions/index.ts'
import { WindowDrawnContext } from '../components/ui/windowDrawn.ts'

/** The first conversation takes as long to draw as all the rest, and comes after the picture with the list of sessions. */
export function ConversationLast({ children }: { children: ReactNode }) {
  const isListed = useSessionsLoaded()
  const [isDrawn, setDrawn] = useState(false)
  useEffect(() => {
    if (!isListed) return undefined
    // The window is drawn once the frame is over.
    const frame = requestAnimationFrame(() => setTimeout(() => setDrawn(true)))
    return () => cancelAnimationFrame(frame)
  }, [isListed])
  return <WindowDrawnContext value={isDrawn}>{children}</WindowDrawnContext>
}
