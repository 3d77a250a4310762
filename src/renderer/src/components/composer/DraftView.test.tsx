/*
 * Plays the way from the draft screen to the first message of a session, with a test bridge
 * answering in place of the main process. The tests act through the rendered screen, then check a
 * shared log of calls, whose order counts, or the stored draft. Log, drafts and usual answers are
 * set up before each test, which then replaces single answers for its own case. The choice between
 * a copy and the folder itself outlives a test, so those that change it put it back at their end.
 */
import type { ChannelInput } from '@loomdesk/ipc'
import type { ModelOption, ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { useState } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { projectOf } from '../projects/projects.fixture.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { ToastHost } from '../ui/index.ts'
import { clearSessionDraft, readDraft } from '../sessions/sessionDrafts.ts'
import { newSessionDraft } from './newSessionDraft.ts'
import { DraftView, InputBox } from './index.ts'

/**
 * The two models differ where the tests need it: the first has its own mode, efforts and a fast
 * mode, the second has none of these and so shows what happens without them.
 */
const models: ModelOption[] = [
  {
    providerId: 'work',
    providerName: 'Work',
    alias: 'WORK',
    modelId: 'atlas',
    label: 'Atlas',
    defaultMode: 'yolo',
    reasoning: { effortLevels: ['low', 'high'], canDisableThinking: true },
    hasFastMode: true,
  },
  { providerId: 'work', providerName: 'Work', alias: 'WORK', modelId: 'quill', label: 'Quill' },
]

/** What reached the main process, in order. */
let log: unknown[]

beforeEach(() => {
  log = []
  // One draft belongs to the screen before there is a session, the other to the session that the
  // bridge makes. Drafts outlive the components, so text left there would turn up in the next
  // test.
  for (const draft of ['new-session', 'new']) clearSessionDraft(draft)
  // The usual case: two models, one folder, no sessions. The configuration knows a default mode
  // and nothing else, and the null preview lets a session begin without a copy.
  bridge.answer({
    'session:list': [],
    'session:defaultModel': models[0]!,
    'session:create': (input) => {
      // Logged before the answer, so creation stands ahead of whatever is done with the new
      // session. Its id 'new' is what the later calls are checked against.
      log.push(['create', input])
      return sessionOf('new')
    },
    'session:setEffort': (input) => void log.push(['effort', input]),
    'session:setFastMode': (input) => void log.push(['fast mode', input]),
    'session:send': ({ text }) => void log.push(['send', text]),
    'provider:allModelOptions': models,
    'folder:list': { folders: [{ path: '/code/website', name: 'website', diskEmpty: false }] },
    'executionEnvironment:list': [
      { id: 'local', kind: 'local', label: 'Local', status: 'available', capabilities: {} as never },
    ],
    'config:get': ({ key }: ChannelInput<'config:get'>) => (key === 'defaultMode' ? 'auto' : undefined),
    'config:set': undefined,
    'worktree:preview': null,
  })
})

const ways = {
  // Absent parts are dropped, so opening the providers page reads as ['settings', 'providers'].
  onOpenSettings: (...place: (string | undefined)[]) => void log.push(['settings', ...place.filter(Boolean)]),
  onOpenModels: () => void log.push('models'),
}

/** As the workspace does it: the session takes the place of its draft. */
function Workspace() {
  const [sessionId, setSessionId] = useState<string>()
  const openCreated = (id: string) => {
    setSessionId(id)
    return true
  }
  // As soon as there is an id, the draft view is unmounted and the input box of the session takes
  // over, which is what lets a test follow a message across the change.
  return sessionId ? (
    <WorkbenchContext value={{} as Workbench}>
      <InputBox sessionId={sessionId} onClear={() => {}} />
    </WorkbenchContext>
  ) : (
    <DraftView onCreated={openCreated} {...ways} />
  )
}

/**
 * Hands back the result of render, so that a test can unmount the screen and show it anew.
 */
const show = () =>
  render(
    <AppStoreProvider>
      <Workspace />
      <ToastHost />
    </AppStoreProvider>,
  )
/**
 * Waits for the field, which is not there at once. Typing clicks into it first, and {Enter} sends.
 */
const write = async (keys: string) => userEvent.type(await screen.findByRole('textbox', { name: 'Message' }), keys)
/**
 * The name of a button contains the present choice, so looking for 'Mode: Never ask' also checks
 * that this mode holds.
 */
const pick = async (button: string, item: string) => {
  await userEvent.click(await screen.findByRole('button', { name: button }))
  await userEvent.click(await screen.findByText(item))
}

test('a session begins as the screen shows it, and has its effort and speed before its first message', async () => {
  show()
  await userEvent.click(await screen.findByRole('button', { name: 'Effort: Automatic' }))
  // Set in one step instead of dragged. Position 2 arrives as the effort 'high' in the log below.
  fireEvent.change(screen.getByRole('slider', { name: 'Effort' }), { target: { value: '2' } })
  await userEvent.click(screen.getByRole('switch', { name: /^Fast mode/ }))
  await userEvent.keyboard('{Escape}')
  // The second Enter comes while the first may still be at work; it must not make another session
  // or send twice.
  await write('Fix the login{Enter}{Enter}')
  await waitFor(() => expect(log).toHaveLength(4))
  // The mode is the model's own 'yolo', not the 'auto' of the configuration.
  const model = { mode: 'yolo', providerId: 'work', modelId: 'atlas', ultraMode: false }
  // Compared as a whole: effort and speed must reach the session before the message does, or the
  // first turn would run without them.
  expect(log).toEqual([
    ['create', { projectPath: '/code/website', environmentId: 'local', kind: 'session', ...model }],
    ['effort', { sessionId: 'new', thinking: true, reasoningEffort: 'high' }],
    ['fast mode', { sessionId: 'new', enabled: true }],
    ['send', 'Fix the login'],
  ])
  expect(readDraft('new').text).toBe('')
})

test('a session begins in a copy, until the person chooses the folder itself, which holds for the next ones', async () => {
  bridge.answer({ 'worktree:preview': { branch: 'main', changes: 2 } })
  const { unmount } = show()
  await screen.findByText('In a copy, without your 2 uncommitted changes and what git ignores')
  await write('Mend the login{Enter}')
  await waitFor(() => expect(log.at(-1)).toEqual(['send', 'Mend the login']))
  // The branch is named after the message: "Mend the login" becomes mend-the-login, followed by
  // six characters that differ from run to run and are matched by a pattern.
  expect(log[0]).toMatchObject([
    'create',
    { createWorktree: true, worktreeBranch: expect.stringMatching(/^loom\/mend-the-login-\w{6}$/) },
  ])
  // Otherwise two screens would stand in the document, and looking for a single button would fail.
  unmount()

  log = []
  const second = show()
  await userEvent.click(await screen.findByRole('button', { name: 'Use the folder itself' }))
  // The choice has to survive this: the next screen is mounted from scratch and must still say
  // that it works in the folder itself.
  second.unmount()
  show()
  await screen.findByText('In the folder itself')
  await write('Mend it here{Enter}')
  await waitFor(() => expect(log.at(-1)).toEqual(['send', 'Mend it here']))
  expect(log[0]).not.toMatchObject(['create', { createWorktree: true }])
  // The set-up before each test does not touch this choice, so without this line the later tests
  // would begin with the folder itself.
  newSessionDraft.set({ worktree: true })
})

test('whoever has chosen in a menu writes on, and Escape leads back to its button', async () => {
  show()
  await pick('Mode: Never ask', 'Ask first')
  // Typed without clicking into the field: the keys go to whatever has the focus, so the text
  // arrives there only if choosing a mode gave the focus back.
  await userEvent.keyboard('Hello ')
  await userEvent.click(screen.getByRole('button', { name: 'Effort: Automatic' }))
  fireEvent.change(screen.getByRole('slider', { name: 'Effort' }), { target: { value: '2' } })
  // The same after the slider: Escape closes it, and the rest of the word must land in the text.
  await userEvent.keyboard('{Escape}there')
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' })
  expect(field.value).toBe('Hello there')
  const mode = screen.getByRole('button', { name: 'Mode: Ask first' })
  await userEvent.click(mode)
  // Nothing was chosen this time, so the focus belongs to the button that opened the menu.
  await userEvent.keyboard('{Escape}')
  expect(document.activeElement).toBe(mode)
  await userEvent.clear(field)
})

test('what git cannot tell of a folder keeps the agent out of it', async () => {
  bridge.answer({
    'worktree:preview': () => {
      throw new Error('The drive does not answer.')
    },
    'folder:list': { folders: [{ path: '/drive/website', name: 'website', diskEmpty: false }] },
  })
  show()
  await write('Mend the login{Enter}')
  await waitFor(() => expect(readDraft('new-session').text).toBe('Mend the login'))
  // The reason may stand in more than one place, so one or more will do.
  expect(screen.getAllByText('The drive does not answer.').length).toBeGreaterThan(0)
  // Neither a session nor a message: without an answer about the folder nothing may begin there.
  expect(log).toEqual([])
})

test('the folder stays while somebody writes, also when an agent goes on in another one', async () => {
  const folders = ['/code/website', '/code/engine'].map((path) => ({ path, name: path, diskEmpty: false }))
  // The website gets 2 and the engine 1, so the website is the latest and the one the draft starts
  // with.
  const [website, engine] = folders.map(({ path }, index) =>
    sessionOf(path, { projectPath: path, updatedAt: 2 - index }),
  )
  bridge.answer({ 'folder:list': { folders }, 'session:list': [website!, engine!] })
  show()
  await write('Fix the login')
  // The event carries the id beside its payload, so it is taken out of the rest.
  const { id: sessionId, ...summary } = engine!
  // With 3 the engine overtakes the website. The draft already has text by now, so its folder must
  // not follow.
  act(() => bridge.play({ kind: 'session-state', sessionId, payload: { ...summary, state: 'running', updatedAt: 3 } }))
  await userEvent.keyboard('{Enter}')
  await waitFor(() => expect(log[0]).toMatchObject(['create', { projectPath: '/code/website' }]))
})

test('a session is not to begin in a folder that is gone', async () => {
  // It comes first in the list and is also where the one session worked, so it would be the
  // obvious choice if it still existed.
  const gone = { path: '/code/old', name: 'old', diskEmpty: true, isGone: true } as const
  const website = { path: '/code/website', name: 'website', diskEmpty: false }
  bridge.answer({
    'folder:list': { folders: [gone, website] },
    'session:list': [sessionOf('s1', { projectPath: gone.path })],
  })
  show()
  await write('Fix the login{Enter}')
  await waitFor(() => expect(log[0]).toMatchObject(['create', { projectPath: website.path }]))
})

test('the first message can name files of the folder in which the session is to begin', async () => {
  // Answers only a request that names a folder, as there is no session yet to search in. For
  // /code/website and the query "login" it gives code/website/login.ts.
  bridge.answer({
    'fs:glob': (request) => ('folder' in request ? [`${request.folder.slice(1)}/${request.query}.ts`] : []),
  })
  show()
  await write('See @login')
  await userEvent.click(await screen.findByRole('option'))
  // The chosen path replaces the typed query, and the space after it lets the person write on.
  expect(readDraft('new-session').text).toBe('See @code/website/login.ts ')
})

test('another model brings its own mode, or the usual one', async () => {
  show()
  await pick('Mode: Never ask', 'Plan')
  await screen.findByRole('button', { name: 'Mode: Plan' })
  // The second model has no mode of its own, so the 'auto' of the configuration holds, shown as
  // "Edit freely". The "Plan" chosen before does not carry over.
  await pick('Model: Atlas', 'Quill')
  await screen.findByRole('button', { name: 'Mode: Edit freely' })
  // Quill has no efforts to choose from.
  expect(screen.queryByRole('button', { name: /^Effort/ })).toBeNull()
})

test('a session that cannot be made leaves its message on the screen, and its reason until another place is chosen', async () => {
  bridge.answer({
    'worktree:preview': { branch: 'main', changes: 0 },
    'session:create': () => {
      throw new Error('The folder is gone.')
    },
  })
  show()
  await write('Fix the login{Enter}')
  expect((await screen.findByRole('alert')).textContent).toBe('The folder is gone.')
  expect(await screen.findByText('The message was not sent')).toBeTruthy()
  // The field must be open for writing again after the failure, not just show the text.
  expect(await screen.findByDisplayValue('Fix the login')).toHaveProperty('readOnly', false)
  // Another place makes the old reason pointless, so the alert goes while the text stays.
  await userEvent.click(screen.getByRole('button', { name: 'Use the folder itself' }))
  expect(screen.queryByRole('alert')).toBeNull()
  expect(readDraft('new-session').text).toBe('Fix the login')
  newSessionDraft.set({ worktree: true })
})

test('a command that needs a conversation stays until there is one', async () => {
  show()
  await write('/compact{Enter}')
  expect(await screen.findByText('This needs a conversation: send a first message.')).toBeTruthy()
  expect(await screen.findByDisplayValue('/compact')).toBeTruthy()
})

test('what fails after the session was made is tried again in that session', async () => {
  // Creation still succeeds here; the failure comes in the step after it.
  bridge.answer({
    'session:setEffort': () => {
      throw new Error('Not now.')
    },
  })
  show()
  await userEvent.click(await screen.findByRole('button', { name: 'Effort: Automatic' }))
  await userEvent.click(screen.getByRole('slider', { name: 'Effort' }))
  await userEvent.keyboard('{Escape}')
  await write('Fix the login{Enter}')
  await screen.findByText('new: Not now.')
  // The text now stands in the field of the session that was made, and Enter sends it from there.
  await userEvent.type(await screen.findByDisplayValue('Fix the login'), '{Enter}')
  // One creation in all: the second try must not make another session. The failed effort is absent
  // because its answer throws instead of logging.
  expect(log).toEqual([
    ['create', expect.anything()],
    ['send', 'Fix the login'],
  ])
})

test('the first run asks for a model, then for a folder, and keeps what was written meanwhile', async () => {
  bridge.answer({
    'provider:allModelOptions': [],
    'provider:list': [],
    'folder:list': { folders: [] },
    'folder:browse': { path: '/home/ana', parent: null, home: '/home/ana', drives: ['/'], folders: [] },
    'system:capabilities': () => {
      throw new Error('not asked here')
    },
  })
  show()
  await userEvent.click(await screen.findByRole('button', { name: 'Add a model provider' }))
  await write('Fix the login{Enter}')
  // Once from the button and once from Enter: sending without a model leads to the same page, and
  // the text stays.
  expect(log).toEqual([
    ['settings', 'providers'],
    ['settings', 'providers'],
  ])

  // Tells the screen that the models may have changed. The new answers are set before it is
  // played, so that reading again finds them.
  const news = {
    kind: 'provider-models-updated' as const,
    payload: { ok: true as const, providerId: 'work', models: [] },
  }
  const plan = { id: 'plan', type: 'openai-codex-oauth', name: 'ChatGPT', alias: 'chat1' } as const
  bridge.answer({ 'provider:list': [{ ...plan, authMode: 'oauth-native', hasApiKey: false }] })
  bridge.play(news)
  await userEvent.click(await screen.findByRole('button', { name: 'Sign in' }))
  // Taken off the log as well as checked, so that the first two entries stay the only ones before
  // the creation.
  expect(log.pop()).toEqual(['settings', 'providers', 'plan'])

  // An own server without models leads to the page that can add some.
  bridge.answer({ 'provider:list': [{ id: 'work', name: 'Work', type: 'ollama' } as ProviderSummary] })
  bridge.play(news)
  await userEvent.click(await screen.findByRole('button', { name: 'Get a model' }))
  expect(log.pop()).toBe('models')

  bridge.answer({ 'provider:allModelOptions': models })
  bridge.play(news)
  await userEvent.click(await screen.findByRole('button', { name: 'Choose a folder' }))
  await userEvent.click(await screen.findByRole('button', { name: /ana/ }))
  await screen.findByRole('button', { name: 'Folder: ana' })
  // Enter alone: the message is the one written before there was a model or a folder.
  await write('{Enter}')
  await waitFor(() => expect(log.at(-1)).toEqual(['send', 'Fix the login']))
  // Third in the log, after the two visits to the settings; the other entries were popped.
  expect(log[2]).toMatchObject(['create', { projectPath: '/home/ana' }])
})

test('a session of a project does not begin elsewhere without a word, and what was typed stays', async () => {
  const project = projectOf('shop', { title: 'Shop', repoPath: '/code/shop' })
  // Rendered directly, as the workspace above passes no project.
  render(
    <AppStoreProvider>
      <DraftView project={project} onCreated={() => true} {...ways} />
    </AppStoreProvider>,
  )
  await write('Mend the till{Enter}')
  await screen.findByText(/^The project “Shop” lies in \/code\/shop/)
  expect(screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' }).value).toBe('Mend the till')
  // The project's folder /code/shop is not among the listed ones. The session must not fall back
  // to /code/website, so nothing is created or sent.
  expect(log).toEqual([])
})
