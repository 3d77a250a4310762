/*
 * Hands each operation on office files to a worker thread by its name and waits for the answer, at
 * most for a fixed time. The thread reports a failure as a text in its answer, which becomes an
 * error again here. All calls share one thread object, and what they pass has to be plain data
 * that can be sent between threads.
 */
import { locateProgram, SpareThread } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { NewSlide } from './createPresentation.ts'
import type { TextBlock } from './createWord.ts'
import type { NewSheet } from './createWorkbook.ts'
import type { OfficeAnswer, OfficeTask, OfficeWork } from './office.process.ts'

export type { SheetChange } from './changeWorkbook.ts'
export type { NewSlide } from './createPresentation.ts'
export type { TextBlock } from './createWord.ts'
export type { NewSheet } from './createWorkbook.ts'

const MAX_WORKING_MS = 60_000

const thread = new SpareThread(locateProgram('office', import.meta.url), { maxMemoryMb: 2048 })

/** Reads or changes an office file. No file holds up the application, however it is made. */
async function run<Name extends keyof OfficeWork>(name: Name, ...input: Parameters<OfficeWork[Name]>) {
  // The time begins to count here, before the task is handed over.
  const limit = AbortSignal.timeout(MAX_WORKING_MS)
  try {
    const answer = (await thread.run({ name, input } satisfies OfficeTask<Name>, limit)) as OfficeAnswer
    // Only the text of the error crosses from the thread, not its class or stack.
    if ('error' in answer) throw new Error(answer.error)
    return answer.result as Awaited<ReturnType<OfficeWork[Name]>>
  } catch (error) {
    // Failures before the time is up pass through as they are. Later ones are reported as a file
    // that took too long.
    if (!limit.aborted) throw error
    const seconds = MAX_WORKING_MS / 1000
    const message = `The file took more than ${seconds} seconds.`
    throw localizedError(message, 'documentFailures.office.tooSlow', { seconds }, error)
  }
}

export const office = {
  createPresentation: (title: string, slides: readonly NewSlide[]) => run('createPresentation', title, slides),
  createWord: (title: string, blocks: readonly TextBlock[]) => run('createWord', title, blocks),
  createWorkbook: (title: string, sheets: readonly NewSheet[]) => run('createWorkbook', title, sheets),
  readWorkbook: (bytes: Uint8Array) => run('readWorkbook', bytes),
  // Takes its parameters from the function in the thread, so the two cannot drift apart.
  changeWorkbook: (...input: Parameters<OfficeWork['changeWorkbook']>) => run('changeWorkbook', ...input),
  readWord: (bytes: Uint8Array) => run('readWord', bytes),
  readWordAsHtml: (bytes: Uint8Array, title: string) => run('readWordAsHtml', bytes, title),
}
