/*
 * Draws whole conversations against a faked bridge and reads them the way a person or a screen
 * reader would, by role, name and text. The samples, keyed by session id, answer the requests for
 * the list and the snapshots; a test replaces single answers, shows a session, and then plays
 * events or clicks. An answer meant for the first reading has to be set before the session is
 * shown, while one set later applies to the requests that follow.
 */
import type { ContentBlock, ProviderMessage } from '@loomdesk/engine-shared/browser'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { VirtuosoMockContext } from 'react-virtuoso'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { useStore } from '../../store/index.ts'
import { sendMessage } from '../sessions/outbox.ts'
import { clearSessionDraft, readDraft } from '../sessions/sessionDrafts.ts'
import { AppStoreProvider, runOf } from '../sessions/index.ts'
import { toastStore } from '../../store/toasts.ts'
import './chat.contribution.ts'
import { chatActions } from './chatActions.ts'
import { chatSamples } from './chatSamples.fixture.ts'
import { ChatView } from './ChatView.tsx'

// Set again before each test, so that a snapshot or list which one test replaced does not reach
// the next.
beforeEach(() => {
  bridge.answer({
    'team:activeOrganization': { ok: true, activeOrganizationId: 'personal', organizations: [], permissions: [] },
    'session:list': Object.values(chatSamples).map(({ session }) => session),
    'session:snapshot': ({ sessionId }) => chatSamples[sessionId]!,
  })
})

/**
 * Goes straight to the outbox, because the view is drawn here without a composer. The title turns
 * up again in the notice of a message that could not be sent.
 */
const send = (id: string, text: string) => act(() => sendMessage({ id, title: 'Paste' }, { text, images: [] }))

/**
 * The test page has no layout, so the list is told its sizes: 2000 pixels at 40 a row leave room
 * for 50 rows. It waits for the first row, which means that a conversation without any cannot be
 * shown with this.
 */
async function show(sessionId: string) {
  render(
    <VirtuosoMockContext value={{ viewportHeight: 2000, itemHeight: 40 }}>
      <AppStoreProvider>
        <Menu />
        <ChatView sessionId={sessionId} />
      </AppStoreProvider>
    </VirtuosoMockContext>,
  )
  await screen.findAllByRole('article')
}

/**
 * Takes the place of the header's menu: a button for each action that the conversation has
 * published, named by the bare id, such as toggleSummary.
 */
function Menu() {
  const { available, run } = useStore(chatActions)
  return available.map((id) => (
    <button key={id} type="button" onClick={() => run(id)}>
      {id}
    </button>
  ))
}

/**
 * The cast switches off the type check of the payload, so its shape has to be kept right by hand.
 */
const tell = (sessionId: string, payload: object) =>
  act(async () => bridge.play({ kind: 'session-event', sessionId, payload } as never))

/**
 * Reads the hidden output at the end of the view. The name tells it from other elements with the
 * role of a status.
 */
const status = () => screen.getByRole('status', { name: 'Agent status' }).textContent

test('the agent’s progress is announced, and the conversation is not', async () => {
  await show('finished')
  expect(screen.getByRole('log').getAttribute('aria-live')).toBe('off')
  const sessionId = 'finished'
  const agent = (event: object) => tell(sessionId, { type: 'agent_event', payload: { sessionId, event } })

  // Sending succeeds from here on, which begins a turn. Nothing is known of its work yet, hence
  // the plain words that the agent has started.
  bridge.answer({ 'session:send': undefined })
  await send(sessionId, 'Go on')
  expect(status()).toBe('Agent started working')
  const question = { questionId: 'q', sessionId, question: 'Which?', options: ['a'], allowFreeText: false }
  await act(async () => bridge.play({ kind: 'question-asked', sessionId, payload: question }))
  expect(status()).toBe('Agent progress: Waiting for you')
  await act(async () => bridge.play({ kind: 'question-resolved', sessionId, payload: question }))
  // The command has two lines, and just the first, npm test, is expected in the status.
  const call = { contentType: 'tool', toolName: 'run_commands', toolCallId: 'x' }
  await agent({ type: 'content_start', ...call, input: { commands: ['npm test\nexit'] } })
  expect(status()).toBe('Agent progress: Running npm test')
  const { active, ...rest } = chatSamples[sessionId]!
  bridge.answer({ 'session:snapshot': { ...rest, active: { ...active, state: 'error' } } })
  await agent({ type: 'error', recoverable: false, iteration: 1, error: { name: 'Error', message: 'No credit left' } })
  await tell(sessionId, { type: 'status', payload: { sessionId, status: 'failed' } })
  expect(status()).toBe('Agent failed')
  expect(screen.getByText('No credit left')).toBeTruthy()

  // The ending is told of the last turn, so another one is begun before each further ending: idle
  // reads as finished, cancelled as stopped.
  await send(sessionId, 'Again')
  await tell(sessionId, { type: 'status', payload: { sessionId, status: 'idle' } })
  expect(status()).toBe('Agent finished')
  await send(sessionId, 'Never mind')
  await tell(sessionId, { type: 'status', payload: { sessionId, status: 'cancelled' } })
  expect(status()).toBe('Agent stopped')
})

test('a failed turn says why for as long as the conversation lasts, and offers the step that mends it', async () => {
  const user = userEvent.setup()
  const asked: unknown[] = []
  bridge.answer({
    'session:retry': (request) => {
      asked.push(request)
    },
  })
  await show('failed')
  expect(screen.getByText('Your credit with the provider is used up.')).toBeTruthy()
  // A name given as a string has to match as a whole, so the button that tries again without
  // images does not count here.
  expect(screen.queryByRole('button', { name: 'Try again' })).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Try again without images' }))

  // Takes the first conversation off the page. Otherwise both would stand there, and the queries
  // for a single button could find two.
  cleanup()
  await show('refused')
  await user.click(screen.getByRole('button', { name: 'Try again' }))
  expect(screen.getByRole('button', { name: 'Try again without images' })).toBeTruthy()
  expect(screen.getByText(/takes all of them out of this conversation for good/)).toBeTruthy()
  // Which button was pressed shows in withoutImages: true from the first conversation, false from
  // the second.
  expect(asked).toEqual([
    { sessionId: 'failed', withoutImages: true },
    { sessionId: 'refused', withoutImages: false },
  ])
})

test('whose plan is used up reads when it goes on, and nothing that says less', async () => {
  await show('usedUp')
  // The digit is asked for because the sentence has to carry an actual time, whose form depends on
  // the place where the test runs.
  expect(screen.getByText(/^Your plan is used up until .*\d/)).toBeTruthy()
  expect(screen.queryByText('The plan is used up for now.')).toBeNull()
})

test('a page that comes into the middle of a turn tells which tool runs', async () => {
  await show('approval')
  // Takes the approval p1 out of the run. With nothing left to wait for, the line has to name the
  // tool from the snapshot alone, since no event that starts a tool is played here.
  act(() => runOf('approval').answered('p1'))
  expect(status()).toBe('Agent progress: Running a command')
})

test('a patch is told by the files that it changes', async () => {
  // One call that touches two files, one updated and one added. This is why the line below says 2
  // files but 1 step.
  const patch = '*** Begin Patch\n*** Update File: src/cart.js\n@@\n-a\n+b\n*** Add File: b.js\n+c\n*** End Patch'
  const messages: ProviderMessage[] = [
    { role: 'user', content: 'Mend it' },
    { role: 'assistant', content: [{ type: 'tool_use', id: 'p1', name: 'apply_patch', input: { input: patch } }] },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'p1', name: 'apply_patch', content: 'Applied' }] },
  ]
  // The turns of the sample belong to its own messages, so they are emptied along with replacing
  // those.
  bridge.answer({ 'session:snapshot': { ...chatSamples['finished']!, messages, turns: [] } })
  await show('finished')
  await userEvent.click(screen.getByRole('button', { name: 'Edited 2 files 1 step' }))
  // Both files are named in the order of the patch, at the start of the button's name.
  expect(screen.getByRole('button', { name: /^src\/cart\.js, b\.js/ })).toBeTruthy()
})

test('a command shows its last lines while it runs', async () => {
  const user = userEvent.setup()
  const sessionId = 'command'
  await show(sessionId)
  await user.click(screen.getByRole('button', { name: 'Running a command 1 step' }))
  await user.click(screen.getByRole('button', { name: /^npm test/ }))
  const output = screen.getByRole('group', { name: 'npm test' })
  // This element is held and read again after the chunk, so the output has to change in place.
  // Were it drawn as a new element, the old text would still be found.
  expect(output.textContent).toBe('Still running')
  // The chunk belongs to the call c1. Its last line break is not shown: two lines come in and two
  // lines are expected, without an empty third.
  const payload = { sessionId, stream: 'stdout', toolCallId: 'c1', chunk: 'ok 1\nok 2\n', ts: 0 }
  await tell(sessionId, { type: 'chunk', payload })
  expect(output.textContent).toBe('ok 1\nok 2')
})

test('a thought that was opened in the agent’s work stays open when the turn ends', async () => {
  const user = userEvent.setup()
  const sessionId = 'approval'
  await show(sessionId)
  await user.click(screen.getByRole('button', { name: /Dropped text takes another way.*3 steps/ }))
  await user.click(screen.getByRole('button', { name: 'Thought for 3s' }))

  // Rebuilds what would be stored of the running turn, block by block and in the same order. The
  // rows within an activity are keyed by their place, so a changed order would give a row the
  // state of another.
  const { messages, active, ...rest } = chatSamples[sessionId]!
  const { turn, ...idle } = active
  const answer = turn!.blocks.map((block): ContentBlock => {
    if (block.kind === 'reasoning') return { type: 'thinking', thinking: block.text }
    if (block.kind === 'tool') return { type: 'tool_use', id: block.id, name: block.toolName, input: {} }
    return { type: 'text', text: 'text' in block ? block.text : '' }
  })
  const stored = [...messages, { role: 'assistant', content: answer } as const]
  // The snapshot now carries the reply among its messages and no turn any more. It has to be in
  // place before the status ends the turn.
  bridge.answer({ 'session:snapshot': { ...rest, messages: stored, active: { ...idle, approvals: [] } } })
  await tell(sessionId, { type: 'status', payload: { sessionId, status: 'idle' } })
  // The stored thought has no duration, so its name changes from the live one. Finding the new
  // name proves that the stored transcript has replaced the turn before the text is looked for.
  await screen.findByRole('button', { name: 'Thoughts' })
  expect(screen.getByText('Look for drop handlers.')).toBeTruthy()
})

test('a session says when its folder is gone, until it is back, and where its damaged parts are', async () => {
  const user = userEvent.setup()
  let isFolderGone = true
  const damagedPaths = ['/data/a.corrupt-0']
  // The answer is a function, so it reads isFolderGone anew with each request. Setting the
  // variable to false is enough for the next look to find the folder.
  bridge.answer({ 'session:snapshot': ({ sessionId }) => ({ ...chatSamples[sessionId]!, isFolderGone, damagedPaths }) })
  await show('code')
  const notice = screen.getByText(/^The folder .+ is no longer there/)
  isFolderGone = false
  await user.click(screen.getByRole('button', { name: 'Look again' }))
  // The damaged part is still reported after this: looking again takes away just the notice of the
  // folder.
  await waitFor(() => expect(notice.isConnected).toBe(false))
  expect(screen.getByText(/^Earlier parts of this conversation are damaged.+ \/data\/a\.corrupt-0\.$/)).toBeTruthy()
})

test('a conversation that is damaged as a whole does not pass for a new one', async () => {
  const empty = { ...chatSamples.finished!, messages: [], turns: [], notices: [], compactions: [] }
  bridge.answer({ 'session:snapshot': empty })
  // Drawn without the show helper, which waits for a row that an empty conversation does not have.
  const { rerender } = render(<ChatView sessionId="finished" />, { wrapper: AppStoreProvider })
  await screen.findByText('New session')
  bridge.answer({ 'session:snapshot': { ...empty, damagedPaths: ['/data/a.corrupt-0'] } })
  // The other session id makes the view begin anew and read the second snapshot, which is as empty
  // as the first but names a damaged file.
  rerender(<ChatView sessionId="code" />)
  await screen.findByText(/^Earlier parts of this conversation are damaged/)
  expect(screen.queryByText('New session')).toBeNull()
})

test('a session says that it has reached its spend limit, which keeps its agent silent', async () => {
  // With 2.1 spent of 2, the limit is passed. The button offers 4, and this number has to arrive
  // in the request.
  const sessions = Object.values(chatSamples).map(({ session }) => ({ ...session, spendLimitUsd: 2, spentUsd: 2.1 }))
  bridge.answer({ 'session:list': sessions })
  const limits: unknown[] = []
  // The void keeps the new length, which push returns, from becoming the answer of the request.
  bridge.answer({ 'session:setSpendLimit': ({ spendLimitUsd }) => void limits.push(spendLimitUsd) })
  await show('code')
  expect(await screen.findByText(/has reached its spending limit of \$2\. Raise the limit/)).toBeTruthy()
  await userEvent.setup().click(screen.getByRole('button', { name: /^Raise to \$4/ }))
  await waitFor(() => expect(limits).toEqual([4]))
})

test('a turn of another process is told as such, with what that has stored of it', async () => {
  const call: ContentBlock = { type: 'tool_use', id: 'c1', name: 'run_commands', input: { commands: ['ls'] } }
  const { messages, active, session, ...rest } = chatSamples['code']!
  // The session waits for an approval by its state alone. The test adds no request that could be
  // answered here, just the stored call c1 without a result.
  const waiting = { ...session, state: 'waiting_approval', pendingApproval: true } as const
  const stored: ProviderMessage[] = [...messages, { role: 'assistant', content: [call] }]
  bridge.answer({
    'session:list': [waiting],
    'session:snapshot': {
      ...rest,
      session: waiting,
      messages: stored,
      active: { ...active, state: 'waiting_approval' },
    },
  })
  await show('code')
  // One of the two is the hidden status output, which says the same as the visible line.
  expect(await screen.findAllByText('The agent waits for your answer in another LoomDesk that is open')).toHaveLength(2)
  // A call without a result could pass for one that was broken off, which would be wrong while
  // another process still works on it.
  expect(screen.queryByText(/stopped/)).toBeNull()
})

test('a message that was not sent is back in its draft, and its conversation and a notice say why', async () => {
  await show('code')
  bridge.answer({
    'session:send': () => {
      throw new Error('The provider is gone.')
    },
  })
  await send('code', 'Hi')
  // The words before the colon are the title that the send helper gives.
  expect(toastStore.getState().at(-1)?.description).toBe('Paste: The provider is gone.')
  expect(readDraft('code').text).toBe('Hi')
  // The message is in the draft again, so it must not stand in the conversation as well.
  expect(screen.queryByText('Hi')).toBeNull()
  expect(screen.getByText('The provider is gone.')).toBeTruthy()
  expect(screen.queryByText('The agent could not finish')).toBeNull()

  // The reason is kept with the draft, so clearing the draft takes the error row away too.
  act(() => clearSessionDraft('code'))
  expect(screen.queryByText('The provider is gone.')).toBeNull()
})

test('a waiting message goes back to the composer only when it was still waiting', async () => {
  const user = userEvent.setup()
  const image = 'data:image/png;base64,AAAA'
  await show('running')
  const prompt = 'Then update the changelog.'
  // Nothing was removed, which means that the message had already left the queue. Putting it into
  // the composer as well would invite sending it twice.
  bridge.answer({ 'session:queueDelete': { queue: [], removed: null } })
  await user.click(screen.getByRole('button', { name: 'Edit queued message' }))
  expect(readDraft('running').text).toBe('')
  // This time the queue hands the message over, and both its text and its image have to arrive in
  // the draft.
  bridge.answer({ 'session:queueDelete': { queue: [], removed: { id: 'q1', prompt, images: [image] } } })
  await user.click(screen.getByRole('button', { name: 'Remove from queue' }))
  await waitFor(() => expect(readDraft('running')).toMatchObject({ text: prompt, images: [image] }))
})

test('waiting messages change their order by keyboard and by mouse, and internal ones are not shown', async () => {
  const orders: string[][] = []
  bridge.answer({
    'session:queueReorder': ({ order }) => {
      orders.push(order)
      return []
    },
  })
  await show('questions')
  // The wording marks the prompt as one that no person wrote. It stays in the queue, and its row
  // is left out.
  const internal = 'A background job has completed (event background-job:7). Review this result:\nok'
  const prompts = [
    { id: 'i', prompt: internal },
    { id: 'a', prompt: 'First' },
    { id: 'b', prompt: 'Second' },
  ]
  await tell('questions', { type: 'pending_prompts', payload: { sessionId: 'questions', prompts } })
  const handles = screen.getAllByRole('button', { name: 'Drag to change the order' })
  // Three messages wait, but two handles are there, because the internal one has no row.
  expect(handles).toHaveLength(2)
  await act(async () => fireEvent.keyDown(handles[1]!, { key: 'ArrowUp' }))

  const [first] = screen.getAllByRole('listitem').filter((item) => item.textContent === 'First')
  // Dropped on itself, a message stays. The other one takes its place.
  for (const id of ['a', 'b']) {
    // The faked transfer returns the id whatever format is asked for. Dropping a on itself asks
    // for nothing; dropping b on a asks for the new order.
    await act(async () => fireEvent.drop(first!, { dataTransfer: { getData: () => id } }))
  }
  // The hidden message keeps its first place in the order that is sent. Two equal orders are
  // expected, one from the key and one from the mouse.
  const moved = ['i', 'b', 'a']
  expect(orders).toEqual([moved, moved])
})

test('finished work names the files that it changed, and a name opens the change', async () => {
  const user = userEvent.setup()
  await show('finished')
  // The query throws when the button is missing, so it is a check without an expect: one changed
  // file, one command, four steps in all.
  screen.getByRole('button', { name: 'src/editor/paste.ts +1 −1 · 1 command · 4 steps' })
  // The shorter name matches as a whole, so the click lands on the file itself and not on the line
  // that sums up the work.
  await user.click(screen.getByRole('button', { name: 'src/editor/paste.ts +1 −1' }))
  expect(screen.getByLabelText('src/editor/paste.ts').textContent).toContain("text.replaceAll('\\r\\n', '\\n')")
})

// The keys are the ids of the calls, and e is the one that fails. Next to a command that worked,
// the failed edit is counted as a step but not named; alone, it is named as failed. The texts run
// together because their parts are separate elements.
test.for([
  [{ e: 'editor', c: 'run_commands' }, 'Ran a command2 steps'],
  [{ e: 'editor' }, 'a.tsfailed · 1 step'],
] as const)('an edit that failed is not told as done: %o', async ([calls, line]) => {
  const messages: ProviderMessage[] = [
    { role: 'user', content: 'Edit' },
    {
      role: 'assistant',
      content: Object.entries(calls).map(([id, name]) => ({ type: 'tool_use', id, name, input: { path: 'a.ts' } })),
    },
    {
      role: 'user',
      content: Object.keys(calls).map((id) => ({
        type: 'tool_result',
        tool_use_id: id,
        content: [{ query: id, success: id !== 'e', result: '' }],
      })),
    },
  ]
  bridge.answer({ 'session:snapshot': { ...chatSamples['finished']!, messages } })
  await show('finished')
  expect(screen.getByRole('button', { name: /\d steps?$/ }).textContent).toBe(line)
})

test('the header’s menu opens a summary of the conversation on screen', async () => {
  const user = userEvent.setup()
  await show('finished')
  await user.click(screen.getByRole('button', { name: 'toggleSummary' }))
  expect(screen.getByText('Messages: 1 · Replies: 3 · Tool calls: 4 · Errors: 1')).toBeTruthy()
})

test('the last whole reply goes to the project of the conversation, which says so, or why not', async () => {
  const { session } = chatSamples['finished']!
  const sent: unknown[] = []
  bridge.answer({
    'session:list': [{ ...session, projectId: 'p' }],
    'project:contribute': (contribution) => {
      sent.push(contribution)
      // The first request succeeds and the second fails, so one button gives both outcomes in
      // turn.
      return sent.length > 1 ? { ok: false, error: 'offline' } : { ok: true, contributions: [] }
    },
  })
  const user = userEvent.setup()
  await show('finished')
  const replies = screen.getAllByRole('article')
  // The action is published just for a session with a project, which is known once the list has
  // been read, so it has to be waited for.
  const append = await screen.findByRole('button', { name: 'appendToProject' })
  await user.click(append)
  await waitFor(() => expect(toastStore.getState().at(-1)?.title).toBe('Appended to the project'))
  expect(sent).toEqual([{ projectId: 'p', text: expect.any(String) }])
  // What is sent is markdown and what is drawn is not, so just the first 20 characters are
  // compared, with the last row.
  expect(replies.at(-1)!.textContent).toContain((sent[0] as { text: string }).text.slice(0, 20))
  await user.click(append)
  await waitFor(() => expect(toastStore.getState().at(-1)?.description).toBe('The account service cannot be reached.'))
})

test('a failure of the account service is told, but not that there is no network', async () => {
  // Read anew with each request, so that the second reading can fail for another reason than the
  // first.
  let error: 'offline' | 'server_error' = 'offline'
  bridge.answer({ 'team:activeOrganization': () => ({ ok: false, error, permissions: [] }) })
  await show('finished')
  expect(screen.queryByRole('alert')).toBeNull()
  error = 'server_error'
  // Coming online makes the account be asked for again, now with a failure that has to be told.
  await act(async () => void window.dispatchEvent(new Event('online')))
  expect(await screen.findByRole('alert')).toBeTruthy()
})
