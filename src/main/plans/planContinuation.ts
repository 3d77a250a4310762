import { hash } from 'node:crypto'
import type { ApplicationPrompt } from '@loomdesk/engine-core/host'
import { formatError } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import {
  PlanAutoSchema,
  type PlanAuto,
  type PlanAutoLimits,
  type PlanGoal,
  type PlanItem,
  type PlanItemUsage,
  type PlanState,
  type PlanSummary,
} from '@loomdesk/ipc/areas/plan'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import { nextReadyItems } from '../../shared/plans/planGraph.ts'
import { sessionPlanCostSummary } from '../../shared/plans/sessionPlanCost.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { hasReachedSpendLimit, isActive, type SessionManager } from '../sessions/index.ts'
import { isUnplanned, judgeGoal } from './judgeGoal.ts'
import type { PlanStore } from './planStore.ts'
import type { PlanViews } from './planViews.ts'
import { findPictureRefusal, refuseUnseenPictures } from './refuseUnseenPictures.ts'
import { writeContinuation } from './writeContinuation.ts'

interface Needs extends Pick<ServiceBase, 'log' | 'now'> {
  store: PlanStore
  sessions: Pick<SessionManager, 'activity' | 'changes' | 'delivery' | 'engines' | 'startup' | 'store'>
  providers: Pick<ProviderStore, 'connect' | 'resolveModelCapabilities'>
  views: PlanViews
  /** Has other agents go on with the plan. Answers false where the session's own agent does its tasks. */
  coordinate?(sessionId: string): boolean
}

/** The name in the session's metadata. */
const PLAN_AUTO = 'planAuto'

/** Lets agents go on with their plans by themselves, until these are done or nothing comes of it. */
export class PlanContinuation {
  readonly #needs: Needs
  /** The sessions whose next turn is being started, so that no second one begins for the same tasks. */
  readonly #starting = new Set<string>()
  readonly #openedAt: number

  constructor(needs: Needs) {
    this.#needs = needs
    this.#openedAt = needs.now()
  }

  read(sessionId: string): PlanAuto {
    return readAuto(this.#needs.sessions, sessionId)
  }

  /** Sets how the plan goes on. With "auto", the agent begins at once when it rests. */
  setMode(sessionId: string, { mode, ...limits }: Pick<PlanAuto, 'mode'> & PlanAutoLimits): PlanSummary {
    this.#change(sessionId, { ...limits, ...begin(mode, this.#needs.now()) })
    if (mode === 'auto') {
      this.#releaseNotices(sessionId)
      if (!this.#mustHearFirst(sessionId)) void this.#wake(sessionId)
    }
    return this.#needs.views.announce(sessionId)
  }

  /** The objective itself reaches the agent with the person's next message. */
  startGoal(sessionId: string, condition: string): PlanSummary {
    const goal = { condition, doneBefore: this.#listDone(sessionId) }
    this.#change(sessionId, { ...begin('auto', this.#needs.now()), goal })
    return this.#needs.views.announce(sessionId)
  }

  clearGoal(sessionId: string): PlanSummary {
    this.#change(sessionId, { mode: 'off', goal: undefined })
    return this.#needs.views.announce(sessionId)
  }

  editGoal(sessionId: string, condition: string): PlanSummary {
    const { goal } = this.read(sessionId)
    const doneBefore = goal ? goal.doneBefore : this.#listDone(sessionId)
    this.#change(sessionId, { goal: { condition, doneBefore }, lastStopReason: undefined })
    return this.#needs.views.announce(sessionId)
  }

  setMaxCycles(sessionId: string, maxCycles: number): PlanSummary {
    this.#change(sessionId, { maxCycles })
    return this.#needs.views.announce(sessionId)
  }

  /** A running turn comes to its end, and the agent does not go on after it. */
  pause(sessionId: string): PlanSummary {
    const { store } = this.#needs.sessions
    const stopping = isActive(store.requireRecord(sessionId).state)
    store.update(sessionId, () => ({ backgroundCompletionsPaused: true }))
    this.#change(sessionId, { mode: 'off', stopping, startedAt: undefined, lastStopReason: 'user_stop' })
    return this.#needs.views.announce(sessionId)
  }

  /** Whatever has stopped the agent, it goes on once. With "auto" it does so until something stops it again. */
  async continueNow(sessionId: string): Promise<PlanSummary> {
    const { sessions, store, views, providers } = this.#needs
    const record = sessions.store.requireRecord(sessionId)
    const { state, mode } = record
    if (record.ultraMode) return this.setMode(sessionId, { mode: 'auto' })
    const refuse = (reason: string, key: string) =>
      localizedError(`Cannot continue the plan of session "${sessionId}": ${reason}`, key)
    if (isActive(state) || sessions.activity.hasTurn(sessionId) || this.#starting.has(sessionId)) {
      throw refuse(`a turn is still running (state "${state}")`, 'planRefusal.working')
    }
    if (mode === 'plan') throw refuse('its agent is only planning', 'planRefusal.planning')
    const plan = store.getPlan(views.getKey(sessionId))
    const { goal, lastStopReason, lastStopDetail, cycle, tried } = this.read(sessionId)
    const ready = nextReadyItems(plan.items)
    const hasWork = ready.length > 0 || isUnplanned(goal, plan.items)
    if (ready[0]) refuseUnseenPictures(providers, record, ready[0])
    else if (!hasWork && !record.pendingBackgroundCompletions?.length) {
      throw refuse('none of its tasks is ready', 'planRefusal.nothingReady')
    }
    this.#change(sessionId, { stopping: false, lastStopReason: undefined })
    this.#releaseNotices(sessionId)
    if (hasWork && !this.#mustHearFirst(sessionId)) {
      const seen = ready.filter((item) => !findPictureRefusal(providers, record, item))
      try {
        await this.#startTurn(sessionId, this.#begin(sessionId, plan, seen))
      } catch (error) {
        // Once the person has removed the obstacle, they still find the way on where it was.
        this.#change(sessionId, { lastStopReason, lastStopDetail, cycle, tried })
        views.announce(sessionId)
        throw error
      }
    }
    return views.announce(sessionId)
  }

  /** Goes on where the application was closed. */
  async start(): Promise<void> {
    const { engines, startup, store } = this.#needs.sessions
    await startup.waitUntilReady()
    for (const { id, state } of store.records()) {
      const { mode, startedAt = -Infinity } = this.read(id)
      // The person may have switched a plan on before this start.
      const isLeft = mode === 'auto' && startedAt < this.#openedAt
      if (!isLeft || state === 'error' || engines.isElsewhere(id)) continue
      // The last attempt may have been cut.
      this.#change(id, { tried: undefined })
      // Where news from the background has begun a turn, the plan goes on after it.
      if (!isActive(state)) void this.#wake(id)
    }
  }

  /** Continues the plan after work outside of its turns has ended, such as that of background agents. */
  goOn(sessionId: string): void {
    if (!this.#mustHearFirst(sessionId)) void this.#wake(sessionId)
  }

  /** Stops the plan because its budget is used up. */
  stopAtLimit(sessionId: string): void {
    this.#stop(sessionId, 'budget')
  }

  /** Answers when the plan began to go on by itself. */
  requireStart(sessionId: string): number {
    const { startedAt = this.#needs.now() } = this.read(sessionId)
    if (this.read(sessionId).startedAt === undefined) this.#change(sessionId, { startedAt })
    return startedAt
  }

  /** Resets the checks for progress: a person's message may hold what the agent was missing. */
  followMessage(sessionId: string): void {
    const { mode, lastStopReason } = this.read(sessionId)
    if (mode === 'auto') this.#change(sessionId, { cycle: 0, tried: undefined })
    if (lastStopReason === 'user_stop') this.#change(sessionId, { stopping: false, lastStopReason: undefined })
  }

  /** Ends a pause that has waited for the running turn. */
  endStop(sessionId: string): void {
    if (!this.read(sessionId).stopping) return
    this.#change(sessionId, { stopping: false })
    this.#needs.views.announce(sessionId)
  }

  followUse(sessionId: string, { inputTokens, outputTokens }: PlanItemUsage): void {
    const { mode, tokens } = this.read(sessionId)
    if (mode === 'auto') this.#change(sessionId, { tokens: tokens + inputTokens + outputTokens })
  }

  followTurnEnd(sessionId: string, { end }: TurnStamp): ApplicationPrompt | undefined {
    this.endStop(sessionId)
    if (this.read(sessionId).mode !== 'auto') {
      this.#noteProgress(sessionId)
      return undefined
    }
    if (end === 'stopped') {
      this.pause(sessionId)
      return undefined
    }
    if (end === 'failed') return undefined
    try {
      return this.#findNext(sessionId)
    } catch (error) {
      this.fail(sessionId, error)
      return undefined
    }
  }

  /** Stops the plan because its next turn could not begin. */
  fail(sessionId: string, error: unknown): void {
    const { startup, store } = this.#needs.sessions
    // The session may have been deleted meanwhile.
    if (startup.isEnding || !store.rawRecord(sessionId)) return
    this.#needs.log.warn({ err: error, sessionId }, 'A plan could not go on')
    this.#stop(sessionId, 'turn_error', error)
  }

  /** What the agent is to do now, if it may go on by itself. */
  #findNext(sessionId: string): ApplicationPrompt | undefined {
    const { sessions, store, views, providers } = this.#needs
    const record = sessions.store.requireRecord(sessionId)
    const auto = this.read(sessionId)
    if (auto.mode === 'auto' && this.#needs.coordinate?.(sessionId)) return undefined
    // The end of an agent in the background begins a turn of its own, after which the plan goes on.
    if (auto.mode !== 'auto' || record.mode === 'plan' || record.archived || sessions.activity.isBusy(sessionId)) {
      return undefined
    }
    if (this.#starting.has(sessionId)) return undefined
    const plan = store.getPlan(views.getKey(sessionId))
    const ready = nextReadyItems(plan.items)
    if (auto.goal) {
      const verdict = judgeGoal(plan.items, auto.goal)
      this.#change(sessionId, { goal: { ...auto.goal, ...verdict, checkedAt: this.#needs.now() } })
      if (verdict.verdict === 'met') return this.#stop(sessionId, 'goal_met')
      if (ready.length === 0 && plan.items.some(({ status }) => status === 'blocked')) {
        return this.#stop(sessionId, 'blocked')
      }
    }
    if (ready.length === 0 && !isUnplanned(auto.goal, plan.items)) return undefined
    const refusals = ready.map((item) => findPictureRefusal(providers, record, item))
    const seen = ready.filter((_, index) => !refusals[index])
    if (ready.length > 0 && seen.length === 0) return this.#stop(sessionId, 'turn_error', refusals[0])

    if (auto.tried === describeProgress(plan.items)) return this.#stop(sessionId, 'no_progress')
    if (auto.maxCycles > 0 && auto.cycle >= auto.maxCycles) return this.#stop(sessionId, 'max_cycles')
    if (hasReachedSpendLimit(record) || this.#isBudgetSpent(auto, plan.items, record.spentUsd)) {
      return this.#stop(sessionId, 'budget')
    }
    return this.#begin(sessionId, plan, seen)
  }

  #begin(sessionId: string, plan: PlanState, ready: readonly PlanItem[]): ApplicationPrompt {
    const auto = this.read(sessionId)
    this.#change(sessionId, { cycle: auto.cycle + 1, tried: describeProgress(plan.items) })
    this.#needs.views.announce(sessionId)
    return writeContinuation(plan, ready, auto.goal)
  }

  /** Withdraws the stop for lack of progress when a later turn, begun by a person, has changed the plan. */
  #noteProgress(sessionId: string): void {
    const { store, views } = this.#needs
    const { lastStopReason, tried } = this.read(sessionId)
    if (lastStopReason !== 'no_progress') return
    if (tried === describeProgress(store.getPlan(views.getKey(sessionId)).items)) return
    this.#change(sessionId, { lastStopReason: undefined })
    views.announce(sessionId)
  }

  #listDone(sessionId: string): PlanGoal['doneBefore'] {
    const { store, views } = this.#needs
    const { items } = store.getPlan(views.getKey(sessionId))
    return items.flatMap(({ id, status, completedAt }) => (status === 'done' ? { id, completedAt } : []))
  }

  /** What has ended in the background comes before the next task, and the plan goes on after it. */
  #mustHearFirst(sessionId: string): boolean {
    const { pendingBackgroundCompletions = [] } = this.#needs.sessions.store.requireRecord(sessionId)
    return pendingBackgroundCompletions.some(({ deliveryMode, isSent }) => deliveryMode === 'auto' && !isSent)
  }

  #releaseNotices(sessionId: string): void {
    this.#needs.sessions.changes.update(sessionId, ({ backgroundCompletionsPaused }) =>
      backgroundCompletionsPaused ? { backgroundCompletionsPaused: undefined } : undefined,
    )
  }

  #isBudgetSpent(
    { maxMinutes, maxTokens, maxCostUsd, startedAt, tokens }: PlanAuto,
    items: readonly PlanItem[],
    spentUsd: number,
  ): boolean {
    const minutes = (this.#needs.now() - (startedAt ?? this.#needs.now())) / 60_000
    const { totalInputTokens, totalOutputTokens } = sessionPlanCostSummary(items)
    const spent = [
      [maxMinutes, minutes],
      // Those of this run begin anew whenever it is switched on. What the tasks have used does not.
      [maxTokens, Math.max(tokens, totalInputTokens + totalOutputTokens)],
      [maxCostUsd, spentUsd],
    ] as const
    return spent.some(([limit, used]) => limit > 0 && used >= limit)
  }

  /** Ends the automatic continuation. The remaining tasks wait for the person. */
  #stop(sessionId: string, lastStopReason: PlanAuto['lastStopReason'], error?: unknown): undefined {
    const lastStopDetail = error === undefined ? undefined : formatError(error)
    this.#needs.log.info({ sessionId, reason: lastStopReason }, 'plan auto-continuation stopped')
    this.#change(sessionId, { mode: 'semi', startedAt: undefined, lastStopReason, lastStopDetail })
    this.#needs.views.announce(sessionId)
  }

  async #wake(sessionId: string): Promise<void> {
    const { cycle, tried } = this.read(sessionId)
    const { engines } = this.#needs.sessions
    try {
      const next = this.#findNext(sessionId)
      if (next) await this.#startTurn(sessionId, next)
    } catch (error) {
      if (engines.isElsewhere(sessionId)) {
        // The agents that work for it there have the plan go on when they end.
        this.#change(sessionId, { cycle, tried })
      } else this.fail(sessionId, error)
    }
  }

  async #startTurn(sessionId: string, next: ApplicationPrompt): Promise<void> {
    this.#starting.add(sessionId)
    try {
      await this.#needs.sessions.delivery.startTurn(sessionId, next)
    } finally {
      this.#starting.delete(sessionId)
    }
  }

  #change(sessionId: string, change: Partial<PlanAuto>): void {
    const detail = 'lastStopReason' in change && { lastStopDetail: undefined }
    this.#needs.sessions.store.update(sessionId, ({ metadata }) => ({
      metadata: { ...metadata, [PLAN_AUTO]: { ...parseAuto(metadata), ...detail, ...change } },
    }))
  }
}

export function readAuto({ store }: Pick<SessionManager, 'store'>, sessionId: string): PlanAuto {
  return parseAuto(store.rawRecord(sessionId)?.metadata)
}

function parseAuto(metadata: Readonly<Record<string, unknown>> = {}): PlanAuto {
  return PlanAutoSchema.parse(metadata[PLAN_AUTO] ?? {})
}

/** A new run forgets how the last one has ended. */
function begin(mode: PlanAuto['mode'], now: number): Partial<PlanAuto> {
  const startedAt = mode === 'auto' ? now : undefined
  return { mode, stopping: false, cycle: 0, tokens: 0, startedAt, tried: undefined, lastStopReason: undefined }
}

/** Changes with what people and agents say of the work, and with a new attempt, but not with what it has cost. */
function describeProgress(items: readonly PlanItem[]): string {
  const said = items.map(({ id, title, status, type, parentId, note, doneWhen, dependsOn, escalation }) => [
    id,
    title,
    status,
    type,
    parentId,
    note,
    doneWhen,
    dependsOn,
    escalation?.retriedAgent,
  ])
  return hash('sha256', JSON.stringify(said))
}
