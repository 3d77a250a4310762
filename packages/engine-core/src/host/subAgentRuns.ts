/*
 * Gives agents tools for delegating work, and runs a sub-session for each call. createFamilies
 * builds a general tool and one for each configured profile, and both turn a call into an order
 * for #run. That checks the depth, waits for a place under the root session and lets #work start,
 * prompt and stop the sub-session. Limits and depths are kept by session id, and a depth exists
 * only while its agent is at work.
 */
import type { SessionExtension } from '@loomdesk/engine-agents'
import {
  type AgentToolContext,
  findRootSession,
  leveledLog,
  makeSubSessionId,
  parseSubSessionId,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import {
  AgentPlaces,
  buildConfiguredAgentToolDescriptors,
  type ChosenModel,
  createConfiguredAgentTool,
  createSpawnAgentTool,
  describeConfiguredAgent,
  ModelFailures,
  narrowToProfile,
  resolveAgentModel,
  runOnModels,
  SpawnInput,
  SUB_AGENT_RULE,
  type WantedModel,
  writeEndReason,
} from '../agents/index.ts'
import { COMMAND_OUTPUT_LIMIT } from '../shell/index.ts'
import type { SessionToolFamily } from '../tool-index/index.ts'
import { scopeAgentTools } from '../tools/index.ts'
import type { LocalRuntimeHost } from './localRuntimeHost.ts'
import type { SessionConfig, SubAgentInput, TurnResult } from './types.ts'

/**
 * Holds for a session until setLimit gives it another, and again after forget.
 */
const DEFAULT_LIMIT = 4

/** The session's agent starts one, which starts one, which starts one. */
const DEEPEST_DELEGATION = 3

/** Tells sub-agents that they work for another agent. */
export const subAgentExtension: SessionExtension = {
  name: 'agents',
  setup(api, { session }) {
    // Only ids of sub-sessions can be parsed, so a session that a person started gets no rule.
    if (parseSubSessionId(session?.sessionId ?? '')) api.registerRule({ id: 'agents', content: SUB_AGENT_RULE })
  },
}

/** Without runs in the background: nothing here could tell an agent later how they have ended. */
const OwnInput = SpawnInput.omit({ background: true, isolatedWorktree: true })
/**
 * A profile brings its own models and config, so the caller gives only the task and its
 * description.
 */
const ProfileInput = OwnInput.pick({ task: true, description: true })

interface Order extends Pick<SubAgentInput, 'narrowScope'> {
  task: string
  /** The best first. */
  models: readonly WantedModel[]
  /** Of a profile, which may have other models where one fails. */
  name?: string
  /**
   * Spread over the connection of the chosen model in #work, so its fields win.
   */
  config: Partial<SessionConfig>
  /** Of the session that has the tool. */
  source: SessionConfig
}

/** Lets the agents of the engine's sessions hand parts of their work to others, and wait for these. */
export class SubAgentRuns {
  readonly #host: LocalRuntimeHost
  /**
   * Handed to each profile run, so what is recorded here outlasts a single run.
   */
  readonly #failures = new ModelFailures()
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
    // The places read the limit from the map, so it must be stored before they admit anyone.
    this.#places.admitAll()
  }

  /**
   * Leaves the depths alone, as #run removes each one itself.
   */
  forget(sessionId: string): void {
    this.#limits.delete(sessionId)
  }

  createFamilies(folder: string, source: SessionConfig): SessionToolFamily[] {
    // limitSideQuestion filters by this permission. A family without it would stay available to
    // side questions that may not start agents.
    const shared = { category: 'collaboration', permissions: ['agents.spawn'] } as const
    const spawn = createSpawnAgentTool(OwnInput, (order, context) => {
      const { task, systemPrompt, provider: providerId, model: modelId, effort, readOnly, ownedPaths } = order
      const config: Partial<SessionConfig> = {
        ...(systemPrompt && { systemPrompt }),
        // Only the editor can be kept within paths, and some models would get another tool in its place.
        ...(ownedPaths && { toolRoutingRules: [] }),
        // In inheritConfig the parent's own limitTools runs first, so this one can only choose
        // from what is left.
        limitTools: (tools) => scopeAgentTools(tools, { readOnly, ownedPaths }, folder),
      }
      // An order without a name gets one model and no replacement when that fails.
      return this.#run({ task, models: [{ providerId, modelId, reasoningEffort: effort }], config, source }, context)
    })
    const profiles = buildConfiguredAgentToolDescriptors(source.configuredAgentProfiles ?? []).map((agent) => {
      const { name, permissions } = agent
      const { models, config, limitTools } = describeConfiguredAgent(agent)
      const tool = createConfiguredAgentTool(agent, ProfileInput, ({ task }, context) =>
        this.#run(
          {
            task,
            name,
            models,
            config: { ...config, limitTools },
            source,
            ...(permissions && { narrowScope: (scope) => narrowToProfile(scope, permissions, folder) }),
          },
          context,
        ),
      )
      return { ...shared, identity: `configured-agent:${agent.toolName}`, tools: [tool] }
    })
    return [{ ...shared, identity: 'agents', isAlwaysLoaded: true, tools: [spawn] }, ...profiles]
  }

  async #run(order: Order, context: AgentToolContext) {
    const { sessionId: parentId, signal } = context
    const depth = this.#depths.get(parentId) ?? 0
    // A session that is not in the map has depth 0. Its agent gets 1, the next 2 and the next 3,
    // and that last one is refused here.
    if (depth >= DEEPEST_DELEGATION) {
      throw new Error(`Agents can hand on work ${DEEPEST_DELEGATION} deep. Do this part yourself.`)
    }
    // Nested agents belong to the root session as well, so they share its limit instead of each
    // having their own.
    const root = findRootSession(parentId)
    this.#places.refuseIfClosed(root)
    const taskId = crypto.randomUUID()
    const sessionId = makeSubSessionId(root, taskId)
    const work = async () => {
      // Stands outside the try, so that leave runs only after a place was really taken.
      await this.#places.enter(root, taskId, signal)
      // Must be set before the work begins, because agents started during it read their caller's
      // depth here.
      this.#depths.set(sessionId, depth + 1)
      try {
        return await this.#work(sessionId, order, context)
      } finally {
        this.#depths.delete(sessionId)
        this.#places.leave(root, taskId)
      }
    }
    // A caller that is itself a sub-agent already holds a place under this root, so its wait goes
    // through whileAway. The root session holds none.
    const caller = parseSubSessionId(parentId)
    const end = await (caller ? this.#places.whileAway(root, caller.agentId, signal, work) : work())
    const { finishReason, iterations, usage } = end
    // Cuts from the middle, so the beginning and the end of a long answer survive.
    const text = truncateMiddleByChars(end.text, COMMAND_OUTPUT_LIMIT, TRUNCATE_MARKER_DEFAULT)
    // An agent that ended in an error still gives a result, with its text under `error`.
    const answer = finishReason === 'error' ? { error: text } : { text }
    return { taskId, finishReason, ...answer, subagentSessionId: sessionId, iterations, usage }
  }

  /** Where a model of a profile fails, the next one goes on in the same conversation. */
  async #work(
    sessionId: string,
    { task, models, name, config, narrowScope, source }: Order,
    { sessionId: parentId, agentId, runId = parentId, signal }: AgentToolContext,
  ): Promise<TurnResult> {
    // The parent's provider and model are what resolveAgentModel starts from when it weighs the
    // wanted ones.
    const { provider = '', model = '' } = (await this.#host.getSession(parentId)) ?? {}
    const choose = (wanted: WantedModel) => resolveAgentModel({ providerId: provider, modelId: model }, wanted, source)
    const run = async ({ connection }: ChosenModel, prompt: string): Promise<TurnResult> => {
      const parent = { sessionId: parentId, agentId }
      await this.#host.startSubAgent({ sessionId, parent, config: { ...connection, ...config }, narrowScope })
      try {
        const end = await this.#host.send({ sessionId, prompt, signal })
        if (!end) throw new Error('Delegated agent finished without a result.')
        return end
      } finally {
        // Each attempt uses the same session id, so the session is stopped before another model
        // starts it again. This also happens when sending fails.
        await this.#host.stopSession(sessionId)
      }
    }
    if (name === undefined) {
      // Without a wanted model, an empty wish is resolved against the parent's model.
      const end = await run(await choose(models[0] ?? {}), task)
      if (end.finishReason === 'error') await this.#storeReason(sessionId, end.text, source)
      return end
    }
    const end = await runOnModels({
      name,
      task,
      models,
      failures: this.#failures,
      runId,
      choose,
      run,
      onSwitch({ providerId, modelId }, from, reason) {
        const facts = { profile: name, from, providerId, modelId, reason }
        leveledLog(source.logger, 'info', 'delegated agent switched model', facts)
      },
      // Once the caller has aborted, no further model is tried.
      isWorthAnotherModel: () => signal?.aborted !== true,
    })
    if (!('failure' in end)) return end
    // Unlike an unnamed agent, a failed profile throws. The reason is stored only if `last` is
    // set.
    if (end.last) await this.#storeReason(sessionId, end.failure, source)
    throw new Error(end.failure)
  }

  /**
   * Appends the reason to the conversation after `run` has stopped the session. A failure is only
   * logged, so that the agent's own result or error still reaches the caller.
   */
  async #storeReason(sessionId: string, text: string, { logger }: SessionConfig): Promise<void> {
    try {
      const messages = await this.#host.readSessionMessages(sessionId)
      await this.#host.replaceMessages(sessionId, [...messages, writeEndReason(text)])
    } catch (error) {
      leveledLog(logger, 'warn', 'The reason for the end of an agent was not stored', { err: error, sessionId })
    }
  }
}
