import { type Project, projectChannels, type ProjectResult } from '@loomdesk/ipc/areas/project'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { ProjectLists } from './projectLists.ts'
import type { ProjectService } from './projectService.ts'
import type { ProjectStore } from './projectStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  service: ProjectService
  store: ProjectStore
  lists: ProjectLists
}

export function buildProjectHandlers({ service, store, lists, broadcast }: Needs) {
  /** Keeps a project as it has just been written, and tells all interfaces. */
  async function follow(writing: Promise<ProjectResult<{ project: Project }>>) {
    const answer = await writing
    if (answer.ok) {
      const { id: projectId, organizationId } = store.writeProject(answer.project).project
      broadcast({ kind: 'project-updated', payload: { projectId, organizationId } })
    }
    return answer
  }

  return serve(projectChannels, {
    'project:list': ({ organizationId }) => lists.read(organizationId),
    async 'project:get'({ projectId }) {
      const answer = await service.get(projectId)
      if (answer.ok) return { ok: true as const, ...store.writeProject(answer.project) }
      // A project that is gone or closed to the person must not go on from an old copy.
      const stored = answer.error === 'offline' ? store.readProject(projectId) : undefined
      return stored ? { ok: true as const, ...stored } : answer
    },
    'project:create': (input) => follow(service.create(input)),
    'project:update': (input) => follow(service.update(input)),
    'project:close': (input) => follow(service.close(input)),
    'project:reopen': ({ projectId }) => follow(service.reopen(projectId)),
    'project:contributions': ({ projectId }) => service.contributions(projectId),
    async 'project:contribute'(input) {
      const answer = await service.contribute({ ...input, authorKind: 'person' })
      if (answer.ok) broadcast({ kind: 'project-updated', payload: { projectId: input.projectId } })
      return answer
    },
  })
}
