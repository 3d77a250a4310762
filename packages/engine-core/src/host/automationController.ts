import type { AutomationEvent, CronService } from '../automations/index.ts'

/** What programs do with the automations as a whole. */
export class TarvoCoreAutomationController {
  readonly #getService: () => CronService

  /** The service is asked for at each use. */
  constructor(getService: () => CronService) {
    this.#getService = getService
  }

  start(): Promise<void> {
    return this.#getService().start()
  }

  stop(): Promise<void> {
    return this.#getService().stop()
  }

  reconcileNow(): Promise<void> {
    return this.#getService().reconcileNow()
  }

  /** Queues the runs of the automations that wait for such an event. */
  ingestEvent(event: AutomationEvent) {
    const { matchedSpecs, ...ingested } = this.#getService().ingestEvent(event)
    return { ...ingested, matchedSpecIds: matchedSpecs.map(({ specId }) => specId) }
  }

  listEvents(...options: Parameters<CronService['listEventLogs']>) {
    return this.#getService().listEventLogs(...options)
  }

  getEvent(eventId: string) {
    return this.#getService().getEventLog(eventId)
  }

  listSpecs(...options: Parameters<CronService['listSpecs']>) {
    return this.#getService().listSpecs(...options)
  }

  listRuns(...options: Parameters<CronService['listRuns']>) {
    return this.#getService().listRuns(...options)
  }
}
