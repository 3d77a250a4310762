import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ApprovalGate } from '../../approvals/index.ts'
import type { ServiceBase } from '../../service/index.ts'
import { isActive, type SessionManager, type SessionRecord } from '../../sessions/index.ts'
import type { ProjectService } from '../projectService.ts'
import { commitTask, pushBranch } from './publishBranch.ts'

export interface PublicationNeeds extends Pick<ServiceBase, 'broadcast' | 'config' | 'log'> {
  service: Pick<ProjectService, 'recordPush'>
  sessions: Pick<SessionManager, 'access' | 'store'>
  approvals: Pick<ApprovalGate, 'isCommandForbidden'>
}

const REMOTE = 'origin'

/** Publishes what agents finish of projects' plans, so that others can go on from there. */
export class TaskPublications {
  readonly #needs: PublicationNeeds
  /** For each session, the end of its last publication. Git takes one at a time. */
  readonly #last = new Map<string, Promise<void>>()

  constructor(needs: PublicationNeeds) {
    this.#needs = needs
  }

  /** For tasks that have just been done. What fails is logged, and goes out with the next task. */
  publish(planId: string, tasks: readonly Pick<PlanItem, 'title'>[]): void {
    const { sessions, log } = this.#needs
    const active = sessions.store.records().filter((record) => record.planId === planId && isActive(record.state))
    if (active.length > 1) log.error({ planId }, 'A plan has multiple active execution sessions.')
    const [session, other] = active
    if (other || !session?.branch || !session.worktreePath) return
    this.#last.set(session.id, this.#publishAll(session, tasks, this.#last.get(session.id)))
  }

  async #publishAll(session: SessionRecord, tasks: readonly Pick<PlanItem, 'title'>[], before?: Promise<void>) {
    await before
    for (const { title } of tasks) await this.#publish(session, title)
  }

  async #publish({ id: sessionId, projectId, planId, worktreePath = '', branch = '' }: SessionRecord, title: string) {
    const { service, sessions, broadcast, log } = this.#needs
    try {
      // A deletion waits for the commit, but not for the network.
      await sessions.access.read(sessionId, () => commitTask(this.#needs, worktreePath, title))
      broadcast({ kind: 'git-changed', sessionId, payload: {} })
      const commit = await pushBranch(this.#needs, { worktreePath, branch, remote: REMOTE })
      if (commit === undefined || projectId === undefined || planId === undefined) return
      const recorded = await service.recordPush({ projectId, planId, branch, remote: REMOTE, commit })
      if (recorded.ok) broadcast({ kind: 'plans-updated', payload: { projectId } })
      else log.error({ planId, reason: recorded.error }, 'no se pudo registrar la publicación')
    } catch (error) {
      log.error({ err: error, sessionId, title }, 'no se pudo publicar la tarea')
    }
  }
}
