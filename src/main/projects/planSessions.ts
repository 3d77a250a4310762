import type { ServiceBase } from '../service/index.ts'
import { isActive, type SessionManager } from '../sessions/index.ts'

interface Needs extends Pick<ServiceBase, 'log'> {
  sessions: Pick<SessionManager, 'changes' | 'endings' | 'store'>
}

/** The sessions on this computer that work on the plans of projects. */
export class PlanSessions {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers how many sessions work on the plan. One that cannot be stopped does not keep the others at work. */
  async stop(planId: string): Promise<number> {
    const { sessions, log } = this.#needs
    const ids = this.#list(planId)
    for (const sessionId of ids) {
      try {
        await sessions.endings.stop(sessionId)
      } catch (error) {
        log.error({ err: error, sessionId, planId }, 'no se pudo parar la sesión del plan al pausarlo')
      }
    }
    return ids.length
  }

  /** Fails while an agent works on the plan. */
  requireRest(planId: string): void {
    const { store } = this.#needs.sessions
    const active = this.#list(planId).find((id) => isActive(store.requireRecord(id).state))
    if (active !== undefined) throw new Error(`Plan ${planId} still has an active session ${active}.`)
  }

  /** Turns the sessions of a deleted plan into ordinary conversations. */
  unlink(planId: string): void {
    for (const sessionId of this.#list(planId)) {
      this.#needs.sessions.changes.update(sessionId, ({ role }) => ({
        planId: undefined,
        role: role === 'plan' ? 'chat' : role,
      }))
    }
  }

  #list(planId: string): string[] {
    const { store } = this.#needs.sessions
    store.refreshSessionsFromDisk()
    return store.records().flatMap((record) => (record.planId === planId ? [record.id] : []))
  }
}
