import type { SessionExtension } from '@loomdesk/engine-agents'
import {
  type AgentToolContext,
  findRootSession,
  makeSubSessionId,
  parseSubSessionId,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import { AgentPlaces, createSpawnAgentTool, SpawnInput, SUB_AGENT_RULE } from '../agents/index.ts'
import { COMMAND_OUTPUT_LIMIT } from '../shell/index.ts'
import type { SessionToolFamily } from '../tool-index/index.ts'
import { scopeAgentTools } from '../tools/index.ts'
import type { LocalRuntimeHost } from './localRuntimeHost.ts'
import type { SessionConfig } from './types.ts'

const DEFAULT_LIMIT = 4

/** The session's agent starts one, which starts one, which starts one. */
const DEEPEST_DELEGATION = 3

/** Tells agents that work for others so. */
export const subAgentExtension: SessionExtension = {
  name: 'agents',
  setup(api, { session }) {
    if (parseSubSessionId(session?.sessionId ?? '')) api.registerRule({ id: 'agents', content: SUB_AGENT_RULE })
  },
}

/** Its program has no accounts to choose from, and no way to tell an agent later how another one has ended. */
const OwnInput = SpawnInput.omit({ background: true, isolatedWorktree: true, provider: true })

/** Lets the agents of the engine's sessions hand parts of their work to others, and wait for these. */
export class SubAgentRuns {
  readonly #host: LocalRuntimeHost
  readonly #limits = new Map<string, number>()
  readonly #places = new AgentPlaces((sessionId) => this.#limits.get(sessionId) ?? DEFAULT_LIMIT)
  /** How many agents stand above one, by its session. */
  readonly #depths = new Map<string, number>()

  constructor(host: LocalRuntimeHost) {
    this.#host = host
  }

  /** With 0, nobody may start any. Those at work go on. */
  setLimit(sessionId: string, limit: number): void {
    if (!Number.isInteger(limit) || limit < 0) throw new Error('The limit must be 0 or a positive integer.')
    this.#limits.set(sessionId, limit)
    this.#places.admitAll()
  }

  forget(sessionId: string): void {
    this.#limits.delete(sessionId)
  }

  createFamily(getFolder: () => string): SessionToolFamily {
    const tool = createSpawnAgentTool(OwnInput, (order, context) => {
      const { task, systemPrompt, model, effort, readOnly, ownedPaths } = order
      const config: Partial<SessionConfig> = {
        ...(systemPrompt && { systemPrompt }),
        ...(model && { modelId: model }),
        ...(effort && { reasoningEffort: effort }),
        // Only the editor can be kept within paths, and some models would get another tool in its place.
        ...(ownedPaths && { toolRoutingRules: [] }),
        limitTools: (tools) => scopeAgentTools(tools, { readOnly, ownedPaths }, getFolder()),
      }
      return this.#run(task, config, context)
    })
    return {
      identity: 'agents',
      category: 'collaboration',
      permissions: ['agents.spawn'],
      isAlwaysLoaded: true,
      tools: [tool],
    }
  }

  async #run(task: string, config: Partial<SessionConfig>, { sessionId: parentId, agentId, signal }: AgentToolContext) {
    const depth = this.#depths.get(parentId) ?? 0
    if (depth >= DEEPEST_DELEGATION) {
      throw new Error(`Agents can hand on work ${DEEPEST_DELEGATION} deep. Do this part yourself.`)
    }
    const root = findRootSession(parentId)
    this.#places.refuseIfClosed(root)
    const taskId = crypto.randomUUID()
    const sessionId = makeSubSessionId(root, taskId)
    const work = async () => {
      await this.#places.enter(root, taskId, signal)
      this.#depths.set(sessionId, depth + 1)
      try {
        await this.#host.startSubAgent({ sessionId, parent: { sessionId: parentId, agentId }, config })
        return await this.#host.send({ sessionId, prompt: task, signal })
      } finally {
        await this.#host.stopSession(sessionId)
        this.#depths.delete(sessionId)
        this.#places.leave(root, taskId)
      }
    }
    const caller = parseSubSessionId(parentId)
    const end = await (caller ? this.#places.whileAway(root, caller.agentId, signal, work) : work())
    if (!end) throw new Error('Delegated agent finished without a result.')
    const { finishReason, iterations, usage } = end
    const text = truncateMiddleByChars(end.text, COMMAND_OUTPUT_LIMIT, TRUNCATE_MARKER_DEFAULT)
    const answer = finishReason === 'error' ? { error: text } : { text }
    return { taskId, finishReason, ...answer, subagentSessionId: sessionId, iterations, usage }
  }
}
