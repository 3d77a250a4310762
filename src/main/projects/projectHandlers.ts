/*
 * Connects the project channels to the parts that do the work. Lists and single projects are read
 * by way of the copies on disk. Changes of a project go through the mirror, which stores the
 * answer and broadcasts it, while attachments and contributions go straight to the service.
 */
import { projectChannels } from '@loomdesk/ipc/areas/project'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { ProjectLists } from './projectLists.ts'
import type { ProjectMirror } from './projectMirror.ts'
import type { ProjectService } from './projectService.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  service: ProjectService
  lists: ProjectLists
  mirror: ProjectMirror
}

export function buildProjectHandlers({ service, lists, mirror, broadcast }: Needs) {
  return serve(projectChannels, {
    'project:list': ({ organizationId }) => lists.read(organizationId),
    'project:get': ({ projectId }) => mirror.readProject(projectId),
    'project:create': (input) => mirror.follow(service.create(input)),
    'project:update': (input) => mirror.follow(service.update(input)),
    'project:close': (input) => mirror.follow(service.close(input)),
    'project:reopen': ({ projectId }) => mirror.follow(service.reopen(projectId)),
    'project:attachments': ({ projectId }) => service.attachments(projectId),
    'project:attach': (input) => service.addAttachment(input),
    'project:detach': (input) => service.removeAttachment(input),
    'project:contributions': ({ projectId }) => service.contributions(projectId),
    async 'project:contribute'(input) {
      // Set after the input is spread, so the input cannot choose another kind of author.
      const answer = await service.contribute({ ...input, authorKind: 'person' })
      // The mirror does not follow this call, so interfaces are told here, and only once the
      // service has accepted it.
      if (answer.ok) broadcast({ kind: 'project-updated', payload: { projectId: input.projectId } })
      return answer
    },
  })
}
