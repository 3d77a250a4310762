import { createHash } from 'node:crypto'
import { constants, type Stats, statSync } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import { relative, resolve } from 'node:path'
import { createReadFilter, type PathScope, resolveRealPath } from '@loomdesk/engine-core'
import { isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { BackgroundJobLog } from '@loomdesk/ipc/areas/backgroundJob'
import type { Monitor } from '@loomdesk/ipc/areas/monitor'
import { MonitorWebsocketReader } from './monitorWebsocketReader.ts'
import { requestText } from './requestText.ts'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

const READ_AGAIN = 'stop this monitor and use monitor_start with cursor 0 to read the source again.'

/** What a source has to say that nobody has read. Whole lines, where there are any. */
export interface Reading {
  text: string
  /** Where the next reading goes on once this one has been judged. */
  cursor: number
  /** Of all that stands before that cursor, where it may change. */
  digest?: string
  /** Nothing more will ever come. */
  isOver?: boolean
}

export type ReadMonitor = Pick<Monitor, 'cursor' | 'monitorId' | 'sessionId' | 'source'> & Pick<Reading, 'digest'>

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
  /** Files at rest are read once. */
  readonly #files = new Map<string, { state: string; reading: Reading }>()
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
      return readOn(text, monitor, `Polled source became shorter. Restart preserves its cursor; ${READ_AGAIN}`)
    }
    return this.#readJobLog(monitor, source.id)
  }

  /** Forgets what is open or known of a monitor's source. */
  release(monitorId: string): void {
    this.#files.delete(monitorId)
    this.#jobLogs.delete(monitorId)
    this.#websockets.release(monitorId)
  }

  /** Most jobs say nothing most of the time, and their file tells that the fastest. */
  #readJobLog({ monitorId, sessionId, cursor }: ReadMonitor, jobId: string): Reading {
    const known = this.#jobLogs.get(monitorId)
    const stats = known && statSync(known.path, { throwIfNoEntry: false })
    const state = stats && describeState(stats, cursor)
    if (state !== undefined && state === known?.state) return known.reading
    const { text, nextOffset, isOver, path } = this.#needs.readJobLog(jobId, sessionId, cursor)
    const reading = { text, cursor: nextOffset, isOver }
    this.#jobLogs.set(monitorId, { path, state, reading })
    return reading
  }

  async #readFile(monitor: ReadMonitor, path: string, signal: AbortSignal): Promise<Reading> {
    const { monitorId, sessionId, cursor } = monitor
    const folder = this.#needs.getFolder(sessionId)
    const given = resolve(folder, path)
    const state = describeState(await stat(given).catch(refuseMissing), cursor)
    const known = this.#files.get(monitorId)
    if (known?.state === state) return known.reading

    const realFolder = resolveRealPath(folder)
    const realPath = resolveRealPath(given)
    if (!isPathInside(realFolder, realPath)) throw new Error('Monitor file must stay inside the session workspace')
    const mayRead = createReadFilter(this.#needs.getScope(sessionId), realFolder)
    if (!mayRead(relative(realFolder, realPath))) throw new Error(`The session may not read "${path}".`)
    const text = await readRegularFile(realPath, signal)
    const reading = readOn(text, monitor, `Monitored file became shorter. Restart preserves its cursor; ${READ_AGAIN}`)
    this.#files.set(monitorId, { state, reading })
    return reading
  }
}

function describeState({ dev, ino, size, mtimeMs }: Stats, cursor: number): string {
  return [dev, ino, size, mtimeMs, cursor].join(':')
}

async function readRegularFile(path: string, signal: AbortSignal): Promise<string> {
  // A pipe would keep a thread waiting for somebody who writes.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)).catch(refuseMissing)
  try {
    if (!(await file.stat()).isFile()) throw new Error(`"${path}" is not a file.`)
    return await file.readFile({ encoding: 'utf8', signal })
  } finally {
    await file.close()
  }
}

function refuseMissing(error: unknown): never {
  if (!hasErrorCode(error, 'ENOENT')) throw error
  throw new SourceUnavailableError('The file does not exist.', { cause: error })
}

/** A page or a file may change without growing. Then all of it is new. */
function readOn(text: string, { cursor, digest }: ReadMonitor, tooShort: string): Reading {
  if (text.length < cursor) throw new Error(tooShort)
  const begin = digest === undefined || digest === hash(text.slice(0, cursor)) ? cursor : 0
  const lineEnd = text.lastIndexOf('\n') + 1
  const end = lineEnd > begin ? lineEnd : text.length
  return { text: text.slice(begin, end), cursor: end, digest: hash(text.slice(0, end)) }
}

const hash = (text: string) => createHash('sha256').update(text).digest('base64')
