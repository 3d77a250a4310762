/*
 * Checks how running agents appear in the agents line, the panel, the approval card, the
 * transcript and the dialogs that end a session. The bridge stands for the main process: answer
 * sets the replies to calls, and play, through change, sends a task event. Tests share sessionId,
 * tasks and opened, which beforeEach sets anew. The imports without a name are needed for their
 * effect, as they register the contributions that the components and contributed() draw on.
 */
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { act, render, screen, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { contributed, type Workbench, WorkbenchContext } from '../contributions/index.ts'
import { ApprovalCard } from '../components/chat/ApprovalCard.tsx'
import '../components/chat/chat.contribution.ts'
import { Transcript } from '../components/chat/Transcript.tsx'
import { AppStoreProvider } from '../components/sessions/index.ts'
import '../components/agents/agents.contribution.ts'
import '../components/terminal/terminal.contribution.ts'
import './sessions.contribution.ts'
import { sessionOf } from '../components/sessions/sessions.fixture.ts'
import { AgentsLine } from '../components/agents/AgentsLine.tsx'
import { AgentsPanel } from '../components/agents/AgentsPanel.tsx'

/**
 * Counts up so that each test has a session id of its own, and nothing kept under an earlier id
 * reaches the next test.
 */
let sessions = 0
let sessionId: string
/**
 * The reply to task:list reads this variable when called, so a test may replace or extend the list
 * before it renders.
 */
let tasks: TaskSummary[]
const opened: string[] = []
/**
 * The cast hides that openPanel is the one method here; a component that calls another would
 * throw.
 */
const workbench = { openPanel: (tab: string) => void opened.push(tab) } as Workbench

/**
 * Builds a whole running task, with more spread last so that it wins over the defaults. It reads
 * sessionId at the time of the call, so it must not run before beforeEach has set it. For session
 * s1 and task a the agent's own session is 's1__a'.
 */
function describe(taskId: string, more: Partial<TaskSummary> = {}): TaskSummary {
  return {
    taskId,
    parentSessionId: sessionId,
    agentSessionId: `${sessionId}__${taskId}`,
    toolCallId: `call-${taskId}`,
    title: `Task ${taskId}`,
    status: 'running',
    phase: 'working',
    background: false,
    startedAt: Date.now(),
    durationMs: 0,
    tokensIn: 0,
    tokensOut: 0,
    toolUses: 0,
    pendingApproval: false,
    taskDescription: 'Look.',
    ...more,
  }
}

/** As the main process tells of it. */
const change = (task: TaskSummary) =>
  act(async () => bridge.play({ kind: 'task-metrics', sessionId, payload: task } as never))

// The session id comes first because describe uses it. The opened array is emptied in place, since
// the workbench above holds on to that very array.
beforeEach(() => {
  sessionId = `s${++sessions}`
  tasks = [describe('a', { startedAt: 1 }), describe('b', { startedAt: 2, pendingApproval: true })]
  opened.length = 0
  bridge.answer({
    'task:list': () => tasks,
    'provider:allModelOptions': [],
    'pty:listRunning': [],
    'task:readMessages': [
      { role: 'user', content: 'Look.' },
      { role: 'assistant', content: 'Seen.' },
    ],
  })
})

const show = (children: React.ReactNode) => render(<WorkbenchContext value={workbench}>{children}</WorkbenchContext>)

test('one line tells how many agents work, and how many wait for the person, until the last has ended', async () => {
  const user = userEvent.setup()
  show(<AgentsLine sessionId={sessionId} />)
  await screen.findByText('2 agents at work, 1 waits for you')
  await user.click(screen.getByRole('button', { name: 'Show' }))
  expect(opened).toEqual(['tasks'])
  // An event carries the whole task, so this one also sets pendingApproval back to false, and the
  // line no longer speaks of waiting.
  await change(describe('b', { status: 'completed' }))
  await screen.findByText('1 agent at work')
  // A failed agent counts as ended just as a completed one does, and with none left the button
  // goes too.
  await change(describe('a', { status: 'failed' }))
  expect(screen.queryByRole('button')).toBeNull()
})

test('people see what each agent does, stop one, and read all that it has done', async () => {
  const user = userEvent.setup()
  const stopped: string[] = []
  bridge.answer({
    'task:stop'({ taskId }) {
      stopped.push(taskId)
      return describe(taskId, { status: 'cancelled' })
    },
  })
  show(<AgentsPanel sessionId={sessionId} />)
  await screen.findByText('Task a')
  // startedAt is repeated because describe would otherwise put in the current time, far later than
  // the 2 of task b.
  await change(describe('a', { startedAt: 1, currentTool: 'run_commands', costUsd: 0.25, modelId: 'large' }))
  await change(describe('c', { parentTaskId: 'a', status: 'completed' }))
  const rows = screen.getAllByRole('listitem').map((row) => row.textContent)
  // Task c names a as its parent and so stands right below it, ahead of b, although b started
  // earlier.
  expect(rows).toEqual([
    expect.stringMatching(/^Task a.*Running a command · .* · large · \$0\.25/),
    expect.stringMatching(/^Task c.*finished/),
    expect.stringMatching(/^Task b.*waits for you/),
  ])
  await user.click(screen.getByRole('button', { name: 'Stop “Task a”' }))
  expect(stopped).toEqual(['a'])
  await user.click(screen.getByRole('button', { name: /Task c/ }))
  await screen.findByText('Seen.')
  await user.click(screen.getByRole('button', { name: 'All agents' }))
  await screen.findByText('Task a')
})

test('a card says which agent asks', async () => {
  const explanation = { category: 'command', reason: 'not_always_allowed', scope: '' } as const
  // The request names its agent by session id alone. The suffix '__b' makes it the agentSessionId
  // of task b, from which the card has to find the title.
  const request = { approvalId: 'p', toolName: 'x', input: {}, explanation, agentSessionId: `${sessionId}__b` }
  show(
    <>
      <AgentsLine sessionId={sessionId} />
      <ApprovalCard request={{ kind: 'approval', id: 'p', othersWaiting: 0, ...request }} onResolve={async () => {}} />
    </>,
  )
  expect(await screen.findByText('Asked by the agent “Task b”')).toBeTruthy()
})

test('the conversation follows an agent whose call was answered long ago, and has its whole answer', async () => {
  const user = userEvent.setup()
  // The call was answered with no more than a task id, as the agent went on in the background. The
  // answer must therefore not make the row look finished.
  const result = { type: 'tool_result', tool_use_id: 'call-a', content: '{"taskId":"a","background":true}' } as const
  const call = { type: 'tool_use', id: 'call-a', name: 'spawn_agent', input: { task: 'Look.' } } as const
  // The event further down brings a shortened 'All…' with detailTruncated set, while this reply
  // has the full text. Finding 'All of it.' at the end shows that the row fetched the whole.
  bridge.answer({ 'task:get': () => describe('a', { status: 'completed', resultText: 'All of it.' }) })
  show(
    <>
      <AgentsLine sessionId={sessionId} />
      <Transcript
        caller={{ sessionId }}
        isLive={false}
        messages={[
          { role: 'assistant', content: [call] },
          { role: 'user', content: [result] },
        ]}
      />
    </>,
  )
  // Waits until the tasks have loaded, as the state of the row is read from them.
  await screen.findByText(/agents at work/)
  await user.click(screen.getByRole('button', { name: /1 step$/ }))
  const row = screen.getByRole('button', { name: /^Look\./ })
  expect(within(row).queryByLabelText('Running')).toBeTruthy()
  await change(describe('a', { status: 'completed', resultText: 'All…', detailTruncated: true }))
  expect(within(row).queryByLabelText('Succeeded')).toBeTruthy()
  await user.click(row)
  await screen.findByText('All of it.')
})

/** As the window does. */
const openDialog: Workbench['openDialog'] = (Dialog, props) =>
  void render(
    <AppStoreProvider>
      <Dialog {...props} onClose={() => {}} />
    </AppStoreProvider>,
  )

test('a session is not archived over what runs in its terminals before its person has seen that', async () => {
  // Without agents, the terminals are the one reason left for the dialog to warn.
  tasks = []
  bridge.answer({ 'pty:listRunning': ['vite', 'psql'] })
  // Merges the session commands of the contributions into one object by name; Object.assign skips
  // a contribution that has none.
  const commands = Object.assign({}, ...contributed().map(({ sessionCommands }) => sessionCommands))
  await commands.archiveSession.run({ openDialog }, sessionOf(sessionId, { title: 'Shop' }))
  const dialog = await screen.findByRole('dialog', { name: 'Archive “Shop”?' })
  expect(dialog.textContent).toContain('What runs in its terminals ends with it: vite, psql.')
})

test.each([
  ['Archive', 'archiveSession', 'Its conversation stays.'],
  ['Delete', 'deleteSession', 'The conversation is deleted for good.'],
])('%s names the agents that end with the session', async (name, command, consequence) => {
  // Task c has already ended, so it must not be named. The pattern below is anchored at its end
  // and accepts a and b in either order, but no third name.
  tasks.push(describe('c', { status: 'completed' }))
  const session = sessionOf(sessionId, { title: 'Shop', agentsAtWork: true })
  const commands = Object.assign({}, ...contributed().map(({ sessionCommands }) => sessionCommands))
  await commands[command].run({ openDialog }, session)
  const dialog = await screen.findByRole('dialog', { name: `${name} “Shop”?` })
  await within(dialog).findByText(/These agents end with it: (Task a, Task b|Task b, Task a)\.$/)
  expect(dialog.textContent).toContain(consequence)
})
