/** "newline" writes one message a line, "framed" its length before each. */
export type StdioFraming = 'newline' | 'framed'

/** More than any answer that a model could use, and less than what ends this process. */
const LARGEST_MESSAGE_BYTES = 64 * 1024 * 1024

/** Lines that servers print for people begin with braces, too. */
const MESSAGE_START = /^\[?\s*\{\s*"/
const LENGTH_HEADER = /^content-length:\s*(\d+)\s*$/im

export class OtherFramingError extends Error {}

export function encodeMessage(message: unknown, framing: StdioFraming): string {
  const json = JSON.stringify(message)
  return framing === 'newline' ? `${json}\n` : `Content-Length: ${Buffer.byteLength(json)}\r\n\r\n${json}`
}

/** Takes whole messages out of the output of a server, wherever its pieces end. */
export class StdioMessageReader {
  readonly #framing: StdioFraming
  #chunks: Buffer[] = []
  #size = 0
  /** How much has to be there before it is worth looking again. */
  #expected = 0

  constructor(framing: StdioFraming) {
    this.#framing = framing
  }

  read(chunk: Buffer): unknown[] {
    this.#chunks.push(chunk)
    this.#size += chunk.length
    if (this.#size > LARGEST_MESSAGE_BYTES) throw new Error('The message is too large')
    return this.#framing === 'newline' ? this.#readLines(chunk) : this.#readFrames()
  }

  #readLines(chunk: Buffer): unknown[] {
    if (!chunk.includes('\n')) return []
    const buffer = Buffer.concat(this.#chunks)
    const end = buffer.lastIndexOf('\n') + 1
    this.#keep(buffer.subarray(end))
    return buffer
      .toString('utf8', 0, end)
      .split('\n')
      .flatMap((line) => {
        const text = line.trim()
        if (LENGTH_HEADER.test(text)) throw new OtherFramingError('The server frames its messages')
        return MESSAGE_START.test(text) ? [JSON.parse(text) as unknown] : []
      })
  }

  #readFrames(): unknown[] {
    if (this.#size < this.#expected) return []
    const messages: unknown[] = []
    let buffer = Buffer.concat(this.#chunks)
    this.#expected = 0
    for (let end = buffer.indexOf('\r\n\r\n'); end !== -1; end = buffer.indexOf('\r\n\r\n')) {
      const length = LENGTH_HEADER.exec(buffer.toString('latin1', 0, end))?.[1]
      if (length === undefined) throw new Error('Invalid MCP stdio frame: missing Content-Length header.')
      const start = end + 4
      this.#expected = start + Number(length)
      if (buffer.length < this.#expected) break
      messages.push(JSON.parse(buffer.toString('utf8', start, this.#expected)))
      buffer = buffer.subarray(this.#expected)
      this.#expected = 0
    }
    this.#keep(buffer)
    return messages
  }

  #keep(rest: Buffer): void {
    this.#chunks = rest.length > 0 ? [rest] : []
    this.#size = rest.length
  }
}
