import { locateProgram, SpareThread } from '@loomdesk/engine-shared'
import type { Page } from './pageText.process.ts'

const MAX_READING_MS = 10_000

const reader = new SpareThread(locateProgram('pageText', import.meta.url), { maxMemoryMb: 1024 })

/** Call it when a page is on its way: most are read sooner than a thread has started. */
export function prepareReader(): void {
  reader.prepare()
}

/** Turns a page into text without keeping anybody else waiting, however it is made. */
export async function readPage(page: Page, signal: AbortSignal | undefined): Promise<string> {
  const limit = AbortSignal.timeout(MAX_READING_MS)
  try {
    return (await reader.run(page, AbortSignal.any(signal ? [signal, limit] : [limit]))) as string
  } catch (error) {
    if (!limit.aborted) throw error
    throw new Error(`The page could not be turned into text within ${MAX_READING_MS / 1000} seconds.`, { cause: error })
  }
}
