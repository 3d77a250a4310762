import { localizedError } from '@loomdesk/ipc'
import type { PlanItem, PlanRevision } from '@loomdesk/ipc/areas/plan'
import type { ProjectFailure, ProjectPlan, ProjectResult } from '@loomdesk/ipc/areas/project'
import { type PlanStore, type SharedPlan, type SharedPlans, toSharedTasks } from '../plans/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { PlanReservations } from './planReservations.ts'
import { PlanUploads } from './planUploads.ts'
import type { ProjectMirror } from './projectMirror.ts'
import type { ProjectService } from './projectService.ts'
import type { ProjectStore } from './projectStore.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  service: ProjectService
  mirror: ProjectMirror
  store: ProjectStore
  plans: Pick<PlanStore, 'followTasks' | 'getRevisions' | 'hasPlan'>
  /** Called when others have changed the plan. */
  announceChange(planId: string): void
  /** The list of a project's plans has changed. */
  announcePlans(projectId: string): void
  resolveAccountId(): string | undefined
  sessions: Pick<SessionManager, 'changes' | 'store'>
}

/**
 * The plans that the account service keeps as well. Work on them happens on this computer, also without a network, and while
 * this account has reserved a plan, its copy here is the one that counts.
 */
export class ProjectPlans implements SharedPlans {
  readonly reservations: PlanReservations
  readonly uploads: PlanUploads
  readonly #needs: Needs
  /** The plans that people have changed here, also where no session works on them. */
  readonly #edited = new Map<string, SharedPlan>()

  constructor(needs: Needs) {
    this.#needs = needs
    // The phase of a plan follows its tasks.
    this.uploads = new PlanUploads({ ...needs, onSent: needs.announcePlans })
    this.reservations = new PlanReservations({
      ...needs,
      sendChanges: () => this.uploads.send(),
      fetchTasks: (place) => this.#fetchTasks(place),
      announce: needs.announcePlans,
    })
  }

  listPlans(): string[] {
    return [...this.#needs.store.listPlanIds(), ...this.uploads.listAllPlans()]
  }

  async open(plan: SharedPlan): Promise<void> {
    const { projectId, planId } = plan
    const listed = await this.#needs.mirror.readPlans(projectId)
    // Another account may have left it here. Conversations on this computer show their plan to whoever reads them.
    if (this.#isOutOfReach(planId, listed) && this.#findSession(planId)) return
    if (!listed.ok) throw refuse('Cannot access plan', listed.error)
    if (!listed.plans.some(({ id }) => id === planId)) throw new Error('Plan does not belong to this project.')
    if (!this.reservations.holds(planId)) await this.refresh(plan)
  }

  async refresh(plan: SharedPlan): Promise<void> {
    const fetched = await this.#fetchTasks(plan)
    if (fetched.ok || this.#isOutOfReach(plan.planId, fetched)) return
    throw refuse(`No se pudieron cargar las tareas del plan ${plan.planId}`, fetched.error)
  }

  /** Whether the plan on this computer has to do for now. */
  #isOutOfReach(planId: string, answer: ProjectResult): boolean {
    return !answer.ok && answer.error === 'offline' && this.#needs.plans.hasPlan(planId)
  }

  /** Makes a conversation's own plan one of its project's. */
  async share(plan: SharedPlan): Promise<void> {
    const { sessions, plans } = this.#needs
    const { planId } = plan
    const revision = plans.getRevisions(planId).at(-1)
    if (revision) await this.uploads.add(plan, revision, [])
    sessions.changes.update(planId, () => ({ planId }))
    await this.uploads.send()
  }

  /**
   * The own plans of some conversations are listed by their project without their tasks: an older version or a kill has left
   * them there. A failure waits for the next list.
   */
  async finishSharing(projectId: string, listed: readonly Pick<ProjectPlan, 'id'>[]): Promise<void> {
    const { sessions, log } = this.#needs
    for (const { id: planId } of listed) {
      const owner = sessions.store.rawRecord(planId)
      if (owner?.projectId !== projectId || owner.planId !== undefined) continue
      try {
        await this.#addMissingTasks({ projectId, planId })
        sessions.changes.update(planId, () => ({ planId }))
        await this.refresh({ projectId, planId })
      } catch (error) {
        log.warn({ err: error, projectId, planId }, 'The plan of a conversation has not reached its project')
      }
    }
  }

  /** Adds the tasks that the service lacks. Those that it has stay as others have left them. */
  async #addMissingTasks(plan: SharedPlan): Promise<void> {
    const { service, plans } = this.#needs
    const answer = await service.planTasks(plan)
    if (!answer.ok) throw refuse('Cannot read plan', answer.error)
    const known = new Set(answer.tasks.map(({ id }) => id))
    const own = toSharedTasks(plans.getRevisions(plan.planId).at(-1)?.items ?? [])
    for (const task of own.filter(({ id }) => !known.has(id))) {
      const created = await service.createPlanTask({ ...plan, ...task })
      if (!created.ok) throw refuse('Cannot share task', created.error)
    }
  }

  async readFolder(projectId: string): Promise<string | undefined> {
    const answer = await this.#needs.mirror.readProject(projectId)
    if (!answer.ok) throw refuse('Cannot access project', answer.error)
    return answer.project.repoPath ?? undefined
  }

  async reserve(plan: SharedPlan): Promise<void> {
    const answer = await this.reservations.renew(plan)
    // People go on without a network as their agents do. What they change joins what others have changed by then.
    if (!answer.ok && answer.error !== 'offline') throw refuse('Cannot reserve plan', answer.error)
    this.#edited.set(plan.planId, plan)
  }

  requireReservation(plan: SharedPlan): Promise<void> {
    return this.reservations.requireReservation(plan)
  }

  async keepChange(planId: string, revision: PlanRevision, before: readonly PlanItem[]): Promise<void> {
    const plan = this.reservations.find(planId) ?? this.#findSession(planId) ?? this.#edited.get(planId)
    if (!plan) return
    await this.uploads.add(plan, revision, before)
    void this.uploads.send()
  }

  /** Brings the plan to the tasks of the service, unless there are changes here that could not be sent. */
  async #fetchTasks(plan: SharedPlan): Promise<ProjectResult> {
    const { service, plans, announceChange } = this.#needs
    const { planId } = plan
    const isWaiting = () => this.uploads.isWaiting(planId)
    await this.uploads.send()
    if (isWaiting()) return { ok: true }
    const answer = await service.planTasks(plan)
    if (!answer.ok) return answer
    if (await plans.followTasks(planId, answer.tasks, isWaiting)) announceChange(planId)
    return { ok: true }
  }

  #findSession(planId: string): SharedPlan | undefined {
    const session = this.#needs.sessions.store.records().find((record) => record.planId === planId)
    return session?.projectId === undefined ? undefined : { projectId: session.projectId, planId }
  }
}

function refuse(message: string, reason: ProjectFailure): Error {
  return localizedError(`${message}: ${reason}`, `project.error.${reason}`)
}
