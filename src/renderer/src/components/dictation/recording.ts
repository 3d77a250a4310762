import { isSilent } from './sound.ts'
import { DICTATION_MAX_DURATION_MS } from '@loomdesk/ipc/constants/dictation'

/** Enough for speech: two minutes are half a megabyte. */
const BITS_PER_SECOND = 32_000

/** So much of what was just heard can be looked at, which is longer than the time from one look to the next. */
const LATEST_SAMPLES = 32_768
const LOOK_EVERY_MS = 500

/** What the microphone hears. It is off as soon as the recording has ended. */
export class Recording {
  readonly #stream: MediaStream
  readonly #recorder: MediaRecorder
  readonly #timer: ReturnType<typeof setTimeout>
  readonly #context = new AudioContext()
  readonly #ear = this.#context.createAnalyser()
  readonly #looking: ReturnType<typeof setInterval>
  #parts: Blob[] = []
  #hasSound = false

  /**
   * `onEnd` gets all that was said, also when the microphone goes away or time is up. `hasSound` is sure, its absence is not:
   * some pages may not listen to what they record.
   */
  constructor(stream: MediaStream, onEnd: (speech: Blob, hasSound: boolean) => void) {
    this.#stream = stream
    this.#ear.fftSize = LATEST_SAMPLES
    this.#context.createMediaStreamSource(stream).connect(this.#ear)
    this.#recorder = new MediaRecorder(stream, { audioBitsPerSecond: BITS_PER_SECOND })
    this.#recorder.ondataavailable = ({ data }) => this.#parts.push(data)
    this.#recorder.onstop = () => {
      const speech = new Blob(this.#parts, { type: this.#recorder.mimeType })
      this.#release()
      onEnd(speech, this.#hasSound)
    }
    this.#recorder.start()
    // Started last: if the recorder throws because the microphone has gone, nothing would clear the timers.
    this.#looking = setInterval(() => this.#listen(), LOOK_EVERY_MS)
    this.#timer = setTimeout(() => this.end(), DICTATION_MAX_DURATION_MS)
  }

  end(): void {
    this.#listen()
    if (this.#recorder.state !== 'inactive') this.#recorder.stop()
    // The last words are in the recorder. Nothing more is to be heard.
    stopListening(this.#stream)
  }

  #listen(): void {
    if (this.#hasSound) return
    const latest = new Float32Array(LATEST_SAMPLES)
    this.#ear.getFloatTimeDomainData(latest)
    this.#hasSound = !isSilent(latest)
  }

  #release(): void {
    clearTimeout(this.#timer)
    clearInterval(this.#looking)
    void this.#context.close()
    this.#recorder.ondataavailable = null
    this.#recorder.onstop = null
    this.#parts = []
    stopListening(this.#stream)
  }
}

export function stopListening(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}
