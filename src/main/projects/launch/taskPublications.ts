import { formatError, maskCredentials } from '@loomdesk/engine-shared'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ApprovalGate } from '../../approvals/index.ts'
import type { ServiceBase } from '../../service/index.ts'
import { isActive, type SessionManager, type SessionRecord } from '../../sessions/index.ts'
import type { ProjectService } from '../projectService.ts'
import { commitTask, type PublishedBranch, pushBranch } from './publishBranch.ts'

export interface PublicationNeeds extends Pick<ServiceBase, 'broadcast' | 'config' | 'log' | 'now'> {
  service: Pick<ProjectService, 'recordPush'>
  sessions: Pick<SessionManager, 'access' | 'store'>
  approvals: Pick<ApprovalGate, 'isCommandForbidden'>
}

const REMOTE = 'origin'

/** In the session's metadata, as long as the last push has failed. */
const PUSH_FAILURE = 'planPushFailure'

/** Publishes what agents finish of projects' plans, so that others can go on from there. */
export class TaskPublications {
  readonly #needs: PublicationNeeds
  /** The last publication of each session. The next one waits for it, since git takes one at a time. */
  readonly #last = new Map<string, Promise<void>>()

  constructor(needs: PublicationNeeds) {
    this.#needs = needs
  }

  /** Publishes tasks that were just finished. A failure is logged, and the work goes out with the next task. */
  publish(planId: string, tasks: readonly Pick<PlanItem, 'title'>[]): void {
    const { sessions, log } = this.#needs
    const active = sessions.store.records().filter((record) => record.planId === planId && isActive(record.state))
    if (active.length > 1) log.error({ planId }, 'A plan has multiple active execution sessions.')
    const [session, other] = active
    if (other || !session?.branch || !session.worktreePath) return
    this.#last.set(session.id, this.#publishAll(session, tasks, this.#last.get(session.id)))
  }

  /** Tells the conversation when others do not have its latest work. */
  listNotices(sessionId: string): SessionNotice[] {
    const failure = this.#needs.sessions.store.rawRecord(sessionId)?.metadata?.[PUSH_FAILURE]
    return failure ? [failure as SessionNotice] : []
  }

  /** Resolves when all that is done is published, or cannot be. */
  async settle(): Promise<void> {
    await Promise.all(this.#last.values())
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
      const commit = await this.#push(sessionId, { worktreePath, branch, remote: REMOTE })
      if (commit === undefined || projectId === undefined || planId === undefined) return
      const recorded = await service.recordPush({ projectId, planId, branch, remote: REMOTE, commit })
      if (recorded.ok) broadcast({ kind: 'plans-updated', payload: { projectId } })
      else log.error({ planId, reason: recorded.error }, 'no se pudo registrar la publicación')
    } catch (error) {
      log.error({ err: error, sessionId, title }, 'no se pudo publicar la tarea')
    }
  }

  async #push(sessionId: string, published: PublishedBranch): Promise<string | undefined> {
    const { sessions, broadcast, log, now } = this.#needs
    const { store } = sessions
    try {
      const commit = await pushBranch(this.#needs, published)
      if (this.listNotices(sessionId).length > 0) store.setSessionMetadata(sessionId, { [PUSH_FAILURE]: undefined })
      return commit
    } catch (error) {
      const { branch, remote } = published
      const pushError = maskCredentials(formatError(error), '[REDACTED]')
      log.error({ sessionId, branch, remote, pushError }, 'publishTaskCommit: push falló')
      const message = JSON.stringify({ unpublishedBranch: branch, remote, error: pushError })
      const notice: SessionNotice = { eventId: `push:${crypto.randomUUID()}`, at: now(), message }
      store.setSessionMetadata(sessionId, { [PUSH_FAILURE]: notice })
      broadcast({ kind: 'log', sessionId, payload: { source: 'plan', ...notice } })
      return undefined
    }
  }
}
