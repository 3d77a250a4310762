/*
 * Serves the checklists of projects over IPC and offers the matching tools to agents. Both ways
 * end in the same project service and share one announce function, so interfaces get the same
 * "checklists-updated" event whether a person or an agent made the change. Reads pass straight
 * through, while changes are announced after the service has accepted them.
 */
import type { LateToolFamily } from '@loomdesk/engine-core/tool-index'
import { checklistChannels } from '@loomdesk/ipc/areas/checklist'
import type { ProjectResult } from '@loomdesk/ipc/areas/project'
import { serve } from '../../ipc/index.ts'
import type { ServiceBase } from '../../service/index.ts'
import type { SessionManager } from '../../sessions/index.ts'
import type { ProjectService } from '../projectService.ts'
import { createChecklistTools } from './checklistTools.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  service: ProjectService
  sessions: Pick<SessionManager, 'store'>
}

interface ChecklistPlace {
  projectId: string
  checklistId: string
}

/** The checklists of projects, for people and for the agents of a project's conversations. */
export function openChecklists({ service, broadcast, sessions }: Needs) {
  // Picks the two ids out by name, because callers pass their whole input: a new title, for
  // instance, must not travel along in the payload.
  const announce = ({ projectId, checklistId }: ChecklistPlace) =>
    broadcast({ kind: 'checklists-updated', payload: { projectId, checklistId } })

  // Wraps a service method so that its success is announced. The method is handed over detached
  // and called without its object, so it must not rely on "this". The answer goes back unchanged,
  // refusals included.
  const announced =
    <Input extends ChecklistPlace, Answer extends ProjectResult>(change: (input: Input) => Promise<Answer>) =>
    async (input: Input) => {
      const answer = await change(input)
      if (answer.ok) announce(input)
      return answer
    }

  return {
    channels: serve(checklistChannels, {
      'checklist:list': service.listChecklists,
      'checklist:get': service.getChecklist,
      // The input has no checklistId yet, so announced does not fit, and the id is taken from the
      // answer.
      async 'checklist:create'(input) {
        const answer = await service.createChecklist(input)
        if (answer.ok) announce({ ...input, checklistId: answer.checklist.id })
        return answer
      },
      'checklist:rename': announced(service.renameChecklist),
      'checklist:delete': announced(service.deleteChecklist),
      'checklist:createCategory': announced(service.createChecklistCategory),
      'checklist:renameCategory': announced(service.renameChecklistCategory),
      'checklist:hideCategory': announced(service.hideChecklistCategory),
      'checklist:reorderCategories': announced(service.reorderChecklistCategories),
      'checklist:createItem': announced(service.createChecklistItem),
      'checklist:updateItem': announced(service.updateChecklistItem),
      'checklist:hideItem': announced(service.hideChecklistItem),
      'checklist:reorderItems': announced(service.reorderChecklistItems),
    }),
    /** A conversation may join a project, or leave it, at any time. */
    describeTools: (sessionId: string): LateToolFamily => ({
      identity: 'project_checklists',
      category: 'collaboration',
      isLoose: true,
      async listTools() {
        // The record is read at each listing and not when the family is described, so a session
        // that has changed its project gets tools for the new one.
        const { projectId, role } = sessions.store.requireRecord(sessionId)
        // An empty list means no checklist tools, either because the session belongs to no project
        // or because its role is "flowboard".
        if (projectId === undefined || role === 'flowboard') return []
        return createChecklistTools({ service, projectId, announce })
      },
    }),
  }
}
