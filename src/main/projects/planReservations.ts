import { localizedError } from '@loomdesk/ipc'
import type { ProjectPlan, ProjectResult } from '@loomdesk/ipc/areas/project'
import type { SharedPlan } from '../plans/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { ProjectService } from './projectService.ts'

interface Needs extends Pick<ServiceBase, 'log' | 'now'> {
  service: Pick<ProjectService, 'handOverPlan' | 'plans' | 'releasePlan' | 'reservePlan'>
  resolveAccountId(): string | undefined
  /** Sends what has changed here. Others may take over the plan after that. */
  sendChanges(): Promise<void>
  /** Takes over how others have left the plan's tasks. */
  fetchTasks(place: SharedPlan): Promise<ProjectResult>
  /** Called when a plan of the project was reserved or released. */
  announce(projectId: string): void
}

interface Reservation extends SharedPlan {
  plan: ProjectPlan
  accountId: string | undefined
  until: number
}

/** The service keeps a plan for half an hour. */
const RENEWAL_MS = 15 * 60_000

/** Keeps plans for the signed-in account while somebody works on them here, so that no two people change one at a time. */
export class PlanReservations {
  readonly #needs: Needs
  readonly #own = new Map<string, Reservation>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Reserves a plan, and brings its tasks to how others have left them. */
  async reserve(place: SharedPlan): Promise<ProjectResult<{ plan: ProjectPlan }>> {
    const { service, resolveAccountId, announce } = this.#needs
    const answer = await service.reservePlan(place)
    if (!answer.ok) {
      if (answer.error !== 'offline') this.#own.delete(place.planId)
      return answer
    }
    const isNew = !this.holds(place.planId)
    const fetched = isNew ? await this.#fetchTasks(place) : answer
    if (!fetched.ok) return fetched
    const until = Date.parse(answer.plan.reservedUntil ?? '')
    this.#own.set(place.planId, { ...place, plan: answer.plan, accountId: resolveAccountId(), until })
    if (isNew) announce(place.projectId)
    return answer
  }

  /**
   * Extends the reservation of a plan that is being worked on. As long as enough time is left, that takes no request.
   */
  async renew(place: SharedPlan): Promise<ProjectResult<{ plan: ProjectPlan }>> {
    const own = this.holds(place.planId, RENEWAL_MS) ? this.#own.get(place.planId) : undefined
    return own ? { ok: true, plan: own.plan } : this.reserve(place)
  }

  holds(planId: string, ms = 0): boolean {
    const own = this.#own.get(planId)
    return own !== undefined && own.accountId === this.#needs.resolveAccountId() && own.until > this.#needs.now() + ms
  }

  find(planId: string): SharedPlan | undefined {
    return this.#own.get(planId)
  }

  /** Fails unless this account may change the plan now. */
  async requireReservation({ projectId, planId }: SharedPlan): Promise<void> {
    const { service, resolveAccountId, now } = this.#needs
    const accountId = resolveAccountId()
    if (accountId === undefined) {
      throw localizedError('No hay una cuenta autenticada para escribir la sesión.', 'project.error.session_invalid')
    }
    const answer = await service.plans(projectId)
    if (!answer.ok) {
      // Work goes on without a network. What changes here joins what others have changed by then.
      if (answer.error === 'offline') return
      throw localizedError(`No se pudo comprobar la reserva: ${answer.error}`, `project.error.${answer.error}`)
    }
    const plan = answer.plans.find(({ id }) => id === planId)
    if (!plan) throw localizedError('La sesión compartida ya no existe en el proyecto.', 'project.error.not_found')
    const isReserved = Date.parse(plan.reservedUntil ?? '') > now()
    if (isReserved && plan.reservedBy === accountId) return
    // The computer may have slept for longer than the reservation holds.
    if (!isReserved && (await this.reserve({ projectId, planId })).ok) return
    throw localizedError('La sesión compartida está sin reserva para esta cuenta.', 'project.error.reserved')
  }

  /**
   * Sends what has been done here, and frees the plan for others. It stays reserved when `isWanted` says that somebody
   * here has begun with it again.
   */
  async release(plan: SharedPlan, isWanted = () => false): Promise<ProjectResult<{ plan: ProjectPlan }>> {
    const { service, sendChanges, announce } = this.#needs
    this.#own.delete(plan.planId)
    await sendChanges()
    if (this.holds(plan.planId) || isWanted()) return this.renew(plan)
    const answer = await service.releasePlan(plan)
    if (answer.ok) announce(plan.projectId)
    return answer
  }

  async handOver(place: SharedPlan, summary: string): Promise<ProjectResult<{ plan: ProjectPlan }>> {
    const { service, sendChanges, announce } = this.#needs
    await sendChanges()
    const answer = await service.handOverPlan({ ...place, summary })
    if (!answer.ok) return answer
    this.#own.delete(place.planId)
    announce(place.projectId)
    return answer
  }

  /** Fetches the tasks of a plan that was just reserved. When that fails, the plan is free again. */
  async #fetchTasks(place: SharedPlan): Promise<ProjectResult> {
    const { service, fetchTasks } = this.#needs
    let fetched: ProjectResult | undefined
    try {
      fetched = await fetchTasks(place)
      return fetched
    } finally {
      if (!fetched?.ok) await service.releasePlan(place)
    }
  }
}
