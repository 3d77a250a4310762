/*
 * Drives the checkpoint list through the settings card and through the dialog, with a bridge that
 * gives the answers each test sets. The first test finishes a cut-off undo, undoes, meets a
 * blocked undo and puts files back. Its steps build on each other, since the handlers append to
 * one log and later checks skip the entries of earlier steps. The second test follows the keyboard
 * focus after a mere close and after a choice.
 */
import {
  type AttachmentRef,
  type ContentBlock,
  formatAttachmentContext,
  type ProviderMessage,
} from '@loomdesk/engine-shared/browser'
import type { RewindReport } from '@loomdesk/ipc/areas/checkpoint'
import { render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { COMPOSER_FOCUS_EVENT, readDraft } from '../sessions/sessionDrafts.ts'
import { sessionOf, snapshotOf } from '../sessions/sessions.fixture.ts'
import { Opener } from '../ui/Opener.fixture.tsx'
import { CheckpointsSection } from './CheckpointsSection.tsx'
import { UndoDialog } from './UndoDialog.tsx'

/**
 * 411 characters, far more than the “Say hello” of the checkpoint, so a draft with this whole text
 * can't have been filled from the checkpoint's short form.
 */
const message = `Say hello. ${'Kindly. '.repeat(50)}`
const picture = 'data:image/png;base64,AAAA'
const notes: AttachmentRef = {
  attachmentId: 'att_0123456789',
  deviceId: 'd1',
  sessionId: 'greeter',
  name: 'notes.txt',
  mimeType: 'text/plain',
  sizeBytes: 3,
  checksum: '',
  redactionState: 'not-needed',
  lifecycle: 'promoted',
}
/**
 * The attachment is part of the text block here, while the draft has to get text and attachment
 * back as separate things.
 */
const sent: ContentBlock[] = [
  { type: 'text', text: message + formatAttachmentContext([notes]) },
  { type: 'image', mediaType: 'image/png', data: 'AAAA' },
]
/** The last four go. */
const conversation: ProviderMessage[] = [
  { role: 'user', content: 'Earlier' },
  { role: 'user', content: sent },
  { role: 'assistant', content: 'Hello' },
  { role: 'user', content: 'And now?' },
  { role: 'assistant', content: 'Bye' },
]

/**
 * A string has to match the whole accessible name, a pattern may match just its start. The search
 * waits for the button, but fails when two match, so the tests list a single checkpoint.
 */
const click = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }))

test('a person reads what goes before it goes, and why it cannot', async () => {
  // The handlers read this variable when they are called, so assigning a new report changes what
  // the next dialog shows.
  let report: RewindReport = { messagesRemoved: 4, filesRestored: ['a.txt', 'b.txt'], blockedReasons: [] }
  let isPending = true
  // Calls to the bridge and the closing of the view go into the same list, which makes their order
  // checkable.
  const done: unknown[] = []
  bridge.answer({
    'session:list': [sessionOf('greeter')],
    'checkpoint:list': [{ runCount: 0, ref: 'r', createdAt: 0, nextMessage: 'Say hello' }],
    'checkpoint:restore': ({ checkpointRunCount }) => void done.push(['restore', checkpointRunCount]),
    'rewind:pendingCheck': () => (isPending ? { pending: true, startedAt: 0 } : { pending: false }),
    'rewind:resolvePending': ({ action }) => {
      done.push(action)
      isPending = false
      return null
    },
    'rewind:preview': () => report,
    'rewind:apply': ({ checkpointRunCount }) => {
      done.push(['undo', checkpointRunCount])
      return report
    },
    'session:snapshot': { ...snapshotOf(sessionOf('greeter')), messages: conversation },
    'attachment:promote': ({ attachmentIds }) => attachmentIds.map((attachmentId) => ({ ...notes, attachmentId })),
  })
  render(
    <WorkbenchContext value={{ closeView: () => done.push('conversation') } as Partial<Workbench> as Workbench}>
      <AppStoreProvider>
        <CheckpointsSection />
      </AppStoreProvider>
    </WorkbenchContext>,
  )

  await click('Finish it')
  // The button goes once the check answers that nothing is pending, which it does after
  // `resolvePending` has run.
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Finish it' })).toBeNull())
  await click(/^Files and conversation/)
  expect((await screen.findByRole('dialog')).textContent).toMatch(/“Say hello” and all after it.*2 files.*a\.txtb\.txt/)
  await click('Cancel')
  // Both entries come from “Finish it”. Cancel has added none, neither an undo nor a closed view.
  expect(done).toEqual(['resume', 'conversation'])
  await click(/^Files and conversation/)
  await click('Undo')
  await waitFor(() => expect(done.slice(2)).toEqual([['undo', 0], 'conversation']))
  // The first of the four removed messages returns to the draft: its text without the attachment
  // context, its image block as a data URL, and the file as an attachment.
  expect(readDraft('greeter')).toMatchObject({ text: message, images: [picture], attachments: [notes] })

  const ignoredFiles = { restored: ['.env'], kept: ['.env.test'] }
  report = { ...report, ignoredFiles, filesTooLarge: ['data.db', 'model.bin'] }
  await click(/^Files and conversation/)
  const { textContent } = await screen.findByRole('dialog')
  // Two restored files and one restored ignored file make 3. `textContent` puts nothing between
  // list entries, so `.enva.txt` means that `.env` comes directly before `a.txt`.
  expect(textContent).toMatch(
    /3 files.*are: \.env\.test\..*are: data\.db, model\.bin\..*git ignores stays.*\.enva\.txt/,
  )
  await click('Cancel')

  // A blocked reason stops the undo with an alert, but “Files only” still opens its dialog with
  // the same report.
  report = { ...report, blockedReasons: ['workspace_dirty'] }
  await click(/^Files and conversation/)
  expect((await screen.findByRole('alert')).textContent).toContain('Files have changed')
  await click(/^Files only/)
  expect((await screen.findByRole('dialog')).textContent).toContain('a.txt')
  await click('Put back')
  // Four entries precede these: two from finishing, two from the undo. The blocked attempt has
  // added nothing.
  await waitFor(() => expect(done.slice(4)).toEqual([['restore', 0], 'conversation']))
})

test('whoever has gone back writes on, and whoever has not is where they were', async () => {
  bridge.answer({
    'session:list': [sessionOf('greeter')],
    'checkpoint:list': [{ runCount: 0, ref: 'r', createdAt: 0, nextMessage: 'Say hello' }],
    'checkpoint:restore': undefined,
    'rewind:pendingCheck': { pending: false },
    'rewind:preview': { messagesRemoved: 0, filesRestored: [], blockedReasons: [] },
  })
  render(
    <AppStoreProvider>
      <Opener name="Menu">{(onClose) => <UndoDialog sessionId="greeter" onClose={onClose} />}</Opener>
      <textarea />
    </AppStoreProvider>,
  )
  const composer = screen.getByRole('textbox')
  // Takes the composer's part in answering the event. With `once` the listener is gone after the
  // first event.
  window.addEventListener(COMPOSER_FOCUS_EVENT, () => composer.focus(), { once: true })
  await click('Menu')
  await click('Close')
  // Had the mere close sent the focus event, the listener would have moved the focus to the text
  // field instead.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Menu' })))
  await click('Menu')
  await click(/^Files only/)
  await click('Put back')
  await waitFor(() => expect(document.activeElement).toBe(composer))
})
