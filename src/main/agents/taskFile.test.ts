/*
 * Tests the shared task list at two levels. The first two tests call TaskFile directly on a
 * temporary data folder, with two instances standing for two processes or with a file laid out as
 * older versions wrote it. The last one writes tasks.json by hand, restarts a whole agent world
 * and looks at the result through the calls and the model requests of a chat.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import type { AgentTask } from './agentTask.ts'
import { TaskFile } from './taskFile.ts'

const createTask = (taskId: string, fields: Partial<AgentTask> = {}): AgentTask => ({
  taskId,
  parentSessionId: 's',
  agentSessionId: `s__${taskId}`,
  title: taskId,
  status: 'running',
  phase: 'working',
  background: false,
  startedAt: 1,
  tokensIn: 0,
  tokensOut: 0,
  toolUses: 0,
  pendingApproval: false,
  taskDescription: '',
  ...fields,
})

test('two processes keep the agents of each other, and only so many of those that have ended', () => {
  const base = openTestBase()
  const [one, other] = [new TaskFile(base), new TaskFile(base)]
  // They end at 0 to 399, so the number in the id is also the age. Together with "last", which
  // ends at 400, there are 401 ended tasks.
  const ended = Array.from({ length: 400 }, (_, endedAt) => createTask(`${endedAt}`, { status: 'completed', endedAt }))
  const text = 'x'.repeat(20_000)
  one.save([createTask('live', { taskDescription: text }), ...ended])
  other.save([createTask('last', { status: 'failed', endedAt: 400, taskDescription: text })])
  const tasks = one.read()
  // The newest 300 ended tasks, 101 to 400, and the live one, which does not count towards the
  // limit. So "100" is the youngest to be forgotten.
  expect(tasks).toHaveLength(301)
  expect(tasks.find(({ taskId }) => taskId === 'live')?.taskDescription).toHaveLength(20_000)
  // Only ended tasks are shortened, to 8000 characters and a mark of two.
  expect(tasks.find(({ taskId }) => taskId === 'last')?.taskDescription.length).toBeLessThan(8100)
  expect(tasks.some(({ taskId }) => taskId === '100')).toBe(false)
})

test("an older version's agents are listed and stay, and none of them is still at work", () => {
  const base = openTestBase()
  const path = join(base.dataDir, 'tasks.json')
  const task = { parentSessionId: 's', type: 'agent', title: 'Old', startedAt: 1 }
  // It names no session of an agent, so it does not fit the schema: read() leaves it out, yet
  // saving must not drop it from the file.
  const command = { ...task, taskId: 'bash', type: 'bash', status: 'completed' }
  const finished = {
    ...task,
    taskId: 'a',
    delegatedSessionId: 's__a',
    status: 'completed',
    phase: 'completed',
    endedAt: 2,
  }
  // A running task without an owner counts as left behind, hence "failed" below.
  const left = { ...task, taskId: 'b', childSessionId: 'child', status: 'running' }
  writeFileSync(path, JSON.stringify([finished, command, left]))
  const file = new TaskFile(base)
  file.save([createTask('new')])
  expect(file.read()).toMatchObject([
    { taskId: 'a', agentSessionId: 's__a', status: 'completed' },
    { taskId: 'b', agentSessionId: 'child', status: 'failed' },
    { taskId: 'new', status: 'running' },
  ])
  expect(JSON.parse(readFileSync(path, 'utf8'))).toContainEqual(command)
})

test('after a kill no agent is at work, the chat hears of it, and a damaged list stops nobody', async () => {
  const { create, invoke, server, dataDir, asked, readTexts, restart } = await openAgentWorld()
  server.play(['Here I am.'])
  const sessionId = await create()
  // spawnSync returns after the process has ended, so this pid belongs to nobody who could still
  // run the agent.
  const { pid } = spawnSync('true')
  const left = createTask('t', { parentSessionId: sessionId, agentSessionId: `${sessionId}__t`, background: true })
  const path = join(dataDir, 'tasks.json')
  // The parent of the test process is alive throughout, so this task must stay "running" and
  // cannot be stopped from here.
  const elsewhere = { ...left, taskId: 'e', background: false, owner: { pid: process.ppid } }
  writeFileSync(path, JSON.stringify([{ ...left, owner: { pid } }, elsewhere, { taskId: 5 }]))
  await restart()
  await expect.poll(() => readFileSync(path, 'utf8')).toContain('"failed"')
  expect(await invoke('task:list', { sessionId })).toMatchObject([
    { taskId: 't', status: 'failed' },
    { taskId: 'e', status: 'running' },
  ])
  await expect(invoke('task:stop', { sessionId, taskId: 'e' })).rejects.toThrow('Another LoomDesk process')
  expect(await invoke('task:readMessages', { sessionId, taskId: 't' })).toEqual([])
  await invoke('session:send', { sessionId, text: 'go' })
  await expect.poll(() => readTexts(sessionId)).toContain('Here I am.')
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('closed while the agent worked')

  // JSON that breaks off cannot be read entry by entry, unlike the single bad entry above. The
  // list starts empty and the damaged file is kept under another name.
  writeFileSync(path, '[{"taskId":')
  await restart()
  expect(await invoke('task:list', { sessionId })).toEqual([])
  expect(readdirSync(dataDir)).toContain('tasks.json.corrupt-0')
})
