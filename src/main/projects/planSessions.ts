import { localizedError } from '@loomdesk/ipc'
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import type { openPlans, SharedPlan } from '../plans/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { isActive, type SessionManager, type SessionModule, type SessionRecord } from '../sessions/index.ts'
import type { PlanReservations } from './planReservations.ts'

interface Needs extends Pick<ServiceBase, 'log'> {
  sessions: Pick<SessionManager, 'activity' | 'changes' | 'endings' | 'store'>
  reservations: PlanReservations
  plans: Pick<ReturnType<typeof openPlans>, 'followEdit'>
}

const RENEWAL_MS = 5 * 60_000

/**
 * The sessions on this computer that work on the plans of projects. While one of them does, its plan is kept for the account,
 * however long a turn takes.
 */
export class PlanSessions {
  readonly #needs: Needs
  #renewal: NodeJS.Timeout | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Reserves plans for as long as agents work on them. */
  createSessionModule(): SessionModule {
    return {
      preflight: ({ sessionId }) => this.#begin(sessionId),
      onTurnAtRest: async (sessionId, { end }) => {
        if (end !== 'stopped') await this.#renew(sessionId)
      },
      close: (sessionId, reason) => {
        const plan = reason === 'stopped' && this.#findPlan(sessionId)
        // The service may take its time, and the session can be used meanwhile.
        if (plan) void this.#release(plan)
      },
      removal: {
        name: 'plan_reservation',
        listTargets: ({ projectId, planId }) =>
          projectId !== undefined && planId !== undefined ? [projectId, planId] : [],
        // The reservation expires by itself, so the deletion does not wait for the network.
        remove: ([projectId = '', planId = '']) => void this.#release({ projectId, planId }),
      },
    }
  }

  start(): void {
    const { activity, store } = this.#needs.sessions
    this.#renewal = setInterval(() => {
      for (const { id } of store.records()) if (activity.hasTurn(id)) void this.#renew(id)
    }, RENEWAL_MS).unref()
  }

  dispose(): void {
    clearInterval(this.#renewal)
  }

  /** The conversation whose own plan has this id. */
  findOwner(planId: string): SessionRecord | undefined {
    const { store } = this.#needs.sessions
    store.refreshSessionsFromDisk()
    return store.rawRecord(planId)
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
    const active = this.#findActive(planId)
    if (active === undefined) return
    throw localizedError(`Plan ${planId} still has an active session ${active}.`, 'project.planAtWork')
  }

  /** Turns the sessions of a deleted plan into ordinary conversations. */
  unlink(planId: string): void {
    for (const sessionId of this.#list(planId)) {
      this.#needs.sessions.changes.update(sessionId, ({ role }) => ({
        planId: undefined,
        role: role === 'plan' ? 'chat' : role,
      }))
      this.#needs.plans.followEdit(sessionId)
    }
  }

  /**
   * Reserves the session's plan before a turn. Without a network, work goes on, and changes wait until the plan is
   * free.
   */
  async #begin(sessionId: string): Promise<void> {
    if ((await this.#renew(sessionId)) !== 'reserved') return
    throw localizedError('Somebody else works on the plan of this conversation.', 'project.error.reserved')
  }

  async #renew(sessionId: string): Promise<ProjectFailure | undefined> {
    const { reservations, log } = this.#needs
    const plan = this.#findPlan(sessionId)
    const answer = plan && (await reservations.renew(plan))
    if (!answer || answer.ok) return undefined
    log.warn({ sessionId, ...plan, reason: answer.error }, 'no se pudo renovar la reserva del plan')
    return answer.error
  }

  async #release(plan: SharedPlan): Promise<void> {
    const { reservations, log } = this.#needs
    try {
      const answer = await reservations.release(plan, () => this.#findActive(plan.planId) !== undefined)
      if (!answer.ok) log.warn({ ...plan, reason: answer.error }, 'no se pudo soltar la reserva del plan')
    } catch (error) {
      log.warn({ err: error, ...plan }, 'no se pudo soltar la reserva del plan')
    }
  }

  #findPlan(sessionId: string): SharedPlan | undefined {
    const { projectId, planId } = this.#needs.sessions.store.rawRecord(sessionId) ?? {}
    return projectId !== undefined && planId !== undefined ? { projectId, planId } : undefined
  }

  #findActive(planId: string): string | undefined {
    const { store } = this.#needs.sessions
    return this.#list(planId).find((id) => isActive(store.requireRecord(id).state))
  }

  #list(planId: string): string[] {
    const { store } = this.#needs.sessions
    store.refreshSessionsFromDisk()
    return store.records().flatMap((record) => (record.planId === planId ? [record.id] : []))
  }
}
