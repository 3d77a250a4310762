import { setTimeout as sleep } from 'node:timers/promises'
import { formatError, formatRequestError, isRecord, parseJson } from '@loomdesk/engine-shared'
import { localizedError, localizedText } from '@loomdesk/ipc'
import type {
  OllamaModel,
  OllamaModelDetail,
  OllamaModelDetails,
  OllamaStatus,
  PullProgress,
} from '@loomdesk/ipc/areas/ollama'
import type { Logger } from '../platform/index.ts'
import { extractOllamaShowContextLength, readEntries, readId, readRemoteHost, readTokens } from '../providers/index.ts'
import {
  ask,
  describeRefusal,
  look,
  ndjsonLines,
  type OllamaEndpoint,
  type ResolveEndpoint,
  send,
} from './ollamaRequests.ts'
import type { OllamaPullStore } from './ollamaPullStore.ts'
import { PullAggregator } from './pullAggregator.ts'
import { nameWithTag, Transfers } from './transfers.ts'

/** How long a model may take to load. A server gives up by itself when nothing comes of it. */
const LOAD_TIMEOUT_MS = 30 * 60_000
/** How often a server is asked that does not answer yet. */
const RETRY_MS = 3_000
/** What a proxy answers in place of a server behind it. */
const NOT_THERE_YET = new Set([502, 503, 504])
/** What people read of a lost connection. Servers also restart to bring themselves up to date. */
const CUT_OFF = localizedText(
  'The server has ended the connection. What has arrived stays there for the next attempt.',
  'ollamaRefusal.cutOff',
)
/** How long before the application a computer that shuts down may end its servers. */
const SHUTDOWN_MS = 10_000

interface Needs {
  resolveEndpoint: ResolveEndpoint
  broadcast(progress: PullProgress): void
  /** Other models than before are installed on a server, or in its memory. */
  modelsChanged(change: { providerId: string }): void
  /** Without it, downloads end with the application. */
  pullStore?: OllamaPullStore
  log: Pick<Logger, 'info' | 'warn'>
}

interface PreparedModel {
  isNew: boolean
  contextLength?: number
}

type Details = Readonly<Record<string, unknown>>

/** Manages the models of Ollama servers. Whoever changes something, a person or an agent, everybody hears of it. */
export function createOllamaService(needs: Needs): OllamaService {
  return new OllamaService(needs)
}

export type { OllamaService }

class OllamaService {
  readonly #needs: Needs
  readonly #pulls: Transfers<PullProgress>
  #isClosing = false

  constructor(needs: Needs) {
    this.#needs = needs
    this.#pulls = new Transfers(needs.broadcast)
  }

  async status(providerId: string): Promise<OllamaStatus> {
    const endpoint = this.#needs.resolveEndpoint(providerId)
    const { baseUrl } = endpoint
    const answer = await look(endpoint, '/api/version')
    const version = isRecord(answer) ? answer.version : undefined
    if (typeof version !== 'string') {
      const message = `${baseUrl} responded, but not like an Ollama server (no version in /api/version).`
      throw localizedError(message, 'ollamaRefusal.noServer', { address: baseUrl })
    }
    const [installed, inMemory] = await Promise.all([listAt(endpoint, '/api/tags'), listAt(endpoint, '/api/ps')])
    return { providerId, baseUrl, version, modelCount: installed.length, loadedCount: inMemory.length }
  }

  async list(providerId: string): Promise<OllamaModel[]> {
    const endpoint = this.#needs.resolveEndpoint(providerId)
    const [installed, inMemory] = await Promise.all([listAt(endpoint, '/api/tags'), listAt(endpoint, '/api/ps')])
    const loaded = new Map(inMemory.map((entry) => [readId(entry.name), entry]))
    return Promise.all(
      installed.map(async (entry) => {
        const model = describeModel(entry, loaded.get(readId(entry.name)))
        if (model.capabilities) return model
        // Most servers tell of them only when they are asked about a single model. The list is good also without.
        const { capabilities } = await this.#ask(endpoint, model.name).catch(() => ({ capabilities: undefined }))
        return capabilities ? { ...model, capabilities } : model
      }),
    )
  }

  show(providerId: string, model: string): Promise<OllamaModelDetail> {
    return this.#ask(this.#needs.resolveEndpoint(providerId), model)
  }

  /** Answers when the model is in memory. Fails for one that runs elsewhere, which would only be sent an empty question. */
  async load(providerId: string, model: string, signal?: AbortSignal): Promise<void> {
    const installed = await listAt(this.#needs.resolveEndpoint(providerId), '/api/tags')
    const host = readRemoteHost(installed.find(({ name }) => nameWithTag(readId(name)) === nameWithTag(model)) ?? {})
    if (host !== undefined) {
      const message = `"${model}" runs at ${host}, so it is never in the memory of this server.`
      throw localizedError(message, 'ollamaRefusal.runsElsewhere', { model, host })
    }
    await this.#setResident(providerId, model, true, signal)
  }

  /**
   * Brings a model into memory as a message to it would do. Answers how many tokens it can read there, which older servers do
   * not say, and whether it was there like that before: another program may have loaded it with a larger window than the
   * next message gets. Interfaces do not hear of it.
   */
  async prepare(providerId: string, model: string, signal: AbortSignal): Promise<PreparedModel> {
    const endpoint = this.#needs.resolveEndpoint(providerId)
    const readLoaded = async () => {
      const models = readEntries(await ask(endpoint, '/api/ps', { signal }), 'models')
      return models.find(({ name }) => nameWithTag(readId(name)) === nameWithTag(model))
    }
    const before = await readLoaded()
    await ask(endpoint, '/api/generate', { method: 'POST', body: { model }, timeoutMs: LOAD_TIMEOUT_MS, signal })
    const after = await readLoaded()
    const isNew = after !== undefined && (!before || before.context_length !== after.context_length)
    return { isNew, contextLength: readTokens(after?.context_length) }
  }

  async unload(providerId: string, model: string): Promise<void> {
    await this.#setResident(providerId, model, false)
  }

  async remove(providerId: string, model: string): Promise<void> {
    await ask(this.#needs.resolveEndpoint(providerId), '/api/delete', { method: 'DELETE', body: { model } })
    this.#needs.modelsChanged({ providerId })
  }

  /** Answers when the download has begun. Events tell the rest. */
  async pull(providerId: string, model: string): Promise<void> {
    const reference = { providerId, model }
    if (this.#pulls.has(reference)) return
    this.#needs.resolveEndpoint(providerId)
    const pull = this.#begin(reference)
    try {
      if ((await this.#needs.pullStore?.take(reference)) === false) {
        const message = `Another LoomDesk on this computer is downloading "${model}" already.`
        throw localizedError(message, 'ollamaRefusal.isDownloading', { model })
      }
    } catch (error) {
      this.#pulls.end(reference)
      throw error
    }
    void this.#download(reference, pull)
  }

  cancelPull(providerId: string, model: string): void {
    this.#pulls.cancel(providerId, model)
  }

  activePulls(): PullProgress[] {
    return this.#pulls.list()
  }

  /** Goes on with what the last run has not finished, as soon as the servers answer. */
  async resumePending(): Promise<void> {
    const { pullStore, log, resolveEndpoint } = this.#needs
    const pending = (await pullStore?.takeAbandoned()) ?? []
    if (pending.length === 0) return
    log.info({ count: pending.length }, 'ollama: reanudando descargas interrumpidas')
    let hasFailed = false
    for (const reference of pending) {
      if (this.#pulls.has(reference)) continue
      const { providerId, model } = reference
      try {
        resolveEndpoint(providerId)
        void this.#download(reference, this.#begin(reference), { isPatient: true })
      } catch (error) {
        log.warn({ err: error, model, providerId }, 'ollama: no se pudo reanudar la descarga')
        hasFailed = true
      }
    }
    if (hasFailed) await this.#save()
  }

  /** Stops all downloads. The next start resumes them. */
  dispose(): void {
    this.#isClosing = true
    this.#pulls.cancelAll()
    this.#needs.pullStore?.close()
  }

  #begin(reference: Pick<PullProgress, 'providerId' | 'model'>) {
    return this.#pulls.begin({ ...reference, phase: 'manifest', completedBytes: 0, totalBytes: 0, percent: 0 })
  }

  async #download(
    reference: Pick<PullProgress, 'providerId' | 'model'>,
    { signal, report }: ReturnType<Transfers<PullProgress>['begin']>,
    { isPatient = false } = {},
  ): Promise<void> {
    const { log, modelsChanged, resolveEndpoint } = this.#needs
    const { providerId, model } = reference
    let end: Partial<PullProgress> | undefined
    let isUnderWay = false
    report({})
    try {
      // Resolved for each attempt, as the provider may change while the server is away.
      const request = () => send(resolveEndpoint(providerId), '/api/pull', { method: 'POST', body: { model }, signal })
      const response = await (isPatient
        ? retryUntilAnswered(request, signal, () => report({ isWaiting: true }))
        : request())
      if (!response.ok) throw new Error(await describeRefusal(response))
      isUnderWay = true
      report({ isWaiting: undefined })
      await followPull(response, report)
    } catch (error) {
      isUnderWay &&= isConnectionLost(error)
      end = signal.aborted
        ? { phase: 'cancelled' }
        : { phase: 'error', error: isUnderWay ? CUT_OFF : formatRequestError(error) }
    }
    // The next start goes on with it.
    if (this.#isClosing) return
    this.#pulls.end(reference)
    if (end) report({ isWaiting: undefined, ...end })
    if (end?.phase === 'error' && isUnderWay) await sleep(SHUTDOWN_MS, undefined, { ref: false })
    if (this.#isClosing) return
    await this.#save().catch((error: unknown) => {
      log.warn({ err: error, model, providerId }, 'The end of a download could not be noted')
    })
    if (!end) modelsChanged({ providerId })
  }

  async #save(): Promise<void> {
    await this.#needs.pullStore?.write(this.#pulls.list().map(({ providerId, model }) => ({ providerId, model })))
  }

  async #ask(endpoint: OllamaEndpoint, model: string): Promise<OllamaModelDetail> {
    const answer = await ask(endpoint, '/api/show', { method: 'POST', body: { model } })
    const { capabilities, details, model_info: info } = isRecord(answer) ? answer : {}
    const contextLength = extractOllamaShowContextLength(info)
    return {
      name: model,
      capabilities: readCapabilities(capabilities) ?? [],
      details: readDetails(details),
      ...(contextLength !== undefined && { contextLength }),
    }
  }

  async #setResident(providerId: string, model: string, isResident: boolean, signal?: AbortSignal): Promise<void> {
    const body = isResident ? { model } : { model, keep_alive: 0 }
    const options = { method: 'POST', body, timeoutMs: LOAD_TIMEOUT_MS, signal }
    await ask(this.#needs.resolveEndpoint(providerId), '/api/generate', options)
    this.#needs.modelsChanged({ providerId })
  }
}

/** Reads a download to its end. The model is there only once the server has closed the answer. */
async function followPull({ body }: Response, report: (change: Partial<PullProgress>) => void): Promise<void> {
  const aggregator = new PullAggregator()
  let isDone = false
  for await (const line of ndjsonLines(body)) {
    const event = parseJson(line)
    if (!isRecord(event)) continue
    if (event.error) throw new Error(formatError(event.error))
    aggregator.apply(event)
    isDone ||= aggregator.progress.phase === 'done'
    report(isDone ? { ...aggregator.progress, phase: 'done' } : aggregator.progress)
  }
  if (!isDone) throw new Error(CUT_OFF)
}

/** Node.js has no other sign of it. */
function isConnectionLost(error: unknown): boolean {
  return error instanceof TypeError
}

/** Asks until a server answers. After a restart of the computer, it may begin later than this application. */
async function retryUntilAnswered(
  request: () => Promise<Response>,
  signal: AbortSignal,
  onWait: () => void,
): Promise<Response> {
  for (;;) {
    try {
      // One attempt follows the other.
      // oxlint-disable-next-line no-await-in-loop
      const response = await request()
      if (!NOT_THERE_YET.has(response.status)) return response
    } catch (error) {
      if (signal.aborted || !isConnectionLost(error)) throw error
    }
    onWait()
    // oxlint-disable-next-line no-await-in-loop
    await sleep(RETRY_MS, undefined, { signal })
  }
}

async function listAt(endpoint: OllamaEndpoint, path: string): Promise<Details[]> {
  const models = readEntries(await look(endpoint, path), 'models')
  return models.filter(({ name }) => readId(name) !== '')
}

function describeModel(entry: Details, loaded: Details | undefined): OllamaModel {
  const { details, modified_at: modifiedAt, size } = entry
  const contextLength = isRecord(details) ? readTokens(details.context_length) : undefined
  const capabilities = readCapabilities(entry.capabilities)
  const remoteHost = readRemoteHost(entry)
  return {
    name: readId(entry.name),
    sizeBytes: typeof size === 'number' ? size : 0,
    details: readDetails(details),
    ...(typeof modifiedAt === 'string' && { modifiedAt }),
    ...(contextLength !== undefined && { contextLength }),
    ...(capabilities && { capabilities }),
    ...(remoteHost !== undefined && { remoteHost }),
    ...(loaded && { loaded: describeLoaded(loaded) }),
  }
}

function describeLoaded(entry: Details): NonNullable<OllamaModel['loaded']> {
  const { size_vram: vramBytes, expires_at: expiresAt } = entry
  const contextLength = readTokens(entry.context_length)
  return {
    vramBytes: typeof vramBytes === 'number' ? vramBytes : 0,
    ...(typeof expiresAt === 'string' && { expiresAt }),
    ...(contextLength !== undefined && { contextLength }),
  }
}

function readDetails(details: unknown): OllamaModelDetails {
  const {
    family,
    parameter_size: parameterSize,
    quantization_level: quantizationLevel,
  } = isRecord(details) ? details : {}
  return {
    ...(typeof family === 'string' && { family }),
    ...(typeof parameterSize === 'string' && { parameterSize }),
    ...(typeof quantizationLevel === 'string' && { quantizationLevel }),
  }
}

function readCapabilities(capabilities: unknown): string[] | undefined {
  return Array.isArray(capabilities) ? capabilities.filter((one) => typeof one === 'string') : undefined
}
