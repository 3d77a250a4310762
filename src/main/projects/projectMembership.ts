/*
 * Changes which project a session's record belongs to, and what hangs on that. Both directions run
 * inside the session's access change and write the record within a transaction of the project's
 * deletion journal; the engines are renewed only afterwards. Joining first requires that the
 * account may work with the project. Leaving asks for no such access, but also gives up the plan
 * and its reservation.
 */
import { localizedError } from '@loomdesk/ipc'
import type { ServiceBase } from '../service/index.ts'
import type { openPlans } from '../plans/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { ProjectDeletionJournals } from './deletion/projectDeletionJournal.ts'
import type { PlanReservations } from './planReservations.ts'
import type { ProjectAccess } from './projectAccess.ts'

interface Needs extends Pick<ServiceBase, 'dataDir'> {
  plans: Pick<ReturnType<typeof openPlans>, 'followEdit'>
  sessions: Pick<SessionManager, 'access' | 'changes' | 'engines' | 'store'>
  access: ProjectAccess
  reservations: PlanReservations
}

/** Lets conversations become part of a project and leave it. Each keeps its own plan, and a project keeps its plans. */
export class ProjectMembership {
  readonly #needs: Needs
  readonly #journals: ProjectDeletionJournals

  constructor(needs: Needs) {
    this.#needs = needs
    this.#journals = new ProjectDeletionJournals(needs.dataDir)
  }

  async attach(sessionId: string, projectId: string): Promise<void> {
    const { sessions, access } = this.#needs
    await access.requireProjectAccess(projectId, 'Session')
    await sessions.access.change(sessionId, async () => {
      // Not into a project that is being deleted.
      this.#journals.withProjectTransaction(projectId, () =>
        sessions.changes.update(sessionId, (newest) => {
          if (newest.role === 'flowboard') throw new Error('A Flowboard session cannot be attached to another project.')
          // Any project already in the record refuses the change, even the same one, so attaching
          // twice fails.
          if (newest.projectId === undefined) return { projectId }
          throw localizedError('Esta conversación ya es de un proyecto.', 'project.alreadyAttached')
        }),
      )
      sessions.engines.renew(sessionId)
    })
  }

  async detach(sessionId: string): Promise<void> {
    const { sessions, reservations, plans } = this.#needs
    await sessions.access.change(sessionId, async () => {
      // Both ids are taken before the record loses them, since the release below still needs them.
      const { projectId, planId } = sessions.store.requireRecord(sessionId)
      if (projectId === undefined) {
        throw localizedError('Esta conversación no es de ningún proyecto.', 'project.notAttached')
      }
      const leave = () => this.#leave(sessionId, projectId)
      this.#journals.withProjectTransaction(projectId, leave, { allowProjectDeletion: true })
      sessions.engines.renew(sessionId)
      if (planId === undefined) return
      void reservations.release({ projectId, planId })
      // From here on it has a plan of its own.
      plans.followEdit(sessionId)
    })
  }

  /** A project whose deletion waits for the account service can still be left. */
  #leave(sessionId: string, projectId: string): void {
    // Leaving is possible while the project's deletion waits, but not for a session that the
    // deletion takes with it.
    if (this.#journals.isGoing(projectId, sessionId)) {
      throw localizedError(`Session ${sessionId} is being deleted.`, 'sessionRefusal.beingDeleted')
    }
    this.#needs.sessions.changes.update(sessionId, ({ role, ...newest }) => {
      if (role === 'flowboard') throw new Error('A Flowboard session cannot be detached from its project.')
      // The project was read before this update. If the record names another one by now, the
      // transaction is held for the wrong project, so the change is refused.
      if (newest.projectId !== projectId) {
        throw new Error(`Session ${sessionId} changed project before it could be detached safely.`)
      }
      // A plan under the session's own id cannot stay behind in the project while the session goes
      // on under that id.
      if (newest.planId === sessionId || role === 'project_home') {
        const message =
          'This legacy execution shares its storage id with the durable plan; open a new conversation before detaching it.'
        throw localizedError(message, 'project.ownsPlan')
      }
      // Leaving clears the plan along with the project. A session with the role plan goes on as
      // chat, and other roles stay.
      return { projectId: undefined, planId: undefined, role: role === 'plan' ? 'chat' : role }
    })
  }
}
