import { formatError } from '@loomdesk/engine-shared/browser'
import type { PlanItem, PlanState, PlanSummary } from '@loomdesk/ipc/areas/plan'
import { invoke, onEvent, onReconnect, Refusal } from '../../ipc/index.ts'
import { isEqual, Store } from '../../store/index.ts'
import { keepKnownItems } from './keepKnownItems.ts'

/** Which plan is meant, and who looks at it. */
export interface PlanPlace {
  /** A session, or a plan of a project. */
  sessionId: string
  projectId?: string | undefined
  /** One of the sessions that work on a project's plan. */
  executionSessionId?: string | undefined
}

/** The session whose agent works on the plan. A plan of a project may have none. */
export function findWorker({ sessionId, projectId, executionSessionId }: PlanPlace): string | undefined {
  return projectId === undefined ? sessionId : executionSessionId
}

/** The plan itself, on which several sessions may work. */
export interface CachedPlan extends Omit<PlanState, 'items'> {
  items: readonly PlanItem[]
}

/** What is told with a plan of the session that works on it. */
type PlanRun = Omit<PlanSummary, keyof PlanState>

interface PlanReading {
  isLoading: boolean
  /** Why the last attempt to read it failed. */
  error: string | null
  /** The file of the plan cannot be read any more, until the plan is begun anew. */
  isDamaged: boolean
}

const readOnce: PlanReading = { isLoading: false, error: null, isDamaged: false }

interface CachedPlans {
  /** The plans by the id of their owner. */
  plans: Readonly<Record<string, CachedPlan>>
  /** Owners by the id that was asked for, where they are others. */
  owners: Readonly<Record<string, string>>
  /** What is told of the sessions that work on plans, by their ids. */
  runs: Readonly<Record<string, PlanRun>>
  /** How the reading of each plan stands, by the id that was asked for. */
  readings: Readonly<Record<string, PlanReading>>
}

interface PlanCacheNeeds {
  invoke: typeof invoke
  onEvent: typeof onEvent
  onReconnect: typeof onReconnect
}

/** The plans that the page has shown, as far as the main process has told of them. */
export class PlanCache extends Store<CachedPlans> {
  readonly #needs: PlanCacheNeeds
  /** Requests on their way, by the id that they ask for. */
  readonly #loads = new Map<string, { executionSessionId: string | undefined; ended: Promise<void> }>()
  readonly #places = new Map<string, PlanPlace>()

  constructor(needs: PlanCacheNeeds) {
    super({ plans: {}, owners: {}, runs: {}, readings: {} })
    this.#needs = needs
  }

  /** Reads the plan, unless an answer is on its way that tells of the same session. */
  load(place: PlanPlace): void {
    const { sessionId, executionSessionId } = place
    if (this.#places.size === 0) this.#follow()
    this.#places.set(JSON.stringify([sessionId, executionSessionId]), place)
    const current = this.#loads.get(sessionId)
    if (!current) {
      this.#loads.set(sessionId, { executionSessionId, ended: this.#read(place) })
    } else if (executionSessionId !== undefined && executionSessionId !== current.executionSessionId) {
      void current.ended.then(() => this.load(place))
    }
  }

  /** Finds a plan by its own id, or by that of a session that works on it. */
  find(id: string): CachedPlan | undefined {
    const { plans, owners } = this.getState()
    return plans[owners[id] ?? id]
  }

  /**
   * Takes a plan that the main process has told of. `askedId` is the id that it was asked for, and `runId` the session whose
   * run it tells of. An answer may be older than what has come meanwhile.
   */
  readonly apply = (summary: PlanSummary, askedId: string, runId = askedId): void => {
    const { sessionId, currentRevision, revisionCount, items, ...run } = summary
    const { plans, owners, runs, readings } = this.getState()
    const known = plans[sessionId]
    const isOutdated = known !== undefined && known.currentRevision > currentRevision
    const plan = { sessionId, currentRevision, revisionCount, items: keepKnownItems(known?.items ?? [], items) }
    // The answer to a change often repeats what an event has brought already.
    const isKnown = isEqual(known, plan)
    this.set({
      plans: isOutdated || isKnown ? plans : { ...plans, [sessionId]: plan },
      owners: (owners[askedId] ?? askedId) === sessionId ? owners : { ...owners, [askedId]: sessionId },
      runs: isEqual(runs[runId], run) ? runs : { ...runs, [runId]: run },
      readings: { ...readings, [askedId]: readOnce },
    })
  }

  async #read({ sessionId, projectId, executionSessionId }: PlanPlace): Promise<void> {
    // The last error stays until the plan could be read.
    this.#setReading(sessionId, { ...(this.getState().readings[sessionId] ?? readOnce), isLoading: true })
    const project = projectId !== undefined && {
      projectId,
      ...(executionSessionId !== undefined && { executionSessionId }),
    }
    try {
      const plan = await this.#needs.invoke('session:planGet', { sessionId, ...project })
      this.apply(plan, sessionId, executionSessionId)
    } catch (error) {
      const isDamaged = error instanceof Refusal && error.code === 'planFailure.damaged'
      this.#setReading(sessionId, { isLoading: false, error: formatError(error), isDamaged })
    } finally {
      this.#loads.delete(sessionId)
    }
  }

  #forget(ownerId: string): void {
    const { [ownerId]: _, ...plans } = this.getState().plans
    this.set({ ...this.getState(), plans })
  }

  #setReading(sessionId: string, reading: PlanReading): void {
    const state = this.getState()
    this.set({ ...state, readings: { ...state.readings, [sessionId]: reading } })
  }

  /** Follows the main process, from the first plan on and for as long as the page lives. */
  #follow(): void {
    this.#needs.onEvent((event) => {
      if (event.kind !== 'session-work-updated') return
      // Events come in their order: this plan was begun anew, and counts from the beginning again.
      if (event.payload.revisionCount === 0) this.#forget(event.payload.sessionId)
      this.apply(event.payload, event.sessionId)
    })
    this.#needs.onReconnect(() => {
      for (const place of this.#places.values()) this.load(place)
    })
  }
}

export const planCache = new PlanCache({ invoke, onEvent, onReconnect })
