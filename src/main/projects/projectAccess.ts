import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import type { ProjectService } from './projectService.ts'

interface Needs {
  service: Pick<ProjectService, 'get'>
  resolveAccountId(): string | undefined
  now(): number
}

/** How long the service's word holds, also for people who leave the organization meanwhile. */
const GRANT_MS = 60_000

/** Knows which projects the signed-in account may work with, without asking the service each time. */
export class ProjectAccess {
  readonly #needs: Needs
  readonly #grants = new Map<string, number>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Fails unless the service lets the account into the project. `surface` says what for. */
  async requireProjectAccess(projectId: string, surface: string): Promise<void> {
    const failure = await this.findFailure(projectId)
    if (failure !== undefined) throw describeRefusal(failure, projectId, surface)
  }

  /** Answers why the account may not work with the project, or why nobody knows. */
  async findFailure(projectId: string): Promise<ProjectFailure | undefined> {
    const { service, resolveAccountId, now } = this.#needs
    const key = `${resolveAccountId()} ${projectId}`
    if (now() - (this.#grants.get(key) ?? -Infinity) < GRANT_MS) return undefined
    const answer = await service.get(projectId)
    if (answer.ok) this.#grants.set(key, now())
    else this.#grants.delete(key)
    return answer.ok ? undefined : answer.error
  }
}

export function describeRefusal(failure: ProjectFailure, projectId: string, surface: string): Error {
  // Interfaces find the reason behind the colon.
  return new Error(`LOOM_PROJECT_ACCESS:${failure} Cannot access ${surface} in project ${projectId}.`)
}
