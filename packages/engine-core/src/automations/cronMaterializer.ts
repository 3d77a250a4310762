import { formatError } from '@loomdesk/engine-shared'
import type { CronSpecRecord } from './cronRecords.ts'
import type { NewCronRun } from './cronRunStore.ts'
import { getNextCronTime } from './cronSchedule.ts'
import type { SqliteCronStore } from './sqliteCronStore.ts'

/** A fire that is older was missed: nobody was there for it, or the machine slept. */
const MISSED_AFTER_MS = 2 * 60_000

/** So many fires are looked at that were due since the last look. Of more, the newest count. */
const MAX_FIRES = 500

interface MaterializerOptions {
  store: SqliteCronStore
  now?: () => number
}

/** Queues the runs of automations whose time has come. */
export class CronMaterializer {
  readonly #store: SqliteCronStore
  readonly #now: () => number

  constructor({ store, now = Date.now }: MaterializerOptions) {
    this.#store = store
    this.#now = now
  }

  /**
   * Each fire is queued once, however many processes look. An automation whose next time cannot be computed is suspended,
   * and the others go on.
   */
  materializeAll(): void {
    const now = this.#now()
    for (const spec of this.#store.listDueSpecs(new Date(now).toISOString())) {
      const { specId, nextRunAt = '' } = spec
      try {
        const fires = decideFires(spec, listFires(spec, Date.parse(nextRunAt), now), now)
        this.#store.advanceSchedule(specId, nextRunAt, { nextRunAt: this.#store.nextRunAtWithin(spec, now), fires })
      } catch (error) {
        this.#store.advanceSchedule(specId, nextRunAt, { problem: formatError(error), fires: [] })
      }
    }
  }
}

/** The times from the first that was due until now, the oldest first. */
function listFires(
  { scheduleExpr, timezone, dstPolicy, endsAt }: CronSpecRecord,
  first: number,
  now: number,
): number[] {
  const last = endsAt === undefined ? now : Math.min(now, Date.parse(endsAt))
  const list = (from: number) => {
    const fires: number[] = []
    for (let time = from; time <= last && fires.length < MAX_FIRES;) {
      fires.push(time)
      time = scheduleExpr === undefined ? Infinity : getNextCronTime(scheduleExpr, time, { timezone, dstPolicy })
    }
    return fires
  }
  const fires = list(first)
  const newest = fires.at(-1) ?? first
  if (fires.length < MAX_FIRES || scheduleExpr === undefined) return fires
  // A span of the same length that ends now holds about as many fires.
  const from = Math.max(newest, last - (newest - first))
  return list(getNextCronTime(scheduleExpr, from, { timezone, dstPolicy }))
}

/** What is on time runs. What was missed follows the automation's policy, and stands in its history if it does not run. */
function decideFires(spec: CronSpecRecord, times: readonly number[], now: number): NewCronRun[] {
  const missed = times.filter((time) => now - time > MISSED_AFTER_MS)
  const isOnTime = missed.length < times.length
  const late = new Set(missed.slice(missed.length - countLateRuns(spec, missed.length, isOnTime)))
  return times.map((time) => {
    const scheduledFor = new Date(time).toISOString()
    const fire: NewCronRun = {
      specId: spec.specId,
      specRevision: spec.revision,
      triggerKind: 'schedule',
      scheduledFor,
      logicalFireKey: `${spec.specId}:${scheduledFor}:schedule`,
      targetIdempotent: spec.targetIdempotent,
    }
    if (now - time <= MISSED_AFTER_MS) return fire
    if (late.has(time)) return { ...fire, misfireAction: spec.misfirePolicy }
    return {
      ...fire,
      misfireAction: 'skip',
      skipReason: `missed: nobody ran automations then (misfire=${spec.misfirePolicy})`,
    }
  })
}

function countLateRuns(spec: CronSpecRecord, missed: number, isOnTime: boolean): number {
  const { misfirePolicy, catchUpPolicy, catchUpLimit = Infinity } = spec
  // A fire that is on time makes up for all that were missed.
  if (misfirePolicy === 'run-once') return isOnTime ? 0 : Math.min(1, missed)
  if (misfirePolicy === 'skip' || catchUpPolicy === 'none') return 0
  return Math.min(missed, catchUpPolicy === 'latest' ? 1 : catchUpLimit)
}
