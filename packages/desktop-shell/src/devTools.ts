import type { Readable, Writable } from 'node:stream'

export interface DevToolsEvent {
  method: string
  params: Record<string, unknown>
  /** The page that the event comes from; none for the browser as a whole. */
  sessionId?: string
}

type Listener = (event: DevToolsEvent) => void

/** What the browser sends back: an answer to a command has its `id`, an event has none. */
interface Message extends DevToolsEvent {
  id?: number
  result?: unknown
  error?: { message: string }
}

/** The browser's DevTools protocol over its pipe: JSON messages, each ended by a zero byte. */
export class DevTools {
  readonly #input: Writable
  readonly #listeners = new Set<Listener>()
  readonly #waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>()
  #nextId = 1
  #endedBecause: string | undefined

  /** `ended` resolves with the reason when the browser has ended. What was asked until then fails with it. */
  constructor(input: Writable, output: Readable, ended: Promise<string>) {
    this.#input = input
    input.on('error', () => {})
    output.on('error', () => {})
    void this.#failAfter(ended)
    let pieces: Buffer[] = []
    output.on('data', (data: Buffer) => {
      let from = 0
      for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
        this.#receive(Buffer.concat([...pieces, data.subarray(from, end)]).toString())
        pieces = []
        from = end + 1
      }
      if (from < data.length) pieces.push(data.subarray(from))
    })
  }

  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      if (this.#endedBecause !== undefined) throw new Error(this.#endedBecause)
      const id = this.#nextId++
      this.#waiting.set(id, { resolve, reject })
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /** Answers a function that ends the subscription. */
  listen(listener: Listener): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  async #failAfter(ended: Promise<string>): Promise<void> {
    const reason = await ended
    this.#endedBecause = reason
    for (const { reject } of this.#waiting.values()) reject(new Error(reason))
    this.#waiting.clear()
  }

  #receive(text: string): void {
    const message = JSON.parse(text) as Message
    if (message.id === undefined) {
      for (const listener of this.#listeners) listener(message)
      return
    }
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) waiting?.reject(new Error(message.error.message))
    else waiting?.resolve(message.result as never)
  }
}
