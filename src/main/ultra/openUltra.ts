/*
 * Connects the coordinator that gives out the tasks of a plan with sessions, plans, agents and
 * working copies. `coordinate` starts it for a session: `goOn` wakes the session and pumps the
 * coordinator, which reads the plan and policy through `host`, stores assignments and has
 * `taskAgents` do the work. When a pump settles, `report` may start a turn of the session's own
 * agent. The state they share is the session record, with its assignments and its mode, and the
 * plan. Changes of the mode go through `ultraSwitch`, which applies pending ones at the start and
 * end of turns.
 */
import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { parseSubSessionId } from '@loomdesk/engine-shared'
import { localizedError, withoutMark } from '@loomdesk/ipc'
import { globalInstructions } from '@loomdesk/ipc/areas/instructions'
import type { PlanAuto, PlanEdit, PlanItem } from '@loomdesk/ipc/areas/plan'
import { agentsUseWorktrees, type PlanAssignment, ultraChannels } from '@loomdesk/ipc/areas/ultra'
import { ULTRA_REPORT } from '../../shared/plans/continuation.ts'
import { isOpen, isWork } from '../../shared/plans/planGraph.ts'
import { sessionPlanCostSummary } from '../../shared/plans/sessionPlanCost.ts'
import type { openAgents } from '../agents/index.ts'
import type { OpenFolder } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import { type openPlans, renderPlanDigest } from '../plans/index.ts'
import type { World } from '../world/index.ts'
import { hasReachedSpendLimit, type SessionModule, type SessionRecord } from '../sessions/index.ts'
import type { openWorktrees } from '../worktrees/index.ts'
import { checkPlanEdits } from './checkPlanEdits.ts'
import { normalizeOwnedPaths } from './ownedPaths.ts'
import { TaskAgents } from './taskAgents.ts'
import { TaskWorkspaces } from './taskWorkspaces.ts'
import {
  describeAssignment,
  findOrphanCopy,
  isOpenAssignment,
  refuseAssignments,
  UltraAssignmentSchema,
  ultraTaskFingerprint,
} from './ultraAssignment.ts'
import { type PumpResult, type UltraHost, UltraPlanCoordinator } from './ultraPlanCoordinator.ts'
import { writeUltraRules } from './ultraRules.ts'
import { UltraSwitch } from './ultraSwitch.ts'

interface Needs extends World {
  agents: Pick<ReturnType<typeof openAgents>, 'runAgent'>
  plans: Pick<
    ReturnType<typeof openPlans>,
    | 'announceSoon'
    | 'begin'
    | 'change'
    | 'fail'
    | 'getPlan'
    | 'goOn'
    | 'listSessions'
    | 'readAuto'
    | 'recordExecution'
    | 'requireStart'
    | 'stopAtLimit'
  >
  copies: ReturnType<typeof openWorktrees>['taskCopies']
  /** What a project says to every agent that works there. */
  readProjectText(folder: string): string
}

/** The most agents that are started at once. The engine has a limit of its own, and lets the others wait. */
const ULTRA_DISPATCH_MAX = 64

/**
 * These follow the project's and the person's own rules in each prompt context.
 */
const CONSTRAINTS = [
  'Follow the project instructions and the permissions and authorizations of the session.',
  'A missing permission or essential datum blocks only this task. Record what is missing. Never invent a fallback model, success or verification.',
]

/** Opens what has several agents do the tasks of a plan. */
export function openUltra(needs: Needs) {
  const { config, copies, listAgents, log, now, plans, providers, sessions } = needs
  const findRecord = (sessionId: string) => sessions.store.rawRecord(sessionId)
  // Also true while the application is ending, so that late results start nothing new.
  const hasEnded = (sessionId: string) => sessions.startup.isEnding || !findRecord(sessionId)
  /**
   * The assignments that can be read. Those of another version must not keep anybody from the plan, or agents from its
   * files.
   */
  const listReadable = (sessionId: string) =>
    (findRecord(sessionId)?.ultraAssignments ?? []).flatMap((one) => UltraAssignmentSchema.safeParse(one).data ?? [])
  // The strict counterpart of `listReadable`: with three stored and two readable it throws.
  // Whoever writes the list back needs this, because the unreadable one would otherwise be lost.
  const readAssignments = (sessionId: string) => {
    const assignments = listReadable(sessionId)
    if (assignments.length === (findRecord(sessionId)?.ultraAssignments ?? []).length) return assignments
    throw refuseAssignments(sessionId)
  }
  // Paths are normalized on each read, so that the coordinator and the fingerprint check in
  // `updateTask` see the same form.
  const readItems = (sessionId: string) => {
    const { workspaceRoot } = sessions.store.requireRecord(sessionId)
    return plans.getPlan(sessionId).items.map((item) => normalizeOwnedPaths(item, workspaceRoot))
  }

  // Covers a stop by the user, an archived session and paused background work, but not a plan that
  // simply does not run by itself. `isPaused` adds that.
  const isStopped = (sessionId: string) => {
    const { archived, backgroundCompletionsPaused } = sessions.store.requireRecord(sessionId)
    const { stopping, lastStopReason } = plans.readAuto(sessionId)
    return stopping || lastStopReason === 'user_stop' || archived || backgroundCompletionsPaused === true
  }
  const isPaused = (sessionId: string) => plans.readAuto(sessionId).mode !== 'auto' || isStopped(sessionId)

  /** Whether the session's own turn has failed since the plan began. The same failure would meet all tasks. */
  const hasFailedSince = ({ id, state }: SessionRecord, startedAt: number) =>
    state === 'error' && (sessions.turnLog.read(id).at(-1)?.endedAt ?? 0) >= startedAt

  // The order matters: the task agents work in the copies that `workspaces` prepares.
  const workspaces = new TaskWorkspaces({ ...needs, readAssignments })
  const taskAgents = new TaskAgents({ ...needs, workspaces, hasEnded, isPaused })
  // The coordinator reaches sessions, plans and files only through this object.
  const host: UltraHost = {
    readPlan: async (sessionId) => ({ items: readItems(sessionId) }),
    async readPolicy(sessionId) {
      const record = findRecord(sessionId)
      const { activity, engines, startup } = sessions
      // The fields below test `active` first, so that a missing record or a plan without a start
      // is never asked for.
      const active = record?.ultraMode === true && !startup.isEnding
      // `draining` needs an explicit false; an undefined `ultraModePendiente` does not count.
      // Tasks are given out only with a started engine, outside of plan mode, and while the
      // session has no turn of its own and none has failed since the start.
      return {
        active,
        draining: record?.ultraModePendiente === false,
        paused: active && isPaused(sessionId),
        dispatchAllowed:
          active &&
          engines.isStarted(sessionId) &&
          !activity.hasTurn(sessionId) &&
          record.mode !== 'plan' &&
          !hasFailedSince(record, plans.requireStart(sessionId)),
        maxAgents: ULTRA_DISPATCH_MAX,
        budgetAllowed: active && hasBudget(record, plans.readAuto(sessionId), readItems(sessionId), now()),
        runStartedAt: active ? plans.requireStart(sessionId) : undefined,
      }
    },
    readAssignments: async (sessionId) => readAssignments(sessionId),
    async readPromptContext(sessionId) {
      const { title, projectPath } = sessions.store.requireRecord(sessionId)
      const plan = plans.getPlan(sessionId)
      // Blank texts are dropped below, so a project without instructions adds no empty rule.
      const rules = [needs.readProjectText(projectPath), config.get(globalInstructions)]
      return {
        sessionSummary: title,
        planDigest: renderPlanDigest(plan, { fullPlanHint: false }),
        planItems: plan.items,
        constraints: [...rules.map((text) => text.trim()).filter((text) => text !== ''), ...CONSTRAINTS],
      }
    },
    async persistAssignment(assignment) {
      const { sessionId, itemId } = assignment
      const record = sessions.store.requireRecord(sessionId)
      // Read strictly before anything is written: a list that cannot be read in full stops the
      // update here.
      const known = readAssignments(sessionId)
      // Has to be looked up before the update, which replaces the former assignment of this task
      // and with it the only note of its copy.
      const orphan = findOrphanCopy(
        known.find((one) => one.itemId === itemId),
        assignment,
      )
      // Keeps one assignment for each task, the newest at the end.
      sessions.store.update(sessionId, () => ({
        ultraAssignments: [...known.filter((one) => one.itemId !== itemId), assignment],
      }))
      plans.announceSoon(sessionId)
      if (!orphan || !existsSync(orphan.worktreePath)) return
      // Not awaited, as the new assignment is stored already. A failure leaves the old copy behind
      // and is only logged.
      workspaces
        .releaseOrphan(record, orphan)
        .catch((error: unknown) =>
          log.warn({ err: error, branch: orphan.branch }, 'ultra: no se pudo liberar la copia'),
        )
    },
    async updateTask(sessionId, itemId, status, note) {
      const isDone = status === 'done'
      const findAssignment = () => readAssignments(sessionId).find((one) => one.itemId === itemId)
      // Recorded before the change, so that a task is not shown as done without the one who did
      // it.
      if (isDone) await taskAgents.recordDoer(sessionId, itemId, findAssignment()?.assignmentId)
      const { items } = await plans.change(
        sessionId,
        () => {
          // Read inside the callback, and not before it, so that the check applies to the plan as
          // it is when the change is made.
          const item = readItems(sessionId).find(({ id }) => id === itemId)
          const signature = findAssignment()?.taskSignature
          // The signature belongs to the task that was given out. If the task has been edited or
          // removed since, the review was of something else, and it must not become done.
          if (isDone && (!item || ultraTaskFingerprint(item) !== signature)) {
            throw new Error(`Task "${itemId}" changed after review; it cannot be completed.`)
          }
          // A note is passed on only with `blocked` or `pending`. For other states it is dropped.
          const hasNote = note !== undefined && (status === 'blocked' || status === 'pending')
          const startedAt = status === 'in_progress' ? { startedAt: now() } : {}
          return [{ op: 'update', id: itemId, status, ...startedAt, ...(hasNote && { note }) }]
        },
        isDone ? 'Ultradesk independently reviewed completion' : 'Ultradesk execution and independent review',
      )
      // The change can go through without the status taking hold, so the result is compared with
      // what was asked.
      if (items.find(({ id }) => id === itemId)?.status === status) return
      throw new Error(`Ultra task "${itemId}" status is pinned; its execution state cannot be updated.`)
    },
    dispatch: (order) => taskAgents.run(order),
    hasEnded,
    onSettled: report,
    onError: (sessionId, error) => log.error({ err: error, sessionId }, 'The tasks of a plan could not be given out'),
    onTaskError: (sessionId, itemId, error) =>
      log.error({ err: error, sessionId, itemId }, 'A task of a plan has left something behind'),
    prepareWorkspace: (assignment) => workspaces.prepare(assignment),
    integrateWorkspace: (assignment, { title }) => workspaces.integrate(assignment, title),
    workspaceHasWork: (assignment) => workspaces.hasWork(assignment),
    releaseWorkspace: (assignment) => workspaces.release(assignment),
  }
  const coordinator = new UltraPlanCoordinator(host, now)
  const ultraSwitch = new UltraSwitch({
    sessions,
    // A paused session is not finishing, even with open assignments. Unreadable assignments are
    // left out and do not make this throw.
    isFinishing: (sessionId) => !isPaused(sessionId) && listReadable(sessionId).some(isOpenAssignment),
    goOn: (sessionId) => plans.goOn(sessionId),
  })

  /** Tells the session's agent once nothing is left that the others could do: each time is a paid turn. */
  async function report(sessionId: string, { status, reason }: PumpResult): Promise<void> {
    if (hasEnded(sessionId)) return
    // An agent that was stopped has changed nothing else.
    plans.announceSoon(sessionId)
    // Comes before the record is read, so that the checks below see the mode after the switch.
    if (ultraSwitch.applyPending(sessionId)) plans.goOn(sessionId)
    const record = findRecord(sessionId)
    if (!record?.ultraMode || (status !== 'blocked' && status !== 'inactive') || isPaused(sessionId)) return
    const tasks = plans.getPlan(sessionId).items.filter(isWork)
    // While agents still work, the states are about to change, so the report waits for a later
    // pump.
    if (tasks.length === 0 || coordinator.isWorking(sessionId)) return
    if (!hasBudget(record, plans.readAuto(sessionId), tasks, now())) {
      // A turn would go beyond it as well.
      plans.stopAtLimit(sessionId)
      return
    }
    const states = tasks.map(({ id, title, status: state }) => `- [${state}] ${id}: ${title}`)
    // Stands for the outcome and the state, id and title of each task. A second pump that ends
    // with `- [blocked] a: Parser` gives the same hash and no new turn; once `a` is pending, the
    // hash differs.
    const ultraReportedRevision = hash('sha256', [status, ...states].join('\n'))
    if (record.ultraReportedRevision === ultraReportedRevision) return
    // Stored before the turn starts, so that a pump that settles in the meantime does not report
    // the same thing again.
    sessions.store.update(sessionId, () => ({ ultraReportedRevision }))
    // An open task means that the plan is stuck. Otherwise all parts are done, and what is left to
    // test is how they fit together.
    const request = tasks.some(isOpen)
      ? 'What is left is blocked. Read the reasons in the plan, and change what keeps the tasks from being done, or ask the user.'
      : 'Each task was reviewed by itself. Test now whether all of them work together, and add tasks for what does not.'
    const prompt = [
      `${ULTRA_REPORT}${status === 'blocked' ? 'the plan is blocked' : 'all tasks are done'}.`,
      reason && withoutMark(reason),
      ...states,
      request,
    ]
    try {
      await sessions.delivery.startTurn(sessionId, {
        prompt: prompt.filter((line) => line !== undefined).join('\n'),
        label: 'plans.agentsEnded',
      })
    } catch (error) {
      // The agent has not heard the report, so the mark is taken back and the next pump may try
      // again.
      sessions.store.update(sessionId, () => ({ ultraReportedRevision: undefined }))
      log.error({ err: error, sessionId }, 'Ultradesk coordination turn failed')
    }
  }

  /** Fails while the agents of another session work on the same plan, as both would do the same tasks. */
  function refuseSharedPlan(sessionId: string): void {
    // The session itself is left out, as are those whose own agent does the tasks.
    const others = plans.listSessions(sessionId).filter((id) => id !== sessionId && findRecord(id)?.ultraMode)
    // A paused session does not stand in the way, since its agents get no new tasks.
    const worker = others.find((id) => !isPaused(id))
    if (worker === undefined) return
    const { title } = sessions.store.requireRecord(worker)
    const message = `The agents of "${title}" work on this plan already. Pause it there first.`
    throw localizedError(message, 'ultraRefusal.sharedPlan', { title })
  }

  /** Goes on with the plan of a session. Only the process that has the session gives out its tasks. */
  async function goOn(sessionId: string): Promise<void> {
    // Leaves quietly in both cases, so `coordinate` records no failure for them.
    if (sessions.engines.isElsewhere(sessionId) || sessions.startup.isEnding) return
    // Comes before `allow`, so that a refused session lets no agents start.
    refuseSharedPlan(sessionId)
    taskAgents.allow(sessionId)
    // The policy gives out tasks only with a started engine, so the session is woken before the
    // pump. With a turn under way this is not needed, and the policy holds the tasks back
    // meanwhile.
    if (!sessions.activity.hasTurn(sessionId)) await sessions.delivery.wake(sessionId)
    await coordinator.pump(sessionId)
  }

  const stopAgents = (sessionId: string) => taskAgents.stop(sessionId)
  const sessionModule: SessionModule = {
    takeCommand(sessionId, text) {
      // The command must stand first and end at a space or the end of the text, in any case of
      // letters. `/UltraDesk fix it` switches the mode on and passes on `fix it`; `/ultradesks` is
      // left alone as ordinary text.
      const [command] = /^\s*\/ultradesk(?!\S)/i.exec(text) ?? []
      if (command === undefined) return undefined
      return ultraSwitch.setUltraMode(sessionId, true).then(() => text.slice(command.length).trimStart())
    },
    onModeChanged(sessionId, previous) {
      const { ultraMode } = sessions.store.get(sessionId) ?? {}
      // Tasks are held back in plan mode, so leaving it begins the plan. `isStopped` is asked and
      // not `isPaused`, as the latter would also refuse a plan that is not in `auto` yet.
      if (previous === 'plan' && ultraMode && !isStopped(sessionId)) plans.begin(sessionId)
    },
    extensions: (sessionId) => [
      {
        name: 'ultra',
        setup(api, { session }) {
          const isSubAgent = parseSubSessionId(session?.sessionId ?? '') !== null
          // A function, so that the mode and the agents are looked up whenever the rule is read.
          // Sub-agents get an empty text, as they do one task and coordinate nobody.
          const content = () =>
            findRecord(sessionId)?.ultraMode && !isSubAgent ? writeUltraRules(listAgents(sessionId)) : ''
          api.registerRule({ id: 'ultra', content })
        },
      },
    ],
    // A switch that had to wait is applied at both ends of a turn, here before it begins.
    preflight: ({ sessionId }) => void ultraSwitch.applyPending(sessionId),
    onTurnAtRest: (sessionId) => void ultraSwitch.applyPending(sessionId),
    isBusy: (sessionId) => coordinator.isWorking(sessionId),
    beforeStop: stopAgents,
    close: stopAgents,
  }
  // The parts of the application get their share from here. `opens` lists the copies of open
  // assignments as writable folders for all sessions with the same workspace root.
  return {
    settings: [agentsUseWorktrees],
    sessionModule,
    /** The session's own agent may work in all copies, and every other one in its own alone. */
    opens: (_projectPath: string, workspaceRoot: string): OpenFolder[] =>
      sessions.store
        .records()
        .filter((record) => record.workspaceRoot === workspaceRoot && record.ultraAssignments?.length)
        .flatMap(({ id }) => listReadable(id).filter(isOpenAssignment))
        .flatMap(({ worktreePath }) => (worktreePath === undefined ? [] : { path: worktreePath, isWritable: true })),
    channels: serve(ultraChannels, {
      'session:setUltraMode': ({ sessionId, enabled }) => ultraSwitch.setUltraMode(sessionId, enabled),
      'session:setRaridAzevu': ({ sessionId, enabled }) => ultraSwitch.setRaridAzevu(sessionId, enabled),
      'ultra:canUseCopies': () => copies.canIntegrate(),
    }),
    /** Answers false where the session's own agent does the tasks. */
    coordinate(sessionId: string): boolean {
      // The application may have been closed before that was due.
      ultraSwitch.applyPending(sessionId)
      // Read after the pending switch, which may just have changed the mode.
      if (!findRecord(sessionId)?.ultraMode) return false
      // Not awaited: the caller learns at once that the agents take over, and a later failure is
      // written into the plan.
      goOn(sessionId).catch((error: unknown) => {
        // Another process may have taken the session over just now.
        if (!sessions.engines.isElsewhere(sessionId)) plans.fail(sessionId, error)
      })
      return true
    },
    /** Who does which task of the plan. */
    listAssignments(sessionId: string): PlanAssignment[] {
      // Another process knows its agents itself. After a stop, they are still stored as running.
      const isElsewhere = findRecord(sessionId)?.agentsAtWork && sessions.engines.isElsewhere(sessionId)
      return listReadable(sessionId).map((assignment) => {
        const { assignmentId, status } = assignment
        // For a session in another process, the stored status is all there is to go by. Here the
        // coordinator knows better, as a stored `running` may be left over from a stop.
        const isWorking = isElsewhere ? status === 'running' : coordinator.isWorking(sessionId, assignmentId)
        return describeAssignment(assignment, isWorking)
      })
    },
    /** Throws for what the session's own agent may not write into the plan. */
    checkEdits(sessionId: string, edits: readonly PlanEdit[]): void {
      // Without the mode, the session's own agent does the tasks, and these rules do not apply.
      if (!findRecord(sessionId)?.ultraMode) return
      const profiles = listAgents(sessionId).map(({ name }) => name)
      checkPlanEdits(edits, profiles, providers.listModelOptions())
    },
    dispose: () => coordinator.dispose(),
  }
}

/** Whether the plan may go on by itself, as far as the person's limits are concerned. */
function hasBudget(record: SessionRecord, auto: PlanAuto, items: readonly PlanItem[], now: number): boolean {
  // A plan without a start counts as begun just now, so no minutes are used up.
  const { maxMinutes, maxTokens, maxCostUsd, maxCycles, cycle, startedAt = now } = auto
  const { spentUsd, spendLimitUsd, ultraUnpricedUsage } = record
  // Usage without a price is missing from the sum. With a limit in money nobody could tell whether
  // it is reached, so the plan stops.
  if (ultraUnpricedUsage && (maxCostUsd > 0 || spendLimitUsd)) return false
  const { totalInputTokens, totalOutputTokens } = sessionPlanCostSummary(items)
  // Each pair is a limit and what is used of it. A limit of 0 means none. With `maxMinutes` 30 and
  // a start 1,800,000 ms ago, 30 of 30 are used and the plan stops, as reaching a limit is enough.
  const spent = [
    [maxMinutes, (now - startedAt) / 60_000],
    [maxTokens, totalInputTokens + totalOutputTokens],
    [maxCostUsd, spentUsd],
    [maxCycles, cycle],
  ] as const
  return !hasReachedSpendLimit(record) && !spent.some(([limit, used]) => limit > 0 && used >= limit)
}
