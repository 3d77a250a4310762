/*
 * Renders the plan panel and the line about a stopped plan together for one session, with the
 * bridge answering from fixed data. The tests check how the plan's tasks, their assignments and
 * the running agent are joined into what a person reads, and that the buttons reach the bridge
 * with the id of the plan's session. An assignment finds its task by itemId, and an agent finds
 * its assignment by ultraAssignmentId.
 */
import type { PlanSummary } from '@loomdesk/ipc/areas/plan'
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { noAuto } from './noAuto.ts'
import { PlanPanel } from './PlanPanel.tsx'
import { planOf, taskOf } from './plans.fixture.ts'
import { StoppedPlanLine } from './StoppedPlanLine.tsx'

/**
 * The id is derived from the task, so the assignment of task "a" is "of a", which is the id that
 * the agent below refers to. Given fields come last and replace the defaults.
 */
const assign = (itemId: string, fields: Partial<PlanAssignment>): PlanAssignment => {
  return { assignmentId: `of ${itemId}`, itemId, phase: 'implementation', status: 'working', rounds: 0, ...fields }
}

/**
 * Works on task "a" for the session "shared". Its cost of 0.5 is counted on top of what the task
 * has already used.
 */
const agent: TaskSummary = {
  taskId: 'agent',
  parentSessionId: 'shared',
  agentSessionId: 'agent',
  ultraAssignmentId: 'of a',
  agentName: 'backend',
  title: 'a',
  status: 'running',
  phase: 'working',
  background: false,
  startedAt: Date.now(),
  durationMs: 0,
  tokensIn: 900,
  tokensOut: 100,
  costUsd: 0.5,
  toolUses: 0,
  pendingApproval: false,
  taskDescription: '',
}

function show() {
  render(
    <AppStoreProvider>
      <WorkbenchContext value={{ now: () => ({ session: null }) } as Workbench}>
        <PlanPanel sessionId="shared" />
        <StoppedPlanLine sessionId="shared" />
      </WorkbenchContext>
    </AppStoreProvider>,
  )
}

test('each task of a shared plan says who does it at what cost, and people can pause and stop all of them', async () => {
  const usage = { inputTokens: 900, outputTokens: 100, costUsd: 0.25 }
  // Used twice: as the reason of the assignment and as the beginning of the task's note. The panel
  // has to tell the two parts of the note apart.
  const reason = 'The review requested changes 3 times without converging. The last ones: It has no title.'
  const plan: PlanSummary = {
    ...planOf('shared', 1, [
      taskOf('a', { usage }),
      taskOf('b'),
      taskOf('c', { status: 'blocked', note: `${reason}\n\nAsk Ana.` }),
    ]),
    auto: { ...noAuto, mode: 'auto' },
    assignments: [
      assign('a', { phase: 'review', rounds: 2 }),
      assign('b', { phase: 'integration', status: 'waiting', reason: 'A merge is under way.' }),
      assign('c', { status: 'blocked', reason }),
    ],
  }
  const stopped: string[] = []
  bridge.answer({
    'session:list': [],
    'provider:allModelOptions': [],
    'task:list': [agent],
    'session:planGet': plan,
    'session:planSoftStop': { ...plan, auto: { ...noAuto, mode: 'off' } },
    'session:stop': ({ sessionId }) => void stopped.push(sessionId),
  })
  show()
  // Phase "review" reads as "reviews", and 2 rounds as "changes requested 2 times". The pattern
  // leaves the part before the rounds open.
  await screen.findByRole('button', { name: /^backend · reviews · works · .+ · changes requested 2 times$/ })
  // 0.25 from the usage of task "a" and 0.5 from the agent that is at work on it make 0.750.
  screen.getByText('$0.750')
  screen.getByText('waits to be taken over · A merge is under way.')
  // Task "b" meets waitsForBranch: its phase is integration, it has a reason, and it is neither
  // completed nor blocked.
  screen.getByText('Finished work waits for your branch. A merge is under way.')
  const user = userEvent.setup()
  await user.click(screen.getByRole('button', { name: 'c' }))
  // The reason is shown in other words than it was stored in, with its count of 3 and its last
  // remark kept. The rest of the note stands in an element of its own, or the next query would not
  // find it.
  screen.getByText('The review has requested changes 3 times. The last ones: It has no title.')
  screen.getByText('Ask Ana.')
  await user.click(screen.getByRole('button', { name: 'Pause' }))
  // The answer to the pause has mode "off" but the same assignments, so "a" is still working and
  // the text speaks of agents that finish their step.
  await screen.findByText('Agents at work finish their step. Nothing else begins.')
  await user.click(screen.getByRole('button', { name: 'Stop' }))
  // One call, for the session of the plan. The agent's own session is not stopped separately from
  // here.
  expect(stopped).toEqual(['shared'])
})

test('people have all tasks tried again at once on which agents could not work', async () => {
  const reason = 'HTTP 503'
  const plan: PlanSummary = {
    ...planOf('shared', 1, [taskOf('a', { status: 'blocked' }), taskOf('b', { status: 'blocked' }), taskOf('c')]),
    auto: { ...noAuto, mode: 'auto' },
    assignments: [
      assign('a', { status: 'blocked', reason, hasFailed: true }),
      assign('b', { status: 'blocked', reason: 'The key is missing.' }),
      // The person has opened it again.
      assign('c', { status: 'blocked', reason, hasFailed: true }),
    ],
  }
  // "c" waits for "a", which is blocked.
  plan.items[2]!.dependsOn = ['a']
  const continued: string[] = []
  bridge.answer({
    'session:list': [sessionOf('shared', { ultraMode: true })],
    'provider:allModelOptions': [],
    'task:list': [],
    'session:planGet': plan,
    'session:planContinueNow'({ sessionId }) {
      continued.push(sessionId)
      return plan
    },
  })
  show()
  // Only "a" counts: "b" is blocked without hasFailed, and "c" has a failed assignment but its
  // task is no longer blocked.
  await screen.findByText('An agent could not work on 1 task.')
  await userEvent.setup().click(screen.getByRole('button', { name: 'Continue now' }))
  expect(continued).toEqual(['shared'])
})
