import { createHash, randomUUID } from 'node:crypto'
import { withoutUndefined } from '@loomdesk/engine-shared'
import { CronEventStore } from './cronEventStore.ts'
import type { CronRunRecord, CronSpec, CronSpecRecord } from './cronRecords.ts'
import { canRun, type HubScheduleInput, readSpec, toHubInput } from './hubSchedule.ts'
import { stableStringify } from './specFields.ts'

/** An automation has changed since the caller has seen it. */
export class ScheduleRevisionConflict extends Error {
  readonly code = 'SCHEDULER_REVISION_CONFLICT'
  readonly currentRevision: number

  constructor(scheduleId: string, expected: number, current: number) {
    super(`Scheduler revision conflict for ${scheduleId}: expected ${expected}, current ${current}`)
    this.currentRevision = current
  }
}

/** Any of these gives an automation a new next time, even if it stays the same. */
const TIMING_FIELDS = ['cronPattern', 'eventType', 'timezone', 'dst', 'enabled'] as const

/** Automations, their runs and their events in one file. What the application changes goes the same way as what files say. */
export class SqliteCronStore extends CronEventStore {
  /** Refuses what could never run. */
  createHubSchedule(input: HubScheduleInput): CronSpecRecord {
    const scheduleId = `sched_${randomUUID()}`
    return this.transact(() => {
      const { specId } = this.#write(scheduleId, `hub/schedules/${scheduleId}.cron.md`, readSpec(input))
      this.initializeScheduleNextRun(specId)
      const record = this.getSpec(specId)
      if (!record) throw new Error('failed to create hub schedule')
      return record
    })
  }

  /**
   * Also changes an automation that comes from a file, until that file says something else; a pause outlives that. Nothing
   * when there is no such automation.
   */
  updateHubSchedule(
    scheduleId: string,
    updates: Partial<HubScheduleInput>,
    expectedRevision?: number,
  ): CronSpecRecord | undefined {
    return this.transact(() => {
      const stored = this.#find(scheduleId, expectedRevision)
      if (!stored) return undefined
      const { specId } = this.#write(scheduleId, stored.sourcePath, readChange(stored, updates), updates.enabled)
      const changed = this.getSpec(specId)
      const isRetimed = TIMING_FIELDS.some((field) => updates[field] !== undefined) || changed?.endsAt !== stored.endsAt
      if (!isRetimed) return changed
      this.initializeScheduleNextRun(specId)
      return this.getSpec(specId)
    })
  }

  /** Throws what is wrong with a new automation, or with a change of one, and answers when it would run next. */
  checkHubSchedule(input: Partial<HubScheduleInput>, stored?: CronSpecRecord): string | undefined {
    return this.nextRunAtWithin(stored ? readChange(stored, input) : readSpec(input), this.now())
  }

  /** False when there is no such automation. Its runs stay in the database. */
  deleteHubSchedule(scheduleId: string, expectedRevision?: number): boolean {
    return this.transact(() => {
      const stored = this.#find(scheduleId, expectedRevision)
      if (stored) this.markSpecRemoved(stored.specId)
      return stored !== undefined
    })
  }

  /** Nothing when the automation is paused, or cannot run. */
  enqueueHubScheduleRun(scheduleId: string, triggerKind = 'manual'): CronRunRecord | undefined {
    const spec = this.getSchedule(scheduleId)
    if (!spec || !canRun(spec)) return undefined
    const { specId, revision: specRevision, targetIdempotent } = spec
    const scheduledFor = this.toIso(this.now())
    return this.enqueueRun({ specId, specRevision, triggerKind, scheduledFor, targetIdempotent })
  }

  #find(scheduleId: string, expectedRevision: number | undefined): CronSpecRecord | undefined {
    const stored = this.getSchedule(scheduleId)
    if (stored && expectedRevision !== undefined && stored.revision !== expectedRevision) {
      throw new ScheduleRevisionConflict(scheduleId, expectedRevision, stored.revision)
    }
    return stored
  }

  #write(externalId: string, sourcePath: string, spec: CronSpec, isEnabled?: boolean | null): CronSpecRecord {
    return this.upsertSpec({
      externalId,
      sourcePath,
      triggerKind: spec.eventType === undefined ? 'schedule' : 'event',
      sourceHash: createHash('sha256').update(stableStringify(spec)).digest('hex'),
      parseStatus: 'valid',
      spec,
      ...(typeof isEnabled === 'boolean' && { paused: !isEnabled }),
    }).record
  }
}

function readChange(stored: CronSpecRecord, updates: Partial<HubScheduleInput>): CronSpec {
  const { tools, ...input } = mergeInput(stored, updates)
  if (updates.tools !== undefined || !stored.tools) return readSpec({ ...input, tools })
  // Another version may have had tools that this one lacks, which keeps nobody from pausing.
  return { ...readSpec(input), tools: stored.tools }
}

function mergeInput(stored: CronSpecRecord, updates: Partial<HubScheduleInput>): HubScheduleInput {
  return {
    ...toHubInput(stored),
    // An automation has either a time pattern or an event.
    ...(updates.cronPattern && { eventType: null }),
    ...(updates.eventType && { cronPattern: null }),
    ...withoutUndefined(updates),
  }
}
