import type { AgentRuntimeHooks, AgentRuntimeSnapshot } from '@loomdesk/engine-agents'
import { type HookEvent, leveledLog } from '@loomdesk/engine-shared'
import { shortenContext } from './hookControl.ts'
import type { HookLifecycle, HookPlace, HooksNeeds } from './hookLifecycle.ts'
import { sanitizeHookLog } from './hookLog.ts'
import {
  createPayloadBase,
  describeEnd,
  describeError,
  describePrompt,
  describeToolCall,
  describeToolFailure,
  describeToolResult,
  hasFailed,
} from './hookPayload.ts'

interface Needs extends Pick<HooksNeeds, 'logger' | 'now'> {
  lifecycle: HookLifecycle
  messages: DeferredHookMessages
  /** The chat whose agents they are. */
  sessionId: string
  /** Of the agent whose own session this is. */
  getPlace(agentSessionId: string | undefined): HookPlace | undefined
  /** Leaves of a message what the person has written. */
  stripNotes(text: string): string
}

/** Lets hook files take part in the work of a session's agents. Only a tool call waits for them. */
export function createHookConfigFileHooks({
  lifecycle,
  messages,
  sessionId,
  getPlace,
  stripNotes,
  logger,
  now,
}: Needs): AgentRuntimeHooks {
  /** By agent, the prompt that hooks were told of last. */
  const toldPrompts = new Map<string, string>()

  const run = async (
    hookName: HookEvent,
    snapshot: AgentRuntimeSnapshot,
    describe: () => object,
    { toolCallId, signal }: { toolCallId?: string; signal?: AbortSignal | undefined } = {},
  ) => {
    const { conversationId: runId = sessionId } = snapshot
    const place = getPlace(snapshot.sessionId)
    const context = { rootSessionId: sessionId, workspacePath: place?.workspaceRoot, now }
    return lifecycle.run({
      hookName,
      sessionId,
      runId,
      correlationId: [runId, hookName, toolCallId].filter(Boolean).join(':'),
      place,
      describe: () => ({ ...createPayloadBase(hookName, snapshot, context), ...describe() }),
      signal,
    })
  }
  const runAside = async (
    hookName: HookEvent,
    snapshot: AgentRuntimeSnapshot,
    describe: () => object,
    toolCallId?: string,
  ) => {
    try {
      const control = await run(hookName, snapshot, describe, { toolCallId })
      if (control?.context) messages.enqueue(keyOf(snapshot), `[Hook ${hookName}] ${control.context}`)
    } catch (error) {
      leveledLog(logger, 'warn', `${hookName} hook failed`, { err: error, sessionId })
    }
  }
  const keyOf = ({ parentAgentId, agentId }: AgentRuntimeSnapshot) => (parentAgentId ? agentId : sessionId)

  return {
    async beforeRun({ snapshot }) {
      const isResumed = snapshot.messages.some(({ role }) => role === 'assistant')
      if (isResumed)
        void runAside('agent_resume', snapshot, () => ({ taskResume: { taskMetadata: {}, previousState: {} } }))
      else void runAside('agent_start', snapshot, () => ({ taskStart: { taskMetadata: {} } }))
    },
    async beforeModel({ snapshot }) {
      const key = keyOf(snapshot)
      // An agent that goes on by itself after a restart finds older ones, of which hooks have heard.
      const lastAnswer = snapshot.messages.findLastIndex(({ role }) => role === 'assistant')
      const prompt = snapshot.messages
        .slice(lastAnswer + 1)
        .findLast(({ role, metadata }) => role === 'user' && !metadata?.internal && metadata?.kind === undefined)
      if (prompt && toldPrompts.get(key) !== prompt.id) {
        toldPrompts.set(key, prompt.id)
        void runAside('prompt_submit', snapshot, () => describePrompt(prompt, stripNotes))
      }
      const context = messages.drain(key)
      return context === undefined ? undefined : { context }
    },
    beforeTool(call) {
      const { toolCall, snapshot, signal } = call
      return run('tool_call', snapshot, () => describeToolCall(call), { toolCallId: toolCall.toolCallId, signal })
    },
    async afterTool(call) {
      const { toolCall, snapshot, result } = call
      void runAside('tool_result', snapshot, () => describeToolResult(call), toolCall.toolCallId)
      if (!hasFailed(result)) return
      void runAside('tool_failure', snapshot, () => describeToolFailure(call), toolCall.toolCallId)
    },
    async afterRun({ snapshot, result }) {
      const { status, error } = result
      const reason = error?.message
      if (status === 'completed') void runAside('agent_end', snapshot, () => describeEnd(result))
      else if (status === 'aborted') {
        void runAside('agent_abort', snapshot, () => ({ reason, taskCancel: { taskMetadata: {} } }))
        void runAside('session_shutdown', snapshot, () => ({ reason }))
      } else if (error) void runAside('agent_error', snapshot, () => describeError(result, error))
    },
  }
}

const MAX_DEFERRED_MESSAGES = 100

/** What hooks that nobody waited for have to say to agents, until their next request. */
export class DeferredHookMessages {
  /** By agent. */
  readonly #waiting = new Map<string, string[]>()

  enqueue(key: string, message: string): void {
    const messages = [...(this.#waiting.get(key) ?? []), sanitizeHookLog(message)]
    this.#waiting.delete(key)
    this.#waiting.set(key, messages.slice(-MAX_DEFERRED_MESSAGES))
    // An agent that has ended never asks for its own.
    const [oldest] = this.#waiting.keys()
    if (this.#waiting.size > MAX_DEFERRED_MESSAGES && oldest !== undefined) this.#waiting.delete(oldest)
  }

  drain(key: string): string | undefined {
    const messages = this.#waiting.get(key)
    this.#waiting.delete(key)
    return messages && shortenContext(messages.join('\n'))
  }
}
