import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import { readJsonFile, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { Monitor } from '@loomdesk/ipc/areas/monitor'
import type { ServiceBase } from '../service/index.ts'
import type { WakeVerdict } from './canReceiveMonitorWake.ts'
import { compilePattern, findMatches, type Matches } from './monitorPattern.ts'
import {
  isMonitorFile,
  type MonitorSettings,
  normalizeSettings,
  type StoredMonitor,
  toMonitor,
} from './monitorRecord.ts'
import type { Reading, ReadMonitor } from './monitorSources.ts'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

/** How long a source may be out of reach. Counted in waits, since a computer that sleeps does not try. */
const PATIENCE_MS = 5 * 60_000
const FEWEST_TRIES = 5

/** How long the first look may take, which shows an agent its mistakes. */
const FIRST_LOOK_MS = 5_000

/** A longer line is judged once, although its end is not there yet. */
const LONGEST_LINE = 64 * 1024

/** For the lines that the conversation shows. */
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

/** Waits for texts in the place of agents, also over a restart of the application. */
export class MonitorService {
  readonly #needs: Needs
  readonly #path: string
  readonly #monitors: Map<string, StoredMonitor>
  readonly #watches = new Map<string, Watch>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#path = join(needs.dataDir, 'monitors.json')
    const stored = readJsonFile(this.#path, {
      fallback: [],
      validate: isMonitorFile,
      onCorrupt: (corruption) => needs.log.error(corruption, `Invalid monitor store: ${this.#path}`),
    })
    this.#monitors = new Map(stored.map((monitor) => [monitor.monitorId, monitor]))
  }

  /** Takes up the monitors of an earlier run of the application. */
  resume(): void {
    for (const { monitorId, status } of this.#monitors.values()) if (status === 'active') this.#begin(monitorId)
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
    this.#store(monitor)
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
    const monitor = this.#require(monitorId, sessionId)
    return monitor.status === 'stopped' ? toMonitor(monitor) : this.#end(monitor, { status: 'stopped' })
  }

  /** Goes on where it has stopped. */
  restart(monitorId: string, sessionId: string): Monitor {
    const monitor = this.#require(monitorId, sessionId)
    if (monitor.status === 'active') return toMonitor(monitor)
    const restarted = this.#change(monitor, { status: 'active', error: undefined })
    this.#begin(monitorId)
    return restarted
  }

  /** A job has ended, so that its output is complete. */
  lookAtJob(jobId: string): void {
    for (const { monitorId, source } of this.#monitors.values()) {
      if (source.kind !== 'command' || source.id !== jobId) continue
      this.#needs.sources.release(monitorId)
      this.#watches.get(monitorId)?.lookNow()
    }
  }

  removeSession(sessionId: string): void {
    const monitors = this.#listStored(sessionId)
    for (const { monitorId } of monitors) {
      this.#unwatch(monitorId)
      this.#monitors.delete(monitorId)
    }
    if (monitors.length > 0) this.#save()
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
      const { intervalMs } = this.#require(monitorId)
      await watch.wait(intervalMs)
      try {
        if (await this.#look(monitorId, watch)) return
        failures = 0
      } catch (error) {
        failures += 1
        const isOverdue = failures >= Math.max(FEWEST_TRIES, PATIENCE_MS / intervalMs)
        if (!(error instanceof SourceUnavailableError) || isOverdue) throw error
      }
    }
  }

  /** Reads up to the source's end. Answers whether the monitor has done its work. */
  async #look(monitorId: string, watch: Watch): Promise<boolean> {
    for (let hasWaited = false; ;) {
      const monitor = this.#require(monitorId)
      const { pattern, maxMatches, debounceMs } = monitor
      const { text, cursor, digest, isOver } = await this.#needs.sources.read(monitor, watch.signal)
      const matches = await findMatches(pattern, text, maxMatches)
      watch.signal.throwIfAborted()
      if (matches.count > 0 && debounceMs > 0 && !hasWaited) {
        await watch.wait(debounceMs)
        hasWaited = true
      } else if (matches.count > 0) {
        this.#trigger(monitor, { cursor, digest }, matches)
        return true
      } else if (text.endsWith('\n') || text.length >= LONGEST_LINE) {
        this.#monitors.set(monitorId, { ...monitor, cursor, digest })
      } else {
        // The last line is judged again with its rest.
        if (isOver) throw new Error('The background job has ended without a match.')
        return false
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
      this.#end(monitor, { status: 'stopped', error: `Wakeup stopped: ${verdict.reason}` })
      return
    }
    const lastMatch = this.#needs.redact(lines.join('\n'))
    const notices = this.#tell(monitor, { match: lastMatch, matchCount: count })
    this.#end(monitor, { ...position, status: 'triggered', lastMatch, lastMatchCount: count, notices })
  }

  #fail(monitorId: string, reason: unknown): void {
    const monitor = this.#require(monitorId)
    const error = this.#needs.redact(formatError(reason))
    const canWake = this.#needs.canWake(monitor.sessionId).action === 'allow'
    const notices = canWake ? this.#tell(monitor, { error }) : monitor.notices
    this.#end(monitor, { status: 'stopped', error, notices })
  }

  /** A crash before the monitor is stored repeats the event, which its id shows. */
  #tell({ monitorId, sessionId, source, pattern, updatedAt, notices }: StoredMonitor, news: object): SessionNotice[] {
    const notice = {
      eventId: `monitor:${monitorId}:${updatedAt}`,
      at: this.#needs.now(),
      message: JSON.stringify({ monitorId, source, pattern, ...news }),
    }
    this.#needs.wake(sessionId, notice)
    return [...notices, notice].slice(-KEPT_NOTICES)
  }

  #end(monitor: StoredMonitor, fields: Partial<StoredMonitor>): Monitor {
    this.#unwatch(monitor.monitorId)
    return this.#change(monitor, fields)
  }

  #unwatch(monitorId: string): void {
    this.#watches.get(monitorId)?.end()
    this.#watches.delete(monitorId)
    this.#needs.sources.release(monitorId)
  }

  #change(monitor: StoredMonitor, fields: Partial<StoredMonitor>): Monitor {
    const changed = { ...monitor, ...fields, updatedAt: this.#needs.now() }
    this.#store(changed)
    return toMonitor(changed)
  }

  #store(monitor: StoredMonitor): void {
    this.#monitors.set(monitor.monitorId, monitor)
    this.#save()
    this.#needs.emit(toMonitor(monitor))
  }

  /** What has been read without a match is read again after a restart. */
  #save(): void {
    writeFileAtomic(this.#path, `${JSON.stringify([...this.#monitors.values()])}\n`, { mode: 0o600 })
  }

  #listStored(sessionId: string): StoredMonitor[] {
    return [...this.#monitors.values()].filter((monitor) => monitor.sessionId === sessionId)
  }

  #require(monitorId: string, sessionId?: string): StoredMonitor {
    const monitor = this.#monitors.get(monitorId)
    if (!monitor || (sessionId !== undefined && monitor.sessionId !== sessionId)) {
      throw new Error(`unknown monitor ${monitorId}`)
    }
    return monitor
  }
}

/** Of one active monitor. */
class Watch {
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
