import { type AgentPlaces, ModelFailures, type WantedModel, writeEndReason } from '@loomdesk/engine-core/agents'
import type { ApplicationPrompt, SessionConfig, TurnEnd } from '@loomdesk/engine-core/host'
import { COMMAND_OUTPUT_LIMIT } from '@loomdesk/engine-core/shell'
import {
  type AgentToolContext,
  type CoreSessionEvent,
  findRootSession,
  formatError,
  makeSubSessionId,
  parseSubSessionId,
  raceWithAbort,
  SessionNotFoundError,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { TaskStatus, TaskSummary } from '@loomdesk/ipc/areas/task'
import { describeUse, type ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { hasReachedSpendLimit, type SessionManager } from '../sessions/index.ts'
import type { ReadyModel } from './agentModels.ts'
import { type AgentEnd, runAgent } from './agentRun.ts'
import { type AgentTask, describeEnd, isLive } from './agentTask.ts'
import type { AgentTasks } from './agentTasks.ts'
import { type AgentScope, AgentWorkplaces, type AgentWorkplacesNeeds } from './agentWorkplace.ts'
import { findToolTarget } from './findToolTarget.ts'

const LONGEST_TITLE = 80

/** Why an agent was stopped that had neither finished nor failed. What it has found until then still counts. */
const LIMITS: Partial<Record<TurnEnd['finishReason'], string>> = {
  max_iterations: 'The agent reached its limit of steps before it had finished.',
  mistake_limit: 'The agent was stopped before it had finished, since it repeated itself or failed again and again.',
}

/** The chat's agent starts one, which starts one, which starts one. */
const DEEPEST_DELEGATION = 3

/** What somebody wants to have done, and by whom. */
export interface AgentOrder extends AgentScope {
  task: string
  /** A few words for people. */
  description?: string | undefined
  background?: boolean | undefined
  ultraAssignmentId?: string | undefined
  /** The profile by which the agent works. */
  agentName?: string
  /** The models to try, the best first. */
  models: readonly WantedModel[]
  config: Partial<SessionConfig>
}

/** What the agent that has asked for the work reads of it. */
export interface AgentAnswer {
  taskId: string
  finishReason: TurnEnd['finishReason']
  text?: string
  error?: string
  /** The id of the agent's own conversation. */
  subagentSessionId: string
  iterations: number
  /** The sum for all models that have worked on the task. */
  usage: { inputTokens: number; outputTokens: number; totalCost?: number }
  /** The worktree in which the agent has left changes. */
  copy?: TaskSummary['copy']
}

/** The context of the tool call that has started the agent. */
type WorkContext = AgentToolContext & { signal: AbortSignal }

interface Needs extends AgentWorkplacesNeeds, Pick<ServiceBase, 'log' | 'now'> {
  sessions: SessionManager
  providers: ProviderStore
  readyModel: ReadyModel
  tasks: AgentTasks
  places: AgentPlaces
  /** Tells the agent of a chat how one has ended for which it did not wait. */
  tellChat(task: AgentTask): void
}

interface Work {
  parentTaskId: string | undefined
  stop: AbortController
  done: Promise<AgentAnswer>
}

/** Lets agents work for other agents. */
export class SubAgents {
  readonly #needs: Needs
  readonly #workplaces: AgentWorkplaces
  readonly #failures = new ModelFailures()
  readonly #works = new Map<string, Work>()
  /** What sub-agents have not heard yet of those that they have started in the background. */
  readonly #news = new Map<string, AgentTask[]>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#workplaces = new AgentWorkplaces(needs)
  }

  /** Answers when the agent has done its work, or at once where it works in the background. */
  async run(order: AgentOrder, context: AgentToolContext): Promise<AgentAnswer | { taskId: string; background: true }> {
    const { taskId, done } = this.#begin(order, context)
    if (order.background) return { taskId, background: true }
    return this.whileWaiting(context, () => done)
  }

  /** Gives up the agent's place while it waits for others, so that another agent can run. */
  whileWaiting<Result>({ sessionId, signal }: AgentToolContext, wait: () => Promise<Result>): Promise<Result> {
    const waiting = parseSubSessionId(sessionId)
    if (!waiting) return wait()
    return this.#needs.places.whileAway(waiting.rootSessionId, waiting.agentId, signal, wait)
  }

  /** Settles when the agent has ended, or the time is up. */
  async wait(taskId: string, timeoutMs: number, signal: AbortSignal | undefined): Promise<void> {
    const limits = [AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]
    const work = this.#works.get(taskId)
    if (work) await raceWithAbort(work.done, AbortSignal.any(limits)).catch(() => {})
    signal?.throwIfAborted()
  }

  /** Answers when nothing of the agent runs any more, nor of those that it has started. */
  async stop(task: AgentTask): Promise<void> {
    if (!isLive(task)) return
    const work = this.#works.get(task.taskId)
    if (!work) {
      throw localizedError('Another LoomDesk process runs this agent. Stop it there.', 'sessionRefusal.ownedElsewhere')
    }
    this.#needs.tasks.change(task.taskId, { status: 'stop_requested' })
    work.stop.abort()
    await work.done
  }

  /** Drops the news of an agent's end, because its parent has read it. */
  markHeard({ parentTaskId, taskId }: AgentTask): void {
    if (parentTaskId === undefined) return
    const news = this.#news.get(parentTaskId)?.filter((task) => task.taskId !== taskId)
    if (news) this.#news.set(parentTaskId, news)
  }

  #begin(order: AgentOrder, context: AgentToolContext): { taskId: string; done: Promise<AgentAnswer> } {
    const { places, tasks, log, now } = this.#needs
    const parentSessionId = findRootSession(context.sessionId)
    const parentTask = this.#findCaller(context)
    if (this.#measureDepth(parentTask) >= DEEPEST_DELEGATION) {
      throw new Error(`Agents can hand on work ${DEEPEST_DELEGATION} deep. Do this part yourself.`)
    }
    places.refuseIfClosed(parentSessionId)
    const taskId = crypto.randomUUID()
    const { task, background = false, agentName, ultraAssignmentId } = order
    tasks.add({
      taskId,
      parentSessionId,
      parentTaskId: parentTask?.taskId,
      toolCallId: context.toolCallId,
      agentSessionId: makeSubSessionId(parentSessionId, taskId),
      title: makeTitle(order),
      status: 'running',
      phase: 'queued',
      background,
      startedAt: now(),
      agentName,
      ultraAssignmentId,
      ...this.#findModel(parentSessionId, parentTask),
      tokensIn: 0,
      tokensOut: 0,
      toolUses: 0,
      pendingApproval: false,
      taskDescription: task,
    })
    const stop = new AbortController()
    const signal = background || !context.signal ? stop.signal : AbortSignal.any([stop.signal, context.signal])
    const done = this.#work(taskId, order, { ...context, signal })
    this.#works.set(taskId, { parentTaskId: parentTask?.taskId, stop, done })
    // Nobody awaits a background agent, so its failure is logged.
    done.catch((error: unknown) =>
      log.error({ err: error, sessionId: parentSessionId }, 'The end of an agent was lost'),
    )
    return { taskId, done }
  }

  async #work(taskId: string, order: AgentOrder, context: WorkContext): Promise<AgentAnswer> {
    const { sessions, places, tasks, now } = this.#needs
    const { engine } = sessions.engine
    const { signal } = context
    const root = findRootSession(context.sessionId)
    // A background agent has no turn that would end it with its parent.
    const leaveParent = engine.subscribe(({ type }) => type === 'ended' && this.#works.get(taskId)?.stop.abort(), {
      sessionId: context.sessionId,
    })
    let end: AgentEnd
    try {
      await places.enter(root, taskId, signal)
      tasks.change(taskId, { phase: 'working' })
      end = await this.#runInPlace(taskId, order, context)
    } catch (error) {
      const isStopped = signal.aborted || error instanceof SessionNotFoundError
      const [finishReason, text] = isStopped ? (['aborted', ''] as const) : (['error', formatError(error)] as const)
      end = { finishReason, text, iterations: 0 }
    } finally {
      leaveParent()
      places.leave(root, taskId)
      this.#news.delete(taskId)
    }
    const { error, finishReason, text, iterations } = end
    const hasFailed = finishReason === 'error'
    const limit = LIMITS[finishReason]
    const reason = hasFailed ? text : limit
    const subagentSessionId = makeSubSessionId(root, taskId)
    if (reason !== undefined) await this.#storeReason(subagentSessionId, reason)
    tasks.change(taskId, {
      status: toTaskStatus(finishReason),
      phase: 'working',
      endedAt: now(),
      currentTool: undefined,
      currentTarget: undefined,
      pendingApproval: false,
      ...(hasFailed ? { errorMessage: text, failureKind: error?.kind } : { resultText: text, errorMessage: limit }),
    })
    const { tokensIn = 0, tokensOut = 0, costUsd, copy } = tasks.find(taskId) ?? {}
    this.#works.delete(taskId)
    if (order.background) this.#tell(taskId)
    const short = truncateMiddleByChars(text, COMMAND_OUTPUT_LIMIT, () => writeCutNotice(text.length))
    const answer = hasFailed ? { error: short } : { text: short, ...(limit && { error: limit }) }
    const usage = {
      inputTokens: tokensIn,
      outputTokens: tokensOut,
      ...(costUsd !== undefined && { totalCost: costUsd }),
    }
    return { taskId, finishReason, ...answer, subagentSessionId, iterations, usage, ...(copy && { copy }) }
  }

  /** The conversation of an agent is kept longer than its task. */
  async #storeReason(sessionId: string, text: string): Promise<void> {
    const { sessions, log, now } = this.#needs
    const { engine } = sessions.engine
    try {
      const messages = await engine.readMessages(sessionId)
      await engine.replaceMessages(sessionId, [...messages, writeEndReason(text, now())])
    } catch (error) {
      log.error({ err: error, sessionId }, 'The reason for the end of an agent was not stored')
    }
  }

  async #runInPlace(taskId: string, order: AgentOrder, context: WorkContext): Promise<AgentEnd> {
    const { sessions, tasks } = this.#needs
    const { engine } = sessions.engine
    const { sessionId: parentSessionId, agentId, runId = agentId, signal } = context
    const root = findRootSession(parentSessionId)
    const sessionId = makeSubSessionId(root, taskId)
    const { config, leave, ...place } = await this.#workplaces.open(sessionId, parentSessionId, order)
    const stopFollowing = engine.subscribe((event) => this.#follow(root, taskId, event), { sessionId })
    try {
      return await runAgent(
        { ...this.#needs, engine, failures: this.#failures },
        {
          sessionId,
          parent: { sessionId: parentSessionId, agentId },
          runId,
          parentModel: this.#findModel(root, this.#findCaller(context)),
          name: order.agentName ?? makeTitle(order),
          task: order.task,
          models: order.models,
          hasProfileModels: order.agentName !== undefined && order.models.some(({ modelId }) => modelId !== undefined),
          ...place,
          config: {
            ...order.config,
            ...config,
            keepTurnOpen: (interrupted) => this.#keepTurnOpen(root, taskId, interrupted),
          },
          signal,
          onModel: ({ providerId, modelId }) => tasks.change(taskId, { providerId, modelId }),
          isWorthAnotherModel: () => !hasReachedSpendLimit(sessions.store.requireRecord(root)),
        },
      )
    } finally {
      stopFollowing()
      // The copy holds the agent's work, however the run has ended.
      tasks.change(taskId, { copy: await leave() })
    }
  }

  #tell(taskId: string): void {
    const { tasks, tellChat } = this.#needs
    const task = tasks.find(taskId)
    if (!task) return
    if (task.parentTaskId === undefined) tellChat(task)
    else this.#news.set(task.parentTaskId, [...(this.#news.get(task.parentTaskId) ?? []), task])
  }

  /** Keeps an agent's turn open until its background agents have ended, since nobody else would get their results. */
  #keepTurnOpen(
    root: string,
    taskId: string,
    interrupted: AbortSignal,
  ): Promise<ApplicationPrompt | undefined> | undefined {
    const working = [...this.#works.values()].filter(({ parentTaskId }) => parentTaskId === taskId)
    const hasNews = () => (this.#news.get(taskId) ?? []).length > 0
    if (!hasNews() && working.length === 0) return undefined
    return this.#needs.places.whileAway(root, taskId, interrupted, async () => {
      if (!hasNews()) await raceWithAbort(Promise.race(working.map(({ done }) => done)), interrupted).catch(() => {})
      const news = this.#news.get(taskId) ?? []
      this.#news.delete(taskId)
      return { prompt: news.map(describeEnd).join('\n'), label: 'jobs.agentWentOn' }
    })
  }

  #follow(root: string, taskId: string, { type, payload }: CoreSessionEvent): void {
    if (type !== 'agent_event') return
    const { event } = payload
    const { tasks } = this.#needs
    const task = tasks.find(taskId)
    if (!task) return
    if (event.type === 'content_start' && event.contentType === 'tool') {
      const { toolName: currentTool, input } = event
      tasks.change(taskId, { toolUses: task.toolUses + 1, currentTool, currentTarget: findToolTarget(input) })
    } else if (event.type === 'iteration_start') {
      tasks.change(taskId, { currentTool: undefined, currentTarget: undefined })
    } else if (event.type === 'usage') {
      const { cost: totalCost, ...report } = event
      const use = describeUse(this.#needs.providers, task, { ...report, totalCost })
      tasks.change(taskId, {
        tokensIn: task.tokensIn + use.tokensIn,
        tokensOut: task.tokensOut + use.tokensOut,
        costUsd: use.costUsd === undefined ? task.costUsd : (task.costUsd ?? 0) + use.costUsd,
      })
      this.#needs.sessions.changes.charge(root, use).catch((error: unknown) => {
        this.#needs.log.error({ err: error, sessionId: root }, 'Failed to add up what an agent has cost')
      })
    }
  }

  #findCaller({ sessionId }: Pick<AgentToolContext, 'sessionId'>): AgentTask | undefined {
    const caller = parseSubSessionId(sessionId)
    return caller ? this.#needs.tasks.find(caller.agentId) : undefined
  }

  #measureDepth(task: AgentTask | undefined): number {
    if (!task) return 0
    return (
      1 + this.#measureDepth(task.parentTaskId === undefined ? undefined : this.#needs.tasks.find(task.parentTaskId))
    )
  }

  #findModel(root: string, caller: AgentTask | undefined): { providerId: string; modelId: string } {
    const { store, turns } = this.#needs.sessions
    // Somebody may have chosen another model, which the chat's agent gets with its next turn.
    const { providerId = '', modelId = '' } = caller ?? turns.get(root) ?? store.requireRecord(root)
    return { providerId, modelId }
  }
}

/** A few words by which people know the work. */
export function makeTitle({ description, task }: Pick<AgentOrder, 'description' | 'task'>): string {
  const [line = ''] = (description?.trim() || task.trim()).split('\n')
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE - 1).toWellFormed()}…` : line
}

function writeCutNotice(length: number): string {
  return `
[... agent reply truncated: ${length} chars total; the full reply is in the agent's own session ...]
[Read it with agent_output, which tool_search loads.]
`
}

function toTaskStatus(reason: TurnEnd['finishReason']): TaskStatus {
  if (reason === 'completed') return 'completed'
  return reason === 'aborted' ? 'cancelled' : 'failed'
}
