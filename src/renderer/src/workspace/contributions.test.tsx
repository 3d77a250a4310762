/*
 * Registers one made-up subject and checks that the workspace takes up each of its parts: view,
 * commands, settings cards, tool, project item and panel tabs. The registration runs once, when
 * the module loads, and all tests share it together with the store `changed` and the list `taken`.
 * Each test opens the workspace with the same three sessions and then acts through clicks, keys
 * and events from the bridge.
 */
import { act, screen, waitFor, within } from '@testing-library/react'
import { GitBranch } from 'lucide-react'
import { expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { localAccount } from '../components/account/account.fixture.ts'
import { describeProviderTool, getToolPresenter } from '../contributions/toolPresenter.ts'
import { sessionOf } from '../components/sessions/sessions.fixture.ts'
import '../components/settings/settings.contribution.ts'
import { SectionCard } from '../components/ui/SectionCard.tsx'
import { setAppearance } from '../components/ui/index.ts'
import { Store } from '../store/index.ts'
import { renderWorkspace } from './workspace.fixture.tsx'
import { contribute, lazyPiece, lazyView, useWorkbench } from '../contributions/index.ts'

/**
 * Adds the parameters of the view to the shared map, so that `openView('branches', { name })` is
 * checked by type.
 */
declare module '../contributions/views.ts' {
  interface Views {
    branches: { name: string }
  }
}

/**
 * Listed under `follows`, so a change makes the workspace ask again which tabs to offer. A test
 * that raises it has to set it back to 0, since the others share it.
 */
const changed = new Store(0)
/**
 * Filled by the history tab and never emptied. The exact contents expected below hold only because
 * a single test plays git-changed.
 */
const taken: string[] = []

// A subject as it stands in a folder of its own. The texts are borrowed.
contribute('git', {
  follows: [changed],
  views: {
    branches: {
      // A translation key, not a text. The queries below look for its English, "Workspace"; in the
      // same way the tabs are found as "Memory" and "Documents".
      title: () => 'settings.workspace',
      Page: lazyView(async () => ({ name }: { name: string }) => <p>Branch {name}</p>),
      Column: lazyView(async () => BranchColumn),
    },
  },
  commands: {
    openBranches: {
      label: 'settings.workspace',
      icon: GitBranch,
      shortcut: 'Mod+Shift+G',
      in: ['sidebar'],
      run: ({ openView }) => openView('branches', { name: 'main' }),
    },
    openPlan: {
      label: 'settings.usage',
      icon: GitBranch,
      in: ['sidebar'],
      // Project p is the one that Gamma belongs to in the sessions below.
      run: ({ openProjectItem }) => openProjectItem({ kind: 'plan', projectId: 'p', id: 'x' }),
    },
  },
  settings: [
    { section: 'workspace', Card: lazyPiece(async () => () => <SectionCard title="Signing">Keys</SectionCard>) },
    { section: 'workspace', Card: BrokenCard },
    { section: 'account', accountService: true, Card: BrokenCard },
  ],
  tools: { git: { names: /^git_/, icon: GitBranch, action: 'chat.actionEditFiles', done: 'work.read' } },
  projectItems: {
    plan: {
      label: 'settings.vault',
      icon: GitBranch,
      Panel: ({ projectId, id }) => `Plan ${id} of ${projectId}`,
    },
  },
  panelTabs: [
    {
      id: 'history',
      label: 'settings.memory',
      icon: GitBranch,
      // Returning a session's id claims the event for that session; undefined means that the event
      // is not for this tab.
      opensWith: ({ kind, sessionId }) => (kind === 'git-changed' ? sessionId : undefined),
      // Records each time the tab takes an event. The sessionId is there, because `opensWith`
      // claims the event by it.
      take: ({ sessionId }) => void taken.push(sessionId!),
      Panel: ({ sessionId }) => (
        <>
          <p>History of {sessionId}</p>
          <textarea aria-label="Note" />
        </>
      ),
    },
    {
      id: 'code',
      label: 'settings.documents',
      icon: GitBranch,
      // Decides whether the tab is offered, not whether an event may open it: browser:copied opens
      // it for Beta below while the store is at 0.
      when: () => changed.getState() > 0,
      opensWith: ({ kind, sessionId }) => (kind === 'browser:copied' ? sessionId : undefined),
      Panel: ({ sessionId }) => (
        <>
          <p>Changes of {sessionId}</p>
          <textarea aria-label="Search" />
        </>
      ),
    },
  ],
})

/**
 * Stands in the sidebar's place, so it brings its own way back.
 */
function BranchColumn() {
  const { closeView } = useWorkbench()
  return (
    <button type="button" onClick={closeView}>
      Leave the branches
    </button>
  )
}

/**
 * Throws as soon as it is rendered, to show that one failing card leaves its neighbours standing.
 */
function BrokenCard(): never {
  throw new Error('No keys here')
}

/**
 * Alpha is the session that is open at the start, Beta is given no project, and Gamma belongs to
 * p. Waiting for Alpha's heading lets the tests act at once.
 */
async function openWorkspace() {
  bridge.answer({
    'auth:status': localAccount,
    'config:get': undefined,
    'session:list': [sessionOf('Alpha', { updatedAt: 2 }), sessionOf('Beta'), sessionOf('Gamma', { projectId: 'p' })],
    'folder:list': { folders: [{ path: '/work', name: 'work', diskEmpty: false }] },
  })
  const user = renderWorkspace()
  await screen.findByRole('heading', { name: 'Alpha' })
  return user
}

test('a subject adds itself by its own folder alone: command, view, settings and tools', async () => {
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Workspace' }))
  await screen.findByText('Branch main')
  await user.click(screen.getByRole('button', { name: 'Leave the branches' }))
  // The view has just been left, so finding it again proves that the keys work as well as the
  // button. Mod stands for Control here.
  await user.keyboard('{Control>}{Shift>}g{/Shift}{/Control}')
  await screen.findByText('Branch main')

  // The account is a local one, so the card marked `accountService` does not count and the list
  // below has no section for the account.
  await user.keyboard('{Control>},{/Control}')
  const sections = await screen.findByRole('navigation', { name: 'Settings' })
  // Sections without a card are not listed, nor those whose cards are for others.
  expect(
    within(sections)
      .getAllByRole('button')
      .map((section) => section.textContent),
  ).toEqual(['General', 'Providers', 'Workspace'])
  // The contributed shortcut is listed among the settings too, written out for the platform.
  await screen.findByRole('button', { name: 'Workspace: Ctrl+Shift+G' })
  await user.click(within(sections).getByRole('button', { name: 'Workspace' }))
  await screen.findByRole('region', { name: 'Signing' })
  // The broken card shows its error while the Signing card beside it is still there.
  screen.getByText(/No keys here/)
  await user.keyboard('{Control>}k{/Control}')
  // The palette reaches single settings as well: this search leads to the card that holds the
  // language.
  await user.type(screen.getByRole('combobox'), 'language{Enter}')
  await screen.findByRole('region', { name: 'Display' })

  // The name matches /^git_/, and the key under `tools` becomes the category.
  expect(getToolPresenter('git_commit')).toMatchObject({ category: 'git', icon: GitBranch })
  expect(describeProviderTool('git_commit')).toEqual({ key: 'chat.actionEditFiles' })
})

/**
 * Gives the tabs in the order shown, and an empty list when the panel is closed, where a getAll
 * query would throw.
 */
const tabs = () => screen.queryAllByRole('tab').map((tab) => tab.textContent)
/**
 * getByRole throws when it finds several, so this works only while the sidebar is the sole
 * navigation on the page.
 */
const rowOf = (title: string) => within(screen.getByRole('navigation')).getByText(title)

/**
 * These two events each open another tab: this one the history, the next one the code tab.
 */
const showIn = (sessionId: string) => act(() => bridge.play({ kind: 'git-changed', sessionId, payload: {} }))
const changeBeta = () => act(() => bridge.play({ kind: 'browser:copied', sessionId: 'Beta', payload: {} }))

test("the sidebar's keys leave it alone while another column has its place", async () => {
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Workspace' }))
  await screen.findByText('Branch main')
  // If the keys reached the hidden sidebar, it would be closed after leaving the branches, and the
  // button to show it would be there.
  await user.keyboard('{Control>}b{/Control}')
  await user.click(screen.getByRole('button', { name: 'Leave the branches' }))
  expect(screen.queryByRole('button', { name: 'Show the sidebar' })).toBeNull()
})

test('what an agent shows comes forward in its own session, but never over what the person is writing', async () => {
  const user = await openWorkspace()
  showIn('Beta')
  // Beta is not the open session, so no panel appears, although its tab has already taken the
  // event, as `taken` shows below.
  expect(tabs()).toEqual([])
  showIn('Alpha')
  await user.type(await screen.findByRole('textbox', { name: 'Note' }), 'Mine')
  expect(taken).toEqual(['Beta', 'Alpha'])
  // The person has written in the note, so these events wait behind a Show button and `taken`
  // stays at 2. The click then takes only one of them, which makes 3.
  showIn('Alpha')
  showIn('Alpha')
  expect(taken).toHaveLength(2)
  await user.click(await screen.findByRole('button', { name: 'Show' }))
  expect(taken).toHaveLength(3)
  // The tab opened for Beta in the background is waiting when the person gets there.
  await user.click(rowOf('Beta'))
  await screen.findByText('History of Beta')

  // The open tab is not offered again.
  changeBeta()
  // Nothing has been written in Beta's history yet, so the event could bring this tab forward at
  // once. The next one concerns the tab that is already open.
  await user.type(await screen.findByRole('textbox', { name: 'Search' }), 'Mine')
  changeBeta()
  expect(screen.queryByRole('button', { name: 'Show' })).toBeNull()
})

test('each session has its own tab in the panel, and a tab comes when there is something to show', async () => {
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Show the panel' }))
  await screen.findByText('History of Alpha')
  expect(tabs()).toEqual(['Memory'])
  act(() => changed.set(1))
  // Documents stands before Memory although it is contributed after it.
  expect(tabs()).toEqual(['Documents', 'Memory'])
  await user.click(screen.getByRole('tab', { name: 'Documents' }))
  await screen.findByText('Changes of Alpha')
  // The open tab stays, although it is no longer offered.
  act(() => changed.set(0))
  expect(tabs()).toEqual(['Documents', 'Memory'])

  await user.click(rowOf('Beta'))
  // Whether the panel is open belongs to the session too: Alpha's stays open while Beta's has
  // never been opened.
  await waitFor(() => expect(tabs()).toEqual([]))
  await user.keyboard('{Control>}k{/Control}')
  // The store is back at 0, and the palette still opens the tab for Beta.
  await user.type(screen.getByRole('combobox'), 'docum{Enter}')
  await screen.findByText('Changes of Beta')
  await user.click(rowOf('Alpha'))
  await screen.findByText('Changes of Alpha')
  await user.click(screen.getByRole('button', { name: 'Hide the panel' }))
  await waitFor(() => expect(tabs()).toEqual([]))
  // The button that was clicked goes away with the panel, so the focus moves to the one that
  // brings it back.
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Show the panel' }))
})

test('a command that switches something says what it does next', async () => {
  const user = await openWorkspace()
  const openMenu = () => user.click(screen.getByRole('button', { name: 'Local account' }))
  // Fixes the starting theme, so that the first label is known: under dark it offers light.
  setAppearance({ theme: 'dark' })
  await openMenu()
  await user.click(await screen.findByRole('menuitem', { name: 'Use the light theme' }))
  await openMenu()
  expect(await screen.findByRole('menuitem', { name: 'Use the dark theme' })).toBeTruthy()
  await user.keyboard('{Escape}')
})

test('what is opened of a project stands beside a conversation of that project, and goes with it', async () => {
  const user = await openWorkspace()
  // Runs openPlan while Alpha is open. The plan belongs to p, so Gamma, the one session of that
  // project, comes forward with it.
  await user.click(screen.getByRole('button', { name: 'Usage' }))
  await screen.findByText('Plan x of p')
  screen.getByRole('heading', { name: 'Gamma' })
  // The plan's tab stands beside the contributed ones, and changing between them does not close
  // it.
  await user.click(screen.getByRole('tab', { name: 'Memory' }))
  await screen.findByText('History of Gamma')
  await user.click(screen.getByRole('tab', { name: 'Vault' }))
  await screen.findByText('Plan x of p')

  // The tab is hidden with the panel, and shown again with it.
  await user.click(screen.getByRole('button', { name: 'Hide the panel' }))
  await waitFor(() => expect(tabs()).toEqual([]))
  await user.click(screen.getByRole('button', { name: 'Show the panel' }))
  await screen.findByText('Plan x of p')

  // Beta is not part of project p, so the plan does not follow there.
  await user.click(rowOf('Beta'))
  await waitFor(() => expect(tabs()).toEqual([]))
})
