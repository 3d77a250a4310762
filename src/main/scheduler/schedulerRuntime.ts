/*
 * Runs the engine's cron service while this process holds a lease in the data directory. `start`
 * waits for the sessions and then keeps the lease, which calls `#run` while it is held; `#run`
 * starts the service and the events, waits for the release signal and stops both. The service is
 * created once, on first use, and is shared by the events, the health report and the run. It can
 * therefore be open for reading in a process that only stands by.
 */
import { join } from 'node:path'
import {
  type CronRunRecord,
  CronService,
  type CronSpecsLocation,
  type ScheduledRunGuards,
} from '@loomdesk/engine-core/automations'
import { LastGoodCopy } from '@loomdesk/engine-shared/db'
import type { SchedulerHealth, SchedulerNotification } from '@loomdesk/ipc/areas/scheduler'
import { toEngineLogger } from '../platform/index.ts'
import type { World } from '../world/index.ts'
import { watchFolder } from '../watch/index.ts'
import type { openWorkflows } from '../workflows/index.ts'
import { AutomationSessions } from './automationSessions.ts'
import { SchedulerEvents } from './schedulerEvents.ts'
import { SchedulerLease } from './schedulerLease.ts'
import { createSchedulerTargets, type TargetNeeds } from './schedulerTargets.ts'

interface Needs extends World, TargetNeeds {
  workflows: Pick<ReturnType<typeof openWorkflows>, 'runner'>
  specs: CronSpecsLocation
  /** Tells interfaces. */
  notify(notification: SchedulerNotification): void
}

/** Runs automations, as long as no other process with the same data directory does. */
export class SchedulerRuntime {
  readonly events: SchedulerEvents
  readonly #needs: Needs
  readonly #sessions: AutomationSessions
  readonly #lease: SchedulerLease
  /**
   * Stays undefined until `getService` is first called. Losing the lease stops the service but
   * keeps this object, so a later `#run` starts the same one again.
   */
  #service: CronService | undefined
  /**
   * Created together with the service, but started only by `#run`, which means only under the
   * lease.
   */
  #copy: LastGoodCopy | undefined
  /**
   * Milliseconds since the epoch, set while `#run` is at work and cleared when it ends.
   * `readHealth` takes undefined to mean that nothing runs here.
   */
  #lastStartedAt: number | undefined

  constructor(needs: Needs) {
    const { dataDir, log } = needs
    this.#needs = needs
    this.#sessions = new AutomationSessions(needs)
    // The service is handed over as a function because it doesn't exist yet, and passing it
    // directly would open the database during construction.
    this.events = new SchedulerEvents({ ...needs, getService: () => this.getService() })
    // The path depends on the data directory alone, so processes that share the directory compete
    // for the same lease.
    const path = join(dataDir, 'automations.scheduler')
    this.#lease = new SchedulerLease({
      path,
      whileHeld: (released) => this.#run(released),
      onStandby: () => log.warn({ path }, 'Another process runs the automations. This one stands by.'),
      onError: (error) => log.error({ err: error }, 'The automations cannot run'),
    })
  }

  get sessionModule() {
    return this.#sessions.sessionModule
  }

  keepConversation(sessionId: string): void {
    this.#sessions.keepConversation(sessionId)
  }

  /** Opened as soon as somebody needs it, and no sooner. */
  getService(): CronService {
    // Later calls must get the same object: `#run` starts and stops the service that the events
    // and `readHealth` also use.
    if (this.#service) return this.#service
    const { dataDir, log, now, specs, workflows: _, ...needs } = this.#needs
    const dbPath = join(dataDir, 'automations.db')
    this.#copy = new LastGoodCopy(dbPath, log)
    this.#service = new CronService({
      dbPath,
      specs,
      now,
      logger: toEngineLogger(log),
      runtimeHandlers: this.#sessions,
      runWorkflow: (...request) => this.#sessions.runWorkflow(...request),
      targets: createSchedulerTargets(this.#needs),
      guards: createGuards(needs.sessions),
      ownerId: `${needs.host}:${process.pid}`,
      isAlone: true,
      // Files that git would ignore are automations, too.
      watchFolder: (folder, listener) => watchFolder(folder, listener, { withIgnored: true }),
      eventPublisher: this.events.publisher,
      onSpecChanged: (change) => this.#needs.notify({ ...change, status: 'accepted' }),
      onRunEnded: (scheduleId, run) => this.#onRunEnded(scheduleId, run),
      // Runs that the service purges take their conversations along, or these would remain without
      // a run to belong to.
      onRunsPurged: (runs) => this.#sessions.removeConversations({ runIds: runs.map(({ runId }) => runId) }),
    })
    return this.#service
  }

  readHealth(): SchedulerHealth {
    const { isElsewhere: standby, isHeld } = this.#lease
    const host = `${this.#needs.host}:${process.pid}`
    // Answers before the service is touched, so a mere question about health doesn't open the
    // database in a process that runs nothing.
    if (this.#lastStartedAt === undefined) return { running: false, host, standby, missedSinceLastStart: 0 }
    const lastStartedAt = new Date(this.#lastStartedAt).toISOString()
    try {
      const missedSinceLastStart = this.getService().store.countMissedRuns(lastStartedAt)
      return { running: isHeld, host, standby, missedSinceLastStart, lastStartedAt }
    } catch (error) {
      // A database that can't be read shows as not running instead of failing the health request.
      this.#needs.log.warn({ err: error }, 'The runs of automations cannot be read')
      return { running: false, host, standby, missedSinceLastStart: 0, lastStartedAt }
    }
  }

  async start(): Promise<void> {
    // Must come before the lease: once it is held, `#run` releases idle engines and starts
    // automations, and both need the sessions.
    await this.#needs.sessions.startup.waitUntilReady()
    await this.#lease.keep()
  }

  async dispose(): Promise<void> {
    // The lease goes first, then the events, the service and last the copy of its database. The
    // optional calls keep `dispose` from opening a service that nobody has used.
    this.#lease.release()
    this.events.stop()
    // In this very moment, before the agents end with the application: their runs are no failures of theirs.
    await this.#service?.dispose()
    await this.#copy?.close()
  }

  async #run(released: AbortSignal): Promise<void> {
    // A signal that has already aborted fires no further event, so the wait below would never end.
    if (released.aborted) return
    const service = this.getService()
    const { promise: isOver, resolve } = Promise.withResolvers<void>()
    // Registered before the first `await`, so that a release during the startup steps isn't
    // missed.
    released.addEventListener('abort', () => resolve(), { once: true })
    this.#lastStartedAt = this.#needs.now()
    try {
      // The process that ran the automations before may have died in the middle of a turn.
      await this.#needs.sessions.idleEngines.releaseIdleEngines()
      // The application may be closed right after its start.
      if (released.aborted) return
      this.events.start()
      await service.start()
      if (released.aborted) return
      // Files of automations may have changed.
      this.events.sync()
      await this.#copy?.start()
      await isOver
    } finally {
      // Also reached by the early returns and by a failed start, so both stops may be called on
      // something that was never started.
      this.#lastStartedAt = undefined
      this.events.stop()
      await service.stop()
    }
  }

  #onRunEnded(scheduleId: string, { runId, sessionId, status }: CronRunRecord): void {
    const session = sessionId === undefined ? {} : { sessionId }
    // Interfaces learn of two outcomes only: `failed`, and `run` for every other status. The
    // session id is left out entirely when the run had none.
    this.#needs.notify({ scheduleId, status: status === 'failed' ? 'failed' : 'run', runId, ...session })
    // Not awaited, so the end of a run doesn't wait for the cleanup. It is asked for by
    // automation, not by run.
    if (sessionId !== undefined) void this.#sessions.removeConversations({ scheduleId })
  }
}

function createGuards({ store }: World['sessions']): ScheduledRunGuards {
  return {
    sessions: {
      async get(sessionId) {
        // An unknown session answers undefined here and counts as having no pending approval
        // below. For a known one, being archived outweighs whatever state it is in.
        const session = store.rawRecord(sessionId)
        if (!session) return undefined
        // Only programs run in a session that is there already, which is no work for its agent.
        return { status: session.archived ? 'archived' : session.state, ownerKind: 'program' }
      },
    },
    approvals: { hasUnattendedPending: async (sessionId) => store.rawRecord(sessionId)?.pendingApproval === true },
  }
}
