/*
 * Turns a recording into text by posting it to a provider's address, with a model picked by name
 * from the list that the same address offers. The public calls status and transcribe both run
 * inside #answer, so the steps beneath them just throw and nameFailure turns the error into a
 * code. They share the models found so far, which status looks up anew and transcribe reuses. A
 * single slot holds the running transcription, and cancel and dispose reach it through its abort
 * controller.
 */
import { isRecord } from '@loomdesk/engine-shared'
import type { DictationFailure, DictationFailureCode, DictationTranscribeInput } from '@loomdesk/ipc/areas/dictation'
import type { ProviderType } from '@loomdesk/ipc/areas/provider'
import { DICTATION_MAX_BYTES } from '@loomdesk/ipc/constants/dictation'
import type { Logger } from '../platform/index.ts'
import { fetchJson, getDefaultBaseUrl, HttpStatusError, type ProviderRecord } from '../providers/index.ts'

/**
 * An undefined provider is reported as "provider-required". An undefined key is a failure only for
 * the type "openai".
 */
interface Needs {
  provider(id: string): Pick<ProviderRecord, 'type' | 'baseUrl' | 'headers'> | undefined
  apiKey(id: string): string | undefined
  log: Pick<Logger, 'warn'>
}

/**
 * The url has no slash at its end, so paths can be appended, and it doubles as the key of the
 * remembered models.
 */
interface Endpoint {
  url: string
  headers: Record<string, string>
}

/** The providers whose servers may take speech under the address of the models. */
const SERVICES: Partial<Record<ProviderType, string>> = {
  openai: 'openai-native',
  'openai-compatible': 'openai-compatible',
  lmstudio: 'lmstudio',
}
const LISTENING_MODEL = /transcribe|whisper/i
/** Models that answer with more than the text, or only while somebody speaks. */
const OTHER_LISTENING_MODEL = /diarize|realtime/i
/** How long an answer may take. A server of one's own may have to load the model first, and write down two minutes. */
const TIMEOUT_MS = 120_000

/** Writes down speech with a provider's model. Every failure is an answer, which the interface has a text for. */
export class DictationService {
  readonly #needs: Needs
  /** The model of each address. */
  readonly #models = new Map<string, string>()
  /**
   * Set exactly while a transcription runs, so it serves as the lock as well as the handle for
   * stopping it.
   */
  #running: { requestId: string; stop: AbortController } | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Asks for the list each time and so replaces a remembered model. It neither takes the slot nor
   * passes a signal, so cancel and dispose do not reach it.
   */
  async status(providerId: string): Promise<{ ok: true; model: string } | DictationFailure> {
    return this.#answer(async () => {
      const endpoint = this.#findEndpoint(providerId)
      return { ok: true, model: await this.#findModel(endpoint) }
    })
  }

  async transcribe(input: DictationTranscribeInput): Promise<{ ok: true; text: string } | DictationFailure> {
    // Nothing is awaited between this check and taking the slot, so two calls cannot both get past
    // it.
    if (this.#running) return { ok: false, code: 'busy' }
    const stop = new AbortController()
    this.#running = { requestId: input.requestId, stop }
    try {
      // The await matters: without it, the finally block would free the slot while the request is
      // still under way.
      return await this.#answer(() => this.#transcribe(input, stop.signal))
    } finally {
      this.#running = undefined
    }
  }

  cancel(requestId: string): boolean {
    // Comparing ids keeps a late cancel from stopping the next recording. The slot stays taken
    // after the abort until transcribe has settled, so a new request can still be told "busy" for
    // a moment.
    if (this.#running?.requestId !== requestId) return false
    this.#running.stop.abort()
    return true
  }

  dispose(): void {
    this.#running?.stop.abort()
  }

  async #transcribe(
    { providerId, audioBase64, mimeType, language }: DictationTranscribeInput,
    signal: AbortSignal,
  ): Promise<{ ok: true; text: string }> {
    const audio = Buffer.from(audioBase64, 'base64')
    // The limit counts decoded bytes, not characters: "AAAA" is four characters but three bytes.
    if (audio.length > DICTATION_MAX_BYTES) throw new DictationError('audio-too-large')
    const endpoint = this.#findEndpoint(providerId)
    const form = new FormData()
    // Only the first transcription at an address has to wait for the list, unless status has
    // already fetched it.
    form.set('model', this.#models.get(endpoint.url) ?? (await this.#findModel(endpoint, signal)))
    form.set('language', language)
    form.set('response_format', 'json')
    form.set('file', new File([audio], mimeType === 'audio/wav' ? 'speech.wav' : 'speech.webm', { type: mimeType }))
    const { headers, url } = endpoint
    const request = { method: 'POST', headers, body: form, timeoutMs: TIMEOUT_MS, signal }
    // Refusals are sorted out here because the verdict depends on the type of the recording, which
    // nameFailure does not know.
    const answer = await fetchJson(`${url}/audio/transcriptions`, request).catch((error: unknown) => {
      throw refusesAudio(error, mimeType) ? new DictationError('audio-invalid', error) : error
    })
    // Some servers say with status 200 that they cannot read the recording.
    if (!isRecord(answer) || typeof answer.text !== 'string') throw new DictationError('audio-invalid')
    const text = answer.text.trim()
    if (text === '') throw new DictationError('empty-transcript')
    return { ok: true, text }
  }

  #findEndpoint(providerId: string): Endpoint {
    const record = this.#needs.provider(providerId)
    if (!record) throw new DictationError('provider-required')
    const service = SERVICES[record.type]
    if (!service) throw new DictationError('unsupported-provider')
    const url = (record.baseUrl ?? getDefaultBaseUrl(service) ?? '').replace(/\/+$/, '')
    if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) throw new DictationError('endpoint-invalid')
    const key = this.#readKey(providerId)
    // Servers of one's own need none.
    if (!key && record.type === 'openai') throw new DictationError('credentials-missing')
    // The key comes last, so it replaces an "authorization" of the record's own headers. Without a
    // key nothing is spread and that header stays.
    return { url, headers: { ...record.headers, ...(key && { authorization: `Bearer ${key}` }) } }
  }

  #readKey(providerId: string): string | undefined {
    try {
      // A key that cannot be read fails for every type, whereas one that is merely absent may be
      // fine.
      return this.#needs.apiKey(providerId)
    } catch (error) {
      throw new DictationError('credentials-missing', error)
    }
  }

  /** The lists of the model menus leave out what cannot hold a conversation. */
  async #findModel({ url, headers }: Endpoint, signal?: AbortSignal): Promise<string> {
    const answer = await fetchJson(`${url}/models`, { headers, signal })
    // Takes both { data: [...] } and a bare array. Any other shape ends up as an empty list and
    // thus as "unsupported-provider".
    const listed: unknown = isRecord(answer) ? answer['data'] : answer
    const ids = Array.isArray(listed) ? listed.map((entry: unknown) => (isRecord(entry) ? entry['id'] : undefined)) : []
    const model = ids.find(
      (id): id is string => typeof id === 'string' && LISTENING_MODEL.test(id) && !OTHER_LISTENING_MODEL.test(id),
    )
    if (!model) throw new DictationError('unsupported-provider')
    // Only a success is remembered, so after a failure the next call asks again.
    this.#models.set(url, model)
    return model
  }

  async #answer<Answer>(work: () => Promise<Answer>): Promise<Answer | DictationFailure> {
    try {
      // Without the await, a rejected promise would leave the method uncaught.
      return await work()
    } catch (error) {
      const code = nameFailure(error)
      // Silence and a person's own cancelling are ordinary outcomes, so they leave no warning.
      if (code !== 'cancelled' && code !== 'empty-transcript') {
        this.#needs.log.warn({ err: error }, 'Speech was not written down')
      }
      return { ok: false, code }
    }
  }
}

class DictationError extends Error {
  readonly code: DictationFailureCode

  constructor(code: DictationFailureCode, cause?: unknown) {
    super(`Dictation failed: ${code}`, { cause })
    this.code = code
  }
}

/**
 * Whether a server cannot read the recording. Those of one's own often read only WAV, and some of them break off at
 * anything else.
 */
function refusesAudio(error: unknown, mimeType: string): boolean {
  // Complaints about the key come first: a 400 about the key must end as "credentials-invalid",
  // not as bad audio.
  if (!(error instanceof HttpStatusError) || error.isAboutKey) return false
  return [400, 415, 422].includes(error.status) || (error.status === 500 && mimeType !== 'audio/wav')
}

function nameFailure(error: unknown): DictationFailureCode {
  if (error instanceof DictationError) return error.code
  if (error instanceof HttpStatusError) {
    if (error.isAboutKey) return 'credentials-invalid'
    if (error.status === 413) return 'audio-too-large'
    if (error.status === 429) return 'rate-limit'
    if (error.status === 404) return 'unsupported-provider'
    return 'service-error'
  }
  // An abort is known by the error's own name, a timeout by the name of its cause. Whatever else
  // arrives, such as a refused connection, is a "service-error".
  const { name, cause } = error as Error
  if (name === 'AbortError') return 'cancelled'
  return (cause as Error | undefined)?.name === 'TimeoutError' ? 'timeout' : 'service-error'
}
