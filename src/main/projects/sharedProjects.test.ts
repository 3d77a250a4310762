/*
 * Checks the rules of shared projects as people with different roles meet them. Each person has a
 * project service of their own, and all of them ask the same account service. Before each test a
 * new team is opened, the clock is set to noon and ana creates the project that the tests work on.
 * Time stands still unless a test moves it, so the ends of reservations can be checked to the
 * minute.
 */
import { beforeEach, expect, test } from 'vitest'
import { createProjectService, type ProjectService } from './projectService.ts'
import { openTeam } from './team.fixture.ts'

const MINUTE_MS = 60_000

let now: number
let ana: ProjectService
let eva: ProjectService
let guest: ProjectService
let stranger: ProjectService
let projectId: string

beforeEach(async () => {
  now = Date.parse('2027-01-01T12:00:00Z')
  // The clock is passed as a function, so a later change of `now` takes effect in the team that is
  // already open.
  const { askAs } = openTeam({ now: () => now })
  ana = createProjectService({ ask: askAs('ana') })
  eva = createProjectService({ ask: askAs('eva') })
  guest = createProjectService({ ask: askAs('guest') })
  stranger = createProjectService({ ask: askAs('stranger') })
  const idea = { organizationId: 'team', title: 'Shop', idea: 'Sell things', repoPath: '/work/shop' }
  projectId = (await expectOk(ana.create(idea))).project.id
})

/**
 * Fails the test when the answer is a refusal, and otherwise narrows its type so that callers can
 * read the fields directly.
 */
async function expectOk<Result extends { ok: boolean }>(answer: Promise<Result>) {
  const result = await answer
  expect(result).toMatchObject({ ok: true })
  return result as Extract<Result, { ok: true }>
}

const refusal = (error: string) => ({ ok: false, error })

/**
 * The session id is the same each time, so a second call in a test gives back the first plan
 * instead of adding another.
 */
async function createPlan(): Promise<{ projectId: string; planId: string }> {
  const { plan } = await expectOk(ana.createPlanRecord({ projectId, title: 'Basket', sessionId: 'session-1' }))
  return { projectId, planId: plan.id }
}

test('one person at a time works on a plan, and hands it over with a word for the next', async () => {
  const plan = await createPlan()
  await expectOk(ana.reservePlan(plan))
  await expectOk(ana.createPlanTask({ ...plan, id: 't1', title: 'Add a button' }))
  await expectOk(ana.updatePlanTask({ ...plan, taskId: 't1', status: 'done' }))
  await expectOk(ana.recordPush({ ...plan, branch: 'plan/basket', remote: 'origin', commit: 'abc' }))

  // Differs from ana's push in branch and commit. If it got through, the plan that eva reserves
  // later would show "main" and "def".
  const push = { ...plan, branch: 'main', remote: 'origin', commit: 'def' }
  // Everything here would change the plan while ana holds it. The task reuses the id t1 with
  // another title, and the end of the test finds the old title still in place.
  const refused = [
    eva.reservePlan(plan),
    eva.releasePlan(plan),
    eva.handOverPlan({ ...plan, summary: 'Mine now' }),
    eva.recordPush(push),
    eva.createPlanTask({ ...plan, id: 't1', title: 'Overwritten' }),
    eva.deletePlanTask({ ...plan, taskId: 't1' }),
    eva.startPlanAttempt({ ...plan, sessionId: 's2' }),
    eva.deletePlan(plan),
  ]
  expect(await Promise.all(refused)).toEqual(refused.map(() => refusal('reserved')))
  // A reservation blocks changes, not reading: eva sees who holds the plan and how far its tasks
  // are.
  expect(await expectOk(eva.plans(projectId))).toMatchObject({
    plans: [
      {
        reservedBy: 'ana',
        reservedByName: 'ana',
        taskCounts: { done: 1, pending: 0, in_progress: 0, blocked: 0 },
      },
    ],
  })

  // Handing over also frees the plan. The clock hasn't moved, yet eva can reserve it at once, and
  // her own 30 minutes run from 12:00 to 12:30. Branch, commit and tasks stay with the plan.
  await expectOk(ana.handOverPlan({ ...plan, summary: 'The button is there. Its price is missing.' }))
  expect(await expectOk(eva.reservePlan(plan))).toMatchObject({
    plan: {
      reservedBy: 'eva',
      reservedUntil: '2027-01-01T12:30:00.000Z',
      branch: 'plan/basket',
      lastPushedCommit: 'abc',
      handoffSummary: 'The button is there. Its price is missing.',
      handoffBy: 'ana',
      handoffAt: '2027-01-01T12:00:00.000Z',
    },
  })
  expect(await expectOk(eva.planTasks(plan))).toMatchObject({ tasks: [{ title: 'Add a button', status: 'done' }] })
})

test('a reservation holds while it is renewed, and lapses without its holder', async () => {
  const plan = await createPlan()
  await expectOk(ana.reservePlan(plan))
  now += 20 * MINUTE_MS
  // The first reservation would end at 12:30. Renewed at 12:20, it now runs until 12:50.
  await expectOk(ana.reservePlan(plan))
  now += 20 * MINUTE_MS
  // It is 12:40, past the first end but before the new one, so the refusal shows that the renewal
  // counts.
  expect(await eva.reservePlan(plan)).toEqual(refusal('reserved'))
  // Now it is 12:51, one minute past the end. Nobody has released the plan, yet it reads as free.
  now += 11 * MINUTE_MS
  expect((await expectOk(eva.plans(projectId))).plans).toMatchObject([{ reservedBy: null, reservedUntil: null }])
  await expectOk(eva.reservePlan(plan))
  // The earlier holder has no claim left and is refused like anyone else.
  expect(await ana.reservePlan(plan)).toEqual(refusal('reserved'))
})

test('strangers find nothing, and guests only read', async () => {
  const plan = await createPlan()
  const { checklist } = await expectOk(ana.createChecklist({ projectId, title: 'Before the release' }))
  // Takes the service as a parameter, so that the stranger and the guest are put through exactly
  // the same calls.
  const reads = (service: ProjectService) => [
    service.list('team'),
    service.get(projectId),
    service.contributions(projectId),
    service.attachments(projectId),
    service.plans(projectId),
    service.planTasks(plan),
    service.planAttempts(plan),
    service.listChecklists({ projectId }),
    service.getChecklist({ projectId, checklistId: checklist.id }),
  ]
  const changes = (service: ProjectService) => [
    service.create({ organizationId: 'team', title: 'Other', idea: '', repoPath: '/work' }),
    service.update({ projectId, version: 1, title: 'Other' }),
    service.contribute({ projectId, text: 'Hello', authorKind: 'person' }),
    service.reservePlan(plan),
    service.createPlanTask({ ...plan, id: 't1', title: 'Task' }),
    service.createChecklistItem({ projectId, checklistId: checklist.id, title: 'Task', categoryId: null }),
    service.delete(projectId),
  ]
  // Changes also answer not_found to a stranger, not not_allowed, so the refusal doesn't tell that
  // the project exists.
  const foreign = await Promise.all([...reads(stranger), ...changes(stranger)])
  expect(foreign).toEqual(foreign.map(() => refusal('not_found')))
  // The answers differ in shape, so this only gathers the refused ones and expects none.
  expect((await Promise.all(reads(guest))).filter(({ ok }) => !ok)).toEqual([])
  // The calls run at once, with the deletion among them. Their order doesn't matter as long as
  // each of them is refused.
  const refused = await Promise.all(changes(guest))
  expect(refused).toEqual(refused.map(() => refusal('not_allowed')))
})

test('a project keeps what the first one writes when two change it at once', async () => {
  // Read before ana writes, so this version is out of date by the time eva sends her own change.
  const { project } = await expectOk(eva.get(projectId))
  const document = { ...project.document, analysis: { objective: [{ id: 'b1', text: 'More sales' }] } }
  await expectOk(ana.update({ projectId, version: project.version, document }))
  // Eva changes only the title and ana only the document, but the version covers the whole
  // project, so the second change is refused all the same.
  expect(await eva.update({ projectId, version: project.version, title: 'Market' })).toEqual(refusal('conflict'))

  const { contributions } = await expectOk(eva.contribute({ projectId, text: 'Think of taxes', authorKind: 'person' }))
  // The contribution notes the version that it was written for: ana's update has moved the project
  // from 1 to 2.
  expect(contributions).toMatchObject([{ authorName: 'eva', documentVersion: 2, pickedUp: null }])
  const file = { name: 'offer.txt', sizeBytes: 3, contentType: 'text/plain', storageKey: 'offer.txt' }
  const { attachments } = await expectOk(eva.addAttachment({ projectId, ...file }))
  expect(attachments).toMatchObject([{ ...file, uploadedBy: 'eva' }])
  // Closing names the contributions that went into the analysis, and these get their pickedUp
  // mark. The title is still "Shop", because eva's change was refused.
  const closed = await expectOk(ana.close({ projectId, picked: [contributions[0]!.id] }))
  expect(closed.project).toMatchObject({ title: 'Shop', document, phase: 'plan', analysisClosedBy: 'ana' })
  const [contribution] = (await expectOk(ana.contributions(projectId))).contributions
  expect(contribution?.pickedUp).not.toBeNull()
  expect((await expectOk(ana.reopen(projectId))).project).toMatchObject({ phase: 'analysis', analysisClosedAt: null })

  await expectOk(ana.delete(projectId))
  expect(await eva.get(projectId)).toEqual(refusal('not_found'))
})

test('tasks keep the ids that they are given, and the phase of a plan follows them', async () => {
  const plan = await createPlan()
  const readPhase = async () => (await expectOk(eva.plans(projectId))).plans[0]?.phase
  const tasks = ['t1', 't2'].map((id) => ({ ...plan, id, title: id }))
  // An answer may have been lost, so everything comes twice.
  for (const task of [...tasks, ...tasks]) expect((await expectOk(ana.createPlanTask(task))).task.id).toBe(task.id)
  // The same session asks for its plan again and gets the one it has, with the same id.
  expect(await createPlan()).toEqual(plan)
  // Tasks alone don't move the plan on. It takes an attempt, started next, to bring it to
  // "desarrollando".
  expect(await readPhase()).toBe('refinar')
  const { attempt } = await expectOk(ana.startPlanAttempt({ ...plan, sessionId: 's1' }))
  // A repeated start for the same session answers with the attempt that is already there.
  expect(await expectOk(ana.startPlanAttempt({ ...plan, sessionId: 's1' }))).toMatchObject({ attempt })
  expect(await readPhase()).toBe('desarrollando')

  await expectOk(ana.updatePlanTask({ ...plan, taskId: 't1', status: 'done' }))
  await expectOk(ana.updatePlanTask({ ...plan, taskId: 't2', status: 'dropped' }))
  // A dropped task counts as settled like a done one, so with t1 done and t2 dropped nothing is
  // left open.
  expect(await readPhase()).toBe('terminado')
  // Only t2 is named. The task left out isn't lost but follows behind the named ones.
  const { tasks: reordered } = await expectOk(ana.reorderPlanTasks({ ...plan, taskIds: ['t2'] }))
  expect(reordered.map(({ id, status }) => [id, status])).toEqual([
    ['t2', 'dropped'],
    ['t1', 'done'],
  ])
  // Opening a settled task again takes the plan back from "terminado".
  await expectOk(ana.updatePlanTask({ ...plan, taskId: 't1', status: 'in_progress' }))
  expect(await readPhase()).toBe('desarrollando')
  await expectOk(ana.deletePlanTask({ ...plan, taskId: 't1' }))
  // Deleting a task that is already gone succeeds too, so a repeated request does no harm.
  await expectOk(ana.deletePlanTask({ ...plan, taskId: 't1' }))

  // It has ended with the last task. The next one ends when its person gives the plan back.
  await expectOk(ana.startPlanAttempt({ ...plan, sessionId: 's2' }))
  await expectOk(ana.releasePlan(plan))
  const last = (await expectOk(ana.startPlanAttempt({ ...plan, sessionId: 's3' }))).attempt
  await expectOk(ana.finishPlanAttempt({ projectId, attemptId: last.id, outcome: 'failed' }))
  // The attempts come in the order of their start, each with its own ending: s2 was stopped by the
  // release, and s3 has the outcome that was given for it.
  expect(
    (await expectOk(eva.planAttempts(plan))).attempts.map(({ sessionId, outcome }) => [sessionId, outcome]),
  ).toEqual([
    ['s1', 'done'],
    ['s2', 'stopped'],
    ['s3', 'failed'],
  ])
})

test('a checklist keeps its order, its groups, and the change that came first', async () => {
  const { checklist } = await expectOk(ana.createChecklist({ projectId, title: 'Release' }))
  const place = { projectId, checklistId: checklist.id }
  const { categories } = (await expectOk(ana.createChecklistCategory({ ...place, title: 'Shop' }))).checklist
  const categoryId = categories[0]!.id
  const add = async (title: string) =>
    (await expectOk(ana.createChecklistItem({ ...place, title, categoryId: null }))).item
  // Each item is awaited before the next is added, so they stand in the order Pay, Ship, Cancel.
  const [pay, ship, cancel] = [await add('Pay'), await add('Ship'), await add('Cancel')]

  await expectOk(ana.updateChecklistItem({ ...place, itemId: pay.id, expectedVersion: 1, status: 'done' }))
  // Ana's change has used up version 1 of this item. Eva's is refused although it touches the
  // title and not the status.
  const late = { ...place, itemId: pay.id, expectedVersion: 1, title: 'Pay later' }
  expect(await eva.updateChecklistItem(late)).toEqual(refusal('checklist_item_conflict'))
  // Versions belong to single items: "Cancel" is still at 1 after the change to "Pay".
  await expectOk(eva.updateChecklistItem({ ...place, itemId: cancel.id, expectedVersion: 1, status: 'discarded' }))
  // A discarded item leaves the count altogether. Of "Pay" and "Ship" one is done, which gives 1
  // of 2 and not 1 of 3.
  expect((await expectOk(eva.listChecklists({ projectId }))).checklists).toMatchObject([
    { doneCount: 1, totalCount: 2 },
  ])

  const items = [
    { itemId: ship.id, categoryId },
    { itemId: pay.id, categoryId: null },
  ]
  // "Cancel" isn't in the list that is sent, and ends up behind the items that are.
  const ordered = (await expectOk(eva.reorderChecklistItems({ ...place, items }))).checklist
  expect(ordered.items.map((item) => [item.title, item.categoryId])).toEqual([
    ['Ship', categoryId],
    ['Pay', null],
    ['Cancel', null],
  ])
  // Hiding a group hides its items with it: "Ship" goes, while the items without a group stay.
  const rest = (await expectOk(eva.hideChecklistCategory({ ...place, categoryId }))).checklist
  expect([rest.categories, rest.items.map(({ title }) => title)]).toEqual([[], ['Pay', 'Cancel']])
  await expectOk(eva.hideChecklistItem({ ...place, itemId: pay.id }))
  await expectOk(eva.deleteChecklist(place))
  expect(await ana.getChecklist(place)).toEqual(refusal('not_found'))
})
