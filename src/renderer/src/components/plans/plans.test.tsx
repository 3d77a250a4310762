/*
 * Tests the plan panel, the line for a stopped plan and the task dialogs against a faked main
 * process. The variables below stand for its memory: the bridge reads them when it answers, user
 * edits change them and are recorded, and an agent's work is played as an event. Each test opens a
 * plan, acts as a person would, and then compares the recorded edits or what is on the screen.
 * Tests that need a refusal or other data replace single answers of the bridge.
 */
import { localizedError } from '@loomdesk/ipc/page'
import type { PlanAuto, PlanEdit, PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ProfileListing } from '@loomdesk/ipc/areas/profile'
import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent, type UserEvent } from '@testing-library/user-event'
import { createElement, useState, type ReactNode } from 'react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { projectOf } from '../projects/projects.fixture.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { toastStore } from '../../store/toasts.ts'
import { ToastHost } from '../ui/index.ts'
import { noAuto } from './noAuto.ts'
import { PlanPanel } from './PlanPanel.tsx'
import { planOf, taskOf } from './plans.fixture.ts'
import { StoppedPlanLine } from './StoppedPlanLine.tsx'
import { TaskDetailsDialog } from './TaskDetailsDialog.tsx'

/**
 * Goes on counting across the tests and is never reset, so each test has a session id of its own
 * and meets nothing that was kept under an earlier one.
 */
let sessions = 0
let sessionId: string
let revision: number
let items: PlanItem[]
/**
 * One entry for each request, holding all its operations. That is why the tests can tell two edits
 * sent together from two sent one after the other.
 */
let edits: PlanEdit[][]

/** What an agent does meanwhile. */
const change = (next: PlanItem[], auto?: PlanAuto) =>
  act(async () => {
    // Set first, so that a plan fetched after the event agrees with its payload. The revision
    // rises with each event, as it does with each edit.
    items = next
    const payload = { ...planOf(sessionId, ++revision, items), ...(auto && { auto }) }
    bridge.play({ kind: 'session-work-updated', sessionId, payload })
  })

// The answers to the plan requests are functions, so they read the variables at the time of the
// request. A test may therefore change the items later without answering anew.
beforeEach(() => {
  sessionId = `plan-${++sessions}`
  revision = 0
  items = []
  edits = []
  toastStore.set([])
  bridge.answer({
    'profile:list': { profiles: [], errors: [] },
    'provider:allModelOptions': [],
    'fs:glob': [],
    'session:list': [],
    'session:planGet': () => planOf(sessionId, revision, items),
    'session:planUserEdit'({ ops }) {
      // Recorded before it is applied, so a test sees exactly what was sent. A replaced answer
      // that throws records nothing.
      edits.push(ops)
      // The title is taken out of the other fields and falls back to the id, so only an added task
      // gets it from here.
      for (const { op, id, title = id, ...fields } of ops) {
        if (op === 'add') items = [...items, taskOf(id, { title, ...(fields as object) })]
        else items = items.map((item) => (item.id === id ? { ...item, ...(fields as object) } : item))
      }
      return planOf(sessionId, ++revision, items)
    },
  })
})

/** Shows dialogs beside the panel, as the window does. */
function PanelInWindow() {
  const [dialog, setDialog] = useState<ReactNode>()
  // Only the two methods that are called here are made, hence the cast. A component that uses more
  // of the workbench needs it added. One dialog is held at a time, and closing it removes the
  // element.
  const [workbench] = useState(
    () =>
      ({
        now: () => ({ session: null }),
        openDialog: (Dialog, props) => setDialog(createElement(Dialog, { ...props, onClose: () => setDialog(null) })),
      }) as Workbench,
  )
  // The panel stands before the line for a stopped plan. Where both show the same button, the
  // first match is the panel's and the second one the line's.
  return (
    <WorkbenchContext value={workbench}>
      <PlanPanel sessionId={sessionId} />
      <StoppedPlanLine sessionId={sessionId} />
      <ToastHost />
      {dialog}
    </WorkbenchContext>
  )
}

async function open(...plan: PlanItem[]) {
  // Must come before rendering, since the panel asks for the plan as soon as it is mounted.
  items = plan
  render(
    <AppStoreProvider>
      <PanelInWindow />
    </AppStoreProvider>,
  )
  // Waits until the box for new tasks is there, so the tests can go on with queries that do not
  // wait.
  await screen.findByRole('textbox', { name: 'New task' })
  return userEvent.setup()
}

/**
 * Looks for the menu button inside the list item of the task, as each row has one. The name has to
 * match in full: a task that is marked as new is called “c New”, and “c” would not find it.
 */
async function choose(user: UserEvent, task: string, action: string) {
  const title = screen.getByRole('button', { name: task })
  await user.hover(title)
  await user.click(within(title.closest('li')!).getByRole('button', { name: 'Task actions' }))
  await user.click(await screen.findByRole('menuitem', { name: action }))
}

/**
 * Reads the text of the first button in each row, in the order shown. The label of an image is no
 * text, so a new task called “c New” still counts as “c” here.
 */
const rows = () => screen.getAllByRole('listitem').map((row) => within(row).getAllByRole('button')[0]!.textContent)

test('people write one task after the other, and lose none that was refused', async () => {
  const user = await open()
  screen.getByText('There are no tasks yet.')
  // The last Enter is pressed in an empty box and must send nothing, which is why two edits are
  // expected after three presses.
  await user.type(screen.getByRole('textbox'), 'First{Enter}Second{Enter}{Enter}')
  expect(await screen.findByText('Second')).toBeTruthy()
  expect(edits.map(([edit]) => edit)).toEqual([
    { op: 'add', id: expect.stringMatching(/^u-/), title: 'First', status: 'pending', type: 'task' },
    expect.objectContaining({ title: 'Second' }),
  ])
  bridge.answer({
    'session:planUserEdit'() {
      throw new Error('You may not.')
    },
  })
  await user.type(screen.getByRole('textbox'), 'Third{Enter}')
  await expect.poll(() => toastStore.getState()).toMatchObject([{ description: 'You may not.' }])
  // The box keeps the words when the edit is refused, so the person need not type them again.
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Third')
})

test('the list follows the agent while a task is open and another one is being written', async () => {
  const user = await open(
    taskOf('a', { title: 'Migrate', note: 'Slowly.' }),
    taskOf('b', { title: 'Backfill', dependsOn: ['a'] }),
  )
  await user.click(screen.getByRole('button', { name: 'Backfill' }))
  screen.getByText('Blocked by: Migrate')
  await user.type(screen.getByRole('textbox'), 'Half a sen')
  // One event brings two changes: a is done, which frees b, and c is new. The opened row and the
  // half-written text must both survive it.
  await change([
    ...items.map((item) => ({ ...item, ...(item.id === 'a' && { status: 'done' as const }) })),
    taskOf('c'),
  ])
  screen.getByText('1/3 done')
  expect(screen.queryByText('Blocked by: Migrate')).toBeNull()
  screen.getByRole('button', { name: 'Backfill', expanded: true })
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Half a sen')
  within(screen.getByRole('button', { name: 'c New' })).getByRole('img', { name: 'New' })
  // Migrate comes first in the plan but last on the screen, because it is done now.
  expect(rows()).toEqual(['Backfill', 'c', 'Migrate'])

  await user.click(screen.getByRole('button', { name: 'Migrate' }))
  // A click on the details of an open task folds it again.
  await user.click(screen.getByText('Slowly.'))
  expect(screen.queryByText('Slowly.')).toBeNull()
})

test('a task is marked as done, reopened and dropped, and a refusal is told', async () => {
  const user = await open(taskOf('a'), taskOf('b'))
  await choose(user, 'b', 'Mark done')
  await choose(user, 'b', 'Reopen')
  await choose(user, 'a', 'Drop')
  // Three requests with one operation each. Marking as done and reopening are separate edits, not
  // merged.
  expect(edits).toEqual([
    [{ op: 'update', id: 'b', status: 'done' }],
    [{ op: 'update', id: 'b', status: 'pending' }],
    [{ op: 'update', id: 'a', status: 'dropped' }],
  ])
  expect(rows()).toEqual(['b'])
  await user.click(screen.getByRole('button', { name: 'Undo' }))
  expect(rows()).toEqual(['a', 'b'])
  // Undo sends two operations in one request: the old status first, then the release of the field.
  // Without the second one, the status would remain pinned by the person after the undo.
  expect(edits.at(-1)).toEqual([
    { op: 'update', id: 'a', status: 'pending' },
    { op: 'update', id: 'a', unpin: ['status'] },
  ])
  bridge.answer({
    'session:planUserEdit'() {
      throw new Error('Somebody else works on it.')
    },
  })
  await choose(user, 'b', 'Mark done')
  // The list has to match in length too, so the refusal must be the only message left.
  expect(toastStore.getState()).toMatchObject([{ description: 'Somebody else works on it.' }])
})

test('only what the person has changed becomes theirs, and what they type outlives the work of an agent', async () => {
  const task = taskOf('a', { title: 'Migrate', note: 'Slowly.', doneWhen: 'It runs.', agent: 'backend' })
  const user = await open(task, taskOf('b'))
  await choose(user, 'Migrate', 'Edit…')
  const dialog = screen.getByRole('dialog')
  const note = within(dialog).getByRole('textbox', { name: 'Notes' })
  await user.clear(note)
  await user.type(note, 'At night.')
  // The agent changes both fields while the dialog is open. The condition was not touched by the
  // person and follows the agent; the note was, and stays as typed.
  await change([{ ...task, note: 'Fast.', doneWhen: 'All tests pass.' }])
  expect(within(dialog).getByRole<HTMLTextAreaElement>('textbox', { name: 'Done when' }).value).toBe('All tests pass.')
  bridge.answer({
    'session:planUserEdit'() {
      throw new Error('The disk is full.')
    },
  })
  await user.click(within(dialog).getByRole('button', { name: 'Save' }))
  // A failed save leaves the dialog open with the reason in it, so the same text can be saved
  // again.
  await within(dialog).findByText('The disk is full.')

  bridge.answer({
    'session:planUserEdit'({ ops }) {
      edits.push(ops)
      return planOf(sessionId, ++revision, items)
    },
  })
  await user.click(within(dialog).getByRole('button', { name: 'Save' }))
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull()
  // Only the note is sent. The condition that came from the agent is left out, otherwise saving
  // would make it the person's own. The refused attempt is missing, as its answer threw before
  // recording.
  expect(edits).toEqual([[{ op: 'update', id: 'a', note: 'At night.' }]])
})

test('a field goes back to the agents, a file is checked before it is attached, and nothing is left by mistake', async () => {
  const user = await open(taskOf('a', { agent: 'backend', pinnedFields: ['agent'], attachments: ['src/a.ts'] }))
  await choose(user, 'a', 'Edit…')
  const path = screen.getByRole('combobox', { name: 'Files to read' })
  // Each path is refused for another reason: it leaves the folder, it means a file already listed
  // once “./” is resolved, or it uses backslashes. Cancelling one does not block the next, as the
  // box is cleared in between.
  for (const [typed, problem] of [
    ['../secret', /outside/],
    ['src/./a.ts', /“src\/a.ts” is in the list/],
    [String.raw`src\a.ts`, /with “\/”/],
  ] as const) {
    await user.clear(path)
    await user.type(path, `${typed}{Enter}`)
    expect(screen.getByRole('alert').textContent).toMatch(problem)
  }
  await user.clear(path)
  await user.type(path, 'b.ts{Enter}')
  // Choosing the automatic agent gives the field back, so the edit below has an unpin and no value
  // for the agent.
  await user.selectOptions(screen.getByRole('combobox', { name: 'Agent' }), 'Automatic')
  // Escape with unsaved changes asks first. Cancel answers that question only, so the edit dialog
  // and its changes are still there to be saved.
  await user.keyboard('{Escape}')
  await user.click(
    within(screen.getByRole('dialog', { name: /without saving/i })).getByRole('button', { name: 'Cancel' }),
  )
  await user.click(screen.getByRole('button', { name: 'Save' }))
  expect(edits).toEqual([[{ op: 'update', id: 'a', attachments: ['src/a.ts', 'b.ts'], unpin: ['agent'] }]])
})

test('of the files that are dropped on a task, those of the project are attached, and why another one is not is told', async () => {
  // The dropped paths are absolute, and the project folder of the session decides which belong to
  // it: “/project/a.ts” is attached as “a.ts”.
  bridge.answer({ 'session:list': [sessionOf(sessionId, { projectPath: '/project' })] })
  const user = await open(taskOf('a'))
  await choose(user, 'a', 'Edit…')
  const paths = vi.spyOn(window.loomDesk!, 'getDroppedFilePath')
  // The answers are used up in order, so the first file dropped lies elsewhere and the second one
  // in the project. The refusal of the first must not stop the second.
  paths.mockResolvedValueOnce('/elsewhere/b.ts').mockResolvedValueOnce('/project/a.ts')
  fireEvent.drop(screen.getByRole('combobox', { name: 'Files to read' }), {
    dataTransfer: { files: [new File([], 'b.ts'), new File([], 'a.ts')] },
  })
  expect((await screen.findByRole('alert')).textContent).toMatch(/elsewhere/)
  await user.click(screen.getByRole('button', { name: 'Save' }))
  expect(edits).toEqual([[{ op: 'update', id: 'a', attachments: ['a.ts'] }]])
})

/**
 * Gives a model option its effort levels and nothing else, which the cast lets pass.
 */
const reasoning = (...effortLevels: string[]) => ({ reasoning: { effortLevels } as never })

test('a field that is given back is not sent again, and an effort that the model does not know is', async () => {
  const provider = { providerId: 'p', providerName: 'P', alias: 'p' }
  bridge.answer({
    'provider:allModelOptions': [
      { ...provider, modelId: 'large', label: 'Large', ...reasoning('low', 'high') },
      { ...provider, modelId: 'small', label: 'Small', ...reasoning('low') },
    ],
  })
  const user = await open(
    taskOf('a', { note: 'Mine.', model: 'large', effort: 'high', pinnedFields: ['note', 'model', 'effort'] }),
  )
  await choose(user, 'a', 'Edit…')
  // Three fields are pinned, and the first button is the one for the note, as the first edit below
  // shows.
  await user.click(screen.getAllByRole('button', { name: 'Unpin' })[0]!)
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await choose(user, 'a', 'Edit…')
  // Small knows only the effort “low”, while the task has “high”. The effort is therefore given
  // back together with the new model. The note, released before, must not appear again.
  await user.selectOptions(screen.getByRole('combobox', { name: 'Model' }), 'Small')
  await user.click(screen.getByRole('button', { name: 'Save' }))
  expect(edits).toEqual([
    [{ op: 'update', id: 'a', unpin: ['note'] }],
    [{ op: 'update', id: 'a', model: 'small', unpin: ['effort'] }],
  ])
})

test('a task waits for others, but not for one that waits for it', async () => {
  // Task b already waits for a, so a may not wait for b. Task c waits for a dropped one and can
  // never begin. Task d waits for a milestone, which can be unticked like a task.
  const user = await open(
    taskOf('a'),
    taskOf('b', { dependsOn: ['a'] }),
    taskOf('c', { dependsOn: ['gone'], pinnedFields: ['dependsOn'] }),
    taskOf('gone', { status: 'dropped' }),
    taskOf('d', { dependsOn: ['mark'] }),
    taskOf('mark', { type: 'milestone' }),
  )
  screen.getByText(/“c” is blocked for good/)
  await choose(user, 'a', 'Dependencies…')
  expect(screen.queryByRole('button', { name: 'Unpin' })).toBeNull()
  expect(screen.getByRole<HTMLInputElement>('checkbox', { name: /b.*Waits for this task/ }).disabled).toBe(true)
  await user.click(screen.getByRole('checkbox', { name: /c/ }))
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await choose(user, 'c', 'Dependencies…')
  // Unpinning here is sent at once: the dialog is left with Escape, without Save, and the edit is
  // still expected below.
  await user.click(screen.getByRole('button', { name: 'Unpin' }))
  await user.keyboard('{Escape}')
  await choose(user, 'd', 'Dependencies…')
  await user.click(screen.getByRole('checkbox', { name: /mark/ }))
  await user.click(screen.getByRole('button', { name: 'Save' }))
  expect(edits).toEqual([
    [{ op: 'update', id: 'a', dependsOn: ['c'] }],
    [{ op: 'update', id: 'c', unpin: ['dependsOn'] }],
    [{ op: 'update', id: 'd', dependsOn: [] }],
  ])
})

test('limits are sent once they are written, also when their menu closes, and what is no number is not', async () => {
  const user = await open(taskOf('a'))
  const sent: object[] = []
  // Serves both requests, so what is sent is kept in one order across them. It returns the plan
  // unchanged, which leaves the mode as it was before the switch was pressed.
  const answer = (input: object) => {
    sent.push(input)
    return planOf(sessionId, revision, items)
  }
  bridge.answer({ 'session:planSetAuto': answer, 'session:planSetMaxCycles': answer })
  await user.click(screen.getByRole('switch', { name: 'Goes on by itself' }))
  await user.click(screen.getByRole('button', { name: 'Continuation settings' }))
  // The number goes out when the next box is entered, not with each key. “-1x” is no number and
  // sends nothing, and “.5” is sent as 0.5 when Escape closes the menu.
  await user.type(screen.getByRole('textbox', { name: 'Max turns' }), '50')
  await user.type(screen.getByRole('textbox', { name: 'Max minutes' }), '-1x')
  await user.type(screen.getByRole('textbox', { name: 'Max cost in US dollars' }), '.5{Escape}')
  expect(sent).toEqual([
    { sessionId, mode: 'auto' },
    { sessionId, maxCycles: 50 },
    { sessionId, mode: 'off', maxCostUsd: 0.5 },
  ])
})

test('the history says what each change has done, as far as it was kept', async () => {
  const [a, b] = [taskOf('a', { title: 'Migrate' }), taskOf('b')]
  const counts = { added: 0, changed: 0, removed: 0, taskIds: [] }
  const revisionOf = { timestamp: 1, source: 'agent' } as const
  // The oldest revision has lost its items, the second has counts but no reason, and the third has
  // a reason and full items. Together they cover what can be told of a change.
  bridge.answer({
    'session:planRevisions': [
      { ...revisionOf, revision: 0, reason: 'A first idea', items: [], itemsTrimmed: true },
      { ...revisionOf, revision: 1, items: [a], changes: { ...counts, added: 1 } },
      { ...revisionOf, revision: 2, source: 'user', reason: 'Ready', items: [{ ...a, status: 'done' }, b] },
    ],
  })
  const user = await open(a)
  await user.click(screen.getByRole('button', { name: 'History' }))
  await user.click(await screen.findByRole('button', { name: /^Ready.*You/ }))
  // Found by comparing the items of this revision with those of the one before, as no changes came
  // with it.
  screen.getByText('Migrate: Pending → Done')
  // Without a reason, the entry is named after its counts. The revision before it was trimmed, so
  // there is nothing to compare with, and a notice says so.
  await user.click(screen.getByRole('button', { name: /^1 task added.*Agent/ }))
  screen.getByText('Only the latest changes are kept in full.')
  await user.click(screen.getByRole('button', { name: 'Back to the plan' }))
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'History' }))
})

test('a plan whose file is damaged is begun anew by one press', async () => {
  // The text expected below comes from the key and the path, not from this message, which does not
  // mention where the file is kept.
  const failure = localizedError('The file is damaged.', 'planFailure.damaged', { path: '/plans/old.json' })
  // Reading fails until the plan has been started anew, so the empty list can appear only after
  // the button was pressed.
  let isDamaged = true
  bridge.answer({
    'session:planGet'() {
      if (isDamaged) throw failure
      return planOf(sessionId, 0, [])
    },
    'session:planStartAnew'() {
      isDamaged = false
      return { ...planOf(sessionId, 0, []), revisionCount: 0 }
    },
  })
  // Rendered here instead of through the helper, since this test waits for the failure and not for
  // the box for new tasks.
  render(
    <AppStoreProvider>
      <PanelInWindow />
    </AppStoreProvider>,
  )
  await screen.findByText(/is kept in \/plans\/old.json/)
  await userEvent.click(screen.getByRole('button', { name: 'Start anew' }))
  await screen.findByText('There are no tasks yet.')
  expect(screen.queryByRole('alert')).toBeNull()
})

// Each case gives the name, the fields of the continuation, the state of the session and the
// notice expected for them. In all four, b is ready because a is done.
test.each([
  ['rests although it goes on by itself', { mode: 'auto' }, 'idle', /rests/],
  ['had reached its goal', { mode: 'semi', lastStopReason: 'goal_met' }, 'idle', /rests/],
  ['has done one task after it had stopped', { mode: 'semi' }, 'idle', /rests/],
  ['has failed', { mode: 'auto' }, 'error', /after a failure/],
] as const)('an agent that %s can be sent to a task that became ready', async (_, fields, state, notice) => {
  // Only timeouts are faked, and they also move on with real time, so that waiting for elements
  // does not hang. The real ones come back even when the test fails.
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const auto = { ...noAuto, ...fields }
  const told: string[] = []
  bridge.answer({
    'session:list': [sessionOf(sessionId, { state })],
    'task:list': [],
    'session:planGet': () => ({ ...planOf(sessionId, revision, items), auto }),
    'session:planContinueNow'({ sessionId: id }) {
      told.push(id)
      return { ...planOf(id, revision, items), auto }
    },
  })
  const user = await open(taskOf('a', { status: 'done' }), taskOf('b'))
  // Moves the clock ahead by 1.5 seconds at once instead of waiting for them, then looks for the
  // notice.
  await act(() => vi.advanceTimersByTimeAsync(1500))
  await screen.findByText(notice)
  // One case has stopped because its goal was met. With a task ready again, the panel must no
  // longer say so.
  expect(screen.queryByText('The goal is reached.')).toBeNull()
  await user.click(screen.getByRole('button', { name: /^(Continue now|Do the next task)$/ }))
  expect(told).toEqual([sessionId])
})

test('a plan that has stopped says why, in the conversation as well, and its button what it does', async () => {
  // Only the message reaches the plan, as a plain string. “Paint” stands in the parameters and not
  // in the words, so finding it on the screen shows that they travel along and are put into the
  // text.
  const detail = localizedError('It is blind.', 'planRefusal.blindModel', { title: 'Paint', files: '#1', modelId: 'm' })
  const auto = { ...noAuto, mode: 'semi', lastStopReason: 'turn_error', lastStopDetail: detail.message } as const
  bridge.answer({ 'session:planGet': () => ({ ...planOf(sessionId, revision, items), auto }) })
  await open(taskOf('a'))
  // Twice, once in the panel and once in the line, which must agree.
  expect(screen.getAllByText(/^The agent has stopped after a failure\..*Paint/)).toHaveLength(2)
  expect(screen.getAllByRole('button', { name: 'Do the next task' })).toHaveLength(2)
  await change([taskOf('a', { status: 'done' })])
  expect(screen.queryByText(/has stopped/)).toBeNull()

  // An agent that has found no tasks for its goal is asked for them.
  const goal = { condition: 'All is well', verdict: 'not_met' } as const
  // Nothing is left to do, yet the goal is not met. The button then offers to continue, since
  // there is no next task to name.
  await change([taskOf('a', { status: 'done' })], { ...auto, goal, lastStopReason: 'no_progress' })
  expect(screen.getAllByRole('button', { name: 'Continue now' })).toHaveLength(2)
})

test('with Ultradesk, a plan says that its tasks wait for a word to the agents, and passes it on', async () => {
  const told: string[] = []
  bridge.answer({
    'session:list': [sessionOf(sessionId, { ultraMode: true })],
    'task:list': [],
    'session:planContinueNow'({ sessionId: id }) {
      told.push(id)
      return { ...planOf(id, ++revision, items), auto: { ...noAuto, mode: 'auto' } }
    },
  })
  // Task c waits for a, so two of the three are ready.
  const user = await open(taskOf('a'), taskOf('b'), taskOf('c', { dependsOn: ['a'] }))
  expect(await screen.findAllByText('2 tasks are ready for the agents.')).toHaveLength(2)
  // The second button is the one in the line outside the panel. The answer raises the revision and
  // sets the mode to automatic, after which both notices have to go.
  await user.click(screen.getAllByRole('button', { name: 'Continue now' })[1]!)
  expect(told).toEqual([sessionId])
  await waitFor(() => expect(screen.queryByText(/are ready for/)).toBeNull())
})

test('a task of a project that no session works on can get the agents and files of the project', async () => {
  const asked: object[] = []
  // Not the id of the session in these tests, so the folder can come only from the project.
  const plan = 'plan-of-a-project'
  // The profile is returned for the project's folder alone. Finding it among the options thus
  // proves that the right folder was asked for.
  bridge.answer({
    'project:get': { ok: true, project: projectOf('shop', { repoPath: '/code/shop' }), lastSyncedAt: '' },
    'profile:list': ({ folder }) => ({
      profiles: folder === '/code/shop' ? [{ name: 'backend' } as ProfileListing['profiles'][number]] : [],
      errors: [],
    }),
    'fs:glob'(input) {
      asked.push(input)
      return []
    },
    'session:planGet': () => planOf(plan, 0, [taskOf('a')]),
  })
  const item = taskOf('a')
  render(
    <AppStoreProvider>
      <TaskDetailsDialog sessionId={plan} projectId="shop" item={item} onClose={() => {}} />
    </AppStoreProvider>,
  )
  await screen.findByRole('option', { name: 'backend' })
  expect(asked.at(-1)).toMatchObject({ folder: '/code/shop' })
})
