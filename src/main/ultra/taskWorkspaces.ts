import { agentsUseWorktrees } from '@loomdesk/ipc/areas/ultra'
import type { SessionRecord } from '../sessions/index.ts'
import type { World } from '../world/index.ts'
import type { Integration, openWorktrees, TaskCopy } from '../worktrees/index.ts'
import { RepositoryQueue } from './repositoryQueue.ts'
import { isOpenAssignment, readCopy, type UltraAssignment } from './ultraAssignment.ts'

interface Needs extends Pick<World, 'broadcast' | 'config' | 'log' | 'sessions'> {
  copies: ReturnType<typeof openWorktrees>['taskCopies']
  readAssignments(sessionId: string): readonly UltraAssignment[]
}

/** Gives each task of a plan a copy of the person's repository, and brings what was done there to the person's branch. */
export class TaskWorkspaces {
  readonly #needs: Needs
  readonly #queue = new RepositoryQueue()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Finds the repository of which agents get copies. Nothing where they work in the folder itself. */
  async findCopied({ workspaceRoot }: SessionRecord): Promise<string | undefined> {
    const { config, copies } = this.#needs
    return config.get(agentsUseWorktrees) && (await copies.canIntegrate())
      ? copies.findRepository(workspaceRoot)
      : undefined
  }

  /** Finds the copy of a task, or makes one. Nothing where the agent works in the folder itself. */
  async prepare(assignment: UltraAssignment): Promise<TaskCopy | undefined> {
    const { copies, sessions } = this.#needs
    const { sessionId, itemId, assignmentId, phase } = assignment
    const record = sessions.store.requireRecord(sessionId)
    const { workspaceRoot } = record
    const copy = readCopy(assignment)
    if (copy && (await copies.isOf(workspaceRoot, copy))) return copy
    // A new one would hold nothing to review, and could take the place of what is left of this one.
    if (copy && phase === 'review') return undefined
    const repository = await this.findCopied(record)
    if (repository === undefined) return undefined
    const projectPath = await this.#findOrigin(record)
    return this.#queue.run(repository, () =>
      copies.create({ projectPath, workspaceRoot, sessionId, itemId, assignmentId }),
    )
  }

  /** Finds where an agent works in the copy of its task. */
  async findPlace(assignment: UltraAssignment): Promise<{ path: string; folder: string } | undefined> {
    const { copies, sessions } = this.#needs
    const copy = readCopy(assignment)
    if (!copy) return undefined
    const { workspaceRoot } = sessions.store.requireRecord(assignment.sessionId)
    return { path: copy.worktreePath, folder: await copies.findFolder(workspaceRoot, copy) }
  }

  /** Commits what a copy holds to the person's branch, under the title of its task. */
  async integrate(assignment: UltraAssignment, title: string): Promise<Integration> {
    const { broadcast, copies, log, readAssignments, sessions } = this.#needs
    const { sessionId, itemId } = assignment
    const { workspaceRoot } = sessions.store.requireRecord(sessionId)
    const copy = readCopy(assignment)
    if (!copy) return { status: 'integrated' }
    if (!(await copies.canIntegrate())) {
      return {
        status: 'waiting',
        reason: 'Git is too old to bring the work to your branch. Install version 2.39 or a later one.',
      }
    }
    // Without its repository, this fails: the copy would else be taken for integrated, and be removed.
    const repository = await copies.findRepository(workspaceRoot)
    const listOthers = () =>
      readAssignments(sessionId).flatMap((one) =>
        isOpenAssignment(one) && one.itemId !== itemId ? (readCopy(one) ?? []) : [],
      )
    const result = await this.#queue.run(repository, () => copies.integrate(workspaceRoot, copy, title, listOthers()))
    if (result.status === 'integrated') {
      const { commit } = result
      log.info({ sessionId, itemId, commit }, 'ultra: tarea integrada en la rama de la sesión')
      broadcast({ kind: 'git-changed', sessionId, payload: {} })
    }
    return result
  }

  async hasWork(assignment: UltraAssignment): Promise<boolean> {
    const copy = readCopy(assignment)
    return copy !== undefined && this.#needs.copies.hasWork(copy)
  }

  async release(assignment: UltraAssignment): Promise<void> {
    const record = this.#needs.sessions.store.rawRecord(assignment.sessionId)
    const copy = readCopy(assignment)
    if (record && copy) await this.#remove(record, copy)
  }

  /** Removes a copy without an assignment, unless it holds work. */
  async releaseOrphan(record: SessionRecord, copy: TaskCopy): Promise<void> {
    const { copies, log } = this.#needs
    if (await copies.hasWork(copy)) return
    log.warn({ sessionId: record.id, branch: copy.branch }, 'ultra: copia sin asignación liberada')
    await this.#remove(record, copy)
  }

  async #remove(record: SessionRecord, copy: TaskCopy): Promise<void> {
    const { copies } = this.#needs
    const [repository, origin] = [await copies.findRepository(record.workspaceRoot), await this.#findOrigin(record)]
    await this.#queue.run(repository, () => copies.remove(origin, copy))
  }

  /** The copies lie with those of the project, unless the session has gone to another one. */
  async #findOrigin({ projectPath, workspaceRoot }: SessionRecord): Promise<string> {
    if (projectPath === workspaceRoot) return projectPath
    const { copies } = this.#needs
    const [first, second] = await Promise.all([projectPath, workspaceRoot].map((one) => copies.findRepository(one)))
    return first === second ? projectPath : workspaceRoot
  }
}
