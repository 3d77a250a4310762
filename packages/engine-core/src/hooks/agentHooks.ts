import type { AgentRuntimeHooks, AgentRuntimeSnapshot, SessionExtension } from '@loomdesk/engine-agents'
import {
  type AgentMessage,
  CORE_TELEMETRY_EVENTS,
  type HookEvent,
  leveledLog,
  type TelemetryService,
  type WorkspaceInfo,
} from '@loomdesk/engine-shared'
import { buildWorkspaceMetadataWithInfo } from '../git/index.ts'
import { shortenContext } from './hookControl.ts'
import type { HookLifecycle, HookPlace, HooksNeeds, ListedHook } from './hookLifecycle.ts'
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

/** Lets hooks take part in the work of a session's agents, and says which ones there are. */
export function createHookExtension(needs: Needs): SessionExtension {
  return {
    name: 'tarvo-hooks',
    setup(_, { telemetry }) {
      if (telemetry) captureHookDiscovery(telemetry, needs.lifecycle.list(needs.getPlace(undefined)))
    },
    hooks: createHookConfigFileHooks(needs),
  }
}

function captureHookDiscovery(telemetry: TelemetryService, hooks: readonly ListedHook[]): void {
  for (const [hookName, found] of Map.groupBy(hooks, ({ event }) => event)) {
    const workspaceCount = found.filter(({ project }) => project !== undefined).length
    const properties = { hookName, globalCount: found.length - workspaceCount, workspaceCount }
    telemetry.capture({ event: CORE_TELEMETRY_EVENTS.HOOK.DISCOVERED, properties })
  }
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
  /** By folder, since the last run began: asking git at each step would hold up the agent. */
  const infos = new Map<string, Promise<WorkspaceInfo>>()
  const readInfo = (folder: string) => {
    const info = infos.get(folder) ?? buildWorkspaceMetadataWithInfo(folder).then(({ workspaceInfo }) => workspaceInfo)
    infos.set(folder, info)
    return info
  }

  const run = async (
    hookName: HookEvent,
    snapshot: AgentRuntimeSnapshot,
    describe: () => object,
    { toolCallId, signal }: { toolCallId?: string; signal?: AbortSignal | undefined } = {},
  ) => {
    const { conversationId: runId = sessionId } = snapshot
    const place = getPlace(snapshot.sessionId)
    const workspacePath = place?.workspaceRoot
    return lifecycle.run({
      hookName,
      sessionId,
      runId,
      correlationId: [runId, hookName, toolCallId].filter(Boolean).join(':'),
      place,
      async describe() {
        const own = describe()
        const workspaceInfo = workspacePath === undefined ? undefined : await readInfo(workspacePath)
        const context = { rootSessionId: sessionId, workspacePath, workspaceInfo, now }
        return { ...createPayloadBase(hookName, snapshot, context), ...own }
      },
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
      infos.clear()
      const isResumed = snapshot.messages.some(({ role }) => role === 'assistant')
      if (isResumed)
        void runAside('agent_resume', snapshot, () => ({ taskResume: { taskMetadata: {}, previousState: {} } }))
      else void runAside('agent_start', snapshot, () => ({ taskStart: { taskMetadata: {} } }))
    },
    async beforeModel({ snapshot }) {
      const key = keyOf(snapshot)
      const prompt = findNewPrompt(snapshot)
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

function findNewPrompt({ messages }: AgentRuntimeSnapshot): AgentMessage | undefined {
  // An agent that goes on by itself after a restart finds older ones, of which hooks have heard.
  const lastAnswer = messages.findLastIndex(({ role }) => role === 'assistant')
  return messages
    .slice(lastAnswer + 1)
    .findLast(({ role, metadata }) => role === 'user' && !metadata?.internal && metadata?.kind === undefined)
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
