// A program of its own: the thread that turns pages into text. A page may keep it busy for as long as it likes.
import { parentPort } from 'node:worker_threads'
import { htmlToText } from './htmlToText.ts'
import { pickPassages } from './pickPassages.ts'

export interface Page {
  /** Where it was found in the end. */
  address: string
  contentType: string
  body: Uint8Array
  /** What the agent wants to know of it. */
  prompt: string
}

/** About 10,000 tokens. */
const MAX_TEXT_CHARS = 40_000

parentPort?.on('message', ({ address, contentType, body, prompt }: Page) => {
  const content = decode(body, contentType)
  const text = /html/i.test(contentType) ? htmlToText(content, address) : content
  // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
  parentPort?.postMessage(pickPassages(text, prompt, MAX_TEXT_CHARS))
})

function decode(body: Uint8Array, contentType: string): string {
  const beginning = Buffer.from(body.subarray(0, 1024)).toString('latin1')
  const [, charset] = /charset=["']?([\w-]+)/i.exec(`${contentType} ${beginning}`) ?? []
  try {
    return new TextDecoder(charset).decode(body)
  } catch (error) {
    if (!(error instanceof RangeError)) throw error
    return new TextDecoder().decode(body)
  }
}
