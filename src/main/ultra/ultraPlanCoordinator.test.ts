/*
 * Drives `UltraPlanCoordinator` through whole plans against an in-memory host, with no real
 * agents, worktrees or storage. The host reads and writes the same maps and policy object that a
 * test holds, so a test can change the plan or the policy between two looks. A dispatched agent is
 * a pending promise: the test settles it with a verdict or an error, the coordinator stores what
 * follows and then pumps again by itself. Most steps therefore first wait for an agent to have
 * started, then end it, then check assignments, task statuses and recorded pump results.
 */
import type { PlanItem, PlanStatus } from '@loomdesk/ipc/areas/plan'
import { expect, test, vi } from 'vitest'
import type { Integration } from '../worktrees/index.ts'
import type { UltraAssignment } from './ultraAssignment.ts'
import {
  Interruption,
  type PumpResult,
  type UltraDispatch,
  type UltraHost,
  UltraPlanCoordinator,
  type UltraPolicy,
} from './ultraPlanCoordinator.ts'
import type { UltraVerdict } from './ultraVerdict.ts'

/**
 * The phase must match the phase of the run that it ends. Otherwise the coordinator treats the
 * verdict as invalid and blocks the task.
 */
const ready = { phase: 'implementation', status: 'ready_for_review', summary: 'Done' } as const
const approved = { phase: 'review', status: 'approved', summary: 'Fine' } as const
/**
 * The summary matters: it marks the block as an agent's own verdict, which a new run does not
 * retry. The reason ends up in the note of the task.
 */
const stuck = { phase: 'implementation', status: 'blocked', summary: 'Stuck', reason: 'No network' } as const
const wantsMore = (reason: string) => ({ phase: 'review', status: 'changes_requested', summary: 'No', reason }) as const

/** Each task with what it waits for and what it changes. */
type Tasks = Record<string, Partial<PlanItem>>

/** A plan whose agents end when the test says so. */
function openPlan(tasks: Tasks, options: Partial<UltraPolicy> & { copies?: boolean } = {}) {
  // Each task owns a path named after itself, so tasks do not conflict by default. The spread
  // comes last, so a test can override any of these fields.
  const items = new Map(
    Object.entries(tasks).map(([id, item]): [string, PlanItem] => [
      id,
      { id, title: id, status: 'pending', type: 'task', ownedPaths: [id], ...item },
    ]),
  )
  const assignments = new Map<string, UltraAssignment>()
  const policy: UltraPolicy = {
    active: true,
    draining: false,
    paused: false,
    dispatchAllowed: true,
    maxAgents: 10,
    budgetAllowed: true,
    ...options,
  }
  const clock = { now: 100 }
  const runs: (UltraDispatch & { end: PromiseWithResolvers<UltraVerdict> })[] = []
  const settled: PumpResult[] = []
  const failures: unknown[] = []
  const integrations: Integration[] = []
  const released: string[] = []
  const host: UltraHost = {
    // A clone makes each read a snapshot. What a test changes afterwards is seen at the next read,
    // not by a step that already has its items.
    readPlan: async () => ({ items: structuredClone([...items.values()]) }),
    readPolicy: async () => ({ ...policy }),
    readAssignments: async () => [...assignments.values()],
    readPromptContext: async () => ({
      sessionSummary: 's',
      planDigest: 'p',
      planItems: [...items.values()],
      constraints: [],
    }),
    // Keyed by the task, so a new attempt replaces the earlier one and no task can have two open
    // assignments, which the coordinator would refuse.
    persistAssignment: async (assignment) => void assignments.set(assignment.itemId, assignment),
    async updateTask(_session, id, status, note) {
      const item = items.get(id)!
      items.set(id, { ...item, status, ...(note !== undefined && { note }) })
    },
    async dispatch(order) {
      // Comes before the run is recorded, so a failure here leaves no run. The recorded order
      // still holds the assignment from before the copy was stored.
      await order.prepareCopy()
      const end = Promise.withResolvers<UltraVerdict>()
      runs.push({ ...order, end })
      return end.promise
    },
    onSettled: async (_session, result) => void settled.push(result),
    onError: (_session, error) => void failures.push(error),
    onTaskError: (_session, _id, error) => void failures.push(error),
    hasEnded: () => false,
    // An existing copy is kept and a new one is named after the attempt. Without `copies` there is
    // no worktree path, and approved work is done without calling `integrateWorkspace`.
    prepareWorkspace: async ({ assignmentId, worktreePath, branch }) =>
      options.copies ? { worktreePath: worktreePath ?? `/${assignmentId}`, branch: branch ?? assignmentId } : undefined,
    // Queued answers are used up in order. Once the queue is empty, every integration succeeds.
    integrateWorkspace: async () => integrations.shift() ?? { status: 'integrated' },
    // Copies of blocked tasks count as holding work, so they are kept for the next attempt.
    workspaceHasWork: async () => true,
    releaseWorkspace: async ({ itemId }) => void released.push(itemId),
  }
  const coordinator = new UltraPlanCoordinator(host, () => clock.now)
  const set = (id: string, change: Partial<PlanItem>) => void items.set(id, { ...items.get(id)!, ...change })
  return {
    assignments,
    clock,
    coordinator,
    failures,
    host,
    integrations,
    items,
    policy,
    released,
    runs,
    set,
    settled,
    pump: () => coordinator.pump('s'),
    statusOf: (id: string): PlanStatus | undefined => items.get(id)?.status,
    names: () => runs.map(({ item, phase }) => `${item.id} ${phase}`),
    /** Ends the latest agent of a task, and waits until the coordinator has looked at the plan again. */
    async end(id: string, verdict: Error | UltraVerdict) {
      // Must be read before the verdict is delivered, since the look that follows is recognised by
      // the list having grown beyond this count.
      const count = settled.length
      const run = runs.findLast(({ item }) => item.id === id)!
      if (verdict instanceof Error) run.end.reject(verdict)
      else run.end.resolve(verdict)
      await vi.waitFor(() => expect(settled.length).toBeGreaterThan(count))
    },
    // A pump can answer before its agents appear in `runs`, because `#run` reads the prompt
    // context and prepares the copy first. Hence this waits for the number instead of checking it
    // at once.
    started: (count: number) => vi.waitFor(() => expect(runs).toHaveLength(count)),
  }
}

test('Tasks that change the same files wait for each other, and a free place goes to the next one that can start', async () => {
  // With two places, a and b start. When b ends, c still overlaps with a, as the paths are
  // compared regardless of case, so the free place goes to d.
  const tasks = { a: { ownedPaths: ['Common'] }, b: {}, c: { ownedPaths: ['common/sub'] }, d: {} }
  const plan = openPlan(tasks, { maxAgents: 2 })
  expect(await plan.pump()).toEqual({ status: 'dispatched', dispatched: 2 })
  await plan.end('b', stuck)
  await plan.started(3)
  expect(plan.names()).toEqual(['a implementation', 'b implementation', 'd implementation'])
  expect(plan.items.get('b')).toMatchObject({ status: 'blocked', note: 'No network' })
})

test('A task whose agent has just given up is given to nobody else', async () => {
  const plan = openPlan({ a: { ownedPaths: [] }, b: {} }, { copies: true })
  // Holds `#block` between storing the blocked assignment and writing the plan. In that gap the
  // plan still says in progress, and only the set of those at work keeps `#tidy` from returning
  // the task to pending, where a second agent could take it.
  const looked = Promise.withResolvers<boolean>()
  plan.host.workspaceHasWork = () => looked.promise
  await plan.pump()
  await plan.started(2)
  plan.runs[0]?.end.resolve(stuck)
  await vi.waitFor(() => expect(plan.assignments.get('a')?.status).toBe('blocked'))
  await plan.pump()
  looked.resolve(true)
  await vi.waitFor(() => expect(plan.items.get('a')).toMatchObject({ status: 'blocked', note: 'No network' }))
  expect(plan.runs).toHaveLength(2)
})

test('A plan is blocked once nothing is left that could go on', async () => {
  const plan = openPlan({ a: { status: 'blocked' }, b: { dependsOn: ['a'] }, c: {} })
  expect(await plan.pump()).toEqual({ status: 'dispatched', dispatched: 1 })
  // Nothing can start, but c is still at work, so the plan waits. After c has given up, b is still
  // open with nobody working, which makes it blocked and not inactive.
  expect(await plan.pump()).toMatchObject({ status: 'waiting', dispatched: 0 })
  await plan.end('c', stuck)
  expect(plan.settled.at(-1)).toMatchObject({ status: 'blocked' })
})

test('A review sends a task back with what is missing, and the work is integrated once it is approved', async () => {
  const plan = openPlan({ a: {} }, { maxAgents: 1, copies: true })
  plan.integrations.push({ status: 'conflict', reason: 'a.txt has changed' })
  await plan.pump()
  // The six verdicts alternate between implementation and review. The first approval meets the
  // queued conflict, which counts as a round like a reviewer's request: 1 + 1 = 2, still below the
  // limit of 3.
  const verdicts = [ready, wantsMore('Tests are missing'), ready, approved, ready, approved]
  for (const [index, verdict] of verdicts.entries()) {
    await plan.started(index + 1)
    // Who is running it, and for how much, changes nothing of the task.
    plan.set('a', { agent: `agent ${index}`, effort: 'high' })
    await plan.end('a', verdict)
  }
  await vi.waitFor(() => expect(plan.assignments.get('a')).toMatchObject({ status: 'completed' }))
  expect(plan.runs[2]?.prompt).toContain('Reviewer requested changes:\nTests are missing')
  expect(plan.runs[4]?.prompt).toContain('Reviewer requested changes:\na.txt has changed')
  // The first run is left out because its assignment was recorded before it had a copy. All later
  // ones must share that copy, or a review would look at other work.
  expect(new Set(plan.runs.slice(1).map(({ assignment }) => assignment.worktreePath)).size).toBe(1)
  await vi.waitFor(() => expect(plan.released).toEqual(['a']))
  expect(plan.statusOf('a')).toBe('done')
})

test('Approved work that waits for the branch of the person is left alone for a while', async () => {
  const plan = openPlan({ a: {} }, { copies: true })
  // The approval uses up one of the nine answers. The eight that remain prove that the three
  // further looks tried no integration while the retry timer was pending.
  plan.integrations.push(...Array.from({ length: 9 }, () => ({ status: 'waiting', reason: 'Merging' }) as const))
  await plan.pump()
  await plan.end('a', ready)
  await plan.started(2)
  await plan.end('a', approved)
  for (let look = 0; look < 3; look++) await plan.pump()
  expect(plan.assignments.get('a')).toMatchObject({ status: 'awaiting_review', reason: 'Merging' })
  expect(plan.integrations).toHaveLength(8)
})

test('A task is blocked when three reviews in a row want changes', async () => {
  const plan = openPlan({ a: {} })
  await plan.pump()
  for (let round = 0; round < 3; round++) {
    // Round 0 uses runs 1 and 2, round 2 uses runs 5 and 6. The third request reaches the limit,
    // so no seventh run follows.
    await plan.started(round * 2 + 1)
    await plan.end('a', ready)
    await plan.started(round * 2 + 2)
    await plan.end('a', wantsMore(`Reason ${round}`))
  }
  expect(plan.assignments.get('a')).toMatchObject({ status: 'blocked', reason: expect.stringContaining('3 times') })
  expect(plan.runs).toHaveLength(6)
})

test.each([
  ['is paused', { paused: true }, 'paused'],
  ['has used up its budget', { budgetAllowed: false }, 'blocked'],
])('No review begins while the plan %s', async (_state, change, status) => {
  const plan = openPlan({ a: {} })
  await plan.pump()
  // Changed while the implementer is at work: its verdict is still stored, and only the next start
  // is held back. The blocked status for the budget belongs to the pump result, not to the task.
  Object.assign(plan.policy, change)
  await plan.end('a', ready)
  expect(plan.settled.at(-1)).toMatchObject({ status, dispatched: 0 })
  expect(plan.assignments.get('a')).toMatchObject({ status: 'awaiting_review' })
  expect(plan.runs).toHaveLength(1)
})

test('What has begun is finished after Ultradesk was switched off, and nothing new begins', async () => {
  const plan = openPlan({ a: {}, b: { dependsOn: ['a'] } })
  await plan.pump()
  // Open assignments are still resumed while draining, but ready tasks are not taken. So b stays
  // pending although a, on which it depends, is done.
  plan.policy.draining = true
  await plan.end('a', ready)
  await plan.started(2)
  await plan.end('a', approved)
  await vi.waitFor(() => expect(plan.settled.at(-1)).toEqual({ status: 'inactive', dispatched: 0 }))
  expect([plan.statusOf('a'), plan.statusOf('b')]).toEqual(['done', 'pending'])
})

test.each([
  ['changed', { title: 'Something else' }, 'blocked'],
  ['completed', { status: 'done' }, 'done'],
] as const)('Nobody goes on with a task that was %s meanwhile', async (reason, change, status) => {
  const plan = openPlan({ a: {} })
  await plan.pump()
  plan.set('a', change)
  await plan.end('a', ready)
  expect(plan.assignments.get('a')).toMatchObject({ status: 'blocked', reason: expect.stringContaining(reason) })
  // The assignment is blocked in both cases, but `#block` writes to the plan only if the task is
  // still open. A task that is already done keeps its status.
  expect(plan.statusOf('a')).toBe(status)
  expect(plan.runs).toHaveLength(1)
})

test('A task is opened again three times in one run, each time with its own description', async () => {
  const plan = openPlan({ a: { note: 'Use the cache' } })
  await plan.pump()
  // The second to fourth attempts count as reopens 1, 2 and 3, which is allowed. A fifth would be
  // number 4, above the limit, and is refused.
  for (let attempt = 1; attempt <= 4; attempt++) {
    await plan.started(attempt)
    expect(plan.runs.at(-1)?.prompt).toContain('Task description: Use the cache\n')
    await plan.end('a', stuck)
    // The old reason is taken out before each new attempt, so reasons do not pile up in the note
    // and the prompt shows the original description alone.
    expect(plan.items.get('a')?.note).toBe('No network\n\nUse the cache')
    plan.set('a', { status: 'pending' })
    await plan.pump()
  }
  expect(plan.settled.at(-1)).toMatchObject({
    status: 'blocked',
    reason: expect.stringContaining('reopened 3 times without changes'),
  })
  plan.clock.now = 200
  // The last block is stamped 100, before this start, so counting begins again at 1 and the
  // unchanged task may start.
  plan.policy.runStartedAt = 150
  await plan.pump()
  await plan.started(5)
})

test.each([
  ['what no agent could begin in an earlier run', 50, new Error('No such model'), ['Use the cache', 'Use the cache']],
  ['not what an agent has given up', 50, stuck, ['Use the cache']],
  ['not what has failed in this run', 150, new Error('No such model'), ['Use the cache']],
])('A new run tries again %s', async (_what, blockedAt, end, descriptions) => {
  const plan = openPlan({ a: { note: 'Use the cache' } })
  // The block gets this time, which is compared with the run start of 100: 50 belongs to an
  // earlier run, 150 to the current one.
  plan.clock.now = blockedAt
  await plan.pump()
  await plan.end('a', end)
  plan.policy.runStartedAt = 100
  await plan.pump()
  await vi.waitFor(() =>
    expect(plan.runs.map(({ prompt }) => /^Task description: (.*)$/m.exec(prompt)?.[1])).toEqual(descriptions),
  )
})

test.each([
  ['was stopped', new Interruption()],
  ['failed since the application was closing', new Error('The agent engine has ended.')],
])('After a restart, a task whose agent %s goes on, and an approved one is only integrated', async (_what, end) => {
  const plan = openPlan({ a: {}, b: {}, c: { status: 'in_progress', note: 'Old' } }, { copies: true, maxAgents: 2 })
  await plan.pump()
  // An `Interruption` leaves the assignment open in any case. The ordinary error does so only
  // because the session has ended, and would otherwise block the task.
  plan.host.hasEnded = () => true
  await plan.end('a', end)
  plan.host.hasEnded = () => false
  expect(plan.assignments.get('a')).toMatchObject({ status: 'running' })
  // Puts b where a restart finds it between approval and integration. `#run` then skips the agent
  // and goes straight to integrating.
  plan.assignments.set('b', { ...plan.assignments.get('b')!, phase: 'review', isApproved: true })

  // The new coordinator shares only the host. It knows of nobody at work, so it picks up each open
  // assignment from what was stored.
  const next = new UltraPlanCoordinator(plan.host, () => 200)
  // Integrating b takes up a place as well, though no agent runs for it.
  plan.policy.maxAgents = 3
  const count = plan.runs.length
  await next.pump('s')
  await vi.waitFor(() => expect(plan.statusOf('b')).toBe('done'))
  expect(plan.runs.slice(count).map(({ item }) => item.id)).toContain('a')
  expect(plan.runs.slice(count).map(({ item }) => item.id)).not.toContain('b')
})

test.each(['/a', 'C:\\a', 'a/../b', 'a//b', './a', 'a/'])(
  'A task that says it changes "%s" is refused',
  async (path) => {
    const plan = openPlan({ a: { ownedPaths: [path] }, b: { ownedPaths: ['src/b'] } })
    // The refused task takes no place and does not stop the loop, so b still starts and is the one
    // counted.
    expect(await plan.pump()).toEqual({ status: 'dispatched', dispatched: 1 })
    expect(plan.assignments.get('a')).toMatchObject({ status: 'blocked', reason: expect.stringContaining(path) })
  },
)
