/*
 * Starts the listing thread and matches its answers to the callers that wait. A request gets a
 * number and an entry in `#pending`, and the worker sends the number back, so several can be under
 * way at once. Answer, timeout, worker failure and disposal all take the entry out through
 * `#take`, so whichever comes first settles the promise and the others find nothing.
 */
import { Worker } from 'node:worker_threads'
import { locateProgram } from '@loomdesk/engine-shared'
import type { IndexRequest, IndexResponse } from './fileIndex.process.ts'

const WORKER_INDEX_REQUEST_TIMEOUT_MS = 30_000

interface PendingRequest {
  resolve: (files: string[] | undefined) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

/** Lists files in a thread of its own, which does not keep the process alive. */
export class FileIndexWorkerClient {
  readonly #worker = new Worker(locateProgram('fileIndex', import.meta.url))
  readonly #pending = new Map<number, PendingRequest>()
  #lastRequestId = 0

  constructor() {
    this.#worker.unref()
    this.#worker.on('message', (response: IndexResponse) => this.#settle(response))
    this.#worker.on('error', (error: Error) => this.#rejectAll(error))
    this.#worker.on('exit', (code) => {
      // Termination gives a code other than 0 too, but `dispose` has emptied the map by then.
      if (code !== 0) this.#rejectAll(new Error(`File index worker exited with code ${code}`))
    })
  }

  /** Answers nothing when the worker takes too long. */
  requestIndex(cwd: string): Promise<string[] | undefined> {
    const requestId = ++this.#lastRequestId
    return new Promise((resolve, reject) => {
      // A timeout resolves with nothing instead of rejecting, and the worker goes on with its
      // walk. An answer that comes later is dropped.
      const timer = setTimeout(() => this.#take(requestId)?.resolve(undefined), WORKER_INDEX_REQUEST_TIMEOUT_MS)
      this.#pending.set(requestId, { resolve, reject, timer: timer.unref() })
      // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
      this.#worker.postMessage({ type: 'index', requestId, cwd } satisfies IndexRequest)
    })
  }

  dispose(): void {
    this.#rejectAll(new Error('File index worker disposed'))
    void this.#worker.terminate()
  }

  #settle({ requestId, files = [], error }: IndexResponse): void {
    const request = this.#take(requestId)
    if (error === undefined) request?.resolve(files)
    else request?.reject(new Error(error))
  }

  #rejectAll(error: Error): void {
    // A Map allows the current key to be deleted while its keys are iterated.
    for (const requestId of this.#pending.keys()) this.#take(requestId)?.reject(error)
  }

  #take(requestId: number): PendingRequest | undefined {
    const request = this.#pending.get(requestId)
    // For an unknown number the timer is undefined, which `clearTimeout` ignores.
    clearTimeout(request?.timer)
    this.#pending.delete(requestId)
    return request
  }
}
