import { planChannels, type PlanEdit, type PlanState } from '@loomdesk/ipc/areas/plan'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import type { PermissionGate } from '../permissions/index.ts'
import type { ConfiguredAgent } from '../profiles/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { PlanContinuation, readAuto } from './planContinuation.ts'
import { createPlanModeTools } from './planMode.ts'
import { PlanStore, type PlanStoreNeeds } from './planStore.ts'
import { createPlanTools } from './planTools.ts'
import { PlanViews } from './planViews.ts'
import { PlanWork } from './planWork.ts'
import { renderPlanForModel } from './renderPlan.ts'
import { validateAttachmentOps } from './validateAttachments.ts'

interface Needs extends ServiceBase {
  sessions: Pick<SessionManager, 'activity' | 'changes' | 'delivery' | 'resolveFolder' | 'startup' | 'store'>
  providers: Pick<ProviderStore, 'connect' | 'resolveModelCapabilities'>
  permissions: Pick<PermissionGate, 'requirePermission'>
  approvals: Pick<ApprovalGate, 'approve'>
  /** The profiles that a session's agent can call. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
  onTasksDone?: PlanStoreNeeds['onTasksDone']
}

/** In the session's metadata: the revision that a person has made and the agent has not heard of. */
const EDITED_PLAN = 'editedPlanRevision'

/** Opens the plans that agents and people keep together. */
export function openPlans(needs: Needs) {
  const { sessions, permissions, onEvent } = needs
  const store = new PlanStore(needs)
  const views = new PlanViews({ ...needs, store, readAuto: (sessionId) => readAuto(sessions, sessionId) })
  const continuation = new PlanContinuation({ ...needs, store, views })
  const work = new PlanWork({ ...needs, store, views })
  const hasNews = (sessionId: string) =>
    (sessions.store.rawRecord(sessionId)?.pendingBackgroundCompletions ?? []).length > 0
  const stopFollowing = onEvent((event) => {
    if (event.kind === 'task-metrics') work.followAgent(event.payload)
    // The summary names the news that wait. They come by themselves, and go with a turn.
    if (event.kind === 'log' && event.payload.source === 'background-job') views.announceSoon(event.sessionId)
    if (event.kind === 'session-turn' && hasNews(event.sessionId)) views.announceSoon(event.sessionId)
  })

  const checkAttachments = async (sessionId: string, edits: PlanEdit[]) => {
    if (!edits.some(({ attachments }) => attachments)) return edits
    const folder = sessions.resolveFolder(sessionId)
    if (folder === '') throw new Error('Select a project folder before attaching files.')
    return validateAttachmentOps(folder, edits)
  }

  const sessionModule: SessionModule = {
    tools() {
      const family = createPlanTools({ store, views })
      return { ...family, tools: [...family.tools, ...createPlanModeTools({ ...needs, store, views })] }
    },
    readNotes(sessionId) {
      work.followTurnBegin(sessionId)
      const readRevision = () => sessions.store.rawRecord(sessionId)?.metadata?.[EDITED_PLAN]
      const revision = readRevision()
      if (revision === undefined) return undefined
      return {
        text: describeEdit(store.getPlan(views.getKey(sessionId))),
        confirm() {
          // Meanwhile, the person may have changed it again.
          if (readRevision() === revision) sessions.store.setSessionMetadata(sessionId, { [EDITED_PLAN]: undefined })
        },
      }
    },
    async aroundSend({ sessionId, label }, deliver) {
      await deliver()
      if (label === undefined) continuation.followMessage(sessionId)
    },
    async onUse(sessionId, use, turns) {
      const usage = await work.followUse(sessionId, use, turns)
      if (usage) continuation.followUse(sessionId, usage)
    },
    onEngineReleased: (sessionId) => work.forget(sessionId),
    onTurnCut: (sessionId) => continuation.endStop(sessionId),
    onTurnAtRest: (sessionId, turn) => continuation.followTurnEnd(sessionId, turn),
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
    sessionModule,
    channels: serve(planChannels, {
      'session:planGet': ({ sessionId }) => views.read(sessions.store.requireRecord(sessionId).id),
      async 'session:planUserEdit'({ sessionId, ops, reason }) {
        sessions.store.requireRecord(sessionId)
        if (ops.some(({ agent }) => agent !== undefined)) {
          await permissions.requirePermission('project:assign-agent', sessionId)
        }
        const edits = await checkAttachments(sessionId, ops)
        const { currentRevision } = await store.userEdit(views.getKey(sessionId), edits, reason)
        for (const id of views.listSessions(sessionId)) {
          sessions.store.setSessionMetadata(id, { [EDITED_PLAN]: currentRevision })
        }
        return views.announce(sessionId)
      },
      'session:planRevisions': ({ sessionId }) => [
        ...store.getRevisions(views.getKey(sessions.store.requireRecord(sessionId).id)),
      ],
      async 'session:planStartAnew'({ sessionId }) {
        await store.startAnew(views.getKey(sessions.store.requireRecord(sessionId).id))
        return views.announce(sessionId)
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
    start: () => continuation.start(),
    dispose() {
      stopFollowing()
      views.dispose()
    },
  }
}

function describeEdit(plan: PlanState): string {
  return [
    '--- System note: the user edited the plan ---',
    'The user changed the shared Diva Dudevuv plan from the UI since your last turn.',
    'Align your work with this current plan state (use `plan_update` to reflect further changes):',
    '',
    renderPlanForModel(plan),
    '--- End system note ---\n\n',
  ].join('\n')
}
