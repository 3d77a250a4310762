import { escalationOrder } from '@loomdesk/ipc/areas/profile'
import type { PlanItem, PlanItemUsage } from '@loomdesk/ipc/areas/plan'
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { decideEscalation, resolveEscalationOrder } from '../../shared/planEscalation.ts'
import { attributeTransition } from '../../shared/plans/planGraph.ts'
import type { ConfiguredAgent } from '../profiles/index.ts'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import {
  divideUsage,
  listWorkedItems,
  mergeItemUsage,
  type PlanExecution,
  type PlanStatuses,
} from './planExecutions.ts'
import type { PlanStore } from './planStore.ts'
import type { PlanViews } from './planViews.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'log'> {
  store: PlanStore
  views: PlanViews
  sessions: Pick<SessionManager, 'store'>
  /** The profiles that a session's agent can call. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
}

/** What has happened in a session since the end of its last turn. */
interface Work {
  /** The statuses of the items at that time, with the edits of others since then applied. */
  before?: PlanStatuses
  usage?: PlanItemUsage
  /** The profiles that have worked, each with its last model. */
  profiles: ReadonlyMap<string, string | undefined>
}

/** Notes in the plans what their tasks have used, and lets a stronger agent try a task again that one has failed. */
export class PlanWork {
  readonly #needs: Needs
  readonly #works = new Map<string, Work>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Keeps the statuses with which a turn begins. Further calls in the same turn change nothing. */
  followTurnBegin(sessionId: string): void {
    const work = this.#get(sessionId)
    if (!work.before) this.#works.set(sessionId, { ...work, before: this.#readStatuses(sessionId) })
  }

  /** Keeps edits by others from counting as the agent's work. */
  followEdit(sessionId: string, itemIds: readonly string[]): void {
    const { before, ...work } = this.#get(sessionId)
    if (!before) return
    const edited = [...this.#readStatuses(sessionId)].filter(([id]) => itemIds.includes(id))
    this.#works.set(sessionId, { ...work, before: new Map([...before, ...edited]) })
  }

  followAgent({ parentSessionId, agentName, modelId, ultraAssignmentId }: TaskSummary): void {
    if (agentName === undefined || ultraAssignmentId !== undefined) return
    const work = this.#get(parentSessionId)
    this.#works.set(parentSessionId, { ...work, profiles: new Map([...work.profiles, [agentName, modelId]]) })
  }

  /**
   * Adds up the tokens of all agents of the session. At the end of a turn, the sum is stored in the plan and answered.
   */
  async followUse(
    sessionId: string,
    { tokensIn, tokensOut, costUsd }: TokenUse,
    turns: 0 | 1,
  ): Promise<PlanItemUsage | undefined> {
    const work = this.#get(sessionId)
    const usage = mergeItemUsage(work.usage, {
      inputTokens: tokensIn,
      outputTokens: tokensOut,
      ...(costUsd !== undefined && { costUsd }),
    })
    if (turns === 0) {
      this.#works.set(sessionId, { ...work, usage })
      return undefined
    }
    this.#works.delete(sessionId)
    try {
      // The next turn may have begun.
      this.followTurnBegin(sessionId)
      await this.#record(sessionId, work, usage)
    } catch (error) {
      this.#needs.log.error({ err: error, sessionId }, 'What a turn has used could not be noted in the plan')
    }
    return usage
  }

  forget(sessionId: string): void {
    this.#works.delete(sessionId)
  }

  async #record(sessionId: string, { before, profiles }: Work, usage: PlanItemUsage): Promise<void> {
    const { store, views, listAgents } = this.#needs
    const items = this.#readItems(sessionId)
    const worked = listWorkedItems(items, before)
    if (worked.length === 0) return
    const [[agent, model] = [], ...others] = profiles
    const profile = others.length === 0 ? listAgents(sessionId).find(({ name }) => name === agent) : undefined
    const effort = profile?.models.find(({ modelId }) => modelId === model)?.reasoningEffort ?? profile?.reasoningEffort
    const retry = before && this.#decideRetry(sessionId, before, items, profile?.name)
    const shares = divideUsage(usage, worked.length)
    const executions = worked.map(({ id }, index): PlanExecution => ({
      id,
      usage: shares[index]!,
      ...(profile && { ran: { agent: profile.name, model, effort } }),
      ...(retry?.itemId === id && { retry }),
    }))
    await store.recordExecution(views.getKey(sessionId), executions)
    if (retry) this.followEdit(sessionId, [retry.itemId])
    views.announceSoon(sessionId)
  }

  /** Chooses a stronger profile for the item that the turn has blocked. Without a clear failure, there is no retry. */
  #decideRetry(sessionId: string, before: PlanStatuses, items: readonly PlanItem[], profile: string | undefined) {
    const { sessions, config, log, listAgents } = this.#needs
    const failure = attributeTransition(before, items, 'blocked')
    if (failure.kind === 'ambiguous') {
      const { itemIds } = failure
      log.info({ sessionId, itemIds }, 'plan escalation skipped: several items were blocked in the same turn')
    }
    if (failure.kind !== 'item') return undefined
    const { itemId } = failure
    const item = items.find(({ id }) => id === itemId)
    if (item?.pinnedFields?.includes('agent')) {
      log.info({ sessionId, itemId }, 'plan escalation not applied: a person has chosen the agent')
      return undefined
    }
    try {
      const order = resolveEscalationOrder(listAgents(sessionId), config.get(escalationOrder))
      const decision = decideEscalation({
        enabled: sessions.store.requireRecord(sessionId).planEscalation ?? true,
        order: order.order,
        failedAgent: profile ?? item?.agent,
        alreadyEscalated: item?.escalation !== undefined,
      })
      if (decision.kind === 'retry') return { itemId, from: decision.from, to: decision.to }
      log.info({ sessionId, itemId, reason: decision.reason, ...order }, 'plan escalation not applied')
    } catch (error) {
      log.error({ err: error, sessionId }, 'Failed to resolve the agent escalation order')
    }
    return undefined
  }

  #readStatuses(sessionId: string): PlanStatuses {
    return new Map(this.#readItems(sessionId).map(({ id, status }) => [id, status]))
  }

  #readItems(sessionId: string): readonly PlanItem[] {
    const { store, views } = this.#needs
    return store.getRevisions(views.getKey(sessionId)).at(-1)?.items ?? []
  }

  #get(sessionId: string): Work {
    return this.#works.get(sessionId) ?? { profiles: new Map() }
  }
}
