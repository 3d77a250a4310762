import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { Monitor } from '@loomdesk/ipc/areas/monitor'
import type { ServiceBase } from '../service/index.ts'
import type { WakeVerdict } from './canReceiveMonitorWake.ts'
import { compilePattern, findMatches, type Matches } from './monitorPattern.ts'
import { MonitorFile, type MonitorSettings, normalizeSettings, type StoredMonitor, toMonitor } from './monitorRecord.ts'
import type { Reading, ReadMonitor } from './readOn.ts'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

/** How long a source may be out of reach. Counted in waits, since a computer that sleeps does not try. */
const PATIENCE_MS = 5 * 60_000
const FEWEST_TRIES = 5

/** How long the first look may take, which shows an agent its mistakes. */
const FIRST_LOOK_MS = 5_000

/** A longer line is judged once, although its end is not there yet. */
const LONGEST_LINE = 64 * 1024

/** How many notices of a monitor the conversation shows. */
const KEPT_NOTICES = 20

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  sources: {
    read(monitor: ReadMonitor, signal: AbortSignal): Promise<Reading>
    release(monitorId: string): void
  }
  canWake(sessionId: string): WakeVerdict
  /** Tells the agent, now or after its turn. It is safe on the disk when this returns, and the same event counts once. */
  wake(sessionId: string, notice: SessionNotice): void
  /** Keeps secrets out of a text. */
  redact(text: string): string
  /** Told of each change of a monitor. */
  emit(monitor: Monitor): void
}

/**
 * Waits for texts in the place of agents, also over a restart of the application. Several processes may watch for the same
 * monitor: its record says what has become of it, and of two that find a match the agent hears once.
 */
export class MonitorService {
  readonly #needs: Needs
  readonly #file: StoredFile<StoredMonitor[]>
  readonly #watches = new Map<string, Watch>()

  constructor(needs: Needs) {
    this.#needs = needs
    const path = join(needs.dataDir, 'monitors.json')
    this.#file = new StoredFile(path, {
      schema: MonitorFile,
      empty: [],
      mode: 0o600,
      onDamage: (damage) => needs.log.error(damage, `Invalid monitor store: ${path}`),
    })
  }

  /** Takes up the monitors of an earlier run of the application. */
  resume(): void {
    for (const { monitorId, status } of this.#read()) {
      if (status === 'active' && !this.#watches.has(monitorId)) this.#begin(monitorId)
    }
  }

  /** Fails for what can never be watched. */
  async start(sessionId: string, settings: MonitorSettings): Promise<Monitor> {
    compilePattern(settings.pattern)
    const now = this.#needs.now()
    const monitor: StoredMonitor = {
      monitorId: randomUUID(),
      sessionId,
      ...normalizeSettings(settings),
      status: 'active',
      createdAt: now,
      updatedAt: now,
      notices: [],
    }
    try {
      await this.#needs.sources.read(monitor, AbortSignal.timeout(FIRST_LOOK_MS))
    } catch (error) {
      if (!(error instanceof SourceUnavailableError)) {
        this.#needs.sources.release(monitor.monitorId)
        throw error
      }
    }
    this.#file.changeSync((monitors) => [...monitors, monitor])
    this.#needs.emit(toMonitor(monitor))
    this.#begin(monitor.monitorId)
    return toMonitor(monitor)
  }

  /** Newest first. */
  list(sessionId: string): Monitor[] {
    return this.#listStored(sessionId).map(toMonitor).toReversed()
  }

  listNotices(sessionId: string): SessionNotice[] {
    return this.#listStored(sessionId).flatMap(({ notices }) => notices)
  }

  stop(monitorId: string, sessionId: string): Monitor {
    const { cursor, digest } = this.#require(monitorId, sessionId)
    this.#unwatch(monitorId)
    return this.#change(monitorId, ({ status }) =>
      status === 'stopped' ? undefined : { cursor, digest, status: 'stopped' },
    )
  }

  /** Goes on where it has stopped. */
  restart(monitorId: string, sessionId: string): Monitor {
    this.#require(monitorId, sessionId)
    const restarted = this.#change(monitorId, ({ status }) =>
      status === 'active' ? undefined : { status: 'active', error: undefined },
    )
    if (!this.#watches.has(monitorId)) this.#begin(monitorId)
    return restarted
  }

  /** A job has ended, so that its output is complete. */
  lookAtJob(jobId: string): void {
    for (const { monitorId, source } of this.#read()) {
      if (source.kind !== 'command' || source.id !== jobId) continue
      this.#needs.sources.release(monitorId)
      this.#watches.get(monitorId)?.lookNow()
    }
  }

  removeSession(sessionId: string): void {
    for (const { monitorId } of this.#listStored(sessionId)) this.#unwatch(monitorId)
    this.#file.changeSync((monitors) => monitors.filter((monitor) => monitor.sessionId !== sessionId))
  }

  /** The monitors go on with the next run of the application. */
  dispose(): void {
    for (const monitorId of this.#watches.keys()) this.#unwatch(monitorId)
  }

  #begin(monitorId: string): void {
    const watch = new Watch()
    this.#watches.set(monitorId, watch)
    void this.#follow(monitorId, watch)
      .catch((error: unknown) => {
        if (!watch.signal.aborted) this.#fail(monitorId, error)
      })
      .catch((error: unknown) => this.#needs.log.error({ err: error, monitorId }, 'A monitor has failed unheard'))
  }

  async #follow(monitorId: string, watch: Watch): Promise<void> {
    for (let failures = 0; ;) {
      const monitor = this.#findActive(monitorId)
      if (!monitor) break
      const { intervalMs } = monitor
      await watch.wait(intervalMs)
      try {
        await this.#look(monitorId, watch)
        failures = 0
      } catch (error) {
        failures += 1
        const isOverdue = failures >= Math.max(FEWEST_TRIES, PATIENCE_MS / intervalMs)
        if (!(error instanceof SourceUnavailableError) || isOverdue) throw error
      }
    }
    if (!watch.signal.aborted) this.#unwatch(monitorId)
  }

  /** Reads up to the source's end, or to a match. */
  async #look(monitorId: string, watch: Watch): Promise<void> {
    for (let hasWaited = false; ;) {
      const monitor = this.#findActive(monitorId)
      if (!monitor) return
      const { pattern, maxMatches, debounceMs } = monitor
      const { text, cursor, digest, isOver } = await this.#needs.sources.read(monitor, watch.signal)
      const matches = await findMatches(pattern, text, maxMatches)
      watch.signal.throwIfAborted()
      if (matches.count > 0 && debounceMs > 0 && !hasWaited) {
        await watch.wait(debounceMs)
        hasWaited = true
      } else if (matches.count > 0) {
        this.#trigger(monitor, { cursor, digest }, matches)
      } else if (text.endsWith('\n') || text.length >= LONGEST_LINE) {
        watch.known = { ...monitor, cursor, digest }
      } else {
        // The last line is judged again with its rest.
        if (isOver) throw new Error('The background job has ended without a match.')
        return
      }
    }
  }

  #trigger(
    monitor: StoredMonitor,
    position: Pick<StoredMonitor, 'cursor' | 'digest'>,
    { lines, count }: Matches,
  ): void {
    const verdict = this.#needs.canWake(monitor.sessionId)
    if (verdict.action === 'stop') {
      this.#end(monitor, () => ({ status: 'stopped', error: `Wakeup stopped: ${verdict.reason}` }))
      return
    }
    const lastMatch = this.#needs.redact(lines.join('\n'))
    this.#end(monitor, () => {
      const notices = this.#tell(monitor, { match: lastMatch, matchCount: count })
      return { ...position, status: 'triggered', lastMatch, lastMatchCount: count, notices }
    })
  }

  #fail(monitorId: string, reason: unknown): void {
    const monitor = this.#findActive(monitorId)
    this.#unwatch(monitorId)
    if (!monitor) return
    const error = this.#needs.redact(formatError(reason))
    const canWake = this.#needs.canWake(monitor.sessionId).action === 'allow'
    this.#end(monitor, () => {
      const notices = canWake ? this.#tell(monitor, { error }) : monitor.notices
      return { status: 'stopped', error, notices }
    })
  }

  /** A crash before the monitor is stored repeats the event, which its id shows. */
  #tell({ monitorId, sessionId, source, pattern, updatedAt, notices }: StoredMonitor, news: object): SessionNotice[] {
    const notice = {
      eventId: `monitor:${monitorId}:${updatedAt}`,
      at: this.#needs.now(),
      // Without it, the same line seen again after a restart would be taken for the news that the agent has heard.
      message: JSON.stringify({ monitorId, since: new Date(updatedAt).toISOString(), source, pattern, ...news }),
    }
    this.#needs.wake(sessionId, notice)
    return [...notices, notice].slice(-KEPT_NOTICES)
  }

  /** Does nothing when somebody else has changed the monitor meanwhile. */
  #end({ monitorId, updatedAt, cursor, digest }: StoredMonitor, end: () => Partial<StoredMonitor>): void {
    this.#change(monitorId, (stored) => (stored.updatedAt === updatedAt ? { cursor, digest, ...end() } : undefined))
  }

  #unwatch(monitorId: string): void {
    this.#watches.get(monitorId)?.end()
    this.#watches.delete(monitorId)
    this.#needs.sources.release(monitorId)
  }

  /** Changes the monitor as it stands in the file, unless `change` answers nothing. */
  #change(monitorId: string, change: (stored: StoredMonitor) => Partial<StoredMonitor> | undefined): Monitor {
    let changed: StoredMonitor | undefined
    this.#file.changeSync((monitors) =>
      monitors.map((stored) => {
        const fields = stored.monitorId === monitorId ? change(stored) : undefined
        if (!fields) return stored
        changed = { ...stored, ...fields, updatedAt: this.#needs.now() }
        return changed
      }),
    )
    const monitor = toMonitor(changed ?? this.#require(monitorId))
    if (changed) this.#needs.emit(monitor)
    return monitor
  }

  #listStored(sessionId: string): StoredMonitor[] {
    return this.#read().filter((monitor) => monitor.sessionId === sessionId)
  }

  #findActive(monitorId: string): StoredMonitor | undefined {
    return this.#read().find((monitor) => monitor.monitorId === monitorId && monitor.status === 'active')
  }

  #require(monitorId: string, sessionId?: string): StoredMonitor {
    const monitor = this.#read().find((one) => one.monitorId === monitorId)
    if (!monitor || (sessionId !== undefined && monitor.sessionId !== sessionId)) {
      throw new Error(`unknown monitor ${monitorId}`)
    }
    return monitor
  }

  /** All monitors, each with the place up to which this process has read since it was last changed. */
  #read(): StoredMonitor[] {
    return this.#file.read().map((stored) => {
      const known = this.#watches.get(stored.monitorId)?.known
      return known?.updatedAt === stored.updatedAt ? known : stored
    })
  }
}

/** Paces the looks of one active monitor. */
class Watch {
  /** The monitor with its newest place. Of what had no match, the place is not stored. */
  known: StoredMonitor | undefined
  readonly #end = new AbortController()
  #resolve: (() => void) | undefined

  get signal(): AbortSignal {
    return this.#end.signal
  }

  /** Fails when the watch has ended. */
  async wait(ms: number): Promise<void> {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, ms).unref()
      this.#resolve = () => {
        clearTimeout(timer)
        resolve()
      }
    })
    this.signal.throwIfAborted()
  }

  lookNow(): void {
    this.#resolve?.()
  }

  end(): void {
    this.#end.abort()
    this.#resolve?.()
  }
}
