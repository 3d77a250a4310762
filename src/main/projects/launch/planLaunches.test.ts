/*
 * Drives plan launches through the application's own channels, with a git remote on disk, a
 * scripted model server and one application for each team member. The tests follow a plan through
 * start, work, publication and hand-over, through a start during the removal of its copy, and
 * through failure and detachment. `openMember` clones the remote and adds the calls a window
 * makes, `createPlan` releases a plan with two tasks, and the tests then check sessions, copies,
 * branches and refusals.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { openAgentWorld } from '../../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../../test/support/modelServer/index.ts'
import { createRepository, gitIn } from '../../../../test/support/repository.ts'
import { openTestBase } from '../../../../test/support/serviceBase.ts'
import { openTeam, type Person } from '../team.fixture.ts'

let team: ReturnType<typeof openTeam>
beforeEach(() => void (team = openTeam()))

/** Leaves out services that have tests of their own, and start dozens of git processes here. */
const leaveOut = () => ({ checkpoints: {}, git: {} })

/** The application of one member, with a repository that has a remote. */
async function openMember(person: Person, remote: string) {
  const account = { id: person, ask: team.askAs(person) }
  const world = await openAgentWorld({ defaultMode: 'yolo' }, { account, openMore: leaveOut })
  const { invoke } = world

  const folder = join(world.root, 'shop')
  execFileSync('git', ['clone', '--quiet', remote, folder])
  for (const [name, value] of [
    ['user.name', person],
    ['user.email', `${person}@example.org`],
  ])
    gitIn(folder, 'config', name!, value!)
  return {
    ...world,
    folder,
    start: (plan: { projectId: string; planId: string }) =>
      invoke('session:projectStart', { ...plan, projectPath: folder, environmentId: 'local' }),
    /** Sends what the window sends, and waits until the turn is over. */
    async launch({ projectId, planId }: { projectId: string; planId: string }, sessionId: string, words: string) {
      // `sessionId` carries the plan's id in this channel, and the session that does the work goes
      // in `executionSessionId`.
      const answer = await invoke('session:projectLaunchPrompt', {
        projectId,
        sessionId: planId,
        executionSessionId: sessionId,
        autonomo: false,
      })
      if (!answer.ok) throw new Error(answer.error)
      await invoke('session:send', { sessionId, text: answer.prompt + words })
      // The turn count is expected to be exactly 1, so this helper suits a session without earlier
      // turns.
      await expect.poll(async () => (await invoke('session:readTurns', { sessionId })).length).toBe(1)
    },
  }
}

const update = (...operations: object[]): AnswerPart => ({ call: 'plan_update', input: { operations } })

const createRemote = () => createRepository(join(openTestBase().root, 'remote'), { 'a.txt': 'one\n' }).folder

async function createPlan({ invoke, folder: repoPath }: Awaited<ReturnType<typeof openMember>>) {
  const created = await invoke('project:create', { organizationId: 'team', title: 'Shop', idea: 'Sell', repoPath })
  if (!created.ok) throw new Error(created.error)
  // The eight characters before the dash end up in the branch name: `abcd1234-5678` gives
  // `plan/mend-the-checkout-abcd1234`.
  const plan = { projectId: created.project.id, planId: 'abcd1234-5678' }
  const ofPlan = { projectId: plan.projectId, sessionId: plan.planId }
  await invoke('session:projectCreate', { ...ofPlan, title: 'Mend the checkout' })
  const task = { op: 'add', status: 'pending', type: 'task' } as const
  // Written after the clone and never committed, so a worktree holds `a.txt` but not this file.
  writeFileSync(join(repoPath, 'brief.md'), 'Not committed.')
  const ops = [
    { id: 'form', title: 'Show the form', attachments: ['a.txt', 'brief.md'], ...task },
    { id: 'pay', title: 'Take the money', ...task },
  ]
  await invoke('session:planUserEdit', { ...ofPlan, ops })
  await invoke('session:projectRelease', ofPlan)
  return plan
}

test('one agent works on a plan in a copy, and another goes on there after it with the note of who hands the plan over', async () => {
  const remote = createRemote()
  const ana = await openMember('ana', remote)
  const { invoke, start, launch } = ana
  const plan = await createPlan(ana)
  const { projectId, planId } = plan
  const ofPlan = { projectId, sessionId: planId }
  // Both starts run at once. The lock makes the later one wait, and it then finds the session of
  // the first, which is why one session is listed.
  const [first, second] = await Promise.all([start(plan), start(plan)])
  expect(second).toEqual(first)
  expect(await invoke('session:list')).toHaveLength(1)
  const { sessionId, worktreePath = '' } = first
  expect(gitIn(worktreePath, 'branch', '--show-current')).toBe('plan/mend-the-checkout-abcd1234')

  ana.server.play({
    'Go on.': [
      [{ call: 'editor', input: { path: 'form.txt', new_text: 'Name' } }],
      [update({ id: 'form', status: 'done' })],
      'The form is there.',
    ],
  })
  await launch(plan, sessionId, 'Go on.')
  const readPlan = async () => {
    const answer = await invoke('session:projectPlans', { projectId })
    return answer.ok ? answer.plans[0] : undefined
  }
  // The first request carries the launch prompt. It names `brief.md` by its path in the project,
  // because the copy lacks it, and leaves out `a.txt`, which the copy has.
  const told = JSON.stringify(ana.server.requests[0]?.body)
  expect([told.includes(join(ana.folder, 'brief.md')), told.includes(join(ana.folder, 'a.txt'))]).toEqual([true, false])
  // What is done goes out before the application ends.
  await ana.restart()
  expect(await readPlan()).toMatchObject({ phase: 'desarrollando', remote: 'origin' })
  expect((await readPlan())?.lastPushedCommit).toBe(gitIn(worktreePath, 'rev-parse', 'HEAD'))

  // Neither the conversation nor the title leads to the copy.
  await invoke('session:delete', { sessionId })
  await invoke('session:projectUpdate', { ...ofPlan, title: 'Mend the checkout for good' })
  // With the conversation deleted and the title changed, the plan's id still leads to the branch,
  // so a new session gets the old copy.
  const third = await start(plan)
  expect(third).toEqual({ sessionId: expect.not.stringMatching(sessionId), worktreePath })
  expect(await invoke('session:planGet', { sessionId: third.sessionId })).toMatchObject({
    items: [{ status: 'done' }, { status: 'pending' }],
  })

  const eva = await openMember('eva', remote)
  await expect(eva.start(plan)).rejects.toThrow('Cannot reserve plan: reserved')
  // The reservation is refused before a session is created, so none is listed.
  expect(await eva.invoke('session:list')).toEqual([])
  await invoke('session:projectHandOver', { ...ofPlan, summary: 'Only the money is missing.' })
  const taken = await eva.start(plan)
  expect(readFileSync(join(taken.worktreePath ?? '', 'form.txt'), 'utf8')).toBe('Name')
  eva.server.play({ 'Go on.': ['I see.'] })
  await eva.launch(plan, taken.sessionId, 'Go on.')
  const heard = JSON.stringify(eva.server.requests.at(-1)?.body)
  // Open tasks come first and are numbered anew: the pending second task is 1, the finished first
  // task 2.
  for (const text of ['Only the money is missing.', '1. [pending] Take the money', '2. [done] Show the form']) {
    expect(heard).toContain(text)
  }
})

test('a plan that starts again while its copy is being removed gets one that stays', async () => {
  const ana = await openMember('ana', createRemote())
  const plan = await createPlan(ana)
  const { sessionId, worktreePath = '' } = await ana.start(plan)
  // So many files make the removal take long enough for the next start to fall into it.
  for (let number = 0; number < 40_000; number++) writeFileSync(join(worktreePath, `${number}.txt`), '')
  const deletion = ana.invoke('session:delete', { sessionId, removeWorktree: true })
  // Polled every millisecond to catch the moment when the session is gone from the list but its
  // copy may still be on disk.
  await expect.poll(() => ana.invoke('session:list'), { interval: 1 }).toEqual([])
  const next = await ana.start(plan)
  // The copy is looked at only after the removal has ended, since a late deletion would otherwise
  // take it away unnoticed.
  expect(await deletion).toEqual({ failures: [] })
  expect(existsSync(join(next.worktreePath ?? '', 'a.txt'))).toBe(true)
})

test('a plan that cannot be started stays free, and one that failed is taken up in its copy by a single agent', async () => {
  const ana = await openMember('ana', createRemote())
  const { invoke, server, sessions } = ana
  const plan = await createPlan(ana)
  const readPlan = async () => {
    const answer = await invoke('session:projectPlans', { projectId: plan.projectId })
    return answer.ok ? answer.plans[0] : undefined
  }
  // This folder lies outside the clone, so the start fails after the plan was reserved, and the
  // reservation has to be given back.
  const elsewhere = { ...plan, projectPath: ana.root, environmentId: 'local' }
  await expect(invoke('session:projectStart', elsewhere)).rejects.toThrow('belongs to no git repository')
  expect(await readPlan()).toMatchObject({ reservedBy: null })

  const failed = await ana.start(plan)
  // A failed session is not taken up again, but its copy is: only the session id differs.
  sessions.changes.update(failed.sessionId, () => ({ state: 'error' }))
  const next = await ana.start(plan)
  expect(next).toEqual({ ...failed, sessionId: expect.not.stringMatching(failed.sessionId) })

  const draw = (images: string[]) => {
    const ops = [{ op: 'update' as const, id: 'pay', images }]
    return invoke('session:planUserEdit', { projectId: plan.projectId, sessionId: plan.planId, ops })
  }
  await draw(['data:image/png;base64,AAAA'])
  // The picture is refused before the attempt begins, and `draw([])` clears it for the steps
  // below.
  await expect(ana.launch(plan, next.sessionId, 'work')).rejects.toThrow('attaches the image(s) #1')
  await draw([])

  // The answer never ends, so the session stays at work until it is stopped.
  server.play({ work: [[{ wait: Infinity }]] })
  await invoke('session:send', { sessionId: next.sessionId, text: 'work' })
  const second = invoke('session:send', { sessionId: failed.sessionId, text: 'work' })
  await expect(second).rejects.toThrow('already running in another conversation')

  const finish = (id: string) => {
    const ops = [{ op: 'update' as const, id, status: 'done' as const }]
    return invoke('session:planUserEdit', { projectId: plan.projectId, sessionId: plan.planId, ops })
  }
  const readNotices = async () => (await sessions.readSnapshot(next.sessionId)).notices
  const remote = gitIn(ana.folder, 'remote', 'get-url', 'origin')
  // The push now fails and leaves a notice on the session; once the remote is back, the next
  // finished task pushes again and clears it.
  gitIn(ana.folder, 'remote', 'set-url', 'origin', join(ana.root, 'gone'))
  await finish('form')
  await expect.poll(readNotices).toMatchObject([{ message: expect.stringContaining('"remote":"origin"') }])
  gitIn(ana.folder, 'remote', 'set-url', 'origin', remote)
  await finish('pay')
  await expect.poll(readNotices).toEqual([])
  await invoke('session:stop', { sessionId: next.sessionId })

  // It leaves the project, but not the copy.
  await invoke('session:detachFromProject', { sessionId: next.sessionId })
  await invoke('session:send', { sessionId: next.sessionId, text: 'work' })
  await invoke('session:delete', { sessionId: failed.sessionId })
  // The detached session has no plan id any more, so this refusal rests on its branch alone.
  await expect(ana.start(plan)).rejects.toThrow('already running in another conversation')
  await invoke('session:stop', { sessionId: next.sessionId })
  const third = await ana.start(plan)
  await invoke('session:send', { sessionId: third.sessionId, text: 'work' })
  // The detached session is held to the plan too: its branch leads to the plan id that the third
  // session carries.
  const former = invoke('session:send', { sessionId: next.sessionId, text: 'work' })
  await expect(former).rejects.toThrow('already running in another conversation')
  await invoke('session:stop', { sessionId: third.sessionId })
  // A session whose turn was stopped still blocks the plan while its agents are at work.
  sessions.changes.update(next.sessionId, () => ({ agentsAtWork: true }))
  const again = invoke('session:send', { sessionId: third.sessionId, text: 'work' })
  await expect(again).rejects.toThrow('already running in another conversation')
})
