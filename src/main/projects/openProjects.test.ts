/*
 * Plays whole scenarios of shared plans between two running applications, with a pretend team
 * service behind both accounts and scripted answers for the agents. The tests drive the
 * applications through their IPC channels and check what one person sees after the other has
 * acted. One network switch and one plan serve both sides, so who holds the reservation at a given
 * step follows from the steps before it. Effects that finish in the background are polled, while
 * those that a call waits for are read at once.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { PretendAccount } from '../../../test/support/openApplication.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { ProjectDeletionJournals } from './deletion/projectDeletionJournal.ts'
import { openTeam, type Person } from './team.fixture.ts'

const update = (...operations: object[]) => ({ call: 'plan_update', input: { operations } })
const task = { status: 'pending', type: 'task' } as const
/**
 * The edit a person makes by hand, as `session:planUserEdit` takes it: add('own') yields one
 * pending task whose id and title are both 'own'.
 */
const add = (id: string) => [{ op: 'add' as const, id, title: id, ...task }]

/** Two people of one organization, each with an application of their own. */
async function openTwoWorlds() {
  const { askAs } = openTeam()
  // Read anew at each request, so one flip cuts off or reconnects both people at once.
  let isOnline = true
  const toAccount = (id: Person): PretendAccount => ({
    id,
    ask: async (...request) => (isOnline ? askAs(id)(...request) : { ok: false, status: null, code: null }),
  })
  const account = toAccount('eva')
  const [ana, eva] = [await openAgentWorld({}, { account: toAccount('ana') }), await openAgentWorld({}, { account })]
  for (const { project } of [ana, eva]) createRepository(project)
  const created = await ana.invoke('project:create', {
    organizationId: 'team',
    title: 'Shop',
    idea: 'Sell things',
    repoPath: ana.project,
  })
  if (!created.ok) throw new Error(created.error)
  const projectId = created.project.id
  const planId = 'plan-of-the-basket'
  await ana.invoke('session:projectCreate', { projectId, sessionId: planId, title: 'Basket' })
  return {
    ana,
    eva,
    plan: { projectId, planId },
    setOnline: (online: boolean) => void (isOnline = online),
    /** Signs somebody in at the computer of "eva". */
    async signIn(id: Person): Promise<void> {
      // Overwrites `id` and `ask` in place, since the world was opened with this very object. The
      // restart comes second, so that the application starts up under the new account.
      Object.assign(account, toAccount(id))
      await eva.restart()
    },
    async start(world: typeof ana): Promise<string> {
      const place = { projectPath: world.project, environmentId: 'local' }
      return (await world.invoke('session:projectStart', { projectId, planId, ...place })).sessionId
    },
    async ask({ invoke }: typeof ana, sessionId: string, text: string): Promise<void> {
      await invoke('session:send', { sessionId, text })
      await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
    },
  }
}

test('after the hand-over, the next person goes on with the tasks as the first has left them', async () => {
  const { ana, eva, plan, start, ask } = await openTwoWorlds()
  const { projectId, planId } = plan
  ana.server.play({
    go: [
      [update({ id: 'a', title: 'Add a button', ...task }, { id: 'b', title: 'Show the price', ...task })],
      [update({ id: 'a', status: 'done' })],
      'Half of it is done.',
    ],
  })
  const first = await start(ana)
  // Starting already reserves the plan, so the refusal comes before any turn.
  await expect(start(eva)).rejects.toThrow('Cannot reserve plan: reserved')
  await ask(ana, first, 'go')
  expect(await eva.invoke('session:planGet', { sessionId: planId, projectId })).toMatchObject({
    items: [{ status: 'done' }, { status: 'pending' }],
  })
  const edit = { sessionId: planId, projectId, ops: [{ op: 'update' as const, id: 'b', title: 'Mine' }] }
  await expect(eva.invoke('session:planUserEdit', edit)).rejects.toThrow('Cannot reserve plan: reserved')

  // The hand-over sends Ana's changes and drops her reservation, which is what lets Eva start
  // below.
  await ana.invoke('session:projectHandOver', { projectId, sessionId: planId, summary: 'The price is missing.' })
  eva.server.play({ go: [[{ call: 'plan_get', input: {} }], [update({ id: 'b', status: 'done' })], 'Done.'] })
  const second = await start(eva)
  const launch = await eva.invoke('session:projectLaunchPrompt', {
    projectId,
    sessionId: planId,
    executionSessionId: second,
    worktreePath: '/elsewhere',
    autonomo: false,
  })
  expect(launch).toMatchObject({ ok: true, prompt: expect.stringContaining('The price is missing.') })
  await ask(eva, second, 'go')
  // The first request leads to the `plan_get` call, so the second one, at index 1, is the first to
  // carry the tasks. The one that Ana finished must be among them.
  expect(JSON.stringify(eva.asked().at(1)?.body)).toMatch(/Add a button.*done/)
  // Ana's local entry went with the hand-over, so the check before the turn has to ask the service
  // and learns that Eva holds the plan.
  await expect(ana.invoke('session:send', { sessionId: first, text: 'go' })).rejects.toThrow(
    'Somebody else works on the plan',
  )
})

test('a plan is free for others as soon as its conversation is stopped or deleted', async () => {
  const { ana, eva, plan, start } = await openTwoWorlds()
  const { projectId, planId } = plan
  const readPlan = async () => {
    const answer = await eva.invoke('session:projectPlans', { projectId })
    return answer.ok ? answer.plans[0] : undefined
  }
  // A turn that never ends by itself, so that only the steps below can bring it to an end.
  ana.server.play({ go: [[{ wait: Infinity }]] })
  const sessionId = await start(ana)
  await ana.invoke('session:stop', { sessionId })
  await expect.poll(readPlan).toMatchObject({ reservedBy: null })

  await ana.invoke('session:send', { sessionId, text: 'go' })
  // No poll here: the plan is reserved before the turn begins, and `session:send` waits for that.
  expect(await readPlan()).toMatchObject({ reservedBy: 'ana' })
  // Setting this flag stops the sessions of the plan, and with them goes the reservation.
  await ana.invoke('session:projectUpdate', { projectId, sessionId: planId, flags: ['pausado'] })
  await expect.poll(readPlan).toMatchObject({ reservedBy: null })
  expect(await ana.invoke('session:get', { sessionId })).toMatchObject({ state: 'interrupted' })

  const second = await start(eva)
  expect(await readPlan()).toMatchObject({ flags: [] })
  const launch = { projectId, sessionId: planId, executionSessionId: second, autonomo: true }
  await eva.invoke('session:projectLaunchPrompt', launch)
  await eva.invoke('session:delete', { sessionId: second })
  await expect.poll(readPlan).toMatchObject({ reservedBy: null, phase: 'desarrollando' })
})

test('work without a network reaches the others later, beside what they have done meanwhile', async () => {
  const { ana, eva, plan, start, ask, setOnline, signIn } = await openTwoWorlds()
  const { projectId, planId } = plan
  ana.server.play({
    plan: [[update(...['a', 'b', 'c'].map((id) => ({ id, title: id, ...task })))], 'Planned.'],
    go: [[update({ id: 'a', status: 'done' }, { id: 'd', title: 'd', ...task })], 'Done.'],
  })
  const sessionId = await start(ana)
  await ask(ana, sessionId, 'plan')
  const readTasks = async (world: typeof ana) => {
    const { items } = await world.invoke('session:planGet', { sessionId: planId, projectId })
    return items.map(({ id, status }) => `${id} ${status}`)
  }
  await expect.poll(() => readTasks(eva)).toEqual(['a pending', 'b pending', 'c pending'])

  setOnline(false)
  // Being offline does not count as a refusal, so the turn runs and its changes stay on Ana's
  // computer for now.
  await ask(ana, sessionId, 'go')
  expect(await readTasks(ana)).toEqual(['a done', 'b pending', 'c pending', 'd pending'])
  // Eva is offline too and reads the copy from before, without task d.
  expect(await readTasks(eva)).toHaveLength(3)
  // The restart shows that unsent changes outlive the process. Reservations are held in memory
  // only and are gone after it.
  await ana.restart()
  setOnline(true)
  // Releasing sends the changes first and frees the plan after, so Eva's next read needs no poll.
  await ana.invoke('session:projectRelease', { projectId, sessionId: planId })
  expect(await readTasks(eva)).toEqual(['a done', 'b pending', 'c pending', 'd pending'])

  const edit = (id: string, status: 'done' | 'dropped') => ({
    sessionId: planId,
    projectId,
    ops: [{ op: 'update' as const, id, status }],
  })
  await eva.invoke('session:planUserEdit', edit('b', 'done'))
  await eva.invoke('session:projectRelease', { projectId, sessionId: planId })
  // Ana released the plan above, so this edit reserves it anew and first fetches the tasks. That
  // is how Eva's 'b done' ends up beside her own 'c dropped'.
  await ana.invoke('session:planUserEdit', edit('c', 'dropped'))
  expect(await readTasks(ana)).toEqual(['a done', 'b done', 'c dropped', 'd pending'])

  // A person corrects a plan as their agent does, also where no session works on it.
  await ana.invoke('session:projectRelease', { projectId, sessionId: planId })
  setOnline(false)
  // Without a network no reservation can be had, and the edit is taken all the same. The release
  // below sends it, once the service can be reached again.
  await eva.invoke('session:planUserEdit', edit('d', 'done'))
  setOnline(true)
  await eva.invoke('session:projectRelease', { projectId, sessionId: planId })
  expect(await readTasks(ana)).toEqual(['a done', 'b done', 'c dropped', 'd done'])

  // What lies on the computer is not for everybody who signs in there.
  setOnline(false)
  await signIn('stranger')
  // Tasks are still stored there for Eva, but the stranger gets the network error instead of that
  // copy.
  await expect(readTasks(eva)).rejects.toThrow('offline')
  await signIn('eva')
  expect(await readTasks(eva)).toHaveLength(4)
})

test('a conversation joins a project with its own plan, and stays when a plan of the project is deleted', async () => {
  const { ana, eva, plan, start } = await openTwoWorlds()
  const { projectId, planId } = plan
  const { invoke } = ana
  const chat = await ana.create()
  const ops = [{ op: 'add' as const, id: 'own', title: 'Own', ...task }]
  await invoke('session:planUserEdit', { sessionId: chat, ops })
  await invoke('session:attachToProject', { sessionId: chat, projectId })
  await expect(invoke('session:attachToProject', { sessionId: chat, projectId })).rejects.toThrow(
    'ya es de un proyecto',
  )
  await expect(invoke('session:attachToProject', { sessionId: chat, projectId: 'none' })).rejects.toThrow(
    'LOOM_PROJECT_ACCESS:not_found',
  )
  expect(await invoke('session:planGet', { sessionId: chat })).toMatchObject({ items: [{ id: 'own' }] })

  // The plan takes the id of the conversation, which marks it as that conversation's own, so its
  // tasks are shared along with it. From then on the conversation cannot leave the project.
  await invoke('session:projectCreate', { projectId, sessionId: chat, title: 'Shared' })
  expect(await eva.invoke('session:planGet', { sessionId: chat, projectId })).toMatchObject({ items: [{ id: 'own' }] })
  await expect(invoke('session:detachFromProject', { sessionId: chat })).rejects.toThrow('before detaching it')

  const first = await start(ana)
  await invoke('session:planUserEdit', { sessionId: first, ops: [{ ...ops[0]!, id: 'shared' }] })
  await invoke('session:detachFromProject', { sessionId: first })
  // Leaving gives the conversation an empty plan of its own. The task stays behind in the
  // project's plan, where `second` finds it further down.
  expect(await invoke('session:planGet', { sessionId: first })).toMatchObject({ items: [] })
  const showPlan = (id: string) =>
    ana.events.findLast(({ kind, sessionId }) => kind === 'session-work-updated' && sessionId === id)?.payload
  expect(showPlan(first)).toMatchObject({ sessionId: first, items: [] })

  const second = await start(ana)
  expect(await invoke('session:planGet', { sessionId: second })).toMatchObject({ items: [{ id: 'shared' }] })
  // Allowed because no turn is running in `second`; an active session would make the removal fail.
  await invoke('session:projectRemove', { projectId, sessionId: planId })
  // From here on it has a plan of its own.
  expect(showPlan(second)).toMatchObject({ items: [] })
  // Only the link to the plan is cut: project and title stay, and the role becomes 'chat'.
  expect(await invoke('session:get', { sessionId: second })).toMatchObject({ projectId, role: 'chat', title: 'Basket' })
  await invoke('session:detachFromProject', { sessionId: second })
  expect((await invoke('session:get', { sessionId: second }))?.projectId).toBeUndefined()
})

test('a conversation whose plan the project already lists brings its tasks there, beside those of others', async () => {
  const { ana, eva, plan } = await openTwoWorlds()
  const { projectId } = plan
  const chat = await ana.create()
  await ana.invoke('session:planUserEdit', { sessionId: chat, ops: add('own') })
  await ana.invoke('session:attachToProject', { sessionId: chat, projectId })
  // As if a kill had come between the two steps.
  await eva.invoke('session:projectCreate', { projectId, sessionId: chat, title: 'Listed' })
  await eva.invoke('session:planUserEdit', { sessionId: chat, projectId, ops: add('others') })
  await eva.invoke('session:projectRelease', { projectId, sessionId: chat })

  // Listing the plans with a fresh answer also finishes a sharing that was left half done.
  await ana.invoke('session:projectPlans', { projectId })
  for (const { invoke } of [ana, eva]) {
    const { items } = await invoke('session:planGet', { sessionId: chat, projectId })
    expect(items.map(({ id }) => id).toSorted()).toEqual(['others', 'own'])
  }
  expect(await ana.invoke('session:get', { sessionId: chat })).toMatchObject({ planId: chat })
})

test('a conversation can leave a project whose deletion waits for the service, but not once it is deleted with it', async () => {
  const { ana, plan } = await openTwoWorlds()
  const { projectId } = plan
  const [early, late] = [await ana.create(), await ana.create()]
  for (const sessionId of [early, late]) await ana.invoke('session:attachToProject', { sessionId, projectId })
  // Writes the journal straight into Ana's data folder, which puts the deletion at a chosen phase
  // without running one.
  const journals = new ProjectDeletionJournals(ana.dataDir)
  const journal = { version: 1, projectId, startedAt: 0 } as const
  // So far the deletion is only intended, and `early` may still leave.
  journals.write({ ...journal, phase: 'intent' })
  await ana.invoke('session:detachFromProject', { sessionId: early })
  expect((await ana.invoke('session:get', { sessionId: early }))?.projectId).toBeUndefined()

  const target = { sessionId: late, role: 'chat', projectId, projectPath: ana.project, workspaceRoot: ana.project }
  // The project is gone from the service and `late` is listed to go with it, so leaving is
  // refused.
  journals.write({ ...journal, phase: 'remote_deleted', pendingSessions: [target] })
  await expect(ana.invoke('session:detachFromProject', { sessionId: late })).rejects.toThrow('is being deleted')
})
