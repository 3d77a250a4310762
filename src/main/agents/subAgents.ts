import type { TurnEnd } from '@loomdesk/engine-core'
import {
  type AgentToolContext,
  type CoreSessionEvent,
  findRootSession,
  formatError,
  makeSubSessionId,
  parseSubSessionId,
} from '@loomdesk/engine-shared'
import type { TaskStatus } from '@loomdesk/ipc/areas/task'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { isLive } from './agentTask.ts'
import type { AgentTasks } from './agentTasks.ts'

const MAX_TITLE_LENGTH = 80

export interface AgentRequest {
  task: string
  description?: string | undefined
  systemPrompt?: string | undefined
}

/** What the agent that has asked for the work reads of it. */
export interface AgentAnswer {
  taskId: string
  finishReason: TurnEnd['finishReason']
  text?: string
  error?: string
}

interface Needs extends Pick<ServiceBase, 'now'> {
  sessions: SessionManager
  tasks: AgentTasks
}

interface Work {
  stop: AbortController
  done: Promise<unknown>
}

/** Lets agents work for other agents. */
export class SubAgents {
  readonly #needs: Needs
  readonly #working = new Map<string, Work>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers when the agent has done its work. */
  run(request: AgentRequest, context: AgentToolContext): Promise<AgentAnswer> {
    const { sessions, tasks, now } = this.#needs
    const parentSessionId = findRootSession(context.sessionId)
    const { modelId, providerId } = sessions.store.requireRecord(parentSessionId)
    const taskId = crypto.randomUUID()
    tasks.add({
      taskId,
      parentSessionId,
      parentTaskId: parseSubSessionId(context.sessionId)?.agentId,
      toolCallId: context.toolCallId,
      agentSessionId: makeSubSessionId(parentSessionId, taskId),
      title: makeTitle(request),
      status: 'running',
      phase: 'working',
      background: false,
      startedAt: now(),
      providerId,
      modelId,
      tokensIn: 0,
      tokensOut: 0,
      toolUses: 0,
      pendingApproval: false,
      taskDescription: request.task,
    })
    const stop = new AbortController()
    const signal = context.signal ? AbortSignal.any([stop.signal, context.signal]) : stop.signal
    const done = this.#work(taskId, request, { ...context, signal }).finally(() => this.#working.delete(taskId))
    this.#working.set(taskId, { stop, done })
    return done
  }

  /** Answers when nothing of the agent runs any more. */
  async stop(sessionId: string, taskId: string): Promise<void> {
    const task = this.#needs.tasks.require(sessionId, taskId)
    const work = this.#working.get(taskId)
    if (!work || !isLive(task)) return
    this.#needs.tasks.change(taskId, { status: 'stop_requested' })
    work.stop.abort()
    await work.done
  }

  async #work(taskId: string, request: AgentRequest, context: AgentToolContext): Promise<AgentAnswer> {
    const { sessions, tasks, now } = this.#needs
    const { engine } = sessions.engine
    const sessionId = makeSubSessionId(findRootSession(context.sessionId), taskId)
    const unsubscribe = engine.subscribe((event) => this.#follow(taskId, event), { sessionId })
    let answer: AgentAnswer
    try {
      const { finishReason, text } = await engine.runSubAgent({
        sessionId,
        parent: { sessionId: context.sessionId, agentId: context.agentId },
        task: request.task,
        config: { ...(request.systemPrompt?.trim() && { systemPrompt: request.systemPrompt.trim() }) },
        signal: context.signal,
      })
      answer = { taskId, finishReason, ...(finishReason === 'error' ? { error: text } : { text }) }
    } catch (error) {
      const finishReason = context.signal?.aborted ? 'aborted' : 'error'
      answer = { taskId, finishReason, error: formatError(error) }
    } finally {
      unsubscribe()
    }
    tasks.change(taskId, {
      status: toTaskStatus(answer.finishReason),
      endedAt: now(),
      currentTool: undefined,
      currentTarget: undefined,
      resultText: answer.text,
      errorMessage: answer.error,
    })
    return answer
  }

  #follow(taskId: string, { type, payload }: CoreSessionEvent): void {
    if (type !== 'agent_event') return
    const { event } = payload
    const { tasks } = this.#needs
    if (event.type === 'usage') {
      const { totalInputTokens: tokensIn, totalOutputTokens: tokensOut, totalCost: costUsd } = event
      tasks.change(taskId, { tokensIn, tokensOut, costUsd })
    }
  }
}

function makeTitle({ description, task }: AgentRequest): string {
  const [line = ''] = (description?.trim() || task.trim()).split('\n')
  return line.length > MAX_TITLE_LENGTH ? `${line.slice(0, MAX_TITLE_LENGTH - 1)}…` : line
}

function toTaskStatus(reason: TurnEnd['finishReason']): TaskStatus {
  if (reason === 'completed') return 'completed'
  return reason === 'aborted' ? 'cancelled' : 'failed'
}
