import type { Project, ProjectFailure, ProjectPlan, ProjectResult } from '@loomdesk/ipc/areas/project'
import type { ServiceBase } from '../service/index.ts'
import { type CopyReaders, isClosed, isReader, isUnanswered } from './copyReaders.ts'
import type { ProjectService } from './projectService.ts'
import type { ProjectStore, Synced } from './projectStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log'> {
  service: Pick<ProjectService, 'get' | 'plans'>
  store: ProjectStore
  resolveAccountId(): string | undefined
}

/** Keeps the copies on this computer as the account service has the projects, and tells all interfaces of changes. */
export class ProjectMirror {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The copy answers only where the service does not: the project may be gone, or closed to the person. */
  async readProject(projectId: string): Promise<ProjectResult<{ project: Project; cached?: true } & Synced>> {
    const { service, store, resolveAccountId } = this.#needs
    // Somebody else may have signed in by the time of the answer.
    const accountId = resolveAccountId()
    const answer = await service.get(projectId)
    if (answer.ok) {
      const { project, lastSyncedAt } = store.writeProject(answer.project, accountId)
      return { ok: true, project, lastSyncedAt }
    }
    const stored = this.#replace(answer.error, { projectId, accountId }, () => store.readProject(projectId))
    return stored ? { ok: true, project: stored.project, lastSyncedAt: stored.lastSyncedAt, cached: true } : answer
  }

  async readPlans(projectId: string): Promise<ProjectResult<{ plans: ProjectPlan[]; cached?: true } & Synced>> {
    const { service, store, resolveAccountId } = this.#needs
    const accountId = resolveAccountId()
    const answer = await service.plans(projectId)
    if (answer.ok) {
      const { plans, lastSyncedAt } = store.writeSessionSnapshots(projectId, answer.plans, accountId)
      return { ok: true, plans, lastSyncedAt }
    }
    const stored = this.#replace(answer.error, { projectId, accountId }, () => store.readSessionSnapshots(projectId))
    return stored ? { ok: true, plans: stored.plans, lastSyncedAt: stored.lastSyncedAt, cached: true } : answer
  }

  /** What the account has read last of a project. A damaged copy is none. */
  findCopy(projectId: string): Project | undefined {
    const { store, resolveAccountId, log } = this.#needs
    try {
      const { project, readers = [] } = store.readProject(projectId) ?? {}
      return isReader(readers, resolveAccountId()) ? project : undefined
    } catch (error) {
      log.warn({ err: error, projectId }, 'The copy of a project cannot be read')
      return undefined
    }
  }

  /** Awaits a change of a project, stores what the service answers, and tells interfaces. */
  async follow<Answer extends ProjectResult<{ project: Project }>>(change: Promise<Answer>): Promise<Answer> {
    const { store, resolveAccountId, broadcast } = this.#needs
    const accountId = resolveAccountId()
    const answer = await change
    if (answer.ok) {
      const { id: projectId, organizationId } = store.writeProject(answer.project, accountId).project
      broadcast({ kind: 'project-updated', payload: { projectId, organizationId } })
    }
    return answer
  }

  /** Awaits a change of one of the project's plans, and tells interfaces. */
  async followPlans<Answer extends ProjectResult>(projectId: string, change: Promise<Answer>): Promise<Answer> {
    const answer = await change
    if (answer.ok) this.#needs.broadcast({ kind: 'plans-updated', payload: { projectId } })
    return answer
  }

  /** The copy that stands in for the service, if there is one for this account. A refusal takes it away. */
  #replace<Copy extends { readers: CopyReaders }>(
    failure: ProjectFailure,
    { projectId, accountId }: { projectId: string; accountId: string | undefined },
    read: () => Copy | undefined,
  ): Copy | undefined {
    if (isClosed(failure)) this.#needs.store.removeReader(projectId, accountId)
    if (!isUnanswered(failure)) return undefined
    const copy = read()
    return copy && isReader(copy.readers, accountId) ? copy : undefined
  }
}
