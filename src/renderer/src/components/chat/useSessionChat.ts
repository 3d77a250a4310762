import { createContext, useMemo } from 'react'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { runOf } from '../sessions/index.ts'
import { type SessionChat, SessionChatStore } from './sessionChatStore.ts'

/** The conversation of a session, and the store that acts on it. Another session starts over. */
export function useSessionChat(sessionId: string): { chat: SessionChat; store: SessionChatStore } {
  const store = useMemo(() => new SessionChatStore({ sessionId, invoke, run: runOf(sessionId) }), [sessionId])
  return { chat: useStore(store), store }
}

/** The conversation that the component is a part of, such as its composer. */
export const ConversationContext = createContext<SessionChatStore | null>(null)
