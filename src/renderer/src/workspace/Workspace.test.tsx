/*
 * Drives the whole workspace as a person would, with menus, keys and clicks, against a bridge that
 * answers from a few variables in memory. Each test may change those variables or the answers
 * before or after the window is drawn, then reads the sidebar's lines, the main area or the title.
 * The real conversation and composer are replaced by one-line samples, so that the main area's
 * text tells which page is open.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { act, screen, waitFor, within } from '@testing-library/react'
import type { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { localAccount } from '../components/account/account.fixture.ts'
import { sessionOf } from '../components/sessions/sessions.fixture.ts'
import '../components/settings/settings.contribution.ts'
import { contribute, useWorkbench } from '../contributions/index.ts'
import { renderWorkspace } from './workspace.fixture.tsx'

// In place of the conversation and the composer.
contribute('sessions', {
  views: {
    session: { Page: ({ sessionId }) => <p>Conversation of {sessionId}</p> },
    newSession: { Page: SampleDraft },
  },
})

/** The session of the draft is there now. */
let finishCreating: () => void

/**
 * A click does not create anything yet; it only stores what will happen once the session exists.
 * The test calls finishCreating when it likes, and openedAt is the one this draft had at the
 * click, even if another draft has been opened since.
 */
function SampleDraft({ folder = 'any folder', openedAt }: { folder?: string; openedAt?: number }) {
  const { replaceDraft } = useWorkbench()
  return (
    <button type="button" onClick={() => (finishCreating = () => act(() => void replaceDraft('b', openedAt)))}>
      Begin in {folder}
    </button>
  )
}

const session = (id: string, fields: Partial<SessionSummary> = {}) =>
  sessionOf(id, { title: `Session ${id}`, ...fields })

let sessions: SessionSummary[]
let folders: string[]
let config: Record<string, unknown>

// The answers read the variables when they are called, so a test can assign new sessions or
// folders before it opens the window, and can see afterwards what the handlers have removed.
beforeEach(() => {
  sessions = [session('a', { updatedAt: 2 }), session('b'), session('old', { archived: true })]
  folders = ['/work', '/empty']
  config = {}
  const listFolders = () => ({ folders: folders.map((path) => ({ path, name: path.slice(1), diskEmpty: false })) })
  bridge.answer({
    'auth:status': localAccount,
    'config:get': ({ key }: { key: string }) => config[key],
    'config:set': ({ key, value }) => void (config[key] = value),
    'session:list': () => sessions,
    'session:delete': ({ sessionId }) => {
      // Session b refuses to be deleted, while the others go and merely report a leftover. The two
      // cases differ: a reported leftover still means that the session is gone.
      if (sessionId === 'b') throw new Error('The disk is full')
      sessions = sessions.filter(({ id }) => id !== sessionId)
      return { failures: [{ resource: 'log', error: 'locked' }] }
    },
    'folder:list': listFolders,
    'folder:remove': ({ path }) => {
      // The reply carries the folders that are left, in the same shape as the reply to
      // folder:list.
      folders = folders.filter((folder) => folder !== path)
      return listFolders()
    },
  })
})

async function openWorkspace() {
  const user = renderWorkspace()
  await screen.findByRole('navigation', { name: 'Sessions' })
  return user
}

/**
 * These helpers are functions because the page changes between two looks at it.
 */
const shown = () => screen.getByRole('main').textContent
const list = () => within(screen.getByRole('navigation', { name: 'Sessions' }))
const marked = () =>
  list()
    .queryAllByRole('button', { current: 'page' })
    .map(({ textContent }) => textContent)
/**
 * Reads folders, sections and sessions in the order on the screen, by the text of the first button
 * in each row.
 */
const lines = () =>
  [...screen.getByRole('navigation').querySelectorAll('[data-row]')].map(
    (line) => line.querySelector('button')?.textContent,
  )
/**
 * A right click opens the context menu of the line, and the entry is waited for because the menu
 * appears afterwards.
 */
const chooseFrom = async (user: ReturnType<typeof userEvent.setup>, line: RegExp, entry: string) => {
  await user.pointer({ keys: '[MouseRight]', target: list().getByRole('button', { name: line }) })
  await user.click(await screen.findByRole('menuitem', { name: entry }))
}

test('one line is marked, and only while its session is what the person sees', async () => {
  const user = await openWorkspace()
  screen.getByText('Conversation of a')
  expect(marked()).toEqual(['Session a'])
  await chooseFrom(user, /^work/, 'New session')
  screen.getByText('Begin in /work')
  // A draft is no session, so no line is marked while it is open.
  expect(marked()).toEqual([])
  await user.click(screen.getByText('Begin in /work'))
  finishCreating()
  screen.getByText('Conversation of b')
  expect(marked()).toEqual(['Session b'])

  // The settings take the place of the conversation, and leaving them leads back to the session
  // that was open before.
  await user.keyboard('{Control>},{/Control}')
  await screen.findByRole('region', { name: 'Display' })
  await user.click(screen.getByRole('button', { name: 'Back to workspace' }))
  screen.getByText('Conversation of b')
})

test('whoever goes on to something else while a session is made is left there', async () => {
  const user = await openWorkspace()
  const begin = async () => {
    await chooseFrom(user, /^work/, 'New session')
    await user.click(screen.getByText('Begin in /work'))
  }
  await begin()
  // A second draft is opened before the first has its session. The late session carries the first
  // draft's openedAt, so the draft for /empty stays.
  await chooseFrom(user, /^empty/, 'New session')
  finishCreating()
  expect(shown()).toContain('Begin in /empty')

  await begin()
  // The same with a session opened in the meantime instead of a draft.
  await user.click(list().getByRole('button', { name: /Session a/ }))
  finishCreating()
  expect(shown()).toContain('Conversation of a')

  await begin()
  // Settings count differently from the two cases above: the draft is still what lies behind them,
  // so its session takes its place and is found on the way back.
  await user.keyboard('{Control>},{/Control}')
  await screen.findByRole('region', { name: 'Display' })
  finishCreating()
  await user.click(screen.getByRole('button', { name: 'Back to workspace' }))
  expect(shown()).toContain('Conversation of b')
})

test('a session can be put into a section of one’s own, which leaves nothing behind', async () => {
  const user = await openWorkspace()
  await user.pointer({ keys: '[MouseRight]', target: list().getByRole('button', { name: /Session b/ }) })
  act(() => screen.getByRole('menuitem', { name: 'Section' }).focus())
  await user.keyboard('{ArrowRight}{Escape}')
  // Escape has closed the inner menu only.
  expect(document.activeElement).toBe(screen.getByRole('menuitem', { name: 'Section' }))
  await user.keyboard('{ArrowRight}')
  act(() => screen.getByRole('menuitem', { name: 'New section…' }).focus())
  await user.keyboard('{Enter}')
  await user.type(await screen.findByRole('textbox', { name: 'Name of the section' }), 'Release{Enter}')
  // The new section stands above the folders, and Session b has left work for it.
  await waitFor(() => expect(lines()).toEqual(['Release', 'Session b', 'work', 'Session a', 'empty']))

  // A click on the section folds it: its heading stays while its session is hidden.
  await user.click(list().getByRole('button', { name: /^Release/ }))
  await waitFor(() => expect(lines()).toEqual(['Release', 'work', 'Session a', 'empty']))
  await chooseFrom(user, /^Release/, 'Remove section')
  // Removing the section does not remove the session, which returns to its folder.
  await waitFor(() => expect(lines()).toEqual(['work', 'Session a', 'Session b', 'empty']))
  expect(localStorage['loomdesk.layout']).not.toContain('section:')
})

test('whoever restores the last archived session sees it among the others', async () => {
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Show archived sessions' }))
  // The archived view leaves out folders without archived sessions, so the line for empty is
  // missing.
  expect(lines()).toEqual(['work', 'Session old'])
  const restored = { ...session('old'), archived: false }
  // Only the event tells the window of the change; the answer to session:list stays as it was.
  // With no archived session left, the ordinary list is shown again without a click.
  act(() => bridge.play({ kind: 'session-state', sessionId: 'old', payload: restored }))
  expect(lines()).toEqual(['work', 'Session old', 'Session a', 'Session b', 'empty'])
})

test('what an automation works on stands among the conversations once it is the person’s', async () => {
  // It is the most recently updated session, yet neither listed nor opened at the start as long as
  // it has the mark of an automation.
  const run = session('run', { updatedAt: 9, marks: { automationRun: { scheduleId: 's', runId: 'r' } } })
  sessions = [run, ...sessions]
  await openWorkspace()
  await screen.findByText('Conversation of a')
  expect(lines()).toEqual(['work', 'Session a', 'Session b', 'empty'])
  // Taking the mark away is all it needs to appear, and its date then puts it first.
  act(() => bridge.play({ kind: 'session-state', sessionId: 'run', payload: { ...run, marks: {} } }))
  expect(lines()).toEqual(['work', 'Session run', 'Session a', 'Session b', 'empty'])
})

test('folders that are moved among the archived sessions leave the others in their place', async () => {
  folders = ['/a', '/b', '/c', '/d']
  // The path serves as the id too, which is why the titles read Session /b and Session /d.
  sessions = ['/b', '/d'].map((projectPath) => session(projectPath, { archived: true, projectPath }))
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Show archived sessions' }))
  await chooseFrom(user, /^d/, 'Move up')
  await waitFor(() => expect(lines()).toEqual(['d', 'Session /d', 'b', 'Session /b']))
  // Only b and d are visible, so moving d up means placing it right before b in the full order.
  // From a, b, c, d comes a, d, b, c: a keeps its place and c still follows b.
  expect(config['sidebar.groupOrder']).toEqual(['/a', '/d', '/b', '/c'].map((path) => `folder:${path}`))
})

test('whoever points at a session reads its branch, and that it works in a copy', async () => {
  sessions = [session('a', { branch: 'main' }), session('b', { branch: 'loom/fix', worktreePath: '/copies/b' })]
  const user = await openWorkspace()
  const describe = async (name: RegExp) => {
    const line = list().getByRole('button', { name })
    await user.hover(line)
    // Read only after the pointer has come over the line, and from the row around the button.
    return line.closest('[data-row]')?.getAttribute('title')
  }
  expect(await describe(/Session a/)).toBe('main')
  expect(await describe(/Session b/)).toBe('loom/fix · In a copy')
})

test('a folder leaves with all its sessions, or stays and names those that could not be deleted', async () => {
  const user = await openWorkspace()
  await chooseFrom(user, /^work/, 'Remove folder')
  // The three are a, b and the archived one, which counts although the list does not show it.
  screen.getByRole('dialog', { name: 'Remove “work” and delete its 3 sessions?' })
  await user.click(screen.getByRole('button', { name: 'Delete 3 sessions' }))
  await screen.findByText('The folder stays, because something in it could not be deleted')
  screen.getByText('Session b', { selector: 'output *' })
  // The refusal of b does not stop the others: a and old are gone, and the folder remains because
  // of b.
  expect([folders, sessions.map(({ id }) => id)]).toEqual([['/work', '/empty'], ['b']])

  // From here on b can be deleted too. It is the only one left, so the button speaks of a single
  // session.
  bridge.answer({ 'session:delete': { failures: [] } })
  await chooseFrom(user, /^work/, 'Remove folder')
  await user.click(screen.getByRole('button', { name: 'Delete the session' }))
  await waitFor(() => expect(lines()).toEqual(['empty']))
  // The last session is gone, so a draft opens by itself. It was given no folder and shows the
  // sample's default.
  screen.getByText('Begin in any folder')
})

test('a session that waits out of sight shows in the window’s title, and on the way to the hidden sidebar', async () => {
  sessions.push(session('c', { state: 'waiting_approval', pendingApproval: true }))
  const user = await openWorkspace()
  // Session a is open, so c is the one that waits elsewhere.
  await waitFor(() => expect(document.title).toBe('(1) Session a – LoomDesk'))
  await user.click(screen.getByRole('button', { name: 'Hide the sidebar' }))
  const wayBack = screen.getByRole('button', { name: 'Show the sidebar (1 session waits for you)' })
  // The button just pressed has gone with the sidebar, and the focus must move to the one that
  // brings it back.
  expect(document.activeElement).toBe(wayBack)
  await user.click(wayBack)
  await user.click(list().getByRole('button', { name: /Session c/ }))
  // Once c is open it no longer counts as waiting elsewhere, and the number disappears.
  expect(document.title).toBe('Session c – LoomDesk')
})

test('a list that cannot be loaded is not shown as an empty one', async () => {
  bridge.answer({
    'session:list': () => {
      throw new Error('The file is locked')
    },
  })
  const user = renderWorkspace()
  await screen.findByText(/The file is locked/)
  // The answer is replaced before the retry, which then loads the list without a new window.
  bridge.answer({ 'session:list': () => sessions })
  await user.click(screen.getByRole('button', { name: 'Try again' }))
  expect(await screen.findByText('Conversation of a')).toBeTruthy()
})

test('a folder takes its new name together with the place for its copies, or neither', async () => {
  const user = await openWorkspace()
  let isRefused = true
  bridge.answer({
    'folder:setWorktreesPath': ({ path, worktreesPath }) => {
      if (isRefused) throw new Error('The disk is full')
      return { folders: [{ path, name: 'work', diskEmpty: false, worktreesPath: worktreesPath ?? undefined }] }
    },
  })
  await chooseFrom(user, /^work/, 'Name, colour and places…')
  await user.clear(screen.getByRole('textbox', { name: 'Name' }))
  await user.type(screen.getByRole('textbox', { name: 'Name' }), 'Shop')
  await user.type(screen.getByRole('textbox', { name: 'Folder for copies' }), '/copies')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await screen.findByText('The disk is full')
  expect(screen.getByRole('dialog', { name: 'Name, colour and places' })).toBeTruthy()
  isRefused = false
  // Saved again without typing, so what was entered must have survived the refusal.
  await user.click(screen.getByRole('button', { name: 'Save' }))
  // The reply still calls the folder work. The new name therefore comes from what was typed, not
  // from the reply.
  await waitFor(() => expect(lines()[0]).toBe('Shop'))
})

test('a dialog whose work ends after it was closed leaves the next one open', async () => {
  const user = await openWorkspace()
  // A promise that the test settles by hand, to end the first dialog's work at a chosen moment.
  const late = Promise.withResolvers<{ folders: [] }>()
  bridge.answer({ 'folder:setWorktreesPath': () => late.promise })
  await chooseFrom(user, /^work/, 'Name, colour and places…')
  await user.type(screen.getByRole('textbox', { name: 'Folder for copies' }), '/copies')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await user.click(screen.getByRole('button', { name: 'Cancel' }))
  await chooseFrom(user, /^empty/, 'Name, colour and places…')
  // The first save ends while the second dialog is open. If its end closed whatever dialog is
  // there, the field read below would be missing.
  await act(async () => late.resolve({ folders: [] }))
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: 'Name' }).value).toBe('empty')
})
