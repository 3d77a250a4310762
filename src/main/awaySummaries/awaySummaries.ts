import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionStreamEvent } from '@loomdesk/engine-shared'
import { isRecord } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import type { AwayReadMarker, AwaySummary } from '@loomdesk/ipc/areas/away'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { type ActivityEvent, activityFromAgentEvent } from './activity.ts'
import { buildAwaySummary } from './awaySummary.ts'

/** How many events of a session are kept. No summary needs more. */
const MAX_EVENTS = 500

const AwayFile = z.looseObject({
  events: z.array(z.custom<ActivityEvent>(isRecord)),
  /** How much each device has seen, by its id. */
  markers: z.record(z.string(), z.custom<AwayReadMarker>(isRecord)),
})

/** What the sessions have done, in `away/<session id>.json`, and which device has seen how much of it. */
export class AwaySummaries {
  readonly #folder: string
  readonly #log: ServiceBase['log']
  readonly #now: () => number
  /** The events of the running turns. Each turn is written once it is over. */
  readonly #unsaved = new Map<string, ActivityEvent[]>()

  constructor({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#folder = join(dataDir, 'away')
    this.#log = log
    this.#now = now
  }

  async record(sessionId: string, event: SessionStreamEvent): Promise<void> {
    const place = { eventId: '', sessionId, cursor: 0, revision: 0, occurredAt: this.#now() }
    const activity = activityFromAgentEvent({ ...place, event })
    if (!activity) return
    const unsaved = this.#unsaved.get(sessionId) ?? []
    this.#unsaved.set(sessionId, [...unsaved, activity].slice(-MAX_EVENTS))
    if (event.type !== 'done') return
    this.#unsaved.delete(sessionId)
    const turn = [...unsaved, activity]
    await this.#open(sessionId).change((file) => ({ ...file, events: append(file.events, turn) }))
  }

  /**
   * Sums up what the device has not seen yet, or all of it again. A session that waits for its person says so first.
   */
  summarize(sessionId: string, deviceId: string, { isWaiting }: { isWaiting: boolean }): AwaySummary {
    const { events: saved, markers } = this.#open(sessionId).read()
    const events = append(saved, this.#unsaved.get(sessionId) ?? [])
    const seen = Number(markers[deviceId]?.cursor ?? 0)
    const fresh = events.filter(({ cursor }) => cursor > seen)
    const told = fresh.length > 0 ? fresh : events
    const last = told.at(-1)
    const waiting = isWaiting && last ? [{ ...last, eventId: 'waiting', approvalState: 'requested', links: [] }] : []
    return buildAwaySummary(sessionId, [...told, ...waiting])
  }

  readMarker(deviceId: string, sessionId: string): AwayReadMarker | undefined {
    return this.#open(sessionId).read().markers[deviceId]
  }

  async markAwaySummaryRead(deviceId: string, { sessionId, revision, cursor }: AwaySummary): Promise<void> {
    await this.#open(sessionId).change((file) => ({
      ...file,
      markers: { ...file.markers, [deviceId]: { revision, cursor } },
    }))
  }

  delete(sessionId: string): void {
    this.#unsaved.delete(sessionId)
    rmSync(this.#pathOf(sessionId), { force: true })
  }

  #open(sessionId: string): StoredFile<z.infer<typeof AwayFile>> {
    // Without it, people miss a line. That is no reason to stop a turn.
    return new StoredFile(this.#pathOf(sessionId), {
      schema: AwayFile,
      empty: { events: [], markers: {} },
      onDamage: (damage) => this.#log.warn(damage, 'What is known of the work of a session is damaged'),
    })
  }

  #pathOf(sessionId: string): string {
    return join(this.#folder, `${sessionId}.json`)
  }
}

/** Puts the events of one turn behind those of the others. */
function append(events: readonly ActivityEvent[], added: readonly ActivityEvent[]): ActivityEvent[] {
  const { cursor: last = 0, revision = 0 } = events.at(-1) ?? {}
  const placed = added.map((event, index) => {
    const cursor = last + 1 + index
    return { ...event, cursor, revision: revision + 1, eventId: `${event.sessionId}:${cursor}` }
  })
  return [...events, ...placed].slice(-MAX_EVENTS)
}
