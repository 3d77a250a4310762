import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { PromptChains } from './promptChains.ts'
import { createSessionLifecycleTools, type SessionToolNeeds } from './sessionLifecycleTools.ts'
import { UnbegunPrompts } from './unbegunPrompts.ts'

interface Needs extends Omit<SessionToolNeeds, 'chains' | 'unbegun'>, Pick<ServiceBase, 'log'> {}

/** Lets agents put other sessions to work. */
export function openSessionTools(needs: Needs) {
  const chains = new PromptChains(needs.sessions.store)
  const unbegun = new UnbegunPrompts(needs)
  const sessionModule: SessionModule = {
    tools: (sessionId) => createSessionLifecycleTools({ ...needs, chains, unbegun }, sessionId),
    aroundSend({ sessionId, label }, deliver) {
      // Before the agent reads it, which may then ask other sessions at once.
      if (label === undefined) chains.end(sessionId)
      return deliver()
    },
    dispose: () => unbegun.settle(),
  }
  return { sessionModule }
}
