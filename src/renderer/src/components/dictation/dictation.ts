import type { DictationFailureCode } from '@loomdesk/ipc/areas/dictation'
import { i18n, type Language } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Store, storePerKey } from '../../store/index.ts'
import { encodeBase64 } from '../ui/base64.ts'
import { insertIntoDraft } from '../sessions/sessionDrafts.ts'
import { Recording, stopListening } from './recording.ts'
import { isSilent, readSound, toWav } from './sound.ts'

export type DictationState =
  | { status: 'idle' }
  | { status: 'starting' }
  /** `since` is a time of `performance.now()`. */
  | { status: 'listening'; since: number }
  | { status: 'transcribing' }
  /** What was said is kept for a second try, if there is any. */
  | { status: 'failed'; code: DictationFailureCode; speech?: Blob }

/** Failures that come back with every try until the person has changed something in the settings. */
export const PROVIDER_FAULTS: ReadonlySet<DictationFailureCode> = new Set([
  'provider-required',
  'unsupported-provider',
  'credentials-missing',
  'credentials-invalid',
  'endpoint-invalid',
])

const idle: DictationState = { status: 'idle' }

/** The transcription that is under way. A provider works on one at a time. */
let last: Promise<unknown> = Promise.resolve()
/** The providers that have refused other recordings than WAV. */
const wavProviders = new Set<string>()

/** What is spoken into the composer of a draft. */
export const dictationOf = storePerKey((draftId) => new Dictation(draftId))

/** What is spoken into one composer. The text goes there, wherever the person is by then. */
class Dictation {
  readonly state = new Store<DictationState>(idle)
  readonly subscribe = this.state.subscribe
  readonly #draftId: string
  #providerId = ''
  /** Absent until the microphone is on. */
  #recording: Recording | undefined
  #requestId: string | undefined
  #hasSound = false

  constructor(draftId: string) {
    this.#draftId = draftId
  }

  async start(providerId: string): Promise<void> {
    const starting: DictationState = { status: 'starting' }
    this.#providerId = providerId
    this.state.set(starting)
    const isWanted = () => this.state.getState() === starting
    // Checked now, so that the person learns of a problem before they speak for two minutes.
    void this.#checkProvider()
    let stream: MediaStream | undefined
    try {
      // Only pages with a secure address have `mediaDevices`.
      const devices = navigator.mediaDevices as MediaDevices | undefined
      stream = await devices?.getUserMedia({ audio: true })
      if (!stream) this.#fail('unsupported')
      // The button was released meanwhile.
      else if (!isWanted()) stopListening(stream)
      else {
        this.#recording = new Recording(stream, (...heard) => this.#finish(...heard))
        this.state.set({ status: 'listening', since: performance.now() })
      }
    } catch (error) {
      if (stream) stopListening(stream)
      if (isWanted()) this.#fail((error as Error).name === 'NotAllowedError' ? 'permission-denied' : 'capture-failed')
    }
  }

  /** Turns the microphone off, and has written down what was said. */
  stop(): void {
    const { status } = this.state.getState()
    if (status === 'starting') this.state.set(idle)
    if (status === 'listening') this.#recording?.end()
  }

  cancel(): void {
    this.state.set(idle)
    if (this.#requestId) void invoke('dictation:cancel', { requestId: this.#requestId })
  }

  /** The person may have chosen another provider since. */
  retry(providerId: string): void {
    const state = this.state.getState()
    if (state.status !== 'failed' || !state.speech) return
    this.#providerId = providerId
    void this.#transcribe(state.speech)
  }

  dismiss(): void {
    this.state.set(idle)
  }

  async #checkProvider(): Promise<void> {
    const answer = await invoke('dictation:status', { providerId: this.#providerId }).catch(() => undefined)
    const { status } = this.state.getState()
    if (!answer || answer.ok || !PROVIDER_FAULTS.has(answer.code)) return
    if (status !== 'starting' && status !== 'listening') return
    this.#fail(answer.code)
    this.#recording?.end()
  }

  #finish(speech: Blob, hasSound: boolean): void {
    this.#hasSound = hasSound
    const state = this.state.getState()
    // The provider has turned out to be of no use while the person spoke.
    if (state.status === 'failed') this.state.set({ ...state, speech })
    else void this.#transcribe(speech)
  }

  async #transcribe(speech: Blob): Promise<void> {
    const transcribing: DictationState = { status: 'transcribing' }
    this.state.set(transcribing)
    const isWanted = () => this.state.getState() === transcribing
    const turn = last.then(() => (isWanted() ? this.#request(speech) : undefined))
    last = turn.catch(() => {})
    // A recording that ended as it began cannot even be read.
    const answer = await turn.catch(
      () => ({ ok: false, code: this.#hasSound ? 'service-error' : 'empty-transcript' }) as const,
    )
    if (!answer || !isWanted()) return
    if (answer.ok) {
      this.state.set(idle)
      insertIntoDraft(this.#draftId, answer.text)
    } else if (answer.code === 'empty-transcript') this.#fail(answer.code)
    else this.#fail(answer.code, speech)
  }

  async #request(speech: Blob) {
    // Reading the recording takes as long as a short request.
    let sound: Float32Array | undefined
    const read = async () => (sound ??= await readSound(speech))
    if (!this.#hasSound && isSilent(await read())) return { ok: false, code: 'empty-transcript' } as const
    this.#hasSound = true
    if (speech.type.startsWith('audio/webm') && !wavProviders.has(this.#providerId)) {
      const answer = await this.#send(speech, 'audio/webm')
      if (answer.ok || answer.code !== 'audio-invalid') return answer
    }
    const answer = await this.#send(toWav(await read()), 'audio/wav')
    if (answer.ok) wavProviders.add(this.#providerId)
    return answer
  }

  async #send(speech: Blob, mimeType: 'audio/webm' | 'audio/wav') {
    const requestId = crypto.randomUUID()
    this.#requestId = requestId
    try {
      const audioBase64 = await encodeBase64(new Uint8Array(await speech.arrayBuffer()))
      // Nothing that the person has taken back leaves the window.
      if (this.state.getState().status !== 'transcribing') return { ok: false, code: 'cancelled' } as const
      const providerId = this.#providerId
      const language = i18n.language as Language
      return await invoke('dictation:transcribe', { providerId, requestId, audioBase64, mimeType, language })
    } finally {
      this.#requestId = undefined
    }
  }

  #fail(code: DictationFailureCode, speech?: Blob): void {
    this.state.set({ status: 'failed', code, speech })
  }
}
