import type { SessionModule } from '../sessions/index.ts'
import { PromptChains } from './promptChains.ts'
import { createSessionLifecycleTools, type SessionToolNeeds } from './sessionLifecycleTools.ts'

/** Lets agents put other sessions to work. */
export function openSessionTools(needs: Omit<SessionToolNeeds, 'chains'>) {
  const chains = new PromptChains(needs.sessions.store)
  const sessionModule: SessionModule = {
    tools: (sessionId) => createSessionLifecycleTools({ ...needs, chains }, sessionId),
    aroundSend({ sessionId, label }, deliver) {
      // Before the agent reads it, which may then ask other sessions at once.
      if (label === undefined) chains.end(sessionId)
      return deliver()
    },
  }
  return { sessionModule }
}
