/*
 * Checks that a document first asks for the beginning of a file alone, and reads the whole only
 * after its editor was shown. Fake timers step through the waits of FileDocument, while promises
 * run as usual.
 */
import type { FileReading } from '@loomdesk/ipc/areas/fs'
import { expect, test, vi } from 'vitest'
import { FileDocument } from './fileDocument.ts'
import type { ReadingOptions } from './fileSource.ts'

const reading = { truncated: false, binary: false, encoding: { name: 'utf-8', bom: false }, digest: 'first' } as const

test('the rest of a long text comes when its beginning is on the page', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const asked: (ReadingOptions | undefined)[] = []
  const document = new FileDocument({
    owner: 'session',
    path: 'long.txt',
    async read(how): Promise<FileReading> {
      asked.push(how)
      return how?.beginning ? { ...reading, content: 'one\n', isBeginning: true } : { ...reading, content: 'one\ntwo' }
    },
    readPicture: () => Promise.reject(new Error('It is a text.')),
    write: () => Promise.reject(new Error('Nobody saves it.')),
  })
  await new Promise<void>((resolve) => document.subscribe(resolve))
  // The mouse button that opens the file is still held.
  await vi.advanceTimersByTimeAsync(200)
  // 200 ms are less than the 500 ms that the document waits for an editor nobody has shown, so no
  // second reading has begun.
  expect(asked).toEqual([{ beginning: true }])

  const state = document.getState()
  if (state.kind === 'text') state.editor.show(globalThis.document.body)
  // Showing the editor ends that wait, and only the 50 ms for drawing are left.
  await vi.advanceTimersByTimeAsync(200)
  vi.useRealTimers()
  await document.withEditor((editor) => expect(editor.text.toString()).toBe('one\ntwo'))
  document.dispose()
})
