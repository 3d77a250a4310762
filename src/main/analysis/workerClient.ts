import { TimeoutError } from '@loomdesk/engine-shared'
import type { AnalysisInput, AnalysisResult } from './analysisProtocol.ts'
import type { AnalysisWorker } from './startWorker.ts'

interface Job {
  input: AnalysisInput
  resolve(result: AnalysisResult): void
  reject(error: Error): void
}

interface Options {
  cwd: string
  createWorker: () => AnalysisWorker
  /** How long each request may take. */
  timeoutMs: number
  /** How long a worker may have nothing to do. */
  restMs: number
}

/** Has requests answered one after the other, in a process that can be ended whenever it is stuck, and that ends when it rests. */
export class WorkerClient {
  readonly #options: Options
  readonly #queue: Job[] = []
  #active: (Job & { id: number }) | undefined
  #worker: AnalysisWorker | undefined
  #timer: NodeJS.Timeout | undefined
  #lastId = 0
  #isDisposed = false

  constructor(options: Options) {
    this.#options = options
  }

  get state(): 'off' | 'ready' | 'working' {
    if (this.#active) return 'working'
    return this.#worker ? 'ready' : 'off'
  }

  execute(input: AnalysisInput, signal?: AbortSignal): Promise<AnalysisResult> {
    if (this.#isDisposed) return Promise.reject(new Error('The analysis was disposed'))
    return new Promise((resolve, reject) => {
      const job: Job = { input, resolve, reject }
      const cancel = () => this.#cancel(job)
      signal?.addEventListener('abort', cancel, { once: true })
      const forget = () => signal?.removeEventListener('abort', cancel)
      job.resolve = (result) => (forget(), resolve(result))
      job.reject = (error) => (forget(), reject(error))
      this.#queue.push(job)
      if (signal?.aborted) cancel()
      else this.#next()
    })
  }

  /** Ends a worker that has nothing to do. */
  rest(): void {
    if (!this.#active) this.#endWorker()
  }

  dispose(): void {
    this.#isDisposed = true
    const error = new Error('The analysis was disposed')
    for (const job of this.#queue.splice(0)) job.reject(error)
    this.#endWorker(error)
  }

  #next(): void {
    if (this.#active) return
    const job = this.#queue.shift()
    clearTimeout(this.#timer)
    this.#worker?.keepAlive(job !== undefined)
    if (!job) {
      this.#timer = setTimeout(() => this.#endWorker(), this.#options.restMs).unref()
      return
    }
    const { cwd, timeoutMs } = this.#options
    const id = ++this.#lastId
    this.#active = { ...job, id }
    this.#worker ??= this.#startWorker()
    this.#worker.send({ id, input: job.input, cwd })
    this.#timer = setTimeout(() => {
      this.#endWorker(new TimeoutError(`The analysis timed out after ${timeoutMs}ms`, timeoutMs))
      this.#next()
    }, timeoutMs).unref()
  }

  #startWorker(): AnalysisWorker {
    const worker = this.#options.createWorker()
    worker.onAnswer((response) => {
      const job = this.#active
      if (worker !== this.#worker || job?.id !== response.id) return
      this.#active = undefined
      if (response.ok) job.resolve(response.result)
      else job.reject(new Error(response.error))
      this.#next()
    })
    worker.onEnd((error) => {
      // The exit of a worker that was ended on purpose must not fail later requests.
      if (worker !== this.#worker) return
      this.#endWorker(error)
      this.#next()
    })
    return worker
  }

  #cancel(job: Job): void {
    const error = new Error('The analysis was cancelled')
    const index = this.#queue.indexOf(job)
    if (index !== -1) {
      this.#queue.splice(index, 1)
      job.reject(error)
    } else if (this.#active?.reject === job.reject) {
      this.#endWorker(error)
      this.#next()
    }
  }

  /** Ends the worker. What it was working on fails with the error. */
  #endWorker(error = new Error('The analysis has ended')): void {
    clearTimeout(this.#timer)
    const worker = this.#worker
    const job = this.#active
    this.#worker = undefined
    this.#active = undefined
    worker?.terminate()
    job?.reject(error)
  }
}
