import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { locateProgram } from '@loomdesk/engine-shared'
import type { Page } from './pageText.process.ts'

const MAX_READING_MS = 10_000
const MAX_MEMORY_MB = 1024
const IDLE_MS = 60_000

/** A thread that waits for the next page. */
let idle: Worker | undefined
let idleTimer: NodeJS.Timeout | undefined

/** Call it when a page is on its way: most are read sooner than a thread has started. */
export function prepareReader(): void {
  keepReader(takeReader())
}

/** Turns a page into text without keeping anybody else waiting, however it is made. */
export async function readPage(page: Page, signal: AbortSignal | undefined): Promise<string> {
  const reader = takeReader()
  const limit = AbortSignal.timeout(MAX_READING_MS)
  try {
    // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
    reader.postMessage(page)
    const [text] = await once(reader, 'message', { signal: AbortSignal.any(signal ? [signal, limit] : [limit]) })
    keepReader(reader)
    return text
  } catch (error) {
    void reader.terminate()
    if (!limit.aborted) throw error
    throw new Error(`The page could not be turned into text within ${MAX_READING_MS / 1000} seconds.`, { cause: error })
  }
}

function takeReader(): Worker {
  const reader = idle ?? startReader()
  idle = undefined
  clearTimeout(idleTimer)
  return reader
}

function startReader(): Worker {
  const resourceLimits = { maxOldGenerationSizeMb: MAX_MEMORY_MB }
  const reader = new Worker(locateProgram('pageText', import.meta.url), { resourceLimits })
  reader.unref()
  // While it is idle, nobody else listens. The next page gets a new one.
  reader.on('error', () => {
    if (idle === reader) idle = undefined
  })
  return reader
}

function keepReader(reader: Worker): void {
  if (idle) void reader.terminate()
  else {
    idle = reader
    idleTimer = setTimeout(() => void takeReader().terminate(), IDLE_MS).unref()
  }
}
