import { StringDecoder } from 'node:string_decoder'

/** What people are shown of an output that goes on. */
const SHOWN_CHARS = 4_000

/** A character has up to four. */
const KEPT_BYTES = 4 * SHOWN_CHARS

const SHOWN_EVERY_MS = 250

/** Shows the last lines of an output now and then while it grows, at a cost that does not grow with it. */
export class LastLines {
  readonly #show: (text: string) => void
  readonly #kept = Buffer.allocUnsafe(2 * KEPT_BYTES)
  #length = 0
  #isCut = false
  #timer: NodeJS.Timeout | undefined

  constructor(show: (text: string) => void) {
    this.#show = show
  }

  /** Keeps a copy of what it needs. */
  append(output: Uint8Array | string): void {
    const bytes = typeof output === 'string' ? Buffer.from(output.slice(-KEPT_BYTES)) : output
    const piece = bytes.subarray(-KEPT_BYTES)
    this.#isCut ||= Math.max(bytes.length, output.length) > KEPT_BYTES
    if (this.#length + piece.length > this.#kept.length) {
      this.#kept.copyWithin(0, this.#length - KEPT_BYTES, this.#length)
      this.#length = KEPT_BYTES
      this.#isCut = true
    }
    this.#kept.set(piece, this.#length)
    this.#length += piece.length
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#show(this.#read())
    }, SHOWN_EVERY_MS)
  }

  /** Shows nothing more, since the output has ended. */
  end(): void {
    clearTimeout(this.#timer)
  }

  #read(): string {
    // The decoder holds back a character that has arrived only in part.
    const text = new StringDecoder('utf8').write(this.#kept.subarray(0, this.#length))
    if (!this.#isCut && text.length <= SHOWN_CHARS) return text
    const end = text.slice(-SHOWN_CHARS)
    // Unless it is all one line.
    return end.slice(end.indexOf('\n') + 1) || end
  }
}
