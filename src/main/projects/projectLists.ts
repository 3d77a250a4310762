import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { readJsonPreservingCorrupt, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { type ProjectResult, ProjectSummarySchema, type ProjectSummary } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import type { ProjectService } from './projectService.ts'

interface Needs extends Pick<ServiceBase, 'dataDir'> {
  service: Pick<ProjectService, 'list'>
}

const ListSchema = z.array(ProjectSummarySchema)

/** The projects of organizations, which stay known while the account service cannot be reached. */
export class ProjectLists {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async read(organizationId: string): Promise<ProjectResult<{ projects: ProjectSummary[] }>> {
    const path = this.#getPath(organizationId)
    const answer = await this.#needs.service.list(organizationId)
    if (answer.ok) writeJsonAtomic(path, answer.projects)
    if (answer.ok || answer.error !== 'offline') return answer
    const stored = readJsonPreservingCorrupt(path)
    const { data } = ListSchema.safeParse(stored.state === 'read' ? stored.value : undefined)
    return data ? { ok: true, projects: data } : answer
  }

  #getPath(organizationId: string): string {
    // Whatever the service calls an organization, it names one file of this folder.
    const name = createHash('sha256').update(organizationId).digest('hex').slice(0, 32)
    return join(this.#needs.dataDir, 'project-lists', `${name}.json`)
  }
}
