import { useEffect, useMemo, useRef } from 'react'
import { Store } from '../../store/index.ts'

type ChatActionId = 'search' | 'exportDiagnostics' | 'toggleSummary' | 'appendToProject'

/** What the menu of the session's header can do with the conversation on screen. */
interface ChatActions {
  sessionId: string | null
  available: readonly ChatActionId[]
  enabled: Partial<Record<ChatActionId, boolean>>
  summaryOpen: boolean
  run(id: ChatActionId): unknown
}

const none: ChatActions = { sessionId: null, available: [], enabled: {}, summaryOpen: false, run: () => {} }

/** What can be done with the conversation on screen. */
export const chatActions = new Store(none)

interface PublishedChat extends Omit<ChatActions, 'run'> {
  handlers: Record<ChatActionId, () => unknown>
}

/** Offers the actions of a conversation for as long as it is shown. */
export function usePublishChatActions({ handlers, ...actions }: PublishedChat): void {
  const latest = useRef(handlers)
  useEffect(() => {
    latest.current = handlers
  })
  // Only what the menu shows makes it draw itself again.
  const shown = JSON.stringify(actions)
  const value = useMemo(
    (): ChatActions => ({ ...(JSON.parse(shown) as typeof actions), run: (id) => latest.current[id]() }),
    [shown],
  )
  useEffect(() => {
    chatActions.set(value)
    return () => chatActions.set(none)
  }, [value])
}
