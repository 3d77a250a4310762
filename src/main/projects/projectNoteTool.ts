/*
 * Lets the agent of one conversation append notes to the document of its project. The family is
 * bound to a session id and looks the record up again whenever tools are listed, so a conversation
 * that joins or leaves a project gains or loses the tool with the next listing. A note goes out
 * through the project service; an accepted one is broadcast, a refused one is thrown as a
 * localized error.
 */
import type { LateToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { ProjectService } from './projectService.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  service: ProjectService
  sessions: Pick<SessionManager, 'store'>
}

const NOT_DEPLOYED =
  'esa parte del servicio de cuentas todavía no está publicada. No es un fallo de tu llamada ni del plan: no reintentes, avisa de que falta desplegarla.'

/**
 * Trimming comes before the length check, so "  " is refused and " a " arrives as "a".
 */
const text = z.string().trim().min(1)

/**
 * Describes the tool for the notes of a project. Only its conversations have a document to write into. They join
 * projects, and leave them, at any time.
 */
export function describeNoteTool({ service, sessions, broadcast }: Needs, sessionId: string): LateToolFamily {
  const getSession = () => sessions.store.requireRecord(sessionId)
  // The project is the one that the session had at the listing, while the model is read from the
  // record when the tool runs.
  const createNoteTool = (projectId: string) =>
    createTool({
      name: 'project_note',
      description:
        "Add a note to the document of this conversation's project: what behaves in another way now, and why it was changed.",
      inputSchema: z.object({ title: text, text }),
      declaration: { owner: 'application', effects: ['write'], targets: () => [] },
      maxRetries: 0,
      async execute({ title, text: note }) {
        const answer = await service.contribute({
          projectId,
          text: `## ${title}\n\n${note}`,
          authorKind: 'agent',
          model: getSession().modelId,
        })
        if (!answer.ok) {
          // The bare name would not tell the agent that another try is pointless. Other failures
          // keep their name, such as "offline".
          const reason = answer.error === 'not_deployed' ? NOT_DEPLOYED : answer.error
          const message = `No se pudo anexar "${title}" al documento del proyecto: ${reason}`
          throw localizedError(message, `project.error.${answer.error}`)
        }
        // Reached only once the service has accepted the note, so a refusal announces no update.
        broadcast({ kind: 'project-updated', payload: { projectId } })
        return `Anotado en el documento del proyecto: "${title}".`
      },
    })
  return {
    identity: 'project_notes',
    category: 'collaboration',
    isLoose: true,
    async listTools() {
      const { projectId } = getSession()
      return projectId === undefined ? [] : [createNoteTool(projectId)]
    },
  }
}
