import { planChannels, type PlanEdit, type PlanState } from '@loomdesk/ipc/areas/plan'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { isOpen, isWork } from '../../shared/plans/planGraph.ts'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import type { PermissionGate } from '../permissions/index.ts'
import type { ConfiguredAgent } from '../profiles/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { PlanContinuation, readAuto } from './planContinuation.ts'
import { reopenTasks } from './planHistory.ts'
import { createPlanModeTools } from './planMode.ts'
import { PlanNotes } from './planNotes.ts'
import type { PlanExecution } from './planExecutions.ts'
import { PlanStore, type PlanStoreNeeds } from './planStore.ts'
import { createPlanTools } from './planTools.ts'
import { PlanViews } from './planViews.ts'
import { PlanWork } from './planWork.ts'
import type { SharedPlan, SharedPlans } from './sharedPlans.ts'
import { sweepPlans } from './sweepPlans.ts'
import { validateAttachmentOps } from './validateAttachments.ts'

interface Needs extends ServiceBase {
  sessions: Pick<
    SessionManager,
    'activity' | 'changes' | 'delivery' | 'engine' | 'engines' | 'resolveFolder' | 'startup' | 'store' | 'turnLog'
  >
  providers: Pick<ProviderStore, 'connect' | 'resolveModelCapabilities'>
  permissions: Pick<PermissionGate, 'requirePermission'>
  approvals: Pick<ApprovalGate, 'approve'>
  /** The profiles that a session's agent can call. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
  onTasksDone?: PlanStoreNeeds['onTasksDone']
  /** Has other agents go on with the plan of a session that wants it so. */
  coordinate?(sessionId: string): boolean
  checkEdits?(sessionId: string, edits: readonly PlanEdit[]): void
  /** Who does which task there. */
  listAssignments?(sessionId: string): PlanAssignment[]
  /** Where there are projects. */
  getSharedPlans?(): SharedPlans
}

interface PlanRequest {
  sessionId: string
  projectId?: string | undefined
}

/** Opens the plans that agents and people keep together. */
export function openPlans(needs: Needs) {
  const { sessions, permissions, onEvent } = needs
  const getSharedPlans = () => {
    const sharedPlans = needs.getSharedPlans?.()
    if (sharedPlans) return sharedPlans
    throw new Error('Plan access requires the project service.')
  }
  const store = new PlanStore({
    ...needs,
    keepChange: async (key, revision, before) => needs.getSharedPlans?.().keepChange(key, revision, before),
  })
  const own = { ...needs, store, readAuto: (sessionId: string) => readAuto(sessions, sessionId) }
  const views = new PlanViews(own)
  const notes = new PlanNotes({ ...own, views })
  const continuation = new PlanContinuation({ ...needs, store, views })
  const work = new PlanWork({ ...needs, store, views })
  const hasNews = (sessionId: string) =>
    (sessions.store.rawRecord(sessionId)?.pendingBackgroundCompletions ?? []).length > 0
  const stopFollowing = onEvent((event) => {
    if (event.kind === 'task-metrics') work.followAgent(event.payload)
    // The summary names the news that wait. They come by themselves, and go with a turn.
    if (event.kind === 'log' && event.payload.source === 'background-job') views.announceSoon(event.sessionId)
    if (event.kind === 'session-turn' && hasNews(event.sessionId)) views.announceSoon(event.sessionId)
    // The process that runs the session tells only its own windows about the plan.
    if (event.kind === 'session-state' && sessions.engines.isElsewhere(event.sessionId)) {
      views.announceSoon(event.sessionId)
    }
  })

  /** Nothing where the plan is the session's own. */
  const findSharedPlan = ({ sessionId, projectId }: PlanRequest): SharedPlan | undefined => {
    const record = sessions.store.rawRecord(sessionId)
    if (projectId === undefined) return views.getSharedPlan(sessions.store.requireRecord(sessionId).id)
    if (record && record.projectId !== projectId) throw new Error('Plan access crossed project boundary.')
    return record ? views.getSharedPlan(sessionId) : { projectId, planId: sessionId }
  }

  /** The service is asked only when the project is named. */
  const openPlan = async (request: PlanRequest) => {
    const shared = findSharedPlan(request)
    if (shared && request.projectId !== undefined) await getSharedPlans().open(shared)
    return shared
  }

  const checkAttachments = async ({ sessionId, projectId }: PlanRequest, edits: PlanEdit[]) => {
    if (!edits.some(({ attachments }) => attachments)) return edits
    const folder =
      projectId !== undefined && !sessions.store.rawRecord(sessionId)
        ? await getSharedPlans().readFolder(projectId)
        : sessions.resolveFolder(sessionId)
    if (!folder) throw new Error('Select a project folder before attaching files.')
    return validateAttachmentOps(folder, edits)
  }

  /** Lets the agents know that work on the plan. */
  const followEdit = (sessionId: string) => {
    const { currentRevision } = store.getPlan(views.getKey(sessionId))
    for (const id of views.listSessions(sessionId)) notes.markEdited(id, currentRevision)
    return views.announce(sessionId)
  }

  const listLivePlans = () => {
    sessions.store.refreshSessionsFromDisk(true)
    const own = sessions.store.records().flatMap(({ id, planId = id }) => [id, planId])
    return own.length > 0 ? [...own, ...getSharedPlans().listPlans()] : []
  }

  const sessionModule: SessionModule = {
    turnOrder: 2,
    tools() {
      const family = createPlanTools({
        store,
        views,
        checkEdits: needs.checkEdits,
        requireReservation: (plan) => getSharedPlans().requireReservation(plan),
      })
      return { ...family, tools: [...family.tools, ...createPlanModeTools({ ...needs, store, views })] }
    },
    readNotes(sessionId, isFromPerson) {
      work.followTurnBegin(sessionId)
      return notes.read(sessionId, isFromPerson)
    },
    async aroundSend({ sessionId, label }, deliver) {
      await deliver()
      if (label === undefined) continuation.followMessage(sessionId)
    },
    async onUse(sessionId, use, turns) {
      if (sessions.store.rawRecord(sessionId)?.ultraMode) {
        // Whoever coordinates the agents notes what each task has used. The session's own turns do none of them.
        if (turns > 0) work.forget(sessionId)
        return
      }
      const usage = await work.followUse(sessionId, use, turns)
      if (usage) continuation.followUse(sessionId, usage)
    },
    async onConversationCut(sessionId, _messages, since) {
      // Finished tasks of a shared plan have been published to others, so they stay done.
      if (views.getSharedPlan(sessionId)) return
      const edits = reopenTasks(store.getRevisions(sessionId), since)
      if (edits.length === 0) return
      await store.update(sessionId, () => edits)
      const reopened = edits.map(({ id }) => id)
      work.followEdit(sessionId, reopened)
      views.announceSoon(sessionId)
    },
    onEngineReleased(sessionId) {
      work.forget(sessionId)
      notes.forget(sessionId)
    },
    onTurnCut: (sessionId) => continuation.endStop(sessionId),
    onTurnAtRest: (sessionId, turn) => continuation.followTurnEnd(sessionId, turn),
    onTurnRefused: (sessionId, error) => continuation.fail(sessionId, error),
    beforeStop: (sessionId) => void continuation.pause(sessionId),
    close(sessionId, reason) {
      // A turn that was stopped before it had begun has no end of its own.
      if (reason === 'stopped') continuation.endStop(sessionId)
    },
    removal: {
      name: 'plan',
      // The plan of a project outlives the sessions that work on it.
      listTargets: ({ id, planId }) => (planId === undefined ? [id] : []),
      async remove(sessionIds) {
        for (const id of sessionIds) await store.deletePlan(id)
      },
    },
  }
  return {
    store,
    goOn: (sessionId: string) => continuation.goOn(sessionId),
    /** Lets the plan go on by itself until something stops it. */
    begin: (sessionId: string) => void continuation.setMode(sessionId, { mode: 'auto' }),
    /** Stops the plan, and shows why it could not go on. */
    fail: (sessionId: string, error: unknown) => continuation.fail(sessionId, error),
    /** Stops the plan until the person raises the limit. */
    stopAtLimit: (sessionId: string) => continuation.stopAtLimit(sessionId),
    /** The sessions that work on the same plan. */
    listSessions: (sessionId: string) => views.listSessions(sessionId),
    announceSoon: (sessionId: string) => views.announceSoon(sessionId),
    readAuto: own.readAuto,
    requireStart: (sessionId: string) => continuation.requireStart(sessionId),
    /** The plan on which a session works. */
    getPlan: (sessionId: string) => store.getPlan(views.getKey(sessionId)),
    /** Changes it beside the session's agent. What the edits throw is thrown, and nothing changes. */
    async change(...[sessionId, edits, reason]: Parameters<PlanStore['update']>): Promise<PlanState> {
      const shared = views.getSharedPlan(sessionId)
      if (shared) await getSharedPlans().requireReservation(shared)
      const { summary } = await store.update(views.getKey(sessionId), edits, reason)
      followEdit(sessionId)
      return summary
    },
    async recordExecution(sessionId: string, execution: PlanExecution): Promise<void> {
      await store.recordExecution(views.getKey(sessionId), [execution])
      views.announceSoon(sessionId)
    },
    /** Call it when others have changed a project's plan. */
    followEdit,
    /** Whether the session had tasks and none is left. A plan that cannot be read is not done. */
    isDone(sessionId: string): boolean {
      try {
        const tasks = store.getPlan(views.getKey(sessionId)).items.filter(isWork)
        return tasks.length > 0 && !tasks.some(isOpen)
      } catch (error) {
        needs.log.warn({ err: error, sessionId }, 'Nobody knows whether a plan is done')
        return false
      }
    },
    sessionModule,
    channels: serve(planChannels, {
      async 'session:planGet'({ executionSessionId, ...request }) {
        await openPlan(request)
        const { sessionId } = request
        if (executionSessionId === undefined) return views.read(sessionId)
        if (views.getKey(executionSessionId) === views.getKey(sessionId)) return views.read(executionSessionId)
        throw new Error(`Session ${executionSessionId} works on another plan.`)
      },
      async 'session:planUserEdit'({ ops, reason, ...request }) {
        const { sessionId } = request
        const shared = await openPlan(request)
        if (ops.some(({ agent }) => agent !== undefined)) {
          await permissions.requirePermission('project:assign-agent', sessionId)
        }
        if (shared) await getSharedPlans().reserve(shared)
        await store.userEdit(views.getKey(sessionId), await checkAttachments(request, ops), reason)
        const edited = ops.map(({ id }) => id)
        for (const id of views.listSessions(sessionId)) {
          work.followEdit(id, edited)
          if (sessions.store.rawRecord(id)?.ultraMode) continuation.goOn(id)
        }
        return followEdit(sessionId)
      },
      async 'session:planRevisions'(request) {
        await openPlan(request)
        return [...store.getRevisions(views.getKey(request.sessionId))]
      },
      async 'session:planStartAnew'(request) {
        const shared = findSharedPlan(request)
        await store.startAnew(views.getKey(request.sessionId))
        if (shared) await getSharedPlans().refresh(shared)
        return views.announce(request.sessionId)
      },
      'session:planSetAuto': ({ sessionId, ...choice }) => continuation.setMode(sessionId, choice),
      'session:planSetMaxCycles': ({ sessionId, maxCycles }) => continuation.setMaxCycles(sessionId, maxCycles),
      'session:planContinueNow': ({ sessionId }) => continuation.continueNow(sessionId),
      'session:planSoftStop': ({ sessionId }) => continuation.pause(sessionId),
      'session:setPlanEscalation': ({ sessionId, enabled }) =>
        sessions.changes.set(sessionId, { planEscalation: enabled }),
      'session:planGoalCommand'(command) {
        const { sessionId, action } = command
        if (command.action === 'start') return continuation.startGoal(sessionId, command.condition)
        if (command.action === 'edit') return continuation.editGoal(sessionId, command.condition)
        if (action === 'pause') return continuation.pause(sessionId)
        if (action === 'clear') return continuation.clearGoal(sessionId)
        return continuation.setMode(sessionId, { mode: 'auto' })
      },
    }),
    async start() {
      await continuation.start()
      await sweepPlans({ ...needs, store, listLivePlans })
    },
    dispose() {
      stopFollowing()
      views.dispose()
    },
  }
}
