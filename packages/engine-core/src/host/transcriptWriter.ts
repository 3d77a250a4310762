import type { ProviderMessage } from '@loomdesk/engine-shared'

/** How long a finished tool's result may be in memory only. */
const DEFERRED_WRITE_MS = 500

/** How long the words of an unfinished answer may be in memory only. */
export const UNFINISHED_ANSWER_MS = 2_000

interface TranscriptWriterOptions {
  /** The conversation as it is now. Messages in it never change. */
  read: () => readonly ProviderMessage[]
  store: (messages: readonly ProviderMessage[]) => Promise<void>
  /** Told of a deferred write that failed. The next write carries everything again. */
  onDeferredFailure: (error: unknown) => void
}

/** Stores one session's conversation, one write after the other, each with all that there is when it begins. */
export class TranscriptWriter {
  readonly #options: TranscriptWriterOptions
  #timer: NodeJS.Timeout | undefined
  #lastWrite: Promise<unknown> = Promise.resolve()
  #nextWrite: Promise<void> | undefined
  #isClosed = false
  #stored: { length: number; first?: ProviderMessage; last?: ProviderMessage } = { length: 0 }

  constructor(options: TranscriptWriterOptions) {
    this.#options = options
  }

  /** Stores nothing from now on, since the conversation may get another writer. */
  close(): void {
    this.#isClosed = true
    clearTimeout(this.#timer)
  }

  /** Settles when everything that the conversation holds now is stored. */
  async save(): Promise<void> {
    if (this.#isClosed) return
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (!this.#nextWrite) {
      const write = this.#lastWrite.then(() => {
        this.#nextWrite = undefined
        return this.#write()
      })
      this.#nextWrite = write
      this.#lastWrite = write.catch(() => {})
    }
    return this.#nextWrite
  }

  /** Stores the conversation soon. Many calls in a short time make one write. */
  deferSaving(delayMs = DEFERRED_WRITE_MS): void {
    this.#timer ??= setTimeout(() => this.save().catch(this.#options.onDeferredFailure), delayMs).unref()
  }

  /** Settles when a write that is deferred or under way has ended. */
  async flush(): Promise<void> {
    await (this.#timer ? this.save() : this.#lastWrite)
  }

  async #write(): Promise<void> {
    const messages = this.#options.read()
    const { length, 0: first } = messages
    const last = messages.at(-1)
    const stored = this.#stored
    if (length === stored.length && first === stored.first && last === stored.last) return
    await this.#options.store(messages)
    this.#stored = { length, first, last }
  }
}
