/*
 * Checks plans from the plain status function up to the panel as a person uses it, including
 * failed starts, double presses and changes made meanwhile. The panel is rendered inside `Window`,
 * which supplies the contexts and a small workbench, while `bridge.answer` sets what each channel
 * answers. `opened` and `session` are shared by all tests: the workbench writes to the first and
 * reads the second. Each test that renders the panel uses a project id of its own, which keeps
 * apart whatever is held per project.
 */
import type { AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { localizedError } from '@loomdesk/ipc/page'
import { act, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { type ReactNode, useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { bridge, type ChannelAnswers } from '../../../../../test/support/bridge.ts'
import { CircumstancesContext, type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { AuthProvider } from '../account/index.ts'
import { createPlan } from '../plans/createPlan.ts'
import { planOf as tasksOf, taskOf } from '../plans/plans.fixture.ts'
import { planOf, projectOf } from '../projects/projects.fixture.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { describePlanStatus } from './planStatus.ts'
import { ProjectPlanPanel } from './ProjectPlanPanel.tsx'

// Two tests turn on fake timers. Resetting them here also works when such a test fails halfway.
afterEach(() => vi.useRealTimers())

/**
 * The answers that most tests start from. The user is null, so a reservation by `bea` belongs to
 * somebody else.
 */
const person: ChannelAnswers = {
  'auth:status': { signedIn: true, user: null, expiresAt: null, lastVerifiedAt: null, unverified: false },
  'session:list': [],
  'project:get': { ok: true, project: projectOf('shop'), lastSyncedAt: '' },
}
/** The sessions that the window was told to open. */
const opened: string[] = []
/** The one that the person sees. */
let session: SessionSummary | null = null

const idle = { state: 'idle', pendingApproval: false } as const
const running = { state: 'running', pendingApproval: false } as const

// The rows fix which rule wins. A finished phase beats a running session, a pending approval beats
// running, and running beats both the paused flag and a reservation. For a plan in `desarrollando`
// the reservation counts only without a session: idle and reserved gives stopped, no session and
// reserved gives reserved.
test.each([
  ['finished', { phase: 'terminado' }, running, false],
  ['stopped', { flags: ['pausado'] }, idle, false],
  ['working', { flags: ['pausado'] }, running, false],
  ['stopped', {}, { state: 'running', pendingApproval: true }, false],
  ['working', { phase: 'desarrollando' }, running, true],
  ['stopped', {}, { state: 'error', pendingApproval: false }, true],
  ['stopped', { phase: 'desarrollando' }, idle, true],
  ['stopped', { phase: 'desarrollando' }, undefined, false],
  ['reserved', { phase: 'desarrollando' }, undefined, true],
  ['reserved', {}, idle, true],
  ['unstarted', {}, undefined, false],
] as const)('a plan is "%s" with %j, %j and reserved: %s', (status, fields, session, isReserved) => {
  // The flags of a row are readonly because of `as const`, so they are copied into a new array. A
  // row without flags gets an empty one.
  expect(
    describePlanStatus(
      { ...planOf('p'), ...fields, flags: [...((fields as ProjectPlan).flags ?? [])] },
      session,
      isReserved,
    ),
  ).toBe(status)
})

test('whoever has changed a plan, and so keeps it, does not read that it is taken', async () => {
  const user = { id: 'ana' } as AuthSessionStatus['user']
  // Ten minutes ahead, so the reservation is in force. Only the match between `ana` and
  // `reservedBy` keeps the mark from reading “Taken”.
  const reservedUntil = new Date(Date.now() + 10 * 60_000).toISOString()
  bridge.answer({
    'auth:status': { signedIn: true, user, expiresAt: null, lastVerifiedAt: null, unverified: false },
    'session:list': [],
    'session:projectPlans': { ok: true, plans: [planOf('own', { reservedBy: 'ana', reservedUntil })] },
    'session:planGet': tasksOf('own', 0, [taskOf('a')]),
  })
  render(
    <Window>
      <ProjectPlanPanel projectId="own" id="own" />
    </Window>,
  )
  expect(await screen.findByRole('img', { name: 'Not begun' })).toBeTruthy()
})

/**
 * A second call replaces the answers of the first. That is how a change by somebody else gets to
 * the panel, with a higher revision for the tasks.
 */
const answerWith = (title: string, task: string, revision: number) =>
  bridge.answer({
    ...person,
    'session:projectPlans': { ok: true, plans: [planOf('q', { title })] },
    'session:planGet': tasksOf('q', revision, [taskOf('a', { title: task })]),
  })

test('what others change in a plan shows while the person writes in it', async () => {
  // `Date` stays real here. `shouldAdvanceTime` moves the fake clock along with the real one, so
  // waits that rest on timeouts still end.
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout'] })
  answerWith('Receipts', 'Print them', 0)
  render(
    <Window>
      <ProjectPlanPanel projectId="market" id="q" />
    </Window>,
  )
  await screen.findByRole('button', { name: 'Print them' })
  // user-event pauses between its actions with a timeout, so it has to push the fake clock forward
  // itself.
  const user = userEvent.setup({ advanceTimers: (ms) => vi.advanceTimersByTime(ms) })
  const field = screen.getByRole('textbox', { name: 'New task' })
  await user.type(field, 'Sign')
  answerWith('Bills', 'Send them', 1)
  // No event announces the change. Within these ten seconds the panel has to read the plan and its
  // tasks again by itself.
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  await screen.findByRole('button', { name: 'Send them' })
  expect(screen.getByText('Bills')).toBeTruthy()
  expect(field).toHaveProperty('value', 'Sign')
})

test('a new plan opens where its first task is written', async () => {
  // The id is not known before `createPlan` sends it with `session:projectCreate`. The other
  // answers are functions, so they read it when they are called.
  let planId = ''
  const listPlans = () => ({ ok: true as const, plans: [planOf(planId, { title: 'Moving' })] })
  bridge.answer({
    ...person,
    'session:projectCreate'({ sessionId }) {
      planId = sessionId
      return listPlans()
    },
    'session:projectPlans': listPlans,
    'session:planGet': () => tasksOf(planId, 0, []),
  })
  // Has just the two functions that this path needs. Nothing is rendered until `openProjectItem`
  // gets the id of the new plan.
  const workbench = {
    ask: async () => 'Moving',
    openProjectItem: ({ id }: { id: string }) =>
      render(
        <Window>
          <ProjectPlanPanel projectId="harbour" id={id} />
        </Window>,
      ),
  }
  await act(() => createPlan(workbench as unknown as Workbench, 'harbour'))
  const field = await screen.findByRole('textbox', { name: 'New task' })
  // The focus may arrive after the field has appeared, hence the wait.
  await waitFor(() => expect(document.activeElement).toBe(field))
})

test('starting a plan of somebody else says who has it, and offers it as soon as their time is over', async () => {
  // `Date` is faked too, because the end of the reservation is compared with the current time and
  // has to pass during the test.
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  const until = new Date(Date.now() + 10 * 60_000).toISOString()
  const plan = planOf('p', {
    title: 'Receipts',
    phase: 'desarrollando',
    reservedBy: 'bea',
    reservedByName: 'Bea',
    reservedUntil: until,
  })
  bridge.answer({
    ...person,
    'session:projectPlans': { ok: true, plans: [plan] },
    'session:planGet': tasksOf('p', 0, [taskOf('a')]),
    'session:projectStart'() {
      // A plain error without a code, so `launchPlan` can learn of the holder only by reading the
      // plans again after the failure.
      throw new Error('Cannot reserve plan: reserved')
    },
  })
  render(
    <Window>
      <ProjectPlanPanel projectId="shop" id="p" />
    </Window>,
  )
  const user = userEvent.setup({ advanceTimers: (ms) => vi.advanceTimersByTime(ms) })
  await screen.findByRole('img', { name: 'Taken' })
  await user.click(screen.getByRole('button', { name: 'Go on' }))
  await screen.findByRole('dialog', { name: 'Bea is working on “Receipts”' })
  // This takes the clock to the end of the reservation. The open dialog has to change by itself,
  // without another press.
  await act(() => vi.advanceTimersByTimeAsync(10 * 60_000))
  await screen.findByRole('dialog', { name: '“Receipts” is free' })
  await user.keyboard('{Escape}')
  // With the reservation over and no session, a plan in `desarrollando` counts as stopped, which
  // the mark calls “Waits”.
  await screen.findByRole('img', { name: 'Waits' })
  await user.click(screen.getByRole('button', { name: 'Options of “Receipts”' }))
  // A reservation that has run out counts as none: it can be made anew, and there is nothing to
  // release.
  expect([isOffered(/^Reserve/), isOffered(/^Release/)]).toEqual([true, false])
})

test('whoever starts a plan in a folder without a commit reads what to do, and can try again', async () => {
  // The code is one of `withoutCommit`, which leads `launchPlan` to the dialog about the missing
  // commit, as nobody holds the plan. The folder comes back in the text awaited below.
  const reason = localizedError('No repository.', 'git.noRepository', { folder: '/work/shop' })
  let attempts = 0
  bridge.answer({
    ...person,
    'session:projectPlans': { ok: true, plans: [planOf('r', { title: 'Prices' })] },
    'session:planGet': tasksOf('r', 0, [taskOf('a')]),
    'session:projectStart'() {
      attempts++
      throw reason
    },
  })
  render(
    <Window>
      <ProjectPlanPanel projectId="prices" id="r" />
    </Window>,
  )
  const user = userEvent.setup()
  await user.click(await screen.findByRole('button', { name: 'Start' }))
  await screen.findByText(/no git repository: \/work\/shop/)
  screen.getByText(/Run “git init” in the folder/)
  await user.click(screen.getByRole('button', { name: 'Try again' }))
  // One attempt from “Start” and one from “Try again”. The second gets through only because
  // `launchPlan` takes the plan out of `underWay` after a failure too.
  await waitFor(() => expect(attempts).toBe(2))
})

test('an agent begins with a plan once, however often the person presses, and reads more than people see', async () => {
  const sent: string[] = []
  bridge.answer({
    ...person,
    'session:projectPlans': { ok: true, plans: [planOf('q', { title: 'Labels' })] },
    'session:planGet': tasksOf('q', 0, [taskOf('a')]),
    'session:projectStart': { sessionId: 's' },
    'session:readTurns': [],
    'session:projectLaunchPrompt': { ok: true, prompt: 'The tasks. ' },
    'session:send': ({ text }) => void sent.push(text),
  })
  render(
    <Window>
      <ProjectPlanPanel projectId="labels" id="q" />
    </Window>,
  )
  // The second press has to find the plan's id in `underWay` and return, or two messages would be
  // sent.
  await userEvent.setup().dblClick(await screen.findByRole('button', { name: 'Start' }))
  // No turns have been read, so the agent gets the prompt “The tasks. ” followed by the message
  // that people see.
  await waitFor(() => expect(sent).toEqual(['The tasks. Work on the plan “Labels”.']))
  expect(opened).toContain('s')
})

test('whoever goes on to another session while the copy for a plan is made is left there', async () => {
  const sent: string[] = []
  bridge.answer({
    ...person,
    'session:projectPlans': { ok: true, plans: [planOf('u', { title: 'Stock' })] },
    'session:planGet': tasksOf('u', 0, [taskOf('a')]),
    'session:projectStart'() {
      // Changes the session in view while the start is under way. `launchPlan` saw none before and
      // sees `other` now, so it does not open `worker`, but it still sends the message there.
      session = sessionOf('other')
      return { sessionId: 'worker' }
    },
    'session:readTurns': [],
    'session:projectLaunchPrompt': { ok: true, prompt: '' },
    'session:send': ({ sessionId }) => void sent.push(sessionId),
  })
  render(
    <Window>
      <ProjectPlanPanel projectId="stock" id="u" />
    </Window>,
  )
  await userEvent.click(await screen.findByRole('button', { name: 'Start' }))
  await waitFor(() => expect(sent).toEqual(['worker']))
  expect(opened).not.toContain('worker')
})

/**
 * A disabled item stays in the menu and is marked with `aria-disabled`. If the item is missing
 * altogether, `getByRole` throws.
 */
const isOffered = (name: RegExp) => !screen.getByRole('menuitem', { name }).hasAttribute('aria-disabled')

/**
 * The surroundings that the panel needs. A dialog opened through the workbench is kept in state
 * and drawn inside the same contexts, until its `onClose` removes it.
 */
function Window({ children }: { children: ReactNode }) {
  const [dialog, setDialog] = useState<ReactNode>()
  const workbench = {
    // Reads `session` at each call, so a test can change it halfway. With `isPhone` true,
    // `launchPlan` does not call `openPanel`, which this workbench lacks.
    now: () => ({ isPhone: true, session }),
    openSession: (id) => void opened.push(id),
    openDialog: ((Dialog, props) =>
      setDialog(<Dialog {...props} onClose={() => setDialog(undefined)} />)) as Workbench['openDialog'],
  } as Workbench
  // Starting is the only permission, so the menu has no items for renaming or removing.
  const now = { permissions: ['project:launch'] } as unknown as React.ContextType<typeof CircumstancesContext>
  return (
    <AuthProvider>
      <AppStoreProvider>
        <CircumstancesContext value={now}>
          <WorkbenchContext value={workbench}>
            {children}
            {dialog}
          </WorkbenchContext>
        </CircumstancesContext>
      </AppStoreProvider>
    </AuthProvider>
  )
}
