/*
 * Plays whole plans through the application, with a scripted model server in place of a real model
 * and shell commands as the work of the agents. A test opens a plan, scripts the answers and then
 * switches the plan to auto, in that order, since agents may ask for answers as soon as it runs.
 * The work goes on in the background, so results are polled for rather than read once. Marker
 * files and long sleeps hold agents at a known point while the test acts as the person, stops them
 * or opens a second application.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import { openApplication } from '../../../test/support/openApplication.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { openPlan, play, run } from './openPlan.fixture.ts'

/**
 * Writes the name twice with a pause between, so that two agents at work together would mix their
 * lines, as in x, y, x, y.
 */
const append = (id: string) => run(`echo ${id} >> all; sleep 0.1; echo ${id} >> all`)

test('Agents do the tasks side by side, each becomes a commit, and what the person does meanwhile stays', async () => {
  const { invoke, project, readStatuses, readTexts, repository, server, sessionId, dataDir, asked } = await openPlan(
    { x: {}, y: {}, z: {}, x2: { dependsOn: ['x'] }, y2: { dependsOn: ['y'] }, z2: { dependsOn: ['z'] } },
    { files: { a: 'one\n', b: 'one\n', c: 'one\n', line: 'one\n' } },
  )
  // Markers lie beside the project, where agents in any copy reach them by the same path and git
  // status does not show them.
  const here = (id: string) => join(project, `../${id}.here`)
  /** Begins agents that all change the same line. Two of them find the conflict in their copies. */
  const begin = (id: string) =>
    run(
      `if grep -q '<<<<' line; then sed -i '/^[<=>]/d' line; else echo ${id} > line; fi; echo ${id} >> ${id}; touch ${here(id)}; until [ -e ${here('go')} ]; do sleep 0.02; done`,
    )
  let changes = 0
  // For x2 the last argument answers true on the first two calls and false on the third, which
  // leaves the counter at 3. The task z2 gets no command of its own.
  play(
    server,
    { x: [begin('x')], y: [begin('y')], z: [begin('z')], x2: [run('cat x > x2')], y2: [run('cat y > y2')] },
    (id) => id === 'x2' && changes++ < 2,
  )
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  // All three have to be at work before the person commits, so their copies come from the older
  // state. It also proves that they run side by side, since none can end before the go.
  await expect.poll(() => ['x', 'y', 'z'].every((id) => existsSync(here(id))), { timeout: 60_000 }).toBe(true)
  // Leaves one file committed, one staged and one merely changed, to see that bringing in the
  // tasks disturbs none of these states.
  repository?.commit({ c: 'committed\n' })
  repository?.write({ a: 'staged\n', b: 'changed\n' })
  repository?.git('add', 'a')
  writeFileSync(here('go'), '')

  await expect.poll(readStatuses, { timeout: 120_000 }).toEqual(Array.from({ length: 6 }, () => 'done'))
  await expect.poll(async () => (await readTexts(sessionId)).at(-1)).toBe('I have heard.')
  // The two called "Change" are the commit the repository began with and the person's. There is no
  // "Write z2": a task that changed nothing ends as done without a commit.
  expect(repository?.git('log', '--format=%s').split('\n').toSorted()).toEqual([
    'Change',
    'Change',
    ...['x', 'x2', 'y', 'y2', 'z'].map((id) => `Write ${id}`),
  ])
  // The first column is the index and the second the folder, so a is still staged and b still is
  // not.
  expect(repository?.git('status', '--porcelain').split('\n')).toEqual(['M  a', ' M b'])
  // Searches the commits of all branches for any that brought in or removed conflict markers.
  expect(repository?.git('log', '--all', '--format=%h', '-S<<<<')).toBe('')
  // Which task is brought in first is left open, so the lines are sorted before they are compared.
  expect(readFileSync(join(project, 'line'), 'utf8').trim().split('\n').toSorted()).toEqual(['x', 'y', 'z'])
  expect(changes).toBe(3)
  await expect.poll(() => repository?.git('branch', '--format=%(refname:short)')).toBe('main')
  // The folder has to exist and be empty. If it were missing, the expression would be false and
  // the test would fail.
  expect(
    existsSync(join(dataDir, 'worktrees/project/ultra')) && readdirSync(join(dataDir, 'worktrees/project/ultra')),
  ).toEqual([])
  expect(asked().filter(({ body }) => JSON.stringify(body).includes('all tasks are done')).length).toBeGreaterThan(0)
})

test('Agents end with a stop or with the application, and their tasks go on in the same copies', async () => {
  const world = await openPlan({ x: {} })
  const { invoke, readStatuses, repository, restart, server, sessionId, project } = world
  // Each run adds one line with the folder it works in, so the number of lines tells how many runs
  // there were. The sleep keeps the agent busy until something stops it.
  play(server, { x: [run('pwd >> x; sleep 600')] })
  /** Waits until the agent in the copy has written so many lines. */
  const until = (count: number) =>
    expect
      .poll(
        () => {
          // Takes the path of the copy from git's list of worktrees. While there is no such copy
          // or no file in it, the poll goes on.
          const copy = /^worktree (.+ultra.+)$/m.exec(repository?.git('worktree', 'list', '--porcelain') ?? '')?.[1]
          const path = join(copy ?? project, 'x')
          return existsSync(path) && readFileSync(path, 'utf8').trim().split('\n').length
        },
        { timeout: 30_000 },
      )
      .toBe(count)
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await until(1)
  await invoke('session:stop', { sessionId })
  expect(await invoke('task:list', { sessionId })).toMatchObject([{ status: 'cancelled' }])
  // The agent's run is cancelled, but the task is not: it stays in progress and can be taken up
  // again.
  expect(await readStatuses()).toEqual(['in_progress'])
  await invoke('session:planContinueNow', { sessionId })
  await until(2)

  // The second application sees and stops work whose agent runs in the first, so the state has to
  // pass between them through what they share.
  const other = await openApplication(world)
  const readWork = async () => (await other.invoke('session:planGet', { sessionId })).assignments
  expect(await readWork()).toMatchObject([{ status: 'working' }])
  await other.invoke('session:stop', { sessionId })
  // The process that has run the agents may still be writing down their end.
  const readTasks = async () => (await invoke('task:list', { sessionId })).map(({ status }) => status)
  await expect.poll(readTasks).toEqual(['cancelled', 'cancelled'])
  await expect.poll(readWork).toMatchObject([{ status: 'waiting' }])
  await other.close()
  await invoke('session:planContinueNow', { sessionId })
  await until(3)
  // Scripted without the sleep before the restart, so the fourth run can end by itself and the
  // task can be finished.
  play(server, { x: [run('pwd >> x')] })
  await restart()
  await expect.poll(readStatuses, { timeout: 60_000 }).toEqual(['done'])
  const places = readFileSync(join(project, 'x'), 'utf8').trim().split('\n')
  // Four runs, at the start, after each of the two stops and after the restart, all name the same
  // folder.
  expect([places.length, new Set(places).size]).toEqual([4, 1])
})

test('What an agent has done stays where it is when it has made its copy a repository of its own', async () => {
  const { invoke, readStatuses, server, sessionId } = await openPlan({ x: {} })
  // With its own .git replaced, the folder no longer belongs to the project's repository, so its
  // work cannot be brought in.
  play(server, { x: [run('rm .git; git init --quiet; echo x > x')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(readStatuses, { timeout: 30_000 }).toEqual(['blocked'])
  const { items } = await invoke('session:planGet', { sessionId })
  // The note is the person's only lead to the work, so the path is read from there and the file
  // must still be in it.
  const [, copy = ''] = /^The copy with the work on this task is gone: (.+)$/m.exec(items[0]?.note ?? '') ?? []
  expect(readFileSync(join(copy, 'x'), 'utf8')).toBe('x\n')
})

test('After an outage, the person lets all tasks be tried again at once, with their descriptions', async () => {
  const { asked, invoke, readStatuses, server, sessionId } = await openPlan(
    { x: { note: 'As in the old one.' }, y: {}, z: { dependsOn: ['x'] } },
    { files: {} },
  )
  server.play({ '*': [{ fail: 401 }] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  // The session's own agent cannot be told either.
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state, { timeout: 60_000 }).toBe('error')
  // The third task was never tried, because it depends on x, and so it has no failed assignment
  // below.
  expect(await readStatuses()).toEqual(['blocked', 'blocked', 'pending'])
  const { assignments } = await invoke('session:planGet', { sessionId })
  expect(assignments).toMatchObject([{ hasFailed: true }, { hasFailed: true }])
  // Forgets the requests of the failed attempt, so that the count at the end covers the second one
  // alone.
  server.requests.length = 0
  play(server, {})
  await invoke('session:planContinueNow', { sessionId })
  await expect.poll(readStatuses, { timeout: 60_000 }).toEqual(['done', 'done', 'done'])
  const tasks = asked().map(({ turns }) => turns[0]?.text ?? '')
  // Only x has a note, and it must reach both the agent that does the task and the one that
  // reviews it.
  expect(tasks.filter((text) => text.includes('Task description: As in the old one.\n')).length).toBe(2)
})

test('Without git, agents work in the folder itself, and those that write the same files one after the other', async () => {
  // Both tasks claim the same path, which is the file that `append` writes, so they may not run
  // together.
  const { asked, invoke, project, readStatuses, server, sessionId } = await openPlan(
    { x: { ownedPaths: ['all'] }, y: { ownedPaths: ['all'] } },
    { files: {} },
  )
  // A project that came from somebody else may not send the person's own files to the model.
  writeFileSync(join(project, '../key'), 'Secret key')
  // The link lies in the project but leads out of it, under a name that agents read for
  // instructions.
  symlinkSync('../key', join(project, 'CLAUDE.md'))
  play(server, { x: [append('x')], y: [append('y')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(readStatuses, { timeout: 60_000 }).toEqual(['done', 'done'])
  // Had the agents overlapped, the pairs would be broken up. That x comes first follows the order
  // of the plan.
  expect(readFileSync(join(project, 'all'), 'utf8')).toBe('x\nx\ny\ny\n')
  expect(JSON.stringify(asked().map(({ body }) => body))).not.toContain('Secret key')
})

test('What an agent has given up waits for somebody, and costs what it has used, whatever the session says', async () => {
  const { ask, invoke, readStatuses, server, sessionId } = await openPlan({ x: { eligibleAgents: ['Quick'] } })
  for (const name of ['Quick', 'Thorough']) {
    const profile = { name, description: 'Works.', systemPrompt: 'You work.', models: [], scope: 'global' as const }
    await invoke('profile:save', { profile })
  }
  // Thorough comes next in the order, but the task admits Quick alone, so giving up leaves it
  // blocked.
  await invoke('config:set', { key: 'profiles.escalationOrder', value: ['Quick', 'Thorough'] })
  // Gives the session its first turn, so that a count of two later on means it was told about the
  // blocked task.
  await ask(sessionId, 'Hello')
  const giveUp: AnswerPart[] = ['{"status":"blocked","reason":"Too hard"}', { usage: { input: 10_000, output: 1 } }]
  // Only requests that begin with the implementation prompt give up. The session's own agent gets
  // an ordinary answer, so its turn can end.
  server.play({ '*': [(request) => (/Implement task/.test(request.turns[0]?.text ?? '') ? giveUp : 'I have heard.')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(async () => (await invoke('session:readTurns', { sessionId })).length).toBe(2)
  const readItem = async () => (await invoke('session:planGet', { sessionId })).items[0]
  expect(await readItem()).toMatchObject({ status: 'blocked', usage: { inputTokens: 10_000 } })
  // Until it is done, these say who is to do it.
  expect(await readItem()).not.toHaveProperty('model')

  play(server, {})
  // Setting the task back to pending is how the person lets it be tried again.
  await invoke('session:planUserEdit', { sessionId, ops: [{ op: 'update', id: 'x', status: 'pending' }] })
  await expect.poll(readStatuses).toEqual(['done'])
  expect(await readItem()).toMatchObject({ agent: 'Quick', model: 'pretend-large' })
  expect(await readItem()).not.toHaveProperty('escalation')
})

test('A plan that has reached its limit says so, begins no turn, and goes on once the person raises it', async () => {
  const { asked, invoke, readStatuses, server, sessionId } = await openPlan({ x: {} }, { files: {} })
  play(server, {})
  // Ten tokens are used up by the first request, so the limit is met while the task is still under
  // way.
  await invoke('session:planSetAuto', { sessionId, mode: 'auto', maxTokens: 10 })
  const readAuto = async () => (await invoke('session:planGet', { sessionId })).auto
  await expect.poll(readAuto).toMatchObject({ mode: 'semi', lastStopReason: 'budget' })
  // Exactly one request was made: neither a review nor a turn of the session followed. The task
  // stays in progress instead of being blocked, so that a higher limit is enough to go on.
  expect([asked().length, await readStatuses()]).toEqual([1, ['in_progress']])
  await invoke('session:planSetAuto', { sessionId, mode: 'auto', maxTokens: 1_000_000 })
  await expect.poll(readStatuses).toEqual(['done'])
})

test('Where a session has gone to another repository, its agents work in copies of that one', async () => {
  const { invoke, project, readStatuses, repository, server, sessionId } = await openPlan({ x: {} })
  const other = createRepository(join(project, '../other'))
  await invoke('session:changeWorkspace', { sessionId, path: other.folder })
  // The file records the branch the agent works on, and the sleep keeps that branch alive long
  // enough to be seen from outside.
  play(server, { x: [run('git rev-parse --abbrev-ref HEAD > x; sleep 600')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(() => other.git('branch')).toContain('loom/ultra/x-')
  await invoke('session:stop', { sessionId })
  play(server, { x: [run('git rev-parse --abbrev-ref HEAD > x')] })
  await invoke('session:planContinueNow', { sessionId })
  await expect.poll(readStatuses).toEqual(['done'])
  // A name that begins with "loom" shows that the agent worked on a branch of its own, not on
  // main, in the repository the session went to.
  expect(readFileSync(join(other.folder, 'x'), 'utf8')).toMatch(/^loom/)
  // The work lands in the second repository only. The first keeps nothing but the commit it began
  // with.
  expect([other.git('log', '--format=%s'), repository?.git('log', '--format=%s')]).toEqual([
    'Write x\nChange',
    'Change',
  ])
  await expect.poll(() => other.git('branch', '--format=%(refname:short)')).toBe('main')
})

test('Assignments that nobody can read stop the plan, but hide nothing of it', async () => {
  const { asked, invoke, readStatuses, server, sessionId, world } = await openPlan({ x: {} }, { files: {} })
  play(server, {})
  // Written straight into the store, with an item and none of the other fields an assignment
  // needs.
  world.sessions.store.update(sessionId, () => ({ ultraAssignments: [{ itemId: 'x' }] }))
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(() => JSON.stringify(asked().map(({ body }) => body))).toContain('Invalid or duplicate Ultra')
  // The plan can still be read, and its task was not begun.
  expect(await readStatuses()).toEqual(['pending'])
})

test('A plan that cannot begin says why', async () => {
  const { invoke, sessionId } = await openPlan({ x: {} }, { files: {} })
  // Taking the provider away before the start leaves the plan unable to begin. Only the presence
  // of a reason is checked, not its wording.
  await invoke('provider:delete', { id: 'a' })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  const readAuto = async () => (await invoke('session:planGet', { sessionId })).auto
  await expect.poll(readAuto).toMatchObject({ lastStopReason: 'turn_error', lastStopDetail: expect.any(String) })
})

test('Only one session at a time has its agents work on a plan that several share', async () => {
  const { create, invoke, project, readStatuses, server, sessionId, world } = await openPlan({ x: {} })
  const go = join(project, '../go')
  // Each run adds a line to the first marker and then waits for the second, so a second agent on
  // the same task would show as a second line.
  play(server, { x: [run(`echo x >> ${go}.x; until [ -e ${go} ]; do sleep 0.02; done; echo x > x`)] })
  const other = await create()
  // Points the other session at the first one's plan, which makes the two share it.
  world.sessions.store.update(other, () => ({ planId: sessionId }))
  await invoke('session:setUltraMode', { sessionId: other, enabled: true })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  // The first session's agent must be at work before the other session tries, or there would be
  // nothing to turn it away.
  await expect.poll(() => existsSync(`${go}.x`)).toBe(true)
  await invoke('session:planSetAuto', { sessionId: other, mode: 'auto' })
  const readAuto = async () => (await invoke('session:planGet', { sessionId: other })).auto
  await expect.poll(readAuto).toMatchObject({ lastStopReason: 'turn_error', lastStopDetail: expect.any(String) })
  writeFileSync(go, '')
  await expect.poll(readStatuses).toEqual(['done'])
  // A single line proves that the task was run once, although both sessions were set to auto.
  expect(readFileSync(`${go}.x`, 'utf8')).toBe('x\n')
})
