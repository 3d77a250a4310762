// A program of its own: the thread that reads and changes office files. A large one keeps it busy for seconds.
import { parentPort } from 'node:worker_threads'
import { formatError } from '@loomdesk/engine-shared'
import { changeWorkbook } from './changeWorkbook.ts'
import { createPresentation } from './createPresentation.ts'
import { createWord } from './createWord.ts'
import { createWorkbook } from './createWorkbook.ts'
import { readWorkbook } from './readWorkbook.ts'
import { readWord, readWordAsHtml } from './wordDocument.ts'

const work = {
  changeWorkbook,
  createPresentation,
  createWord,
  createWorkbook,
  readWorkbook,
  readWord,
  readWordAsHtml,
}

export type OfficeWork = typeof work

export interface OfficeTask<Name extends keyof OfficeWork = keyof OfficeWork> {
  name: Name
  input: Parameters<OfficeWork[Name]>
}

export type OfficeAnswer = { result: unknown } | { error: string }

parentPort?.on('message', async ({ name, input }: OfficeTask) => {
  const answer: OfficeAnswer = await (work[name] as (...given: unknown[]) => Promise<unknown>)(...input).then(
    (result) => ({ result }),
    (error: unknown) => ({ error: formatError(error) }),
  )
  // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
  parentPort?.postMessage(answer)
})
