import type { ChannelAnswer } from '@loomdesk/ipc'
import type { Project, ProjectFailure } from '@loomdesk/ipc/areas/project'
import { act, screen, waitFor, within } from '@testing-library/react'
import type { userEvent } from '@testing-library/user-event'
import { ListChecks } from 'lucide-react'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { localAccount } from '../../components/account/account.fixture.ts'
import { planOf, projectOf } from '../../components/projects/projects.fixture.ts'
import { sessionOf } from '../../components/sessions/sessions.fixture.ts'
import { contribute } from '../../contributions/index.ts'
import '../../components/checklists/checklists.contribution.ts'
import '../../components/flowboards/flowboards.contribution.ts'
import '../../components/projectPlans/projectPlans.contribution.ts'
import { renderWorkspace } from '../workspace.fixture.tsx'

const Nothing = () => null
contribute('projects', {
  projectItems: {
    project: { label: 'project.name', icon: ListChecks, Panel: Nothing },
  },
})
// The pages print the id they were given, so a test can tell which conversation or which project's
// first session was opened.
contribute('sessions', {
  views: {
    session: { Page: ({ sessionId }) => <p>Conversation {sessionId}</p> },
    newSession: { Page: ({ projectId }) => <p>First session of {projectId}</p> },
  },
})

let projects: Project[]
/** What the account service answers instead. */
let failure: ProjectFailure | undefined
/**
 * What reached the project services, in order: 'list', 'plans' or 'checklists' for reads, and the
 * version with the changes for an update.
 */
let requests: string[]

beforeEach(() => {
  // The page's address keeps the selection.
  location.hash = ''
  // Site starts with a flag of its own, so that archiving can be shown to add to the flags and not
  // replace them.
  projects = [projectOf('site', { title: 'Site', flags: ['paused'] }), projectOf('shop', { title: 'Shop' })]
  failure = undefined
  requests = []
  // Logs before it decides on the answer, so refused requests count too. A set failure applies to
  // all reads that answer through here.
  const answer = <Success extends object>(channel: string, success: Success) => {
    requests.push(channel)
    return failure ? { ok: false as const, error: failure } : { ok: true as const, ...success }
  }
  const organization: ChannelAnswer<'team:activeOrganization'> = {
    ok: true,
    activeOrganizationId: 'org',
    organizations: [{ id: 'org', name: 'Mine', slug: 'mine', personal: true, role: 'owner' }],
    permissions: ['project:launch', 'project:refine', 'project:archive'],
  }
  // The values of updatedAt give the order that the tests expect: loose with 9 comes before b with
  // 2, and a follows. loose is also the one session with agents at work, which the dialog for
  // removing the folder counts.
  bridge.answer({
    'auth:status': localAccount,
    'team:activeOrganization': organization,
    'config:get': undefined,
    'session:list': [
      sessionOf('loose', { updatedAt: 9, agentsAtWork: true }),
      sessionOf('a', { projectId: 'site' }),
      sessionOf('b', { projectId: 'site', updatedAt: 2 }),
    ],
    'folder:list': { folders: [{ path: '/work', name: 'work', diskEmpty: false }] },
    'project:list': () => answer('list', { projects }),
    'project:update': ({ projectId, version, ...changes }) => {
      requests.push(`${version} ${JSON.stringify(changes)}`)
      if (failure) return { ok: false, error: failure }
      // The change is kept, so a later read of the list returns the project as it was updated.
      projects = projects.map((project) => (project.id === projectId ? { ...project, ...changes } : project))
      return { ok: true, project: projects.find(({ id }) => id === projectId)! }
    },
    'project:delete': ({ projectId }) => {
      // Shop always refuses to be deleted here, which lets one removal of a folder succeed for
      // Site and fail for Shop.
      if (projectId === 'shop') return { ok: false, error: 'offline' }
      projects = projects.filter(({ id }) => id !== projectId)
      return { ok: true, detachedSessions: 0, trashedArtifacts: 0 }
    },
    'session:projectPlans': () => answer('plans', { plans: [planOf('Redesign')] }),
    'project:flowboardList': { ok: true, flowboards: [], damaged: [] },
    'checklist:list': () =>
      answer('checklists', { checklists: [{ id: 'c', title: 'Launch', doneCount: 1, totalCount: 3 }] }),
  })
})

/**
 * Waits for a project's line, since the projects arrive after the first render and a test would
 * otherwise look at a list without them.
 */
async function openWorkspace() {
  const user = renderWorkspace()
  await screen.findByRole('button', { name: 'Site' })
  return user
}

const list = () => within(screen.getByRole('navigation', { name: 'Sessions' }))
/**
 * Takes the text of the first button in each line, so a counter or a note inside it is part of the
 * result, as in 'Launch1/3' or 'SiteDeleting…'.
 */
const lines = () =>
  [...screen.getByRole('navigation').querySelectorAll('[data-row]')].map(
    (line) => line.querySelector('button')?.textContent,
  )
const tabs = () => screen.getAllByRole('tab').map(({ textContent }) => textContent)
/**
 * Opens the line's context menu with the right mouse button and picks an entry by its exact name.
 */
const chooseFrom = async (user: ReturnType<typeof userEvent.setup>, line: string, entry: string) => {
  await user.pointer({ keys: '[MouseRight]', target: list().getByRole('button', { name: line }) })
  await user.click(await screen.findByRole('menuitem', { name: entry }))
}

test('an open project shows what is in it, read once, and stays as it was while the service is away', async () => {
  const user = await openWorkspace()
  expect(lines()).toEqual(['work', 'Site', 'Shop', 'loose'])
  await user.click(screen.getByRole('button', { name: 'Show what is in “Site”' }))
  const open = ['work', 'Site', 'b', 'a', 'Redesign', 'Launch1/3', 'Shop', 'loose']
  await waitFor(() => expect(lines()).toEqual(open))
  // One read each, although the project was drawn several times while its contents came in.
  expect(requests).toEqual(['list', 'plans', 'checklists'])

  failure = 'offline'
  act(() =>
    bridge.play({ kind: 'project-updated', payload: {} }, { kind: 'plans-updated', payload: { projectId: 'site' } }),
  )
  // Waits for the two further reads, three plus two making five. Comparing the lines right away
  // would prove nothing, as they would still be unchanged before the refusals arrive.
  await waitFor(() => expect(requests).toHaveLength(5))
  expect(lines()).toEqual(open)
  // A refusal takes the projects away, and leaves their conversations.
  failure = 'not_allowed'
  act(() => bridge.play({ kind: 'project-updated', payload: {} }))
  // Without their project the sessions b and a stand directly in the folder, sorted in with loose.
  await waitFor(() => expect(lines()).toEqual(['work', 'loose', 'b', 'a']))
})

test('a plan and the session that works on it are one line and stand beside each other, wherever the plan is opened', async () => {
  const members = [sessionOf('b', { projectId: 'site' }), sessionOf('a', { projectId: 'site', planId: 'Redesign' })]
  bridge.answer({ 'session:list': members })
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Show what is in “Site”' }))
  // Session a carries the plan's id, so there is no separate line 'Redesign': a stands for both,
  // where the plan would be. loose is missing because this test answers with just the two members.
  await waitFor(() => expect(lines()).toEqual(['work', 'Site', 'b', 'a', 'Launch1/3', 'Shop']))
  await user.click(list().getByText('b'))
  await screen.findByText('Conversation b')
  await user.pointer({ keys: '[MouseRight]', target: list().getByText('a') })
  await user.click(await screen.findByRole('menuitem', { name: 'Show its plan' }))
  await screen.findByText('Conversation a')
  await waitFor(() => expect(tabs()).toEqual(['Plan']))
  expect(list().getByRole('button', { current: 'page' }).textContent).toBe('a')
})

test('a board opens with its own conversation, which has no line and serves nothing else', async () => {
  // The board and its conversation share the id 'board', which is what ties the session below to
  // the board's line.
  const board = { id: 'board', projectId: 'site', title: 'Orders', revision: 1, createdAt: '', updatedAt: '' }
  bridge.answer({
    'project:flowboardList': { ok: true, flowboards: [board], damaged: [] },
    'session:list': [
      sessionOf('loose', { updatedAt: 9 }),
      sessionOf('a', { projectId: 'site' }),
      sessionOf('board', { title: 'Orders', projectId: 'site', role: 'flowboard', updatedAt: 5 }),
    ],
  })
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Show what is in “Site”' }))
  await waitFor(() =>
    expect(lines()).toEqual(['work', 'Site', 'a', 'Redesign', 'Launch1/3', 'Orders', 'Shop', 'loose']),
  )
  const marked = () => list().getByRole('button', { current: 'page' }).textContent
  await user.click(list().getByText('Orders'))
  await screen.findByText('Conversation board')
  expect([marked(), tabs()]).toEqual(['Orders', ['Plan', 'Flowboard']])
  // The plan has no session of its own here. Opening it must show a and not the board's
  // conversation, although that belongs to the same project.
  await user.click(list().getByText('Redesign'))
  await screen.findByText('Conversation a')
  expect(marked()).toBe('Redesign')
  // What is opened from the palette is shown in its place in the sidebar.
  await user.click(screen.getByRole('button', { name: 'Show what is in “Site”' }))
  // The click above closed the project, and each round closes the folder too, so that only 'work'
  // is left. 'Orders' then needs both folder and project to open, while 'loose' tests the way a
  // session is brought into sight.
  for (const title of ['Orders', 'loose']) {
    await user.click(list().getByRole('button', { name: 'work' }))
    expect(lines()).toEqual(['work'])
    await user.keyboard(`{Control>}k{/Control}${title}{Enter}`)
    await waitFor(() => expect(marked()).toBe(title))
  }

  // A new board is there before its conversation.
  const created = { ...board, id: 'new', title: 'Returns' }
  const session = sessionOf('new', { title: 'Returns', projectId: 'site', role: 'flowboard' })
  bridge.answer({
    'project:flowboardCreate': {
      ok: true,
      flowboards: [board, created],
      damaged: [],
      flowboard: { ...created, diagram: { nodes: [], edges: [] } },
    },
    'session:list': [sessionOf('a', { projectId: 'site' }), session],
  })
  await chooseFrom(user, 'Site', 'New flowboard…')
  await user.keyboard('Returns{Enter}')
  // The mark is expected before the session is announced, so it has to come from the board alone.
  // The event that follows delivers the conversation, which must then appear.
  await waitFor(() => expect(marked()).toBe('Returns'))
  act(() => bridge.play({ kind: 'session-state', sessionId: 'new', payload: session }))
  await screen.findByText('Conversation new')
})

test('a plan and its session get another name together, unless they have two', async () => {
  const renamed: string[] = []
  bridge.answer({
    'session:list': [sessionOf('a', { title: 'Redesign', projectId: 'site', planId: 'Redesign' })],
    'session:rename': ({ title }) => void renamed.push(`session ${title}`),
    'session:projectUpdate'({ title }) {
      renamed.push(`plan ${title}`)
      return { ok: true, plan: planOf('Redesign', { title }) }
    },
  })
  const user = await openWorkspace()
  const rename = async (name: string) => {
    await user.dblClick(list().getByText('Redesign'))
    await user.keyboard(`${name}{Enter}`)
  }
  await rename('New look')
  await waitFor(() => expect(renamed).toEqual(['session New look', 'plan New look']))
  // The line still reads 'Redesign', as the session list is not answered anew, while the plan came
  // back as 'New look'. The two names now differ, so this rename reaches the session alone and
  // makes three entries, not four.
  await rename('Colours')
  await waitFor(() => expect(renamed).toHaveLength(3))
  expect(renamed.at(-1)).toBe('session Colours')
})

test('a project without sessions opens where its first one begins', async () => {
  const user = await openWorkspace()
  // Shop has no session to show, so its page for a new one opens. Site below opens b, the more
  // recent of its two, and unfolds.
  await user.click(list().getByRole('button', { name: 'Shop' }))
  await screen.findByText('First session of shop')
  await user.click(list().getByRole('button', { name: 'Site' }))
  await screen.findByText('Conversation b')
  await waitFor(() => expect(lines()).toEqual(['work', 'Site', 'b', 'a', 'Redesign', 'Launch1/3', 'Shop', 'loose']))
  // The open conversation stays in sight when its project is closed.
  await user.click(screen.getByRole('button', { name: 'Show what is in “Site”' }))
  // Of the closed project's lines only b stays, because it is the selected session.
  expect(lines()).toEqual(['work', 'Site', 'b', 'Shop', 'loose'])
})

test('an archived project can be found and restored, and keeps its other flags', async () => {
  const user = await openWorkspace()
  await chooseFrom(user, 'Site', 'Archive project')
  // The archived project leaves, but its sessions are not archived with it and move to the
  // folder's own level.
  await waitFor(() => expect(lines()).toEqual(['work', 'Shop', 'loose', 'b', 'a']))
  // Version 1 is sent along with the full list of flags, 'paused' included.
  expect(requests.at(-1)).toBe('1 {"flags":["paused","archived"]}')
  await user.click(screen.getByRole('button', { name: 'Show archived sessions' }))
  // Neither session is listed below Site, since the archive takes in only what is archived itself.
  expect(lines()).toEqual(['work', 'Site'])
  await chooseFrom(user, 'Site', 'Restore project')
  // Site was the last thing archived, so restoring it also leads back out of the archive without
  // another click.
  await waitFor(() => expect(lines()).toEqual(['work', 'Site', 'Shop', 'loose']))
})

test('a change that somebody else was faster with says so, and the next one builds on theirs', async () => {
  const user = await openWorkspace()
  failure = 'conflict'
  await chooseFrom(user, 'Shop', 'Archive project')
  await screen.findByText('Somebody has changed this meanwhile. Look at it again.')
  // The refused update is followed by a fresh read. That read is refused as well, because the
  // failure is still set, and the lines stay as they were.
  expect(requests).toEqual(['list', '1 {"flags":["archived"]}', 'list'])
  expect(lines()).toEqual(['work', 'Site', 'Shop', 'loose'])
})

test('a folder leaves with the projects that are the person’s own, unless one cannot be deleted', async () => {
  const user = await openWorkspace()
  await chooseFrom(user, 'work', 'Remove folder')
  screen.getByText(
    /1 session is still at work and stops\. Its projects are deleted as well, with their plans, checklists and flowboards: Site, Shop\./,
  )
  await user.click(screen.getByRole('button', { name: 'Delete all of it' }))
  await screen.findByText('The folder stays, because something in it could not be deleted')
  // Site is gone and its sessions stand in the folder. Shop refused, so both it and the folder
  // remain.
  await waitFor(() => expect(lines()).toEqual(['work', 'Shop', 'loose', 'b', 'a']))
})

// The same question is asked on two ways, deleting a project and removing its folder, so both run
// through the same steps.
test.each([
  ['Site', 'Delete project', 'Delete project'],
  ['work', 'Remove folder', 'Delete all of it'],
])('whoever deletes "%s" decides once about the work in its copies', async (line, entry, confirm) => {
  const removed: unknown[] = []
  const inCopy = { projectId: 'site', worktreePath: '/copy' }
  bridge.answer({
    'session:list': [sessionOf('a', inCopy), sessionOf('b', inCopy)],
    'worktree:findWorkOfDeleted': { copies: 2, changes: 3, commits: 0, ignored: [] },
    'project:delete'({ removeWorktreesOf }) {
      removed.push(removeWorktreesOf)
      // Refusing is enough here: what matters is which sessions' copies the request names, and
      // that was noted before.
      return { ok: false, error: 'offline' }
    },
  })
  const user = await openWorkspace()
  await chooseFrom(user, line, entry)
  const dialog = within(await screen.findByRole('dialog'))
  await user.click(await dialog.findByRole('checkbox', { name: /^Delete its 2 copies as well.*3 uncommitted changes/ }))
  await user.click(dialog.getByRole('button', { name: confirm }))
  // Only the first request is looked at, as removing the folder may go on to its other project,
  // which has no copies.
  await waitFor(() => expect(removed[0]).toEqual(['a', 'b']))
})

test('a project says that it is being deleted, until it is gone or stays after all', async () => {
  const user = await openWorkspace()
  await user.click(screen.getByRole('button', { name: 'Show what is in “Site”' }))
  await list().findByRole('button', { name: /^Redesign/ })
  // Holds back the answers to both deletions, so that the lines can be checked while they are
  // under way.
  const answered = Promise.withResolvers<void>()
  bridge.answer({
    async 'project:delete'({ projectId }) {
      await answered.promise
      if (projectId === 'shop') return { ok: false, error: 'not_allowed' }
      projects = projects.filter(({ id }) => id !== projectId)
      return { ok: true, detachedSessions: 0, trashedArtifacts: 0 }
    },
  })
  for (const title of ['Site', 'Shop']) {
    await chooseFrom(user, title, 'Delete project')
    await user.click(within(await screen.findByRole('dialog')).getByRole('button', { name: 'Delete project' }))
  }
  // Site was open, yet its sessions, plan and checklist are gone from the list while it is being
  // deleted. loose does not belong to it and stays.
  await waitFor(() => expect(lines()).toEqual(['work', 'SiteDeleting…', 'ShopDeleting…', 'loose']))
  answered.resolve()
  // Shop was refused and loses its note. Site disappears, and b and a move up into the folder.
  await waitFor(() => expect(lines()).toEqual(['work', 'Shop', 'loose', 'b', 'a']))
})

test('projects that cannot be read are missed, and one press reads them', async () => {
  const user = await openWorkspace()
  failure = 'not_allowed'
  act(() => bridge.play({ kind: 'project-updated', payload: {} }))
  const { findByRole } = within(await screen.findByRole('alert'))
  // Lifted before the press, so that the read started by the button succeeds and the alert can go
  // away.
  failure = undefined
  await user.click(await findByRole('button', { name: 'Try again' }))
  await screen.findByRole('button', { name: 'Site' })
  expect(screen.queryByRole('alert')).toBeNull()
})
