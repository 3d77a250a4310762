import type { ProviderMessage } from '@loomdesk/engine-shared'
import {
  accumulateUsageTotals,
  type EngineSessionRecord,
  parseAccumulatedUsage,
  type SessionMetadata,
  type SessionService,
  summarizeUsageFromMessages,
  type UsageTotals,
  withPersistedAggregateUsageFloor,
} from '../sessions/index.ts'

/** What a session has used of models since it began: its own agent, and that with all agents that work for it. */
export class SessionUsage {
  #own: UsageTotals
  #aggregate: UsageTotals

  constructor(own: UsageTotals, aggregate = own) {
    this.#own = own
    this.#aggregate = aggregate
  }

  /** Goes on from what is stored. */
  static async restore(
    service: SessionService,
    stored: EngineSessionRecord | undefined,
    messages: readonly ProviderMessage[],
  ): Promise<SessionUsage> {
    const inMessages = summarizeUsageFromMessages(messages)
    const { metadata, sessionId, isSubagent } = stored ?? {}
    const storedCost = typeof metadata?.totalCost === 'number' ? metadata.totalCost : 0
    // Summaries cost something as well, and stand in no answer.
    const own = { ...inMessages, totalCost: Math.max(inMessages.totalCost, storedCost) }
    // Reading the conversations of all helpers can take long. Sessions that have stored their totals do without.
    const isCounted = !sessionId || isSubagent || parseAccumulatedUsage(metadata?.aggregateUsage) !== undefined
    const all = isCounted ? own : accumulateUsageTotals(own, await service.summarizeUsageOfHelpers(sessionId))
    return new SessionUsage(own, withPersistedAggregateUsageFloor(all, metadata))
  }

  get own(): UsageTotals {
    return this.#own
  }

  get aggregate(): UsageTotals {
    return this.#aggregate
  }

  add(usage: Partial<UsageTotals>): void {
    this.#own = accumulateUsageTotals(this.#own, usage)
    this.addOfHelper(usage)
  }

  addOfHelper(usage: Partial<UsageTotals>): void {
    this.#aggregate = accumulateUsageTotals(this.#aggregate, usage)
  }

  toMetadata(): SessionMetadata {
    return { totalCost: this.#own.totalCost, aggregateUsage: this.#aggregate }
  }
}
