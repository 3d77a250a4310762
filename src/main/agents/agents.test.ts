import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('an agent hands a part of its work to another one, whose answer it reads and whose transcript people can read', async () => {
  const { create, invoke, server, events } = await openAgentWorld()
  const spawn = { call: 'spawn_agent', input: { task: 'Count the files.', description: 'Count files' } }
  server.play({ go: [spawn, 'There are three.'], 'Count the files.': ['Three files.'] })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'go' })
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')

  const [task, ...others] = await invoke('task:list', { sessionId })
  expect(others).toEqual([])
  expect(task).toMatchObject({ title: 'Count files', status: 'completed', resultText: 'Three files.' })
  const { taskId = '' } = task ?? {}
  const messages = await invoke('task:readMessages', { sessionId, taskId })
  expect(JSON.stringify(messages)).toContain('Three files.')
  expect(JSON.stringify(await invoke('session:readMessages', { sessionId }))).toContain('Three files.')
  expect(events.some(({ kind }) => kind === 'task-metrics')).toBe(true)
})

test('people see which agent wants to run a command', async () => {
  const { create, invoke, server, events } = await openAgentWorld()
  const spawn = { call: 'spawn_agent', input: { task: 'Clean up.' } }
  const command = { call: 'run_commands', input: { commands: ['touch cleaned'] } }
  server.play({ go: [spawn, 'Done.'], 'Clean up.': [command, 'Clean.'] })
  const sessionId = await create('ask')
  await invoke('session:send', { sessionId, text: 'go' })
  const findRequest = () => events.find(({ kind }) => kind === 'approval-requested')?.payload as ApprovalRequest
  await expect.poll(findRequest).toMatchObject({ toolName: 'run_commands' })
  const { approvalId, agentSessionId } = findRequest()
  expect(await invoke('task:list', { sessionId })).toMatchObject([{ agentSessionId, pendingApproval: true }])
  await invoke('approval:resolve', { sessionId, approvalId, decision: 'allow' })
  await expect
    .poll(() => invoke('task:list', { sessionId }))
    .toMatchObject([{ pendingApproval: false, status: 'completed' }])
})

test('nothing is left of the agents of a deleted session', async () => {
  const { create, invoke, server, dataDir } = await openAgentWorld()
  server.play({ go: [{ call: 'spawn_agent', input: { task: 'Look.' } }, 'Done.'], 'Look.': ['Seen.'] })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'go' })
  await expect.poll(() => invoke('task:list', { sessionId })).toMatchObject([{ status: 'completed' }])
  const listFiles = () => readdirSync(join(dataDir, 'sessions'), { recursive: true })
  expect(String(listFiles())).toContain('__')
  await invoke('session:delete', { sessionId })
  expect(listFiles()).toEqual([])
})
