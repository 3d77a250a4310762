import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

const IDLE_MS = 60_000

/**
 * Runs the tasks of one program in worker threads, so that they do not block this one. The last thread stays for a minute,
 * for the next task.
 */
export class SpareThread {
  readonly #program: URL
  readonly #maxMemoryMb: number
  /** A thread that waits for the next task. */
  #idle: Worker | undefined
  #timer: NodeJS.Timeout | undefined

  /** The program answers each message with one message. */
  constructor(program: URL, { maxMemoryMb }: { maxMemoryMb: number }) {
    this.#program = program
    this.#maxMemoryMb = maxMemoryMb
  }

  /** Starts a thread for a task that is on its way: many tasks take less time than that. */
  prepare(): void {
    this.#keep(this.#take())
  }

  async run(task: unknown, signal: AbortSignal): Promise<unknown> {
    const thread = this.#take()
    try {
      // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
      thread.postMessage(task)
      const [answer]: unknown[] = await once(thread, 'message', { signal })
      this.#keep(thread)
      return answer
    } catch (error) {
      void thread.terminate()
      throw error
    }
  }

  #take(): Worker {
    const thread = this.#idle ?? this.#start()
    this.#idle = undefined
    clearTimeout(this.#timer)
    return thread
  }

  #start(): Worker {
    const thread = new Worker(this.#program, { resourceLimits: { maxOldGenerationSizeMb: this.#maxMemoryMb } })
    thread.unref()
    // While it is idle, nobody else listens. The next task gets a new one.
    thread.on('error', () => {
      if (this.#idle === thread) this.#idle = undefined
    })
    return thread
  }

  #keep(thread: Worker): void {
    if (this.#idle) void thread.terminate()
    else {
      this.#idle = thread
      this.#timer = setTimeout(() => {
        this.#idle = undefined
        void thread.terminate()
      }, IDLE_MS).unref()
    }
  }
}
