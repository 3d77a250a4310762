/*
 * Checks how sessions and projects become the lines of the sidebar: first the status of a single
 * session, then the grouping, the flat list of rows made from the groups, the most pressing status
 * of several sessions, and the moving of keys. The grouping tests pass the result of groupSessions
 * on to listRows and compare keys, so they cover both steps together. The plan contribution is
 * imported without names, for what it does on loading.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { expect, test } from 'vitest'
import { planOf, projectOf } from '../../components/projects/projects.fixture.ts'
import '../../components/projectPlans/projectPlans.contribution.ts'
import { groupSessions, listRows, reorderKeys } from './sidebarRows.ts'
import { mostPressing, uiStatus } from '../../components/sessions/sidebarStatus.ts'

/**
 * The cast lets a test leave out fields, which are then really missing. Sessions share the same
 * time unless one is given, and since the sort is stable they keep the order of the input.
 */
const session = (id: string, fields: Partial<SessionSummary> = {}) =>
  ({ id, projectPath: '/work', state: 'idle', updatedAt: 1, ...fields }) as SessionSummary
const folder = (path: string) => ({ path, name: path.slice(1), diskEmpty: false })

// Several rows set two signs at once to pin down which wins. An approval beats running, running
// beats both a paused recovery and a pending review, and an error beats the last two. Agents at
// work make even a completed session count as working.
test.each([
  [{ state: 'running', pendingApproval: true }, 'waiting_approval'],
  [{ state: 'interrupted', recovery: { status: 'paused' } }, 'waiting_approval'],
  [{ state: 'running', pendingReview: true }, 'working'],
  [{ state: 'running', recovery: { status: 'paused' } }, 'working'],
  [{ state: 'idle', pendingReview: true }, 'pending_review'],
  [{ state: 'completed', pendingReview: true, agentsAtWork: true }, 'working'],
  [{ state: 'completed', pendingReview: false }, 'done'],
  [{ state: 'error', pendingReview: true, recovery: { status: 'paused' } }, 'error'],
  [{ state: 'idle' }, 'stopped'],
] as [Partial<SessionSummary>, string][])('a session with %j shows as %s', (fields, status) => {
  expect(uiStatus(session('a', fields))).toBe(status)
})

/**
 * The type is taken from the function because its input type is not exported. With no contents
 * every project counts as closed, and with no closed groups every group is open.
 */
const noProjects: Parameters<typeof listRows>[1] = {
  closedGroups: new Set(),
  contents: new Map(),
  branches: new Map(),
  selectedSessionId: null,
}

test('every session is in one group, newest first, also when its folder is not in the list', () => {
  const groups = groupSessions({
    projects: [],
    folders: [folder('/work'), folder('/other')],
    sessions: [
      session('old'),
      session('new', { updatedAt: 5, projectPath: '/work/' }),
      session('mine', { projectPath: '/other' }),
      session('lost', { projectPath: '/gone' }),
    ],
    sections: [{ id: 'x', name: 'Release', color: '#fff' }],
    assigned: { mine: 'x', old: 'deleted section' },
    order: ['folder:/other', 'section:x'],
    folderProperties: { '/work': { name: 'Work!' } },
  })
  // The session old names a section that is gone, so it falls back to its folder, after new
  // because 1 is less than 5. The path with a slash at its end still finds /work. That folder is
  // not in the order, so it gets place 2, behind the two that are.
  expect(groups.map(({ key, name, sessions }) => [key, name, ...sessions.map(({ id }) => id)])).toEqual([
    ['folder:/other', 'other'],
    ['section:x', 'Release', 'mine'],
    ['folder:/work', 'Work!', 'new', 'old'],
    ['others', '', 'lost'],
  ])
  // A closed group keeps its header and loses its sessions, here new and old.
  expect(listRows(groups, { ...noProjects, closedGroups: new Set(['folder:/work']) }).map(({ key }) => key)).toEqual([
    'folder:/other',
    'section:x',
    'mine',
    'folder:/work',
    'others',
    'lost',
  ])
})

test('a project stands in its folder with what it holds, a plan and its session as one, and closed only with the open session', () => {
  const groups = groupSessions({
    folders: [folder('/work')],
    projects: [projectOf('site'), projectOf('elsewhere', { repoPath: '/their/computer' })],
    sessions: [
      session('loose'),
      session('a', { projectId: 'site', planId: 'p' }),
      session('b', { projectId: 'site' }),
      session('unlisted', { projectId: 'deleted project' }),
    ],
    sections: [],
    assigned: {},
    order: [],
    folderProperties: {},
  })
  const list = (fields: Partial<typeof noProjects>) =>
    listRows(groups, { ...noProjects, ...fields }).map(({ key, parentKey }) => `${key} < ${parentKey}`)
  // The session of a deleted project is treated like one without a project and stays in its
  // folder.
  const inFolder = ['loose < folder:/work', 'unlisted < folder:/work']
  const others = ['others < undefined', 'project:elsewhere < others']
  // No contents for site means it is closed: b is shown because it is selected, and a is left out.
  expect(list({ selectedSessionId: 'b' })).toEqual([
    'folder:/work < undefined',
    'project:site < folder:/work',
    'b < project:site',
    ...inFolder,
    ...others,
  ])
  const contents = new Map([
    [
      'site',
      {
        items: [
          { kind: 'plan', item: planOf('p') },
          { kind: 'plan', item: planOf('q') },
          { kind: 'checklist', item: { id: 'c', title: '' } },
        ],
        error: null,
      },
    ],
  ])
  // An entry in contents is what opens the project, so both sessions appear without a selection.
  // Plan p has no line of its own since session a carries its id, while q and the checklist do.
  // The null error adds no failure row.
  expect(list({ contents })).toEqual([
    'folder:/work < undefined',
    'project:site < folder:/work',
    'a < project:site',
    'b < project:site',
    'plan:q < project:site',
    'checklist:c < project:site',
    ...inFolder,
    ...others,
  ])
})

test('a closed group shows what needs the person most, and nothing when all is quiet', () => {
  const working = session('a', { state: 'running' })
  expect(mostPressing([working, session('b', { state: 'error' })])).toBe('error')
  expect(mostPressing([session('c'), session('d', { state: 'completed' })])).toBeUndefined()
})

// The source is taken out before the target is looked up. For a after c, that leaves b and c, with
// c at index 1, so a goes in at 2. An unknown target gives null, as does a move onto itself.
test.each([
  ['c', 'a', 'before', ['c', 'a', 'b']],
  ['a', 'c', 'after', ['b', 'c', 'a']],
  ['a', 'a', 'after', null],
  ['a', 'unknown', 'after', null],
] as const)('moving %s to %s (%s) gives %j', (source, target, position, order) => {
  expect(reorderKeys(['a', 'b', 'c'], source, target, position)).toEqual(order)
})
