import { resolve } from 'node:path'
import { formatError, type JsonObject } from '@loomdesk/engine-shared'
import {
  type AutomationEvent,
  AUTOMATION_EVENT_CAUSES_ATTRIBUTE,
  AUTOMATION_EVENT_RUN_FINISHED,
  matchesExpected,
  normalizeEvent,
  readCauses,
  resolveFilterValue,
} from './automationEvents.ts'
import type { CronEventLogRecord, CronRunRecord, CronSpecRecord } from './cronRecords.ts'
import type { SqliteCronStore } from './sqliteCronStore.ts'

/** An automation that waits for the event, and why it does not run. */
export interface SuppressedFire {
  specId: string
  reason: 'caused by the automation' | 'same event within the window' | 'cooling down'
}

export interface IngestedEvent {
  event: CronEventLogRecord
  /** The event was logged before, and has queued no further runs. */
  duplicate: boolean
  matchedSpecs: CronSpecRecord[]
  /** Includes runs that were queued by an earlier event, and now stand for this one as well. */
  queuedRuns: CronRunRecord[]
  suppressions: SuppressedFire[]
}

type Decision = { queued: CronRunRecord } | { suppressed: SuppressedFire['reason'] }

/** Takes events in, and queues the runs of the automations that wait for them. */
export class CronEventIngress {
  readonly #store: SqliteCronStore

  constructor({ store }: { store: SqliteCronStore }) {
    this.#store = store
  }

  /** Of several processes that tell of one event, the first counts. */
  ingestEvent(event: AutomationEvent): IngestedEvent {
    const store = this.#store
    const receivedAtIso = new Date(store.now()).toISOString()
    const normalized = this.#nameCauses(normalizeEvent(event, receivedAtIso))
    const { record, created } = store.insertEventLog(normalized, { receivedAtIso })
    if (!created) return { event: record, duplicate: true, matchedSpecs: [], queuedRuns: [], suppressions: [] }
    try {
      return store.transact(() => this.#fire(record))
    } catch (error) {
      store.updateEventLogProcessing(record.eventId, { status: 'failed', error: formatError(error) })
      throw error
    }
  }

  #fire(event: CronEventLogRecord): IngestedEvent {
    const store = this.#store
    const matchedSpecs = store.listEventSpecsForType(event.eventType).filter((spec) => isMeant(spec, event))
    const queuedRuns: CronRunRecord[] = []
    const suppressions: SuppressedFire[] = []
    for (const spec of matchedSpecs) {
      const decision = this.#decide(spec, event)
      if ('queued' in decision) queuedRuns.push(decision.queued)
      else suppressions.push({ specId: spec.specId, reason: decision.suppressed })
    }
    store.updateEventLogProcessing(event.eventId, {
      status: matchedSpecs.length === 0 ? 'unmatched' : queuedRuns.length === 0 ? 'suppressed' : 'queued',
      matchedSpecCount: matchedSpecs.length,
      queuedRunCount: queuedRuns.length,
      suppressedCount: suppressions.length,
    })
    const processed = store.getEventLog(event.eventId) ?? event
    return { event: processed, duplicate: false, matchedSpecs, queuedRuns, suppressions }
  }

  #decide(
    spec: CronSpecRecord,
    { eventId, dedupeKey = eventId, attributes, receivedAt }: CronEventLogRecord,
  ): Decision {
    const store = this.#store
    const { specId, revision: specRevision, targetIdempotent } = spec
    const { dedupeWindowSeconds = 0, cooldownSeconds = 0, debounceSeconds = 0 } = spec
    const moveBy = (seconds: number) => new Date(Date.parse(receivedAt) + seconds * 1000).toISOString()

    // An automation must not trigger itself in an endless loop.
    if (readCauses(attributes).includes(spec.externalId)) return { suppressed: 'caused by the automation' }
    if (dedupeWindowSeconds > 0 && store.hasRecentEventRunForDedupe(specId, dedupeKey, moveBy(-dedupeWindowSeconds))) {
      return { suppressed: 'same event within the window' }
    }
    if (cooldownSeconds > 0 && store.hasRecentEventRunForSpec(specId, moveBy(-cooldownSeconds))) {
      return { suppressed: 'cooling down' }
    }
    const fire = { triggerEventId: eventId, scheduledFor: moveBy(debounceSeconds) }
    const waiting = store.findQueuedEventRunForDedupe(specId, dedupeKey)
    const queued =
      (waiting && store.updateQueuedEventRunForDebounce(waiting.runId, fire)) ??
      store.enqueueRun({
        ...fire,
        specId,
        specRevision,
        triggerKind: 'event',
        logicalFireKey: `${specId}:${eventId}:event`,
        targetIdempotent,
      })
    return { queued }
  }

  /** Adds the automations that have caused an event. The end of a run has the causes of that run. */
  #nameCauses(event: AutomationEvent): AutomationEvent {
    const runId = event.eventType === AUTOMATION_EVENT_RUN_FINISHED ? event.payload?.['runId'] : undefined
    const ofRun = typeof runId === 'string' ? this.#store.listCausesOfRun(runId) : []
    const causes = [...new Set([...readCauses(event.attributes), ...ofRun])]
    if (causes.length === 0) return event
    const attributes: JsonObject = { ...event.attributes, [AUTOMATION_EVENT_CAUSES_ATTRIBUTE]: causes }
    return { ...event, attributes }
  }
}

/** An event that names a folder is for the automations of that folder alone. */
function isMeant(
  { workspaceRoot = '', endsAt, eventFilters = {} }: CronSpecRecord,
  event: CronEventLogRecord,
): boolean {
  if (event.workspaceRoot !== undefined && resolve(event.workspaceRoot) !== resolve(workspaceRoot)) return false
  if (endsAt !== undefined && event.receivedAt > endsAt) return false
  return Object.entries(eventFilters).every(([key, expected]) =>
    matchesExpected(resolveFilterValue(event, key), expected),
  )
}
