/*
 * Tests the automations page and its column together through what a person sees and does, with the
 * bridge answering in place of the scheduler. The answers read and replace a few variables that
 * are set anew before each test, so a test changes the scheduler's state by assigning to them and
 * checks the recorded requests afterwards. Events played through the bridge make the page read
 * again. Unsaved text lives longer than a rendered page, so a test that leaves some behind has to
 * give it up before it ends.
 */
import 'fake-indexeddb/auto'
import type { ChannelRequest, EventEnvelope } from '@loomdesk/ipc'
import type { Automation, AutomationDetails, AutomationRun, SchedulerHealth } from '@loomdesk/ipc/areas/scheduler'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { act, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { useState } from 'react'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { contribute, WorkbenchContext, type Workbench } from '../../contributions/index.ts'
import { getToolPresenter } from '../../contributions/toolPresenter.ts'
import { toastStore } from '../../store/toasts.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import './automationNotices.ts'
import './automationTools.contribution.ts'
import { AutomationsPage, type AutomationsPageProps } from './AutomationsPage.tsx'
import { AutomationsSidebar } from './AutomationsSidebar.tsx'
import { buildSandboxedHtmlDocument } from './sandboxedHtml.ts'

const timezone = 'Europe/Madrid'
const policy: Automation['policy'] = {
  timezone,
  dst: 'shift-forward',
  misfire: 'skip',
  catchUp: 'none',
  overlap: 'skip',
  concurrency: { maxConcurrent: 1, scope: 'schedule' },
}

/**
 * Revision 3 is the number that the tests expect back as expectedRevision. The name is the
 * schedule id unless overridden, so tests can find an automation on screen by its id.
 */
function automationOf(scheduleId: string, fields: Partial<AutomationDetails> = {}): AutomationDetails {
  return {
    scheduleId,
    revision: 3,
    name: scheduleId,
    scheduleLabel: 'Every weekday at 9:00',
    scheduleText: 'weekdays at nine',
    cronPattern: '0 9 * * 1-5',
    timezone,
    policy,
    enabled: true,
    createdAt: 0,
    updatedAt: 0,
    accessibleLabel: scheduleId,
    webhookEnabled: false,
    workspaceRoot: '/work',
    prompt: 'Look through the failed builds.',
    ...fields,
  }
}

/**
 * The label is cut from the ISO text and not converted to the time zone: 2027-01-04T07:15:00.000Z
 * gives “at 07:15”, which is the UTC time. Tests that look for the label must count on that.
 */
const nextAt = (at: string) => ({ at, timezone, label: `at ${at.slice(11, 16)}` })
/**
 * Duration, cost and tokens are left out by default, so a test that needs one of them on screen
 * has to pass it.
 */
const runOf = (runId: string, fields: Partial<AutomationRun> = {}): AutomationRun => ({
  runId,
  scheduleId: 'builds',
  status: 'success',
  triggeredAt: '2027-01-04T08:00:00.000Z',
  attempt: 1,
  reportId: runId,
  accessibleLabel: `Run ${runId}`,
  ...fields,
})

/**
 * What the simulated scheduler holds. The answers look at these variables when they are called, so
 * assigning a new array in the middle of a test changes what the next reading returns.
 */
let automations: AutomationDetails[]
let runs: AutomationRun[]
let health: SchedulerHealth
let sessions: SessionSummary[]
/**
 * The requests that were noted, in the order they came. Comparing the whole array also proves that
 * nothing else was noted in between.
 */
let sent: [channel: string, request: unknown][]
let opened: string[]

// Runs before the body of each test, which can therefore replace single answers or variables and
// rely on the rest. The stored choice of view is cleared too, since it would carry over from one
// test to the next.
beforeEach(() => {
  localStorage.clear()
  automations = [automationOf('builds')]
  runs = []
  health = { running: true, host: 'desktop', standby: false, missedSinceLastStart: 0 }
  sessions = [sessionOf('chat', { projectPath: '/work/shop' })]
  sent = []
  opened = []
  const note = (channel: string, request: unknown) => void sent.push([channel, request])
  // Puts a changed copy into a new array and leaves the old objects alone, so data handed out
  // earlier does not change behind the page's back. The id has to be known: for a missing one the
  // spread of undefined would yield a record with only the changed fields.
  const change = ({ scheduleId }: { scheduleId: string }, fields: Partial<AutomationDetails>) => {
    const changed = { ...automations.find((one) => one.scheduleId === scheduleId)!, ...fields }
    automations = automations.map((one) => (one.scheduleId === scheduleId ? changed : one))
    return changed
  }
  // The usual behaviour of each channel. Tests call this again with only the channels that should
  // act differently, and count on the others staying as they are here.
  bridge.answer({
    'session:list': () => sessions,
    'workflow:list': [],
    'provider:allModelOptions': [],
    'config:get': ({ key }: ChannelRequest<'config:get'>) =>
      key === 'models.auxiliaryAgent' ? { mode: 'fixed', providerId: 'p', modelId: 'small' } : undefined,
    'scheduler:list': () => automations,
    'scheduler:health': () => health,
    'scheduler:inspect': ({ scheduleId }) => automations.find((one) => one.scheduleId === scheduleId) ?? null,
    'scheduler:executions': () => runs,
    'scheduler:stats': ({ scheduleId }) => {
      // Dividing by at least 1 gives a rate of 0 where there are no runs, not NaN. One success in
      // two runs gives 0.5, which the page shows as 50%.
      const successRate = runs.filter(({ status }) => status === 'success').length / (runs.length || 1)
      return { scheduleId, totalRuns: runs.length, successRate }
    },
    'scheduler:eventTypes': [],
    'scheduler:eventLog': [],
    'scheduler:pause'(request) {
      note('pause', request)
      return change(request, { enabled: false, revision: 4 })
    },
    'scheduler:run'(request) {
      note('run', request)
      return { executionId: 'next', status: 'pending' }
    },
    'scheduler:describe'(request) {
      // Only the words are noted, not the whole request, so tests compare this entry with plain
      // text.
      note('describe', request.description)
      return { cronPattern: '15 8 * * 1-5', timezone: request.timezone, scheduleLabel: 'Every weekday at 8:15' }
    },
    'scheduler:create'(request) {
      note('create', request)
      const { name, scheduleLabel = '' } = request
      // The new automation takes its name as its id, and keeps only name and label from the
      // request. What else was sent has to be checked in the noted request, not on the page.
      const created = automationOf(name, { scheduleLabel, nextExecution: nextAt('2027-01-04T07:15:00.000Z') })
      automations = [...automations, created]
      return created
    },
    'scheduler:update'(request) {
      note('update', request)
      // The revision and the approving conversation belong to the request and not to the
      // automation, so they are taken out before the rest is merged. A null endsAt is left out as
      // well, which keeps the end date the automation had.
      const { expectedRevision: _, approvalSessionId: __, endsAt, ...fields } = request
      return change(request, { ...fields, ...(endsAt && { endsAt }), revision: 4 })
    },
  })
})

/** The window with the automations open. */
function Window(first: AutomationsPageProps) {
  // The parameters are state because the column and the page navigate through openView. Setting
  // them renders both again with the same filter and schedule id, as a real change of view would.
  const [params, setParams] = useState(first)
  const workbench = {
    // Only these two methods of the workbench exist here, hence the cast. The name of the view is
    // ignored, since there is just one to show.
    openView: (_: string, next: AutomationsPageProps) => setParams(next),
    openSession: (sessionId: string) => opened.push(sessionId),
  } as unknown as Workbench
  return (
    <AppStoreProvider>
      <WorkbenchContext value={workbench}>
        <AutomationsSidebar {...params} />
        <AutomationsPage {...params} />
      </WorkbenchContext>
    </AppStoreProvider>
  )
}

/**
 * Set variables and answers that the first reading needs before calling this, because rendering
 * starts the requests. It returns the simulated user for the steps that follow.
 */
const show = (params: AutomationsPageProps = { filter: 'all' }) => {
  render(<Window {...params} />)
  return userEvent.setup()
}
/**
 * Waits until the button appears, so it can be used right after a step that loads something. A
 * text must match the whole accessible name, counts included, as in “Active 3”.
 */
const button = (name: RegExp | string) => screen.findByRole('button', { name })
const box = (name: string) => screen.findByRole<HTMLInputElement>('textbox', { name })
/**
 * The message that a run of this automation has news. The run id does not matter to the tests,
 * which only check whether the page reads the runs again.
 */
const tellRun = (scheduleId: string): EventEnvelope => ({
  kind: 'scheduler-notification',
  payload: { status: 'run', scheduleId, runId: 'x' },
})

// Four automations that differ in next run, last result and being enabled, given in another order
// than the one expected.
test('the list tells what comes next, and the filters what needs a look', async () => {
  automations = [
    automationOf('without a time', { eventType: 'git.push', cronPattern: '', lastResult: 'success' }),
    automationOf('later', { nextExecution: nextAt('2027-01-05T08:00:00.000Z'), lastResult: 'failed' }),
    automationOf('sooner', { nextExecution: nextAt('2027-01-04T08:00:00.000Z') }),
    automationOf('never', { enabled: false, problem: 'This time never comes.' }),
  ]
  const user = show()
  const list = await screen.findByRole('tabpanel')
  // A function and not a value, because the rows have to be read again after each filter.
  const names = () =>
    within(list)
      .getAllByRole('listitem')
      .map((row) => within(row).getByRole('button').textContent)
  await screen.findByText('4 automations')
  // Those with a next run come first, soonest on top. The two without one follow, and not in the
  // order they were given.
  expect(names()).toEqual(['sooner', 'later', 'never', 'without a time'])
  within(list).getByText('This time never comes.')
  within(list).getByText('On “git.push”')
  // The two that have no last result, “sooner” and “never”.
  expect(within(list).getAllByText('has not run yet')).toHaveLength(2)

  // Three of the four are enabled. The test waits for the new count before it goes on, so it does
  // not read the rows of the previous filter.
  await user.click(await button('Active 3'))
  await screen.findByText('3 automations')
  await user.click(await button('Last run failed 1'))
  await screen.findByText('1 automation')
  expect(names()).toEqual(['later'])

  await user.click(screen.getByRole('radio', { name: 'Cards' }))
  expect(localStorage.getItem('loomdesk.automations.view')).toBe('cards')
})

// The first row has two troubles at once, a stopped schedule and three missed runs, and expects to
// hear only of the stopped schedule.
test.each<[Partial<SchedulerHealth>, string]>([
  [{ running: false, missedSinceLastStart: 3 }, 'Nothing starts by itself at the moment: the schedule does not run.'],
  [{ running: false, standby: true }, 'Another LoomDesk on this computer runs the schedule.'],
  [{ missedSinceLastStart: 3 }, '3 runs were missed while LoomDesk was closed.'],
])('people hear why automations may not have run: %j', async (trouble, notice) => {
  health = { ...health, ...trouble }
  show()
  await screen.findByText(notice)
  await screen.findByText('1 automation')
  // Each of the three notices contains “schedule” or “missed”, so a single match proves that no
  // second notice stands beside the expected one.
  expect(screen.getAllByText(/schedule|missed/)).toHaveLength(1)
})

// Six events arrive and five are shown at first. The sixth, “oldest”, appears only after asking
// for all.
test('where an automation waits for events, people see which have come and what they set off', async () => {
  const rest = { source: 'git', receivedAt: '2027-01-04T08:00:00.000Z', matchedSpecCount: 1, queuedRunCount: 1 }
  const types = ['git.head.changed', 'a', 'b', 'c', 'd', 'oldest']
  bridge.answer({
    'scheduler:eventLog': () =>
      types.map((eventType) => ({ ...rest, eventId: eventType, eventType, status: 'queued' as const })),
  })
  automations = [automationOf('review', { eventType: 'git.head.changed', cronPattern: '' })]
  const user = show()
  await screen.findByText('New commit')
  expect(screen.getAllByText(/ · has started something · 1 run started · git$/)).toHaveLength(5)
  await user.click(await button('Show all'))
  screen.getByText('oldest')
})

// Renders nothing: the presenter is registered by the import of the tools contribution, and is
// asked directly for its lines. An until of null has to be told as “No end date”, since removing
// the end is a change too, while the name is not among the details.
test('the card of a change says all that is to change', () => {
  const schedule = 'Files of the project have changed.'
  const change = { enabled: true, webhookEnabled: true, schedule, until: null, mode: 'act', model: '' }
  expect(getToolPresenter('scheduler_update').details?.({ name: 'Builds', ...change })).toEqual([
    'Active',
    'Another program starts the automation with a secret address.',
    schedule,
    'No end date',
    'Not only looks, but changes things, too',
    'Model: As in a new conversation',
  ])
})

test('a change is confirmed where the person has made it', async () => {
  contribute('conversation', { SessionApproval: ({ sessionId }) => <p>Asks in {sessionId}</p> })
  // Keeps the pause request unanswered until the test resolves it, which leaves time to see the
  // question on screen.
  const { promise: confirmed, resolve } = Promise.withResolvers<void>()
  bridge.answer({
    async 'scheduler:pause'(request) {
      sent.push(['pause', request])
      await confirmed
      return { ...automations[0]!, enabled: false }
    },
  })
  const user = show()
  const toggle = await screen.findByRole<HTMLInputElement>('switch', { name: 'Run “builds” by itself' })
  await user.click(toggle)
  await screen.findByText('Asks in chat')
  // Resolving inside act lets React work through the updates that follow the answer before the
  // next check.
  await act(async () => resolve())
  await waitFor(() => expect(screen.queryByText('Asks in chat')).toBeNull())
  expect(toggle.checked).toBe(false)
  // The revision is the one the page had read, and the conversation is the only one there is.
  // Without the revision the scheduler could not tell whether the automation had changed since.
  expect(sent).toEqual([['pause', { scheduleId: 'builds', expectedRevision: 3, approvalSessionId: 'chat' }]])
})

// A refusal reaches the page as a thrown error. It has to end with the switch back on and usable
// again, and without a toast, because the person knows what they decided.
test('whoever says no to a change hears no more of it, and finds it undone', async () => {
  bridge.answer({
    'scheduler:pause'() {
      throw new Error('Scheduler pause was denied.')
    },
  })
  const user = show()
  const toggle = await screen.findByRole<HTMLInputElement>('switch')
  await user.click(toggle)
  await waitFor(() => expect(toggle.disabled).toBe(false))
  expect(toggle.checked).toBe(true)
  expect(toastStore.getState()).toEqual([])
})

// The conversation of the run is both the newest, with updatedAt 9, and the one in the address,
// yet it belongs to an automation and must not be picked. The choice falls on “last” from those
// the person has led.
test('what is changed after a look at a run is confirmed in a conversation of the person', async () => {
  const marks = { automationRun: { scheduleId: 'builds', runId: '1' } }
  sessions = [sessionOf('run', { marks, updatedAt: 9 }), ...sessions, sessionOf('last', { updatedAt: 5 })]
  location.hash = 'session=run'
  // Clears the address even if the test fails, since the tests of this file share one window.
  onTestFinished(() => void (location.hash = ''))
  const user = show()
  await user.click(await screen.findByRole('switch'))
  await waitFor(() => expect(sent[0]?.[1]).toMatchObject({ approvalSessionId: 'last' }))
})

// The page starts on the automation that is deleted, and has to come back to a list with one
// entry. The answer removes it from the array, so a later reading agrees with what is shown.
test('a deleted automation is gone from the list', async () => {
  bridge.answer({
    'scheduler:delete'({ scheduleId, expectedRevision }) {
      sent.push(['delete', expectedRevision])
      automations = automations.filter((one) => one.scheduleId !== scheduleId)
    },
  })
  automations.push(automationOf('old'))
  const user = show({ filter: 'all', scheduleId: 'old' })
  await user.click(await button('Delete'))
  await screen.findByText('1 automation')
  expect(sent).toEqual([['delete', 3]])
})

// For an existing automation the notice comes on saving. For a new one it already stands there
// before saving, and a failed attempt adds a second, which is why the last check counts two.
test('without a conversation nothing is sent, and whoever begins an automation knows it at once', async () => {
  sessions = []
  const needsSession = 'Open a conversation first. You confirm there what you change here.'
  const user = show({ filter: 'all', scheduleId: 'builds' })
  await user.type(await box('Name'), '!')
  await user.click(await button('Save'))
  await screen.findByText(needsSession)
  await giveUp(user)
  await writeNew(user, 'Builds', 'every day')
  screen.getByText(needsSession)
  await user.click(await button('Save'))
  await waitFor(() => expect(screen.getAllByText(needsSession)).toHaveLength(2))
  // Not even the description of the time was sent, so the check for a conversation comes before
  // the helper model is asked.
  expect(sent).toEqual([])
  await giveUp(user)
})

/** What is written outlives the page, and would stand in the next test. */
async function giveUp(user: ReturnType<typeof userEvent.setup>) {
  // Works only where something unsaved is open: the page then asks, and “Leave” confirms. With
  // nothing to lose the second button would not be found and the test would fail.
  await user.click(await button('All automations'))
  await user.click(await button('Leave'))
}

/**
 * Starts from a place where “New automation” can be pressed, and fills in three boxes without
 * saving. If text from an earlier attempt were still there, the typing would be added to it.
 */
async function writeNew(user: ReturnType<typeof userEvent.setup>, name: string, when: string) {
  await user.click(await button('New automation'))
  await user.type(await box('Name'), name)
  await user.type(await box('When'), when)
  await user.type(await box('What you ask the agent'), 'Why did they fail?')
}

// Follows a new automation from the words to the request: the time is described first, and what
// comes back goes into the create request.
test('a new automation says what was understood, and may do no more than the person has chosen', async () => {
  const user = show()
  await writeNew(user, 'Red builds', 'weekdays at quarter past eight')
  expect(screen.getAllByRole('textbox')).toHaveLength(4)
  await user.click(await button('Save'))
  await screen.findByRole('heading', { name: 'Red builds' })
  const understood = screen.getByRole('region', { name: 'What I understood' })
  within(understood).getByText('Every weekday at 8:15')
  // The time comes from the nextExecution that the create answer returns, so this shows what the
  // scheduler has stored and not what the page worked out.
  within(understood).getByText('Next run: at 07:15 · No end date')
  expect(sent).toEqual([
    ['describe', 'weekdays at quarter past eight'],
    ['create', expect.anything()],
  ])
  // The tools are the three that read, because nothing more was ticked. The folder and the owner
  // come from the project path of the conversation, /work/shop.
  expect(sent[1]![1]).toMatchObject({
    name: 'Red builds',
    prompt: 'Why did they fail?',
    cronPattern: '15 8 * * 1-5',
    scheduleLabel: 'Every weekday at 8:15',
    tools: ['read_files', 'search_codebase', 'fetch_web_content'],
    workspaceRoot: '/work/shop',
    owner: { scope: 'project', id: '/work/shop' },
    policy: { misfire: 'skip', overlap: 'skip' },
    approvalSessionId: 'chat',
  })

  await user.click(await button('All automations'))
  await writeNew(user, 'Restart', 'at noon')
  await user.click(screen.getByRole('checkbox', { name: 'Run commands' }))
  await user.click(await button('Save'))
  await screen.findByRole('heading', { name: 'Restart' })
  // Each save notes two requests, describe and create, so the second automation's create request
  // is at index 3.
  expect(sent[3]![1]).toMatchObject({ tools: expect.arrayContaining(['run_commands']) as unknown })
})

/**
 * Makes reading the time fail from the next call on, also while the page is open. The page turns
 * the message into words of its own, so tests pass the scheduler's wording and look for the
 * page's.
 */
function refuse(message: string) {
  bridge.answer({
    'scheduler:describe'() {
      throw new Error(message)
    },
  })
}

// Goes through three reasons why a time cannot be read, each with its own advice, and then through
// an answer that comes too late. In none of them may an automation be created.
test('a time that no model has read makes no automation', async () => {
  const user = show()
  await writeNew(user, 'Red builds', 'soon')
  refuse('model-unavailable: nobody answers')
  await user.click(await button('Save'))
  await screen.findByText(/^The helper model did not answer/)
  bridge.answer({ 'config:get': undefined })
  // Changing the answer is not enough, because the page keeps the setting it has read. The event
  // makes it read again, and the missing helper model is then told instead of the failed call.
  act(() => bridge.play({ kind: 'config-changed', payload: { keys: ['models.auxiliaryAgent'] } }))
  await user.click(await button('Save'))
  await screen.findByText(/^No model is set up to read that\. Choose a helper model in Settings first\./)
  refuse('The model answer carried no JSON object.')
  await user.click(await button('Save'))
  await screen.findByText(/^I could not work out a schedule from that\..*“every weekday at nine”/)

  const { promise: late, resolve } = Promise.withResolvers<void>()
  // This answer is held back and would be a valid time. It arrives only after the person has
  // cancelled, and must then be dropped.
  bridge.answer({
    async 'scheduler:describe'() {
      await late
      return { cronPattern: '* * * * *', timezone, scheduleLabel: 'Every minute' }
    },
  })
  await user.click(await button('Save'))
  await screen.findByText('Working out when that is')
  // The fields are locked while the time is worked out, so what is saved cannot differ from what
  // was described.
  expect(screen.getByRole<HTMLFieldSetElement>('group', { name: 'What it is' }).disabled).toBe(true)
  await user.click(await button('Cancel'))
  await act(async () => resolve())
  await waitFor(() => expect(screen.queryByText('Working out when that is')).toBeNull())
  // Cancelling is no failure, so no alert may appear once the late answer has come.
  expect(screen.queryByRole('alert')).toBeNull()
  expect(sent).toEqual([])
  await giveUp(user)
})

// A finished run makes the page read again while the person is typing. The figures have to change,
// from one run at 100% to two at 50%, and the typed name has to stay.
test('what the person writes stays while runs end, and only that is saved', async () => {
  runs = [runOf('1')]
  const user = show({ filter: 'all', scheduleId: 'builds' })
  await screen.findByText('1 run · 100% went fine')
  expect((await box('What you ask the agent')).value).toBe('Look through the failed builds.')
  await user.type(await box('Name'), ' of the week')
  runs = [runOf('2', { status: 'failed' }), ...runs]
  act(() => bridge.play(tellRun('builds')))
  await screen.findByText('2 runs · 50% went fine')
  expect((await box('Name')).value).toBe('builds of the week')

  await user.click(await button('Save'))
  await screen.findByRole('heading', { name: 'builds of the week' })
  const change = { scheduleId: 'builds', expectedRevision: 3, approvalSessionId: 'chat' }
  // Besides the id, the revision and the conversation, only the name is sent. Sending untouched
  // fields could overwrite what someone else has changed.
  expect(sent).toEqual([['update', { ...change, name: 'builds of the week' }]])
  await waitFor(() => expect(screen.queryByText('Not saved yet')).toBeNull())

  // Now the scheduler refuses because its revision has moved on. The page has to say so in its own
  // words and keep the text, so that the person can try again.
  bridge.answer({
    'scheduler:update'() {
      throw new Error('Schedule builds changed; reload before retrying (revision 9).')
    },
  })
  await user.type(await box('What it does'), 'Reads logs')
  await user.click(await button('Save'))
  await screen.findByText(/^The automation was changed meanwhile\./)
  expect((await box('What it does')).value).toBe('Reads logs')
  await giveUp(user)
})

// Two texts are left unsaved at once, one for “builds” and one for a new automation. Each is kept
// by itself, and giving up the new one must not touch the other.
test('what is written stays while the person looks at something else, until they give it up', async () => {
  const user = show({ filter: 'all', scheduleId: 'builds' })
  // The search stays inside the navigation, because the page has a button that begins with “All”
  // as well. Leaving by the column keeps the text without asking, unlike the button on the page.
  const leaveByColumn = () => user.click(within(screen.getByRole('navigation')).getByRole('button', { name: /^All/ }))
  await user.type(await box('Name'), ' of the week')
  await leaveByColumn()
  await writeNew(user, 'Red builds', 'at noon')
  await leaveByColumn()
  await user.click(await button('New automation'))
  expect([(await box('Name')).value, (await box('When')).value]).toEqual(['Red builds', 'at noon'])
  await giveUp(user)
  await user.click(await button('New automation'))
  expect((await box('Name')).value).toBe('')
  await leaveByColumn()
  await user.click(await button('builds'))
  expect((await box('Name')).value).toBe('builds of the week')
  await giveUp(user)
})

// No window is rendered: the imported notices module listens by itself. The store outlives a test,
// so it is emptied first to leave exactly the one toast to compare.
test('the window shows what automations tell people', () => {
  toastStore.set([])
  const payload = { title: 'Backup', body: 'Nothing was saved.', severity: 'warning' }
  bridge.play({ kind: 'automation-notice', payload })
  expect(toastStore.getState()).toMatchObject([{ title: 'Backup', description: 'Nothing was saved.' }])
})

test('a failed run says why, and leads to its conversation and to the next attempt', async () => {
  const error = 'The provider does not accept the key.'
  // Three runs for three cases: one failed with a conversation that exists, one skipped whose
  // conversation is gone, and one with tokens to count.
  runs = [
    runOf('2', { status: 'failed', error, sessionId: 'work' }),
    runOf('1', {
      sessionId: 'deleted',
      status: 'aborted',
      error: 'skipped: 1 run(s) of this automation are already in flight (overlap=skip)',
    }),
    runOf('3', { tokensUsed: 3105 }),
  ]
  // The conversation “work” is added and “deleted” is not, which decides whether the run gets a
  // button that leads there.
  sessions.push(sessionOf('work', { marks: { automationRun: { scheduleId: 'builds', runId: '2' } } }))
  bridge.answer({
    'scheduler:report'({ runId }) {
      // One run for each outcome of asking for a report: run 2 throws, run 1 has none, and run 3
      // has a text.
      if (runId === '2') throw new Error('No access')
      const failure = '## Error\n\nlease expired; not replayed\n'
      const usage = '## Usage\n\n- inputTokens: 3105\n- totalCostUsd: 1e-7\n\n## Tool Calls\n\n- read_files (3ms)\n'
      // A report with every part the page treats differently: front matter, error, summary, usage
      // and tool calls. The summary begins with a line of dashes like those around the front
      // matter, and its text has to be shown all the same.
      const markdown = `---\nrunId: "3"\n---\n\n${failure}\n## Summary\n\n---\n\nAll is well.\n\n${usage}`
      return runId === '1' ? null : { runId, markdown }
    },
  })
  const user = show({ filter: 'all', scheduleId: 'builds' })
  const failed = await screen.findByRole('article', { name: 'Run 2' })
  within(failed).getByText(error)
  await user.click(within(failed).getByRole('button', { name: 'Conversation' }))
  expect(opened).toEqual(['work'])
  await user.click(within(failed).getByRole('button', { name: 'Run again' }))
  await waitFor(() => expect(sent).toEqual([['run', { scheduleId: 'builds', approvalSessionId: 'chat' }]]))

  const gone = screen.getByRole('article', { name: 'Run 1' })
  // The scheduler's technical reason, with its overlap=skip, is told in plain words. The
  // provider's error above is shown as it came.
  within(gone).getByText('The run before was still at work.')
  expect(within(gone).queryByRole('button', { name: 'Conversation' })).toBeNull()
  await user.click(within(failed).getByRole('button', { name: 'Report' }))
  await screen.findByText('The report could not be read: No access')
  // Closes the report before the next one is opened, so that each check looks at one report only.
  await user.keyboard('{Escape}')
  await user.click(within(gone).getByRole('button', { name: 'Report' }))
  await screen.findByText(/^There is no report/)
  await user.keyboard('{Escape}')
  await user.click(within(screen.getByRole('article', { name: 'Run 3' })).getByRole('button', { name: 'Report' }))
  await screen.findByText('All is well.')
  screen.getByText(/^LoomDesk ended in the middle of it\./)
  screen.getByText('read_files (3ms)')
  // The raw keys of the front matter and of the usage part must not show. The tokens appear
  // rounded, 3105 as 3.1k, from the tokensUsed of the run.
  expect(screen.queryByText(/runId|inputTokens/)).toBeNull()
  screen.getByText(/3\.1k tokens/)
})

// A failed reading must look different from an empty history, or people would believe that the
// automation had not run.
test('runs that cannot be read are not taken for none, and those of others are not read', async () => {
  let readings = 0
  bridge.answer({
    'scheduler:executions'() {
      readings += 1
      throw new Error('The disk is gone')
    },
  })
  automations = [automationOf('unreadable')]
  show({ filter: 'all', scheduleId: 'unreadable' })
  await screen.findByText('The runs could not be read: The disk is gone')
  expect(screen.queryByText('It has not run yet.')).toBeNull()
  // Both events are played together and only the second concerns the open automation. One reading
  // at the start and one for it make two.
  act(() => bridge.play(tellRun('another'), tellRun('unreadable')))
  await waitFor(() => expect(readings).toBe(2))
})

// Writing the steps anew first fails, which has to leave the old step in its box, and then
// succeeds.
test('steps that could not be written anew stay', async () => {
  const task = { id: '1', kind: 'inspect', objective: 'Read the log', maxIterations: 5 } as const
  automations = [automationOf('tasks', { prompt: '', tasks: [task] })]
  bridge.answer({
    'scheduler:reprocessTasks'() {
      throw new Error('The provider is overloaded.')
    },
  })
  const user = show({ filter: 'all', scheduleId: 'tasks' })
  await user.click(await button('Write the steps anew'))
  await screen.findByText('The provider is overloaded.')
  expect((await box('What step 1 does')).value).toBe('Read the log')
  bridge.answer({ 'scheduler:reprocessTasks': { tasks: [{ ...task, objective: 'Read the newest log' }] } })
  await user.click(await button('Write the steps anew'))
  await screen.findByDisplayValue('Read the newest log')
  // New steps are only a proposal at first: nothing has been sent to the scheduler until the
  // person saves.
  expect(sent).toEqual([])
  await user.click(await button('Save'))
  await waitFor(() => expect(sent[0]?.[1]).toMatchObject({ tasks: [{ ...task, objective: 'Read the newest log' }] }))
})

test('the files of a run are shown safely, saved, and judged', async () => {
  runs = [runOf('1')]
  const finding = { file: 'cart.js', line: 3, summary: 'Rounds twice', status: 'open' }
  const file = {
    artifactId: 'a',
    runId: '1',
    scheduleId: 'builds',
    name: 'report.html',
    mimeType: 'text/html',
    sizeBytes: 10,
    findings: [finding],
  }
  bridge.answer({
    'scheduler:deliverables': [file],
    'scheduler:openDeliverable': { name: 'report.html', text: '<b>¡Hola!</b>' },
    'scheduler:updateFinding': ({ status }) => ({ ...file, findings: [{ ...finding, status }] }),
    'system:saveFile'({ defaultName, contentsBase64 }) {
      // Decoding the contents as UTF-8 gives back “¡Hola!” only if the page encoded the bytes of
      // the text correctly, so a character outside ASCII is part of the check.
      sent.push([defaultName, Buffer.from(contentsBase64, 'base64').toString()])
      return { canceled: true }
    },
  })
  const user = show({ filter: 'all', scheduleId: 'builds' })
  const run = await screen.findByRole('article', { name: 'Run 1' })
  await user.click(within(run).getByRole('button', { name: 'Files' }))
  const status = await within(run).findByRole<HTMLSelectElement>('combobox', { name: 'What becomes of “Rounds twice”' })
  await user.selectOptions(status, 'resolved')
  // The status settles once the answer has come, hence the wait. The save that follows is answered
  // as cancelled, which must not disturb the page.
  await waitFor(() => expect(status.value).toBe('resolved'))
  await user.click(within(run).getByRole('button', { name: 'Save' }))
  await waitFor(() => expect(sent).toEqual([['report.html', '<b>¡Hola!</b>']]))
  await user.click(within(run).getByRole('button', { name: 'Look at it' }))
  expect((await screen.findByTitle('report.html')).getAttribute('sandbox')).toBe('')
})

test('a page that an agent has written runs nothing, loads nothing, and stays bounded', () => {
  // The script is 24 characters long and is followed by a million more, so the source is 1,000,024
  // long and the last 24 have to go.
  const source = `<script>steal()</script>${'x'.repeat(1_000_000)}`
  // The source holds no closing style tag, so the split falls at the one of the built document:
  // the policy stands before it and the source after it.
  const [head, body] = buildSandboxedHtmlDocument(source).split('</style>')
  expect(head).toContain("default-src 'none'; style-src 'unsafe-inline'; img-src data:")
  // Without a script-src of its own, the policy falls back to default-src 'none' for scripts. That
  // is why the script tag may stay in the body, as the next check expects.
  expect(head).not.toContain('script-src')
  expect(body).toBe(source.slice(0, 1_000_000))
})
