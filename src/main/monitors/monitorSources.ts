/*
 * Reads the text behind a monitor's cursor from a file, a WebSocket, a polled page or a job's log,
 * and answers it with the cursor that follows it. `read` picks the way by the kind of source. What
 * is remembered between two readings is held under the monitor's id, so whoever ends a monitor has
 * to call `release`.
 */
import { statSync } from 'node:fs'
import { relative, resolve } from 'node:path'
import { type PathScope, resolveRealPath } from '@loomdesk/engine-core/access'
import { createReadFilter } from '@loomdesk/engine-core/search'
import { isPathInside } from '@loomdesk/engine-shared'
import type { BackgroundJobLog } from '@loomdesk/ipc/areas/backgroundJob'
import { describeState, MonitorFileReader } from './monitorFileReader.ts'
import { MonitorWebsocketReader } from './monitorWebsocketReader.ts'
import { type Reading, type ReadMonitor, readOn } from './readOn.ts'
import { requestText } from './requestText.ts'

const READ_AGAIN = 'stop this monitor and use monitor_start with cursor 0 to read the source again.'

interface Needs {
  getFolder(sessionId: string): string
  /** What the session's agents may read at this moment. */
  getScope(sessionId: string): PathScope
  readJobLog(jobId: string, sessionId: string, offset: number): BackgroundJobLog & { isOver: boolean; path: string }
}

/** Reads on in what monitors watch. */
export class MonitorSources {
  readonly #needs: Needs
  readonly #websockets = new MonitorWebsocketReader()
  readonly #files = new MonitorFileReader()
  readonly #jobLogs = new Map<string, { path: string; state?: string; reading: Reading }>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Fails with a `SourceUnavailableError` for what may come back by itself. */
  async read(monitor: ReadMonitor, signal: AbortSignal): Promise<Reading> {
    const { source } = monitor
    if (source.kind === 'file') return await this.#readFile(monitor, source.path, signal)
    if (source.kind === 'websocket') return this.#websockets.read(monitor, source.url)
    if (source.kind === 'poll') {
      const text = await requestText(new URL(source.url), signal)
      return readOn(text, monitor) ?? refuseShorter('Polled source')
    }
    return this.#readJobLog(monitor, source.id)
  }

  /** Forgets what is open or known of a monitor's source. */
  release(monitorId: string): void {
    this.#files.release(monitorId)
    // A job may end without writing more. Its log then looks the same and the remembered reading
    // would still call it running, so `lookAtJob` of the service releases it before it looks.
    this.#jobLogs.delete(monitorId)
    this.#websockets.release(monitorId)
  }

  /** Most jobs say nothing most of the time, and their file tells that the fastest. */
  #readJobLog({ monitorId, sessionId, cursor }: ReadMonitor, jobId: string): Reading {
    const known = this.#jobLogs.get(monitorId)
    const stats = known && statSync(known.path, { throwIfNoEntry: false })
    const state = stats && describeState(stats, cursor)
    // An undefined state never counts as unchanged: the first reading knows no path and stores
    // none, the second stores one, and the third can be answered from memory. The state is taken
    // before the log is read, so what is written in between does not pass for known.
    if (state !== undefined && state === known?.state) return known.reading
    const { text, nextOffset, isOver, path } = this.#needs.readJobLog(jobId, sessionId, cursor)
    const reading = { text, cursor: nextOffset, isOver }
    this.#jobLogs.set(monitorId, { path, state, reading })
    return reading
  }

  async #readFile(monitor: ReadMonitor, path: string, signal: AbortSignal): Promise<Reading> {
    const { sessionId } = monitor
    const folder = this.#needs.getFolder(sessionId)
    const given = resolve(folder, path)
    // Each call resolves the links and asks for the scope anew, so it goes by the rights of that
    // moment.
    const findPath = () => {
      const realFolder = resolveRealPath(folder)
      const realPath = resolveRealPath(given)
      // Real paths are compared, so a link in the workspace that leads to /etc/passwd is refused.
      if (!isPathInside(realFolder, realPath)) throw new Error('Monitor file must stay inside the session workspace')
      const mayRead = createReadFilter(this.#needs.getScope(sessionId), realFolder)
      if (!mayRead(relative(realFolder, realPath))) throw new Error(`The session may not read "${path}".`)
      return realPath
    }
    return (await this.#files.read(monitor, given, findPath, signal)) ?? refuseShorter('Monitored file')
  }
}

/**
 * The return type `never` lets it stand behind `??`.
 */
function refuseShorter(source: string): never {
  throw new Error(`${source} became shorter. Restart preserves its cursor; ${READ_AGAIN}`)
}
