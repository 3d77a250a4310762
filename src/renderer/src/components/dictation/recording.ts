import { DICTATION_MAX_DURATION_MS } from '@loomdesk/ipc/constants/dictation'

/** Enough for speech: two minutes are half a megabyte. */
const BITS_PER_SECOND = 32_000

/** What the microphone hears. It is off as soon as the recording has ended. */
export class Recording {
  readonly #stream: MediaStream
  readonly #recorder: MediaRecorder
  readonly #timer: ReturnType<typeof setTimeout>
  #parts: Blob[] = []

  /** `onEnd` gets all that was said, also when the microphone goes away or time is up. */
  constructor(stream: MediaStream, onEnd: (speech: Blob) => void) {
    this.#stream = stream
    this.#recorder = new MediaRecorder(stream, { audioBitsPerSecond: BITS_PER_SECOND })
    this.#recorder.ondataavailable = ({ data }) => this.#parts.push(data)
    this.#recorder.onstop = () => {
      const speech = new Blob(this.#parts, { type: this.#recorder.mimeType })
      this.#release()
      onEnd(speech)
    }
    this.#recorder.start()
    this.#timer = setTimeout(() => this.end(), DICTATION_MAX_DURATION_MS)
  }

  end(): void {
    if (this.#recorder.state !== 'inactive') this.#recorder.stop()
    // The last words are in the recorder. Nothing more is to be heard.
    stopListening(this.#stream)
  }

  #release(): void {
    clearTimeout(this.#timer)
    this.#recorder.ondataavailable = null
    this.#recorder.onstop = null
    this.#parts = []
    stopListening(this.#stream)
  }
}

export function stopListening(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}
