import { AgentPlaces, type WantedModel } from '@loomdesk/engine-core/agents'
import { taskChannels } from '@loomdesk/ipc/areas/task'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import type { openJobs } from '../jobs/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { ConfiguredAgent } from '../profiles/index.ts'
import { type SessionManager, type SessionModule, toReadableMessages } from '../sessions/index.ts'
import { createAgentExtension } from './agentExtension.ts'
import type { ReadyModel } from './agentModels.ts'
import { type AgentTask, describeEnd, DETAILS, isLive, toShortSummary, toTaskSummary } from './agentTask.ts'
import type { AgentScope, AgentWorkplacesNeeds } from './agentWorkplace.ts'
import { AgentTasks } from './agentTasks.ts'
import { createAgentTools } from './agentTools.ts'
import { createProfileTools, describeWork } from './profileTools.ts'
import { SubAgents } from './subAgents.ts'
import { completeText, isCut } from './taskFile.ts'

interface Needs extends ServiceBase, Pick<AgentWorkplacesNeeds, 'agentCopies'> {
  sessions: SessionManager
  approvals: ApprovalGate
  providers: ProviderStore
  readyModel: ReadyModel
  jobs: Pick<ReturnType<typeof openJobs>, 'notices'>
  /** The agent profiles that a session can call, read anew from their files. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
}

/** What the application wants to have done. */
export interface ApplicationOrder {
  task: string
  /** A few words for people. */
  title: string
  /** The name of the profile by which the agent works. */
  profile?: string | undefined
  /** The model in place of the session's, and of all that the profile names. */
  model?: WantedModel | undefined
  ultraAssignmentId?: string
  prepareCopy?: AgentScope['prepareCopy']
}

const REQUEST_KINDS = new Set([
  'approval-requested',
  'approval-resolved',
  'question-asked',
  'question-resolved',
  'question-expired',
])

/** Opens what lets agents hand parts of their work to others. */
export function openAgents(needs: Needs) {
  const { config, sessions, approvals, providers, jobs, now, onEvent } = needs
  const getLimit = (sessionId: string) => {
    const { providerId = '', modelId = '' } = sessions.store.rawRecord(sessionId) ?? {}
    return providers.getModelMaxSubagents(providerId, modelId)
  }
  const places = new AgentPlaces(getLimit)
  const tasks = new AgentTasks(needs)
  const subAgents = new SubAgents({ ...needs, tasks, places, tellChat })

  async function readMessages({ agentSessionId }: AgentTask) {
    // The application may have just started.
    await sessions.startup.waitUntilReady()
    return toReadableMessages(await sessions.engine.engine.readMessages(agentSessionId))
  }

  /** Restores the texts that the list of tasks has shortened. */
  async function readWhole(task: AgentTask): Promise<AgentTask> {
    const cut = DETAILS.filter((detail) => isCut(task[detail]))
    if (cut.length === 0) return task
    const messages = await readMessages(task)
    const texts = messages.flatMap(({ content }) =>
      typeof content === 'string' ? content : content.flatMap((block) => (block.type === 'text' ? block.text : [])),
    )
    return { ...task, ...Object.fromEntries(cut.map((detail) => [detail, completeText(task[detail] ?? '', texts)])) }
  }

  /** Has an agent do something for a session that no agent there has asked for, and waits for its end. */
  async function runAgent(
    sessionId: string,
    { task, title, profile, model, ...order }: ApplicationOrder,
    signal: AbortSignal,
  ): Promise<AgentTask> {
    const agent = profile === undefined ? undefined : needs.listAgents(sessionId).find(({ name }) => name === profile)
    if (profile !== undefined && !agent) throw new Error(`There is no agent profile "${profile}".`)
    const work = agent ? describeWork(agent) : { models: [], config: {} }
    const models = model ? [model] : work.models
    await sessions.delivery.wake(sessionId)
    signal.throwIfAborted()
    const context = { sessionId, agentId: sessionId, iteration: 0, signal }
    const { taskId } = await subAgents.run({ ...work, ...order, models, task, description: title }, context)
    const ended = tasks.require(sessionId, taskId)
    // No call in the conversation tells of it. The plan does of those that work on its tasks.
    if (!order.ultraAssignmentId)
      needs.broadcast({ kind: 'log', sessionId, payload: { source: 'background-job', ...toNotice(ended) } })
    return readWhole(ended)
  }

  /** Tells the conversation how a background agent has ended. Unless a person has stopped it, that begins a turn. */
  function tellChat(task: AgentTask): void {
    const { parentSessionId: sessionId, status, endedAt: createdAt = now() } = task
    // A deleted chat takes its agents along.
    if (!sessions.store.rawRecord(sessionId)) return
    const deliveryMode = status === 'cancelled' ? 'pending' : 'auto'
    jobs.notices.receive({ eventId: eventOf(task), sessionId, payload: describeEnd(task), deliveryMode, createdAt })
  }

  /** Notes whether agents work for the session, which the list of sessions shows. */
  function followWork(sessionId: string, known: readonly AgentTask[]): void {
    const record = sessions.store.rawRecord(sessionId)
    const agentsAtWork = known.some((task) => isLive(task) && isBesideTurns(task)) || undefined
    if (!record || record.agentsAtWork === agentsAtWork) return
    sessions.changes.update(sessionId, ({ updatedAt }) => ({ agentsAtWork, updatedAt }))
  }

  const stopFollowing = onEvent(({ kind, sessionId }) => {
    if (sessionId === undefined) return
    if (kind === 'task-metrics') followWork(sessionId, tasks.listLive(sessionId))
    if (!REQUEST_KINDS.has(kind)) return
    const waiting = new Set(approvals.requests.list(sessionId).map(({ payload }) => payload.agentSessionId))
    for (const { taskId, agentSessionId, pendingApproval } of tasks.listLive(sessionId)) {
      const isWaiting = waiting.has(agentSessionId)
      if (isWaiting !== pendingApproval) tasks.change(taskId, { pendingApproval: isWaiting })
    }
  })
  const stopFollowingLimits = config.onChange(() => places.admitAll())
  const sessionModule: SessionModule = {
    extensions: (sessionId) => [
      createAgentExtension({
        getSession: () => sessions.store.requireRecord(sessionId),
        mayDelegate: () => getLimit(sessionId) > 0,
      }),
    ],
    tools: () =>
      createAgentTools({
        ...needs,
        subAgents,
        tasks,
        readWhole,
        markHeard(task) {
          if (task.parentTaskId === undefined) jobs.notices.markSent(task.parentSessionId, [eventOf(task)])
          else subAgents.markHeard(task)
        },
      }),
    lateTools: (sessionId) => [createProfileTools({ ...needs, subAgents }, sessionId)],
    isBusy: (sessionId) => tasks.listLive(sessionId).length > 0,
    listNotices: (sessionId) =>
      tasks
        .list(sessionId)
        .filter(({ endedAt, parentTaskId, ultraAssignmentId }) => endedAt && !parentTaskId && !ultraAssignmentId)
        .filter(isBesideTurns)
        .map(toNotice),
    onEngineReleased: (sessionId) => tasks.release(sessionId),
    async close(sessionId, reason) {
      // Stopped agents still remove their copies, which has to end before the deletion.
      if (reason === 'deleted') await Promise.all(tasks.listLive(sessionId).map((task) => subAgents.stop(task)))
    },
    removal: { name: 'tasks', remove: (ids) => tasks.removeSessions(ids) },
    dispose: () => tasks.dispose(),
  }
  return {
    runAgent,
    sessionModule,
    channels: serve(taskChannels, {
      'task:list': ({ sessionId }) => tasks.list(sessionId).map((task) => toShortSummary(task, now())),
      'task:get': async ({ sessionId, taskId }) =>
        toTaskSummary(await readWhole(tasks.require(sessionId, taskId)), now()),
      'task:readMessages': ({ sessionId, taskId }) => readMessages(tasks.require(sessionId, taskId)),
      'task:stop': async ({ sessionId, taskId }) => {
        await subAgents.stop(tasks.require(sessionId, taskId))
        return toTaskSummary(tasks.require(sessionId, taskId), now())
      },
    }),
    async start(): Promise<void> {
      await sessions.startup.waitUntilReady()
      for (const task of tasks.endLeftTasks()) {
        // Nobody has asked for the turn that "auto" would begin.
        if (task.background && task.parentTaskId === undefined) tellChat({ ...task, status: 'cancelled' })
      }
      for (const { id, agentsAtWork } of sessions.store.records()) if (agentsAtWork) followWork(id, tasks.list(id))
    },
    dispose(): void {
      stopFollowing()
      stopFollowingLimits()
    },
  }
}

const toNotice = (task: AgentTask) => ({ eventId: eventOf(task), at: task.endedAt ?? 0, message: describeEnd(task) })

/** Whether no turn waits for the task: it runs in the background, or the application has started it. */
const isBesideTurns = ({ background, toolCallId }: AgentTask) => background || toolCallId === undefined

const eventOf = ({ taskId }: AgentTask) => `agent:${taskId}`
