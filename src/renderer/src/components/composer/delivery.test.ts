/*
 * Plays a closed and a reopened page, to check that only the unanswered prompt returns to the
 * draft.
 */
import { expect, test, vi } from 'vitest'

/** What a page that was opened anew finds. */
async function openPage() {
  // Fresh modules lose the prompts held in memory, while the browser's storage stays.
  vi.resetModules()
  const [delivery, drafts] = await Promise.all([import('./delivery.ts'), import('./sessionDrafts.ts')])
  return { ...delivery, ...drafts }
}

test('a page that is closed before the answer finds the message in the composer again', async () => {
  const closed = await openPage()
  void closed.deliverPrompt('s', { text: 'under way', images: [] }, () => new Promise(() => {}))
  await closed.deliverPrompt('s', { text: 'arrived', images: [] }, async () => {})
  closed.updateDraft('s', { text: 'next' })

  const opened = await openPage()
  opened.recoverPrompts('s')
  // The first call emptied the stored entry, so the text is not put in twice.
  opened.recoverPrompts('s')
  expect(opened.readDraft('s').text).toBe('under way\n\nnext')
})
