import type { PlanAuto, PlanSummary } from '@loomdesk/ipc/areas/plan'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { PlanStore } from './planStore.ts'
import type { SharedPlan } from './sharedPlans.ts'

/** Agents may change a plan many times in a second, and each time all of it goes to every interface. */
const REPORT_MS = 1000

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log' | 'now'> {
  store: PlanStore
  sessions: Pick<SessionManager, 'store'>
  readAuto(sessionId: string): PlanAuto
  /** Who does which task, where several agents do them. */
  listAssignments?(sessionId: string): PlanAssignment[]
}

/** Shows the plans as each session sees them. */
export class PlanViews {
  readonly #needs: Needs
  /** The reports by the plan's key. */
  readonly #reports = new Map<string, { at: number; timer?: NodeJS.Timeout }>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The key of the session's plan in the store. Several sessions may share the plan of a project. */
  getKey(sessionId: string): string {
    return this.#needs.sessions.store.rawRecord(sessionId)?.planId ?? sessionId
  }

  /** Nothing for a session with a plan of its own. */
  getSharedPlan(sessionId: string): SharedPlan | undefined {
    const { projectId, planId } = this.#needs.sessions.store.rawRecord(sessionId) ?? {}
    return projectId !== undefined && planId !== undefined ? { projectId, planId } : undefined
  }

  /** The sessions that work on the same plan. */
  listSessions(sessionId: string): string[] {
    const key = this.getKey(sessionId)
    const ids = this.#needs.sessions.store.records().map(({ id }) => id)
    return ids.filter((id) => this.getKey(id) === key)
  }

  read(sessionId: string): PlanSummary {
    const record = this.#needs.sessions.store.rawRecord(sessionId)
    const { pendingBackgroundCompletions = [], backgroundCompletionsPaused } = record ?? {}
    const assignments = this.#needs.listAssignments?.(sessionId) ?? []
    return {
      ...this.#needs.store.getPlan(this.getKey(sessionId)),
      auto: this.#needs.readAuto(sessionId),
      ...(assignments.length > 0 && { assignments }),
      backgroundNotices: pendingBackgroundCompletions
        .filter(({ isSent }) => !isSent)
        .map(({ eventId, payload }) => ({ eventId, payload })),
      backgroundNoticesPaused: backgroundCompletionsPaused === true,
    }
  }

  /** Broadcasts the plan at once, for changes by people, and answers it. */
  announce(sessionId: string): PlanSummary {
    for (const id of new Set([this.getKey(sessionId), ...this.listSessions(sessionId)])) {
      this.#needs.broadcast({ kind: 'session-work-updated', sessionId: id, payload: this.read(id) })
    }
    return this.read(sessionId)
  }

  /** Broadcasts the plan at most once a second, for all other changes. */
  announceSoon(sessionId: string): void {
    const key = this.getKey(sessionId)
    const { at = 0, timer } = this.#reports.get(key) ?? {}
    if (timer) return
    const waitMs = at + REPORT_MS - this.#needs.now()
    if (waitMs <= 0) this.#report(key)
    else this.#reports.set(key, { at, timer: setTimeout(() => this.#report(key), waitMs).unref() })
  }

  dispose(): void {
    for (const { timer } of this.#reports.values()) clearTimeout(timer)
  }

  #report(key: string): void {
    this.#reports.set(key, { at: this.#needs.now() })
    // The sessions may have been deleted since.
    if (this.listSessions(key).length === 0) return
    try {
      this.announce(key)
    } catch (error) {
      this.#needs.log.warn({ err: error, planId: key }, 'no se pudo publicar el plan agrupado')
    }
  }
}
