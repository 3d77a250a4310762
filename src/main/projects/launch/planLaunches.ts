/*
 * Decides which session works on a plan of a project and builds the prompt it is launched with. A
 * start takes the plan's lock, reads the plan, reserves it, lifts a pause, and then answers a
 * usable session or creates one on the plan's branch. The prompt is built in a separate call that
 * needs the session to exist. A branch ties a copy to its plan even when the session no longer
 * carries the plan's id.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { GitError, runGit } from '@loomdesk/engine-core/git'
import { listExecutionEnvironments } from '@loomdesk/engine-core/host'
import { isPathInside } from '@loomdesk/engine-shared'
import { withFileLock } from '@loomdesk/engine-shared/storage'
import { type ChannelAnswer, type ChannelRequest, localizedError } from '@loomdesk/ipc'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ProjectFailure, ProjectPlan } from '@loomdesk/ipc/areas/project'
import { writeInternalUserNote } from '../../../shared/internalUserNotes.ts'
import { isOpen } from '../../../shared/plans/planGraph.ts'
import { isBranchOfPlan, namePlanBranch } from '../../../shared/plans/planBranch.ts'
import type { FolderStore } from '../../folders/index.ts'
import { gitService } from '../../git/index.ts'
import { type PlanStore, refuseUnseenPictures } from '../../plans/index.ts'
import type { ProviderStore } from '../../providers/index.ts'
import type { ServiceBase } from '../../service/index.ts'
import { isActive, isAtWork, type SessionManager, type SessionRecord } from '../../sessions/index.ts'
import type { SessionCopies } from '../../worktrees/index.ts'
import type { ProjectService } from '../projectService.ts'
import { buildPlanLaunchPrompt } from './launchPrompt.ts'

/** How long a start waits for another process that may be copying a large project. */
const PATIENCE_MS = 5 * 60 * 1000

/** The flag of a paused plan. */
const PAUSED = 'pausado'

export interface PlanLaunchNeeds extends Pick<ServiceBase, 'broadcast' | 'dataDir' | 'log' | 'now'> {
  service: Pick<ProjectService, 'get' | 'plans' | 'releasePlan' | 'reservePlan' | 'startPlanAttempt' | 'updatePlan'>
  sessions: SessionManager
  copies: Pick<SessionCopies, 'createSessionOnBranch'>
  folders: Pick<FolderStore, 'show'>
  resolveAccountId(): string | undefined
  plans: Pick<PlanStore, 'getPlan'>
  providers: Pick<ProviderStore, 'connect' | 'getModelMaxSubagents' | 'resolveModelCapabilities'>
}

type StartRequest = ChannelRequest<'session:projectStart'>

/** Gives each plan of a project one session, which works on it in a copy of the project. */
export class PlanLaunches {
  readonly #needs: PlanLaunchNeeds

  constructor(needs: PlanLaunchNeeds) {
    this.#needs = needs
  }

  /** Starts a plan, or answers the session that works on it. Concurrent starts get the same one. */
  async start(request: StartRequest): Promise<ChannelAnswer<'session:projectStart'>> {
    const { projectId, planId, environmentId } = request
    const environment = listExecutionEnvironments().find(({ id }) => id === environmentId)
    if (environment?.status !== 'available') throw new Error('Select an available execution environment.')
    // The plan is read inside the lock, so a second start sees the reservation and the session
    // that the first has left.
    return this.whileAlone(planId, async () => {
      const plans = await this.#needs.service.plans(projectId)
      if (!plans.ok) throw refuse(`Cannot start plan: ${plans.error}`, plans.error)
      const plan = plans.plans.find(({ id }) => id === planId)
      if (!plan) throw refuse('Plan does not belong to this project.', 'not_found')
      // Reserved before a session is sought or made: a plan held by somebody else fails here and
      // no copy is created.
      return this.#whileReserved(projectId, plan, async () => {
        await this.#endPause(projectId, plan)
        const session = this.#findExecution(planId) ?? (await this.#createExecution(request, plan))
        return { sessionId: session.id, worktreePath: session.worktreePath }
      })
    })
  }

  async buildPrompt(
    request: ChannelRequest<'session:projectLaunchPrompt'>,
  ): Promise<ChannelAnswer<'session:projectLaunchPrompt'>> {
    const { projectId, sessionId: planId, executionSessionId, autonomo, refinar } = request
    const { service, sessions, plans: planStore, providers } = this.#needs
    const [project, plans] = await Promise.all([service.get(projectId), service.plans(projectId)])
    if (!project.ok) return project
    if (!plans.ok) return plans
    const plan = plans.plans.find(({ id }) => id === planId)
    const session = sessions.store.rawRecord(executionSessionId)
    if (!plan || session?.planId !== planId) return { ok: false, error: 'not_found' }
    const { items } = planStore.getPlan(planId)
    // Refining skips both the picture check and the attempt. The check comes first because it
    // throws, so a refused picture starts no attempt.
    if (!refinar) {
      // The agent gets all of them at once.
      for (const item of items.filter(isOpen)) refuseUnseenPictures(providers, session, item)
      const attempt = await service.startPlanAttempt({ projectId, planId, sessionId: executionSessionId })
      if (!attempt.ok) return attempt
      this.#needs.broadcast({ kind: 'plans-updated', payload: { projectId } })
    }
    const { worktreePath } = session
    const prompt = buildPlanLaunchPrompt({
      project: project.project,
      plan,
      items,
      isAutonomous: autonomo,
      worktreePath,
      missingFiles: findMissingFiles(items, session),
      isRefining: refinar,
      isBehind: worktreePath !== undefined && !(await holdsCommit(worktreePath, plan.lastPushedCommit)),
      maxSubagents: providers.getModelMaxSubagents(session.providerId ?? '', session.modelId ?? ''),
    })
    return { ok: true, prompt: writeInternalUserNote(prompt) }
  }

  /** Runs what decides which session works on the plan, under a lock for all processes. */
  whileAlone<T>(planId: string, work: () => Promise<T>): Promise<T> {
    const path = join(this.#needs.dataDir, 'plans', `${encodeURIComponent(planId)}.launch`)
    return withFileLock(path, work, { timeoutMs: PATIENCE_MS })
  }

  /** The plan in whose copy the session works, also when it has left the project and another session goes on with the plan. */
  findPlan({ planId, branch }: Pick<SessionRecord, 'branch' | 'planId'>): string | undefined {
    // A plan id on the session wins. Without one, the branch is compared with the plan ids that
    // other sessions carry, so the answer is undefined once no session has that plan.
    if (planId !== undefined || branch === undefined) return planId
    return this.#listSessions()
      .flatMap((other) => other.planId ?? [])
      .find((other) => isBranchOfPlan(branch, other))
  }

  /** Fails while another session works in the copy of the plan. */
  requireFreePlan(planId: string, sessionId?: string): void {
    // A session with the plan's id blocks it, and so does one without any plan id whose branch is
    // the plan's. One that carries another plan's id does not, whatever its branch. Without
    // `sessionId` no session is exempt, which `#createExecution` relies on.
    const isBusy = this.#listSessions().some(
      (other) =>
        other.id !== sessionId &&
        isAtWork(other) &&
        (other.planId === planId || (other.planId === undefined && isBranchOfPlan(other.branch ?? '', planId))),
    )
    if (!isBusy) return
    throw localizedError(`Plan ${planId} is already running in another conversation.`, 'projectPlans.alreadyRunning')
  }

  /** Takes the flag of a paused plan away, because a person has started it. */
  async #endPause(projectId: string, { id: planId, flags }: ProjectPlan): Promise<void> {
    if (!flags.includes(PAUSED)) return
    const answer = await this.#needs.service.updatePlan({
      projectId,
      planId,
      flags: flags.filter((flag) => flag !== PAUSED),
    })
    if (!answer.ok) throw refuse(`Cannot start plan: ${answer.error}`, answer.error)
  }

  /** Reserves the plan for the work. When that fails, a plan that was free before is free again. */
  async #whileReserved<T>(projectId: string, plan: ProjectPlan, work: () => Promise<T>): Promise<T> {
    const { service, resolveAccountId, broadcast, log, now } = this.#needs
    const { id: planId, reservedBy, reservedUntil } = plan
    // A reservation counts as own only while it still runs. With an end of 2000 and a clock of
    // 1000 it survives a failed start; with a clock of 3000 it is released. A missing end parses
    // to NaN, which is never greater, so it is not own either.
    const wasOwn = reservedBy === resolveAccountId() && Date.parse(reservedUntil ?? '') > now()
    const reservation = await service.reservePlan({ projectId, planId })
    if (!reservation.ok) throw refuse(`Cannot reserve plan: ${reservation.error}`, reservation.error)
    try {
      return await work()
    } catch (error) {
      const release = wasOwn ? undefined : await service.releasePlan({ projectId, planId })
      // A refused release is only logged, because the caller needs the error of the work itself.
      if (release?.ok === false) log.warn({ planId, reason: release.error }, 'no se pudo soltar la reserva del plan')
      throw error
    } finally {
      // Sent after success and failure alike, since either may have changed the reservation. A
      // refused reservation has thrown earlier and sends nothing.
      broadcast({ kind: 'plans-updated', payload: { projectId } })
    }
  }

  #findExecution(planId: string): SessionRecord | undefined {
    const sessions = this.#listSessions().filter((record) => record.planId === planId && !record.archived)
    // An active session comes before the others, even without a worktree. Two of them break the
    // rule of one session for each plan, and the start fails rather than pick one.
    const [active, ...others] = sessions.filter(({ state }) => isActive(state))
    if (others.length > 0) throw new Error(`Plan ${planId} has multiple active executions.`)
    if (active) return active
    // Otherwise the most recently updated session whose copy is still on disk is taken up, unless
    // it failed. With `updatedAt` 10, 30 and 20, and the state `error` on the one with 30, the one
    // with 20 wins.
    return sessions
      .filter(({ state, worktreePath }) => state !== 'error' && worktreePath !== undefined && existsSync(worktreePath))
      .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]
  }

  #listSessions(): SessionRecord[] {
    const { store } = this.#needs.sessions
    // Refreshed first, so that sessions of other processes count too.
    store.refreshSessionsFromDisk()
    return store.records()
  }

  async #createExecution({ projectId, projectPath, environmentId }: StartRequest, plan: ProjectPlan) {
    const { copies, folders, broadcast } = this.#needs
    const { id: planId, title, remote } = plan
    // `#findExecution` leaves out archived and detached sessions, but one of them may still be at
    // work in the copy, so that is checked before a session is created.
    this.requireFreePlan(planId)
    const worktreeBranch = await findBranch(projectPath, plan)
    const session = await copies.createSessionOnBranch(
      { kind: 'session', projectId, projectPath, environmentId, title, worktreeBranch },
      { planId, role: 'plan' },
      remote ?? undefined,
    )
    await folders.show(projectPath)
    broadcast({ kind: 'folders-updated', payload: { folderPath: projectPath } })
    return session
  }
}

/** The plan may have had another title when the work on it began. */
async function findBranch(projectPath: string, { id, title, branch }: ProjectPlan): Promise<string> {
  // The recorded branch is the sole candidate when there is one; otherwise the repository's
  // branches are searched. Matching goes by the plan's id, and only when nothing fits is a name
  // built from the current title.
  const known = branch ? [branch] : await gitService.listBranches(projectPath)
  return known.find((name) => isBranchOfPlan(name, id)) ?? namePlanBranch(title, id)
}

/** Attached files that were never committed. They are in the project alone. */
function findMissingFiles(items: readonly PlanItem[], { projectPath, workspaceRoot }: SessionRecord): string[] {
  const attached = new Set(items.flatMap(({ attachments = [] }) => attachments))
  // Kept are files that the session's workspace lacks and the project has. A `brief.md` in the
  // project alone is answered with its project path, an `a.txt` in both drops out, and so does a
  // path such as `../x` that leaves the project.
  return [...attached]
    .filter((path) => !existsSync(join(workspaceRoot, path)))
    .map((path) => join(projectPath, path))
    .filter((path) => isPathInside(projectPath, path) && existsSync(path))
}

/** Whether the copy has what others have published. */
async function holdsCommit(worktreePath: string, commit: string | null | undefined): Promise<boolean> {
  if (!commit) return true
  // A value that is not 7 to 64 hex digits never becomes an argument of git, and the copy counts
  // as behind.
  if (!/^[0-9a-f]{7,64}$/i.test(commit)) return false
  try {
    await runGit(worktreePath, ['merge-base', '--is-ancestor', commit, 'HEAD'])
    return true
  } catch (error) {
    // Git ends with 1 when the commit is no ancestor and with another code when it does not know
    // the commit; both mean that the copy is behind. An error without an exit code settles nothing
    // and goes on to the caller.
    if (error instanceof GitError && error.exitCode !== undefined) return false
    throw error
  }
}

function refuse(message: string, reason: ProjectFailure): Error {
  return localizedError(message, `project.error.${reason}`)
}
