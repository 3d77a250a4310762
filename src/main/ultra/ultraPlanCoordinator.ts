import { randomInt } from 'node:crypto'
import { formatError } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'
import type { PlanItem, PlanStatus } from '@loomdesk/ipc/areas/plan'
import { withoutReason } from '../../shared/plans/withoutReason.ts'
import { isOpen, isWork, readyItems } from '../../shared/plans/planGraph.ts'
import type { Integration, TaskCopy } from '../worktrees/index.ts'
import { checkOwnedPaths, overlap } from './ownedPaths.ts'
import {
  hasFailed,
  isOpenAssignment,
  readCopy,
  refuseAssignments,
  type UltraAssignment,
  ultraTaskFingerprint,
} from './ultraAssignment.ts'
import { buildUltraPrompt, type PromptContext, type UltraPhase } from './ultraPrompt.ts'
import { isDispatchResult, type UltraVerdict } from './ultraVerdict.ts'

export interface UltraPolicy {
  active: boolean
  /** Ultra mode is being switched off: tasks that have begun are finished, and no others begin. */
  draining: boolean
  paused: boolean
  /** Agents may start now. */
  dispatchAllowed: boolean
  maxAgents: number
  budgetAllowed: boolean
  runStartedAt?: number | undefined
}

export interface PumpResult {
  status: 'blocked' | 'dispatched' | 'inactive' | 'paused' | 'waiting'
  /** How many agents have started. */
  dispatched: number
  reason?: string
}

export interface UltraDispatch {
  sessionId: string
  item: PlanItem
  assignment: UltraAssignment
  phase: UltraPhase
  prompt: string
  /** Call it once the agent has its place, and let it work in the copy that the answer names. */
  prepareCopy(): Promise<UltraAssignment>
}

/** What the coordinator needs of the application. */
export interface UltraHost {
  readPlan(sessionId: string): Promise<{ items: readonly PlanItem[] }>
  readPolicy(sessionId: string): Promise<UltraPolicy>
  readAssignments(sessionId: string): Promise<readonly UltraAssignment[]>
  readPromptContext(sessionId: string): Promise<PromptContext>
  /** Stores an assignment in the place of the task's earlier one. */
  persistAssignment(assignment: UltraAssignment): Promise<void>
  /** Fails when the task does not get that status. Without a note, it keeps its own. */
  updateTask(sessionId: string, itemId: string, status: PlanStatus, note?: string): Promise<void>
  /** Answers how the agent has ended. Throws an `Interruption` when it was stopped with the session or the application. */
  dispatch(order: UltraDispatch): Promise<UltraVerdict>
  onSettled(sessionId: string, result: PumpResult): Promise<void>
  onError(sessionId: string, error: unknown): void
  onTaskError(sessionId: string, itemId: string, error: unknown): void
  /** The session has ended, or does so with the application. Whatever fails from then on is no failure of a task. */
  hasEnded(sessionId: string): boolean
  /** Nothing where the agent works in the session's own folder. */
  prepareWorkspace(assignment: UltraAssignment, item: PlanItem): Promise<TaskCopy | undefined>
  integrateWorkspace(assignment: UltraAssignment, item: PlanItem): Promise<Integration>
  workspaceHasWork(assignment: UltraAssignment): Promise<boolean>
  releaseWorkspace(assignment: UltraAssignment): Promise<void>
}

/** The agent was stopped from outside. Its task goes on where it was. */
export class Interruption extends Error {
  override name = 'Interruption'
}

const ULTRA_MAX_REOPENS = 3
const MAX_ROUNDS = 3

/** How long until the person's branch is looked at again, while they are merging. */
const RETRY_MS = 5000

const TASK_GONE = 'Task no longer exists in the PlanStore.'
const RETURNED = 'Returned to pending: no agent was working on it.'

interface Pump {
  result: Promise<PumpResult>
  isWantedAgain: boolean
}

/** Has several agents do the tasks of a plan, and others review them. All that must last is in the assignments. */
export class UltraPlanCoordinator {
  readonly #host: UltraHost
  readonly #now: () => number
  readonly #pumps = new Map<string, Pump>()
  /** The assignments at work, by their session. */
  readonly #working = new Map<string, Map<string, UltraAssignment>>()
  readonly #retries = new Map<string, NodeJS.Timeout>()

  constructor(host: UltraHost, now: () => number) {
    this.#host = host
    this.#now = now
  }

  /** Starts the agents that can start now. While it does so, further requests become one more look at the end. */
  pump(sessionId: string): Promise<PumpResult> {
    const running = this.#pumps.get(sessionId)
    if (running) {
      running.isWantedAgain = true
      return running.result
    }
    const pump: Pump = { isWantedAgain: false, result: this.#runPump(sessionId) }
    this.#pumps.set(sessionId, pump)
    void pump.result.finally(() => {
      this.#pumps.delete(sessionId)
      if (pump.isWantedAgain) void this.pump(sessionId)
    })
    return pump.result
  }

  /** Whether anybody works for the session, or on one of its assignments. */
  isWorking(sessionId: string, assignmentId?: string): boolean {
    const working = this.#working.get(sessionId)
    return assignmentId === undefined ? (working?.size ?? 0) > 0 : working?.has(assignmentId) === true
  }

  dispose(): void {
    for (const timer of this.#retries.values()) clearTimeout(timer)
  }

  async #runPump(sessionId: string): Promise<PumpResult> {
    let result: PumpResult
    try {
      result = await this.#startAgents(sessionId)
    } catch (error) {
      this.#host.onError(sessionId, error)
      result = { status: 'blocked', dispatched: 0, reason: formatError(error) }
    }
    await this.#host.onSettled(sessionId, result).catch((error: unknown) => this.#host.onError(sessionId, error))
    return result
  }

  async #startAgents(sessionId: string): Promise<PumpResult> {
    // Whoever ends from here on has not stored that yet, or asks for another look.
    const atWork = new Set(this.#working.get(sessionId)?.keys())
    const policy = await this.#host.readPolicy(sessionId)
    const assignments = checkAssignments(sessionId, await this.#host.readAssignments(sessionId))
    const open = assignments.filter(isOpenAssignment)
    if (!policy.active || (policy.draining && open.length === 0)) return { status: 'inactive', dispatched: 0 }

    // Who has just failed may not have said so in the plan yet.
    const taken = assignments.filter((one) => isOpenAssignment(one) || atWork.has(one.assignmentId))
    const busy = new Set(taken.map(({ itemId }) => itemId))
    await this.#tidy(sessionId, assignments, busy)
    await this.#retryFailures(sessionId, assignments, policy)
    if (policy.paused) return { status: 'paused', dispatched: 0 }
    if (!policy.dispatchAllowed) return rest('waiting')
    if (!policy.budgetAllowed) {
      return rest(this.isWorking(sessionId) ? 'waiting' : 'blocked', 'The budget of the plan is used up.')
    }

    const { items } = await this.#host.readPlan(sessionId)
    let dispatched = 0
    for (const assignment of open) {
      if (atWork.has(assignment.assignmentId) || this.#isFull(sessionId, policy)) continue
      // The task's commit waits until the person's branch can take it.
      if (assignment.isApproved && assignment.status === 'awaiting_review' && this.#retries.has(sessionId)) continue
      if (await this.#resume(assignment, items)) dispatched++
    }
    const limits: string[] = []
    if (!policy.draining) {
      for (const item of readyItems(items)) {
        if (this.#isFull(sessionId, policy)) break
        if (busy.has(item.id)) continue
        const previous = assignments.find(({ itemId }) => itemId === item.id)
        const outcome = await this.#take(sessionId, item, previous, items, policy)
        if (outcome === 'started') dispatched++
        else if (outcome !== 'skipped') limits.push(outcome)
      }
    }
    if (dispatched > 0) return { status: 'dispatched', dispatched }
    // Tasks that wait for the person's branch show their own reason.
    if (this.isWorking(sessionId) || open.some(({ isApproved }) => isApproved)) return rest('waiting')
    const isLeft = (await this.#host.readPlan(sessionId)).items.some((item) => isWork(item) && isOpen(item))
    return isLeft ? rest('blocked', limits.join('\n') || undefined) : { status: 'inactive', dispatched: 0 }
  }

  #isFull(sessionId: string, { maxAgents }: UltraPolicy): boolean {
    return (this.#working.get(sessionId)?.size ?? 0) >= maxAgents
  }

  /** Lets go of copies that nobody needs, and of tasks on which nobody works. */
  async #tidy(sessionId: string, assignments: readonly UltraAssignment[], busy: ReadonlySet<string>): Promise<void> {
    const { items } = await this.#host.readPlan(sessionId)
    for (const assignment of assignments) {
      if (busy.has(assignment.itemId) || assignment.worktreePath === undefined) continue
      const item = items.find(({ id }) => id === assignment.itemId)
      if (assignment.status === 'completed') await this.#releaseCopy(assignment)
      else if (!item || !isOpen(item)) await this.#releaseIdleCopy(assignment)
    }
    for (const { id, status, type, note, pinnedFields } of items) {
      if (status !== 'in_progress' || type === 'milestone' || busy.has(id) || pinnedFields?.includes('status')) continue
      const text = note ? `${RETURNED} Previous note: ${note}` : RETURNED
      await this.#host.updateTask(sessionId, id, 'pending', note?.startsWith(RETURNED) ? note : text)
    }
  }

  /** What failed before an agent could give a verdict is tried once more in the next run. */
  async #retryFailures(sessionId: string, assignments: readonly UltraAssignment[], policy: UltraPolicy): Promise<void> {
    const { items } = await this.#host.readPlan(sessionId)
    for (const assignment of assignments) {
      if (!isEarlierFailure(assignment, policy)) continue
      const item = items.find(({ id }) => id === assignment.itemId)
      if (item?.status !== 'blocked' || item.pinnedFields?.includes('status')) continue
      await this.#host.updateTask(sessionId, item.id, 'pending', withoutReason(item, assignment))
    }
  }

  /** Goes on with an assignment on which nobody works. Answers whether an agent has started. */
  async #resume(assignment: UltraAssignment, items: readonly PlanItem[]): Promise<boolean> {
    const item = items.find(({ id }) => id === assignment.itemId)
    const refusal = checkTask(item, assignment)
    if (!item || refusal !== undefined) {
      await this.#block(assignment, refusal ?? TASK_GONE)
      return false
    }
    if (!assignment.isApproved && this.#isInConflict(assignment.sessionId, item, items, false)) return false
    const running: UltraAssignment = {
      ...assignment,
      phase: phaseOf(assignment),
      status: 'running',
      updatedAt: this.#now(),
    }
    await this.#host.persistAssignment(running)
    this.#start(running, item)
    return true
  }

  /**
   * Starts a task that is ready. Answers "started", "skipped" when it has to wait, or why nobody takes it before it
   * changes.
   */
  async #take(
    sessionId: string,
    item: PlanItem,
    previous: UltraAssignment | undefined,
    items: readonly PlanItem[],
    policy: UltraPolicy,
  ): Promise<string> {
    const taskSignature = ultraTaskFingerprint(item)
    const { id: itemId, ownedPaths } = item
    const reopens = countReopens(previous, taskSignature, policy)
    const assignment: UltraAssignment = {
      sessionId,
      assignmentId: `${sessionId}:${itemId}:${String(randomInt(1e8)).padStart(8, '0')}`,
      itemId,
      phase: 'implementation',
      status: 'running',
      taskSignature,
      updatedAt: this.#now(),
      ...(reopens !== undefined && { reopens }),
      ...readCopy(previous),
    }
    const refusal = checkOwnedPaths(ownedPaths)
    if (refusal !== undefined) {
      await this.#block(assignment, refusal)
      return refusal
    }
    if (this.#isInConflict(sessionId, item, items, true)) return 'skipped'
    if (previous?.planBlocked && (reopens ?? 0) > ULTRA_MAX_REOPENS) {
      return `Task "${itemId}" was reopened ${ULTRA_MAX_REOPENS} times without changes.`
    }
    const running = { ...assignment, ...(ownedPaths && { ownedPaths }) }
    await this.#host.persistAssignment(running)
    try {
      const note = previous && withoutReason(item, previous)
      // The reason of the last block would pass for a description of the task.
      if (note !== undefined && note !== (item.note ?? ''))
        await this.#host.updateTask(sessionId, itemId, 'pending', note)
      await this.#host.updateTask(sessionId, itemId, 'in_progress')
    } catch (error) {
      await this.#block(running, formatError(error))
      return formatError(error)
    }
    this.#start(running, item)
    return 'started'
  }

  /** Whether somebody works who may write the same files. Reviews write none, so only new tasks wait for them. */
  #isInConflict(sessionId: string, item: PlanItem, items: readonly PlanItem[], isNew: boolean): boolean {
    return [...(this.#working.get(sessionId)?.values() ?? [])].some((running) => {
      if (!isNew && running.phase !== 'implementation') return false
      return !items.some(({ id }) => id === running.itemId) || overlap(item.ownedPaths, running.ownedPaths)
    })
  }

  #start(assignment: UltraAssignment, item: PlanItem): void {
    const { sessionId, assignmentId } = assignment
    const working = this.#working.get(sessionId) ?? new Map<string, UltraAssignment>()
    this.#working.set(sessionId, working.set(assignmentId, assignment))
    void this.#run(assignment, item).finally(() => {
      working.delete(assignmentId)
      void this.pump(sessionId)
    })
  }

  /** Never rejects. */
  async #run(assignment: UltraAssignment, item: PlanItem): Promise<void> {
    let latest = assignment
    const store = async (change: Partial<UltraAssignment>) => {
      latest = { ...latest, ...change, updatedAt: this.#now() }
      await this.#host.persistAssignment(latest)
      return latest
    }
    try {
      if (!assignment.isApproved) {
        const verdict = await this.#askAgent(assignment, item, store)
        const current = await this.#findItem(latest)
        const refusal = checkTask(current, latest)
        if (refusal !== undefined) await this.#block(latest, refusal)
        else await this.#follow(latest, verdict, store)
        if (!latest.isApproved) return
      }
      await this.#integrate(latest, item, store)
    } catch (error) {
      if (error instanceof Interruption || this.#host.hasEnded(assignment.sessionId)) return
      await this.#block(latest, formatError(error)).catch((failure: unknown) =>
        this.#host.onTaskError(latest.sessionId, latest.itemId, failure),
      )
    }
  }

  async #askAgent(assignment: UltraAssignment, item: PlanItem, store: Store): Promise<UltraVerdict> {
    const { sessionId, phase, implementationSummary, requestedChanges, worktreePath } = assignment
    const context = await this.#host.readPromptContext(sessionId)
    // The plan may have had the reason of the last block in its place when the item was read.
    const described = context.planItems.find(({ id }) => id === item.id) ?? item
    const verdict = await this.#host.dispatch({
      sessionId,
      item,
      assignment,
      phase,
      prompt: buildUltraPrompt(context, described, phase, implementationSummary, requestedChanges),
      prepareCopy: async () => {
        const copy = await this.#host.prepareWorkspace(assignment, item)
        if (phase === 'review' && worktreePath !== undefined && copy?.worktreePath !== worktreePath) {
          throw new Error(`The copy with the work on this task is gone: ${worktreePath}`)
        }
        return copy?.worktreePath === worktreePath
          ? assignment
          : store({ worktreePath: copy?.worktreePath, branch: copy?.branch })
      },
    })
    if (isDispatchResult(verdict) && verdict.phase === phase) return verdict
    throw new Error('The agent has ended without a valid verdict.')
  }

  async #follow(assignment: UltraAssignment, verdict: UltraVerdict, store: Store): Promise<void> {
    const { summary } = verdict
    switch (verdict.status) {
      case 'blocked':
        await this.#block(assignment, verdict.reason, summary)
        return
      case 'ready_for_review':
        await store({ phase: 'review', status: 'awaiting_review', implementationSummary: summary })
        return
      case 'changes_requested':
        await this.#requestChanges(assignment, verdict.reason, store, summary)
        return
      case 'approved':
        // From here on, a restart repeats no review.
        await store({ isApproved: true })
    }
  }

  async #requestChanges(assignment: UltraAssignment, reason: string, store: Store, summary?: string): Promise<void> {
    const rounds = (assignment.rounds ?? 0) + 1
    if (rounds >= MAX_ROUNDS) {
      const text = `The review requested changes ${MAX_ROUNDS} times without converging. The last ones: ${reason}`
      await this.#block({ ...assignment, rounds }, text, summary ?? reason)
      return
    }
    const next = { phase: 'implementation', status: 'awaiting_implementation', isApproved: undefined } as const
    await store({ ...next, rounds, requestedChanges: reason })
  }

  async #integrate(assignment: UltraAssignment, item: PlanItem, store: Store): Promise<void> {
    const { sessionId, itemId } = assignment
    const result = assignment.worktreePath
      ? await this.#host.integrateWorkspace(assignment, item)
      : { status: 'integrated' as const }
    if (result.status === 'conflict') {
      await this.#requestChanges(assignment, result.reason, store)
    } else if (result.status === 'waiting') {
      await store({ status: 'awaiting_review', reason: result.reason })
      this.#retryLater(sessionId)
    } else {
      await this.#host.updateTask(sessionId, itemId, 'done')
      // Others may have waited for this one.
      clearTimeout(this.#retries.get(sessionId))
      this.#retries.delete(sessionId)
      await this.#releaseCopy(await store({ status: 'completed', reason: undefined }))
    }
  }

  #retryLater(sessionId: string): void {
    if (this.#retries.has(sessionId)) return
    const retry = () => {
      this.#retries.delete(sessionId)
      void this.pump(sessionId)
    }
    this.#retries.set(sessionId, setTimeout(retry, RETRY_MS).unref())
  }

  async #findItem({ sessionId, itemId }: UltraAssignment): Promise<PlanItem | undefined> {
    return (await this.#host.readPlan(sessionId)).items.find(({ id }) => id === itemId)
  }

  /** Blocks a task. Work that its copy holds stays there for the next attempt. */
  async #block(assignment: UltraAssignment, text: string, summary?: string): Promise<void> {
    const { sessionId, itemId } = assignment
    const reason = text.trim()
    if (reason === '') throw new Error(`Ultra task "${itemId}" was blocked without a concrete reason.`)
    let blocked: UltraAssignment = { ...assignment, status: 'blocked', reason, summary, updatedAt: this.#now() }
    await this.#host.persistAssignment(blocked)
    blocked = await this.#releaseIdleCopy(blocked)
    const item = await this.#findItem(assignment)
    if (!item || !isOpen(item)) return
    try {
      const note = [withoutMark(reason), withoutReason(item, assignment)].filter(Boolean).join('\n\n')
      await this.#host.updateTask(sessionId, itemId, 'blocked', note)
      await this.#host.persistAssignment({ ...blocked, planBlocked: true })
    } catch (error) {
      const extended = `${reason}; Plan status update failed: ${formatError(error)}`
      await this.#host.persistAssignment({ ...blocked, reason: extended })
    }
  }

  /** Removes the copy of an assignment unless it holds work. Answers the assignment as it is then. */
  async #releaseIdleCopy(assignment: UltraAssignment): Promise<UltraAssignment> {
    if (assignment.worktreePath === undefined) return assignment
    try {
      if (await this.#host.workspaceHasWork(assignment)) return assignment
    } catch (error) {
      this.#host.onTaskError(assignment.sessionId, assignment.itemId, error)
      return assignment
    }
    return this.#releaseCopy(assignment)
  }

  async #releaseCopy(assignment: UltraAssignment): Promise<UltraAssignment> {
    if (assignment.worktreePath === undefined) return assignment
    try {
      await this.#host.releaseWorkspace(assignment)
    } catch (error) {
      this.#host.onTaskError(assignment.sessionId, assignment.itemId, error)
      return assignment
    }
    const released = { ...assignment, worktreePath: undefined, branch: undefined, updatedAt: this.#now() }
    await this.#host.persistAssignment(released)
    return released
  }
}

function rest(status: 'blocked' | 'waiting', reason?: string): PumpResult {
  return { status, dispatched: 0, ...(reason !== undefined && { reason }) }
}

type Store = (change: Partial<UltraAssignment>) => Promise<UltraAssignment>

function checkAssignments(sessionId: string, assignments: readonly UltraAssignment[]): readonly UltraAssignment[] {
  const open = assignments.filter(isOpenAssignment).map(({ itemId }) => itemId)
  const isSound =
    assignments.every((one) => one.sessionId === sessionId && one.assignmentId !== '' && one.itemId !== '') &&
    new Set(assignments.map(({ assignmentId }) => assignmentId)).size === assignments.length &&
    new Set(open).size === open.length
  if (isSound) return assignments
  throw refuseAssignments(sessionId)
}

/** Why nobody may go on with a task as it was assigned. */
function checkTask(item: PlanItem | undefined, { taskSignature, isApproved }: UltraAssignment): string | undefined {
  if (!item) return TASK_GONE
  if (item.status === 'dropped') return 'Task was dropped; its assignment cannot be resumed.'
  // The integration of this task may have been killed after it had marked the task as done.
  if (item.status === 'done' && !isApproved) return 'Task was completed by somebody else.'
  const refusal = checkOwnedPaths(item.ownedPaths)
  if (refusal !== undefined || ultraTaskFingerprint(item) === taskSignature) return refusal
  return 'Task definition or owned paths changed after the assignment was created; regenerate the assignment.'
}

function phaseOf({ status, phase }: UltraAssignment): UltraPhase {
  if (status === 'awaiting_review') return 'review'
  return status === 'awaiting_implementation' ? 'implementation' : phase
}

function isEarlier({ updatedAt }: UltraAssignment, { runStartedAt }: UltraPolicy): boolean {
  return runStartedAt !== undefined && updatedAt < runStartedAt
}

function isEarlierFailure(assignment: UltraAssignment, policy: UltraPolicy): boolean {
  return hasFailed(assignment) && isEarlier(assignment, policy)
}

/** How often the task was opened again in this run after it was blocked. A changed task begins anew. */
function countReopens(
  previous: UltraAssignment | undefined,
  taskSignature: string,
  policy: UltraPolicy,
): number | undefined {
  if (previous?.taskSignature !== taskSignature) return undefined
  if (!previous.planBlocked || isEarlierFailure(previous, policy)) return previous.reopens
  return isEarlier(previous, policy) ? 1 : (previous.reopens ?? 0) + 1
}
