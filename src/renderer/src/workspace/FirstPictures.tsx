import { useEffect, useState, type ReactNode } from 'react'
import { useSessionsError, useSessionsLoaded } from '../components/sessions/index.ts'
import { Spinner } from '../components/ui/index.ts'
import { WindowDrawnContext } from '../components/ui/windowDrawn.ts'

/**
 * Draws the window once, with its sessions in it, instead of an empty one first. The conversation takes as long as all the
 * rest and comes after that picture.
 */
export function FirstPictures({ children }: { children: ReactNode }) {
  const isListed = useSessionsLoaded()
  const error = useSessionsError()
  if (isListed || error !== null) return <ConversationLast>{children}</ConversationLast>
  return (
    <main className="grid h-dvh place-items-center">
      <Spinner size="lg" />
    </main>
  )
}

function ConversationLast({ children }: { children: ReactNode }) {
  const [isDrawn, setDrawn] = useState(false)
  useEffect(() => {
    // The picture stands when its frame is over.
    const frame = requestAnimationFrame(() => setTimeout(() => setDrawn(true)))
    return () => cancelAnimationFrame(frame)
  }, [])
  return <WindowDrawnContext value={isDrawn}>{children}</WindowDrawnContext>
}
