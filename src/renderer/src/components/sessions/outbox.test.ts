/*
 * Checks the outbox and the session drafts together over a faked bridge. The first test opens the
 * modules twice to act out a reload, so only what the first page stored can reach the second. The
 * second test lets sending fail twice and compares what the draft and the toasts show.
 */
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'

const session = { id: 's', title: 'Fix the login' }

/** What a page that was opened anew finds. */
async function openPage() {
  // Fresh modules start with empty maps and stores, while the browser's storage stays as it was.
  vi.resetModules()
  const [outbox, drafts] = await Promise.all([import('./outbox.ts'), import('./sessionDrafts.ts')])
  return { ...outbox, ...drafts }
}

test('a page that was reloaded before the answer sends the message again under its id, or gives it back', async () => {
  const ids: unknown[] = []
  const noAnswer = new Promise<never>(() => {})
  bridge.answer({
    'session:send': ({ text, images, clientMessageId }) => {
      if (text === 'arrived') return undefined
      // Messages with images are left out, so the list should hold one message's id twice.
      if (!images) ids.push(clientMessageId)
      return noAnswer
    },
  })
  const closed = await openPage()
  const send = (text: string, images: string[] = []) => closed.sendMessage(session, { text, images })
  void send('under way')
  void send('with a picture', ['data:image/png;base64,AA=='])
  await send('arrived')
  void closed.sendFirstMessage('new-session', { text: 'no session yet', images: [] }, () => noAnswer)
  closed.updateDraft('s', { text: 'next' })

  const opened = await openPage()
  // The second call for "s" finds the message already under way and returns, so it is not sent a
  // third time.
  for (const id of ['s', 's', 'new-session']) opened.resumeSending({ id, title: '' })
  expect(ids).toEqual([expect.any(String), ids[0]])
  // The message with a picture was stored without an id, so its text goes back before "next" and
  // the picture is gone.
  expect(opened.readDraft('s').text).toBe('with a picture\n\nnext')
  expect(opened.readDraft('new-session').text).toBe('no session yet')
})

test('a message that did not go out comes back, with the reason unless a person has stopped it', async () => {
  const reasons = ['Stopped. ⟦i18n:sessionRefusal.stopped⟧', 'The disk is full']
  bridge.answer({
    'session:send'() {
      throw new Error(reasons.shift())
    },
  })
  const { sendMessage, readDraft, clearSessionDraft } = await openPage()
  const { toastStore } = await import('../../store/toasts.ts')
  await sendMessage(session, { text: 'First', images: [] })
  // A refusal because someone stopped the message brings the text back, but leaves no reason and
  // no toast.
  expect(readDraft('s')).toMatchObject({ text: 'First', notSent: null })
  expect(toastStore.getState()).toEqual([])
  clearSessionDraft('s')
  await sendMessage(session, { text: 'Second', images: [] })
  expect(readDraft('s')).toMatchObject({ text: 'Second', notSent: 'The disk is full' })
  expect(toastStore.getState()).toMatchObject([{ description: 'Fix the login: The disk is full' }])
})
