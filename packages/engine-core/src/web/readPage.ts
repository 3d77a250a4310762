import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { locateProgram } from '@loomdesk/engine-shared'
import type { Page } from './pageText.process.ts'

const MAX_READING_MS = 10_000
const MAX_MEMORY_MB = 1024

/** Waits for the next page, since a thread takes longer to start than most pages to read. */
let idle: Worker | undefined

/** Turns a page into text without keeping anybody else waiting, however it is made. */
export async function readPage(page: Page, signal: AbortSignal | undefined): Promise<string> {
  const worker =
    idle ??
    new Worker(locateProgram('pageText', import.meta.url), {
      resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
    })
  idle = undefined
  const limit = AbortSignal.timeout(MAX_READING_MS)
  try {
    // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
    worker.postMessage(page)
    const [text] = await once(worker, 'message', { signal: AbortSignal.any(signal ? [signal, limit] : [limit]) })
    if (idle) void worker.terminate()
    else idle = worker
    worker.unref()
    return text
  } catch (error) {
    void worker.terminate()
    if (!limit.aborted) throw error
    throw new Error(`The page could not be turned into text within ${MAX_READING_MS / 1000} seconds.`, { cause: error })
  }
}
