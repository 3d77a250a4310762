/*
 * Drives the switch through the session calls, with scripted model replies, and judges it by the
 * stored records, the requests sent and the plan's assignments. Agents work in the background, so
 * the tests poll for a state before they act on it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { openPlan, play, run } from './openPlan.fixture.ts'

const edit = (path: string) => ({ call: 'editor', input: { path, new_text: 'new' } })

const readAssignments = async ({ invoke, sessionId }: Awaited<ReturnType<typeof openPlan>>) =>
  (await invoke('session:planGet', { sessionId })).assignments

test('What is chosen during a turn holds from its end on, and the agent then plans for others', async () => {
  const world = await openAgentWorld()
  const { ask, asked, create, invoke, server, sessions } = world
  // Holds back the first reply until `resolve` is called, which keeps the session busy while the
  // settings change.
  const { promise, resolve } = Promise.withResolvers<void>()
  server.play({ First: [[{ wait: promise }, 'Done.']], 'Plan it': ['Planned.'], 'Is it /ultradesk?': ['It is.'] })
  const sessionId = await create()
  const choose = (enabled: boolean) => invoke('session:setUltraMode', { sessionId, enabled })
  // Pairs the setting in force with the one that waits; undefined means that none waits.
  const read = () => {
    const { ultraMode = false, ultraModePendiente } = sessions.store.requireRecord(sessionId)
    return [ultraMode, ultraModePendiente]
  }
  await expect(invoke('session:setRaridAzevu', { sessionId, enabled: true })).rejects.toThrow('Enable Ultradesk')
  await invoke('session:send', { sessionId, text: 'First' })
  // The turn has to be under way first, since an idle session would apply the choice at once.
  await expect.poll(() => asked().length).toBe(1)
  await choose(true)
  await choose(false)
  // Switching on left true waiting. Switching off then matches the value in force, so the waiting
  // value is cleared rather than set to false.
  expect(read()).toEqual([false, undefined])
  await choose(true)
  // A waiting true is enough here, because the check prefers it to the value in force.
  await invoke('session:setRaridAzevu', { sessionId, enabled: true })
  // The session is reported with the choice already made, while the stored record still holds
  // false until the turn ends.
  expect(await invoke('session:get', { sessionId })).toMatchObject({ ultraMode: true, raridAzevu: true })
  expect(read()).toEqual([false, true])
  resolve()
  await expect.poll(read).toEqual([true, undefined])
  await choose(false)
  expect(read()).toEqual([false, undefined])

  await ask(sessionId, '/ultradesk\nPlan it')
  await ask(sessionId, 'Is it /ultradesk?')
  // The command on its own first line switches the mode on and is cut from the text. Within a
  // sentence it stays ordinary text, as the third message shows.
  const rules = asked().map(({ body }) => JSON.stringify(body).includes('# Ultradesk'))
  expect(rules).toEqual([false, true, true])
  expect(await world.readTexts(sessionId)).toEqual([
    'First',
    'Done.',
    'Plan it',
    'Planned.',
    'Is it /ultradesk?',
    'It is.',
  ])
})

test('Agents begin when plan mode ends, and finish what they have begun when Ultradesk is switched off', async () => {
  const world = await openPlan({ x: {}, y: { dependsOn: ['x'] } })
  const { asked, invoke, project, readStatuses, server, sessionId } = world
  // The command loops until a file named `go` appears beside the project, so x is still being
  // worked on when the mode is switched off.
  play(server, { x: [run(`echo x > x; until [ -e ${project}/../go ]; do sleep 0.02; done`)] })
  await invoke('session:setMode', { sessionId, mode: 'plan' })
  await invoke('session:setMode', { sessionId, mode: 'yolo' })
  await expect
    .poll(() => readAssignments(world), { timeout: 30_000 })
    .toMatchObject([{ itemId: 'x', phase: 'implementation', status: 'working', branch: expect.any(String) }])
  expect(await invoke('session:get', { sessionId })).toMatchObject({ agentsAtWork: true })
  // While begun tasks are finishing, `applyPending` leaves the false waiting, so x can run to its
  // end.
  await invoke('session:setUltraMode', { sessionId, enabled: false })
  expect(await invoke('session:get', { sessionId })).toMatchObject({ ultraMode: false })
  writeFileSync(join(project, '../go'), '')
  // The session's own agent goes on with the rest.
  const ownTasks = () => asked().filter(({ turns }) => !/(Implement|Review) task/.test(turns[0]?.text ?? ''))
  // Prompts for task agents open with "Implement task" or "Review task"; requests without that
  // opening come from the session's own agent.
  await expect.poll(() => ownTasks().length, { timeout: 60_000 }).toBeGreaterThan(0)
  expect(await readStatuses()).toEqual(['done', 'pending'])
  expect(JSON.stringify(ownTasks()[0]?.body)).not.toContain('# Ultradesk')
  expect(await readAssignments(world)).toMatchObject([{ itemId: 'x', status: 'completed' }])
})

test('In "auto", an agent reads what git ignores in the session\'s folder, but writes nothing there unasked', async () => {
  const world = await openPlan({ x: {} }, { files: { '.gitignore': '.env\n' }, mode: 'auto' })
  const { invoke, project, server, sessionId } = world
  writeFileSync(join(project, '.env'), 'KEY=secret\n')
  // The relative path lands in the agent's own copy, whereas the absolute one points into the
  // session's folder.
  play(server, {
    x: [
      { call: 'read_files', input: { files: [{ path: join(project, '.env') }] } },
      edit('x'),
      edit(join(project, 'y')),
    ],
  })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  const readApprovals = async () => (await invoke('session:snapshot', { sessionId })).active.approvals
  // The match also fixes the length of the list, so neither the read nor the edit of x asked for
  // approval.
  await expect
    .poll(readApprovals, { timeout: 30_000 })
    .toMatchObject([{ toolName: 'editor', input: edit(join(project, 'y')).input }])
  // The file's content came back in the conversation, so the read was really carried out.
  expect(JSON.stringify(world.asked().at(-1)?.turns)).toContain('KEY=secret')

  // The session's own agent may help in the copy.
  const [{ branch = '' } = {}] = (await readAssignments(world)) ?? []
  // Git prints one "worktree" line with the path of each copy; this takes the first path that
  // contains "ultra".
  const copy = /^worktree (.+ultra.+)$/m.exec(world.repository?.git('worktree', 'list', '--porcelain') ?? '')?.[1] ?? ''
  expect(branch).toContain('x-')
  server.play({ Help: [edit(join(copy, 'help')), 'Helped.'] })
  await world.ask(sessionId, 'Help')
  // The one approval is still that for y, so the edit in the copy asked for none.
  expect(await readApprovals()).toHaveLength(1)
})
