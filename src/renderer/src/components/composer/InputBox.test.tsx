/*
 * Tests the composer of a session from the outside: text is typed into the rendered `InputBox`,
 * and the bridge stands in for the main process. `beforeEach` gives answers that suffice for plain
 * sending, and a test replaces single channels where it needs a failure or a delay. Events of the
 * engine are played through `tell` and `tellStatus`. What counts is what arrived in `sent`, what
 * the draft of the session holds and what can be seen. Promises made with `withResolvers` keep a
 * call open until the test settles it.
 */
import type { AttachmentRef, CoreSessionEvent, PendingPrompt, SessionStatus } from '@loomdesk/engine-shared/browser'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { contribute, type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { moveToSessionComposer, readDraft, updateDraft } from '../sessions/sessionDrafts.ts'
import { InputBox, type InputBoxProps } from './index.ts'

/** Text, images and delivery of what has reached the main process. */
let sent: unknown[][]
/**
 * Counts on through the whole file and is never set back, otherwise two tests would share a draft.
 */
let lastId = 0
/** Drafts and histories live as long as the page, so each test has a session of its own. */
let sessionId: string

beforeEach(() => {
  sent = []
  sessionId = `session-${++lastId}`
  bridge.answer({
    'session:list': () => [sessionOf(sessionId)],
    'provider:allModelOptions': [],
    'session:send': ({ text, images, delivery }) => void sent.push([text, images, delivery]),
  })
})

/**
 * Renders the box and returns a function that changes some properties of the same tree. Properties
 * given later win over the first ones, so `update({ sessionId })` moves the box to another session
 * without mounting the providers anew.
 */
function show(props: Partial<InputBoxProps> = {}) {
  const view = (more: Partial<InputBoxProps>) => (
    <AppStoreProvider>
      <WorkbenchContext value={{} as Workbench}>
        <InputBox sessionId={sessionId} onClear={() => {}} {...props} {...more} />
      </WorkbenchContext>
    </AppStoreProvider>
  )
  const { rerender } = render(view({}))
  return (more: Partial<InputBoxProps>) => rerender(view(more))
}

/**
 * Wrapped in `act`, so that the effects of the event are on the screen when the next line runs.
 */
const tell = (payload: CoreSessionEvent) => act(() => bridge.play({ kind: 'session-event', sessionId, payload }))
const tellStatus = (status: SessionStatus) => tell({ type: 'status', payload: { sessionId, status } })

/**
 * Looked up afresh each time, since a change of session replaces the text field.
 */
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' })
const write = (keys: string) => userEvent.type(field(), keys)

test('Enter gives a message to the running turn, with Control it waits, and the button leaves it open', async () => {
  show()
  // The second Enter meets an empty field and must send nothing.
  await write('hello agent{Enter}{Enter}')
  await write('later{Control>}{Enter}{/Control}')
  await write('two{Shift>}{Enter}{/Shift}lines')
  await userEvent.click(screen.getByRole('button', { name: 'Send' }))
  // Blanks alone are no message either, so three entries are all that is expected.
  await write('  {Enter}')
  expect(sent).toEqual([
    ['hello agent', undefined, 'steer'],
    ['later', undefined, 'queue'],
    ['two\nlines', undefined, undefined],
  ])
  expect(field().value.trim()).toBe('')
})

test('a failed message goes back before what was written meanwhile, to the session it came from', async () => {
  const answer = Promise.withResolvers<void>()
  bridge.answer({ 'session:send': () => answer.promise })
  moveToSessionComposer(sessionId, 'first', { images: ['data:image/png;base64,AA=='] })
  const update = show()
  // The first message is still under way when the second is typed, as its answer is held back.
  await write('{Enter}second')
  update({ sessionId: `${sessionId}-other` })
  await write('elsewhere')

  // The failure arrives while another session is shown. It must leave that field alone and change
  // only the draft it came from.
  await act(async () => answer.reject(new Error('offline')))
  expect(field().value).toBe('elsewhere')
  const images = ['data:image/png;base64,AA==']
  expect(readDraft(sessionId)).toMatchObject({ text: 'first\n\nsecond', images, notSent: 'offline' })

  // Who comes back writes on at once, where the text ended.
  update({ sessionId })
  // Types into whatever has the focus, without clicking the field first. The mark lands at the end
  // only if both focus and caret were put there.
  await userEvent.keyboard('!')
  expect(field().value).toBe('first\n\nsecond!')
})

test('a turn can be stopped while a message is being written, and nothing is sent by that', async () => {
  const stopped: string[] = []
  bridge.answer({ 'session:stop': ({ sessionId }) => void stopped.push(sessionId) })
  show()
  await write('begin')
  tellStatus('running')
  // The first click empties the field during a running turn. The second must not be taken for a
  // stop, even if another button has come to that place.
  await userEvent.dblClick(screen.getByRole('button', { name: 'Send' }))
  expect([sent.length, stopped]).toEqual([1, []])

  // The engine forgets what waits behind a stopped turn.
  const image = 'data:image/png;base64,AAAA'
  const prompts: PendingPrompt[] = [
    { id: 'q1', prompt: 'then this', delivery: 'queue' },
    { id: 'q2', prompt: 'just delivered', delivery: 'queue' },
    { id: 'q3', prompt: 'and that', images: [image], delivery: 'queue' },
  ]
  bridge.answer({
    'session:queueDelete': ({ promptId }) => {
      // `q2` plays a message that was delivered just before it could be withdrawn, so nothing is
      // returned for it.
      const removed = prompts.find(({ id }) => id === promptId && id !== 'q2')
      // Once a stop has been recorded, nothing can be withdrawn any more. The expected draft is
      // therefore reached only if the queue is emptied before the stop.
      return { queue: [], removed: (stopped.length === 0 && removed) || null }
    },
  })
  const end = Promise.withResolvers<void>()
  // Records the call at once but stays open until `end` is resolved, so the turn is still being
  // stopped when the button is clicked again.
  bridge.answer({ 'session:stop': ({ sessionId }) => (stopped.push(sessionId), end.promise) })
  tell({ type: 'pending_prompts', payload: { sessionId, prompts } })
  await write('half a')
  await userEvent.dblClick(screen.getByRole('button', { name: 'Stop' }))
  await waitFor(() => expect(stopped).toEqual([sessionId]))
  // The person's own text stays in front, the withdrawn messages follow in their order, and the
  // image of `q3` comes along.
  expect(readDraft(sessionId)).toMatchObject({ text: 'half a\n\nthen this\n\nand that', images: [image] })
  await userEvent.click(screen.getByRole('button', { name: 'Stop' }))
  tellStatus('idle')
  await act(async () => end.resolve())
  await userEvent.dblClick(screen.getByRole('button', { name: 'Send' }))
  // Two sent are `begin` and the rescued draft; one stop in spite of three clicks.
  expect([sent.length, stopped.length]).toEqual([2, 1])
})

test('whoever stops the summing up of a conversation is not told that it failed', async () => {
  const compaction = Promise.withResolvers<never>()
  // Stopping makes the open compaction reject, which is the error that has to stay hidden.
  bridge.answer({
    'session:compact': () => compaction.promise,
    'session:stop': () => compaction.reject(new Error('The session was stopped.')),
  })
  show()
  await write('/compact{Enter}')
  const metadata = { kind: 'compaction-started' }
  const event = { type: 'notice', noticeType: 'status', message: 'compaction-started', metadata } as const
  // The turn itself is not running here, so the stop button appears through this notice alone.
  tell({ type: 'agent_event', payload: { sessionId, event } })
  await userEvent.click(screen.getByRole('button', { name: 'Stop' }))
  // Lets the rejection go through first. Without it the check for a missing text could pass too
  // early.
  await act(async () => {})
  expect(screen.queryByText('The session was stopped.')).toBeNull()
})

test('what is typed behind a command that takes it never reaches the agent at work', async () => {
  const asked: string[] = []
  contribute('aside', {
    slashCommands: {
      aside: { description: 'composer.commands.aside', takesText: true, run: (_, id, text) => asked.push(id, text) },
    },
  })
  show()
  // Shift and Enter add a line to the text of the command; the plain Enter then runs it with both
  // lines.
  await write('/aside What is{Shift>}{Enter}{/Shift}this?{Enter}')
  // `/clear` takes no text, so with words behind it the line is an ordinary message.
  await write('/clear the table{Enter}')
  expect(asked).toEqual([sessionId, 'What is\nthis?'])
  expect(sent.map(([text]) => text)).toEqual(['/clear the table'])
})

test('what is written while the agent asks is its answer, where any answer counts', async () => {
  const answers: string[] = []
  bridge.answer({
    'question:resolve': ({ questionId, answer }) => {
      // Answers as the engine would for a question that is no longer open.
      if (questionId === 'gone') throw new Error('Unknown or already-resolved questionId: gone')
      answers.push(`${questionId}: ${answer}`)
    },
  })
  show()
  const question = { question: 'Which release?', options: ['2.4', '2.5'] }
  const ask = (questionId: string, allowFreeText: boolean) => {
    const payload = { ...question, sessionId, questionId, allowFreeText }
    act(() => bridge.play({ kind: 'question-asked', sessionId, payload }))
  }
  tellStatus('running')
  // The first question accepts options only, so the typed text has to pass it over and belong to
  // `q2`.
  ask('q1', false)
  ask('q2', true)
  expect(screen.getByRole('textbox', { description: 'Your answer to “Which release?”' })).toBe(field())
  // An answer is text only, so an image in the draft changes the hint until it is taken away
  // again.
  act(() => updateDraft(sessionId, { images: ['data:image/png;base64,AAAA'] }))
  expect(screen.getByRole('textbox', { description: 'Take images and files away to answer “Which release?”' })).toBe(
    field(),
  )
  act(() => updateDraft(sessionId, { images: [] }))
  // Queued on purpose, this goes out as a message although `q2` waits for an answer.
  await write('later{Control>}{Enter}{/Control}')
  await write('neither{Enter}')
  await waitFor(() => expect(answers).toEqual(['q2: neither']))

  // The last question takes no text as an answer, only one of its options.
  expect(screen.getByRole('textbox', { description: /after your answer above/ })).toBe(field())
  // With `q2` answered only `q1` is left, so the text goes to the agent as a message.
  await write('hurry{Enter}')
  await waitFor(() => expect(sent.map(([text]) => text)).toEqual(['later', 'hurry']))

  // The refused answer returns to the draft, with a readable reason in place of the raw error.
  ask('gone', true)
  await write('too late{Enter}')
  await waitFor(() =>
    expect(readDraft(sessionId)).toMatchObject({
      text: 'too late',
      notSent: 'The agent no longer waits for this answer.',
    }),
  )
})

test('earlier messages lie over the draft, which is never lost', async () => {
  show()
  // `build` is sent twice but takes one place in the history, the latest. Going up therefore gives
  // `build`, then `lint`.
  for (const text of ['build', 'lint', 'build']) await write(`${text}{Enter}`)
  await write('a draft')
  const browse = async (keys: string) => {
    await userEvent.keyboard(keys)
    return field().value
  }
  // The caret is put at the very start before browsing up from the draft.
  field().setSelectionRange(0, 0)
  expect(await browse('{ArrowUp}')).toBe('build')
  // `lint` is the oldest entry, so the extra step stays there.
  expect(await browse('{ArrowUp}{ArrowUp}')).toBe('lint')
  expect(readDraft(sessionId).text).toBe('a draft')
  expect(await browse('{ArrowDown}{ArrowDown}')).toBe('a draft')

  field().setSelectionRange(0, 0)
  expect(await browse('{ArrowUp}{ArrowUp} all{Enter}')).toBe('')
  expect(sent.at(-1)?.[0]).toBe('lint all')
  // After `lint all` was sent the field is empty. The draft that lay beneath it is found two steps
  // up.
  expect(await browse('{ArrowUp}{ArrowUp}')).toBe('a draft')
})

test('commands act instead of being sent, and only when nothing else is written', async () => {
  const cleared: unknown[] = []
  show({ onClear: (folder) => cleared.push(folder) })
  await write('/clear now{Enter}')
  await write('/unknown{Enter}')
  expect(sent.map(([text]) => text)).toEqual(['/clear now', '/unknown'])

  // Blanks around a command do not matter, and `/cl` is completed by the menu, so both lines
  // clear. The callback receives the session's folder.
  await write('  /clear  {Enter}')
  await write('/cl{Enter}')
  expect(cleared).toEqual(['/work', '/work'])
  // Two steps down from the first entry lead to the help, which opens without sending anything.
  await write('/{ArrowDown}{ArrowDown}{Enter}')
  await screen.findByRole('dialog', { name: 'Commands and shortcuts' })
  await userEvent.keyboard('{Escape}')
  expect([field().value, sent.length]).toEqual(['', 2])
})

test('skills are offered behind the slash, unless they are off, and take what is written after them', async () => {
  // `report` fits the typed letters too. Were it offered, the arrow key could land on it.
  bridge.answer({
    'skill:list': [
      { id: 'review', description: 'Reads changes' },
      { id: 'report', disabled: true },
    ],
  })
  show()
  await write('/re')
  await screen.findByRole('option', { name: '/review Reads changes' })
  await userEvent.keyboard('{ArrowDown}{Enter}')
  // Choosing a skill only fills in its name and a space, and the message leaves with the next
  // Enter.
  expect(field().value).toBe('/review ')
  await userEvent.keyboard('the cart{Enter}')
  expect(sent.at(-1)?.[0]).toBe('/review the cart')
})

test('files are found while their name is written, and put where the caret is', async () => {
  bridge.answer({
    'fs:glob': ({ query }) => ['src/redirect.ts', 'test/redirect.test.ts'].filter((path) => path.includes(query)),
  })
  show()
  await write('See  for details')
  // Position 4 lies between the two blanks after `See`.
  field().setSelectionRange(4, 4)
  await userEvent.keyboard('@redir')
  await screen.findAllByRole('option')
  await userEvent.keyboard('{ArrowDown}{Enter}')
  // The path brings a blank of its own, hence two before `for`.
  expect(field().value).toBe('See @test/redirect.test.ts  for details')

  // An open quote lets the search go on past a blank. The chosen path contains one as well and is
  // therefore written in quotes.
  bridge.answer({ 'fs:glob': ({ query }) => (query === 'docs/release n' ? ['docs/2.4/release notes.md'] : []) })
  await userEvent.keyboard('@"docs/release n')
  await screen.findByRole('option')
  await userEvent.keyboard('{Enter}')
  expect(field().value).toBe('See @test/redirect.test.ts @"docs/2.4/release notes.md"  for details')

  bridge.answer({ 'fs:glob': ['src/redirect.ts'] })
  await userEvent.keyboard('@src')
  await screen.findByRole('option')
  // Escape closes the list, so that Enter sends the message instead of choosing a file.
  await userEvent.keyboard('{Escape}{Enter}')
  await waitFor(() => expect(sent).toHaveLength(1))
})

test('a change of the settings shows at once, and is taken back with a reason when it is refused', async () => {
  const answer = Promise.withResolvers<void>()
  bridge.answer({ 'session:setMode': () => answer.promise })
  show()
  await userEvent.click(await screen.findByRole('button', { name: 'Mode: Ask first' }))
  await userEvent.click(screen.getByText('Plan'))
  // The answer is still open here, so the new mode is shown before the main process has agreed.
  await screen.findByRole('button', { name: 'Mode: Plan' })

  await act(async () => answer.reject(new Error('The session is archived.')))
  expect(screen.getByRole('button', { name: 'Mode: Ask first' })).toBeTruthy()
  expect(screen.getByRole('alert').textContent).toBe('The session is archived.')
  await write('{Escape}')
  expect(screen.queryByRole('alert')).toBeNull()
  // Escape only hides the alert; it can be called up again from here.
  await userEvent.click(screen.getByRole('button', { name: 'View alerts' }))
  expect(screen.getByRole('alert')).toBeTruthy()
})

test('a dropped file goes with the message, which waits for it and comes back with it when it fails', async () => {
  const stored = Promise.withResolvers<void>()
  const attachment: AttachmentRef = {
    attachmentId: 'att_0123456789',
    deviceId: 'phone',
    sessionId,
    name: 'server.log',
    mimeType: 'text/plain',
    sizeBytes: 1,
    checksum: 'a',
    redactionState: 'not-needed',
    lifecycle: 'temporary',
  }
  bridge.answer({
    'attachment:stage': () => stored.promise.then(() => attachment),
    'attachment:promote': ({ deviceId }) => [{ ...attachment, deviceId, lifecycle: 'promoted' }],
    'session:send': () => {
      // Fails once and puts a working answer in its own place, so the second attempt succeeds.
      bridge.answer({ 'session:send': ({ attachments }) => void sent.push([attachments]) })
      throw new Error('offline')
    },
  })
  show()
  const dropped = new File(['x'], 'server.log', { type: 'text/plain' })
  // Dropped on the window, not on the text field.
  fireEvent.drop(window, { dataTransfer: { types: ['Files'], files: [dropped] } })
  await screen.findByRole('progressbar', { name: 'Attaching server.log' })
  await write('Read it{Enter}')
  // Enter during the upload sends nothing and keeps the text.
  expect(field().value).toBe('Read it')
  await act(async () => stored.resolve())
  await screen.findByRole('button', { name: 'Remove server.log' })
  await write('{Enter}')
  // The draft gets back the attachment as it was staged, still `temporary`, although the promoted
  // one differs.
  await waitFor(() => expect(readDraft(sessionId)).toMatchObject({ notSent: 'offline', attachments: [attachment] }))
  await write('{Enter}')
  const { attachmentId, deviceId, checksum } = attachment
  // Only the four fields that identify the file are sent along, without name or size.
  await waitFor(() => expect(sent).toEqual([[[{ attachmentId, deviceId, sessionId, checksum }]]]))
  expect(readDraft(sessionId).attachments).toEqual([])
})

test('a pasted drawing goes with the message as the text that it is to models', async () => {
  // Never settles, so the progress bar stays for as long as the test looks for it. It shows that
  // the SVG is staged as a file.
  bridge.answer({ 'attachment:stage': () => new Promise(() => {}) })
  show()
  const files = [new File(['<svg/>'], 'logo.svg', { type: 'image/svg+xml' })]
  fireEvent.paste(field(), { clipboardData: { files, getData: () => '' } })
  expect(await screen.findByRole('progressbar', { name: 'Attaching logo.svg' })).toBeTruthy()
})
