import type { Project, ProjectPlan, ProjectResult } from '@loomdesk/ipc/areas/project'
import type { ServiceBase } from '../service/index.ts'
import type { ProjectService } from './projectService.ts'
import type { ProjectStore, Synced } from './projectStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  service: Pick<ProjectService, 'get' | 'plans'>
  store: ProjectStore
}

/** Keeps the copies on this computer as the account service has the projects, and tells all interfaces of changes. */
export class ProjectMirror {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The copy answers only where the service is out of reach: the project may be gone, or closed to the person. */
  async readProject(projectId: string): Promise<ProjectResult<{ project: Project; cached?: true } & Synced>> {
    const { service, store } = this.#needs
    const answer = await service.get(projectId)
    if (answer.ok) return { ok: true, ...store.writeProject(answer.project) }
    const stored = answer.error === 'offline' ? store.readProject(projectId) : undefined
    return stored ? { ok: true, ...stored, cached: true } : answer
  }

  async readPlans(projectId: string): Promise<ProjectResult<{ plans: ProjectPlan[] } & Synced>> {
    const { service, store } = this.#needs
    const answer = await service.plans(projectId)
    if (answer.ok) return { ok: true, ...store.writeSessionSnapshots(projectId, answer.plans) }
    const stored = answer.error === 'offline' ? store.readSessionSnapshots(projectId) : undefined
    return stored ? { ok: true, ...stored } : answer
  }

  /** For a change of a project. */
  async follow<Answer extends ProjectResult<{ project: Project }>>(change: Promise<Answer>): Promise<Answer> {
    const answer = await change
    if (answer.ok) {
      const { id: projectId, organizationId } = this.#needs.store.writeProject(answer.project).project
      this.#needs.broadcast({ kind: 'project-updated', payload: { projectId, organizationId } })
    }
    return answer
  }

  /** For a change of one of the project's plans. */
  async followPlans<Answer extends ProjectResult>(projectId: string, change: Promise<Answer>): Promise<Answer> {
    const answer = await change
    if (answer.ok) this.#needs.broadcast({ kind: 'plans-updated', payload: { projectId } })
    return answer
  }
}
