/*
 * Has an agent create, list and run automations through its tools, while a scripted model answers
 * and the approval cards are checked. The automation is then read back over the window's channels,
 * so both views of it are compared. The second test covers the ways in which creation fails and
 * checks that nothing stays stored.
 */
import { expect, test } from 'vitest'
import { openToolUser } from '../../../test/support/toolUser.ts'

/**
 * The first task leaves out maxIterations to show the default of 20, and neither has an id, so
 * "paso-1" and "paso-2" have to come from their positions.
 */
const TASKS = [
  { kind: 'inspect', objective: 'Know which builds have failed' },
  { kind: 'summarize', objective: 'Tell what they have in common', maxIterations: 5 },
]
const ORDER = {
  name: 'Repaso diario',
  description: 'Looks through the failed builds',
  scheduleText: 'weekdays at 8:15',
  timezone: 'Europe/Madrid',
  tasks: TASKS,
  tools: ['read_files', 'run_commands'],
}
/**
 * What the scripted model makes of "weekdays at 8:15": minute 15, hour 8, Monday to Friday.
 */
const UNDERSTOOD = { cronPattern: '15 8 * * 1-5', scheduleLabel: 'De lunes a viernes a las 8:15' }

async function openWorld() {
  const user = await openToolUser()
  user.server.play([JSON.stringify(UNDERSTOOD)])
  // Even in this mode creating and running an automation show a card, which the tests below rely
  // on.
  const sessionId = await user.create('yolo')
  const call = async (tool: string, input = {}) => JSON.parse(await user.call(sessionId, tool, input))
  return { ...user, call, sessionId }
}

test('an agent makes an automation once the person has seen when, where and with what it works', async () => {
  const { call, invoke, project, server, takeCards } = await openWorld()
  const made = await call('scheduler_create', ORDER)
  expect(made).toMatchObject({ name: 'Repaso diario', when: UNDERSTOOD.scheduleLabel, enabled: true })
  // Taking the cards also empties the list, so each later check sees only what has come since.
  const [card, ...others] = takeCards()
  expect(others).toEqual([])
  expect(card).toMatchObject({
    toolName: 'scheduler_create',
    input: {
      name: 'Repaso diario',
      schedule: UNDERSTOOD.scheduleLabel,
      timezone: 'Europe/Madrid',
      nextRun: expect.stringContaining('8:15'),
      folder: project,
      tools: ORDER.tools,
      tasks: TASKS.map(({ objective }) => objective),
    },
  })
  expect(await invoke('scheduler:inspect', { scheduleId: made.scheduleId })).toMatchObject({
    ...UNDERSTOOD,
    scheduleText: ORDER.scheduleText,
    workspaceRoot: project,
    tools: ORDER.tools,
    policy: { misfire: 'skip', overlap: 'skip', concurrency: { maxConcurrent: 1 } },
    prompt: '',
    tasks: [
      { id: 'paso-1', ...TASKS[0], maxIterations: 20 },
      { id: 'paso-2', ...TASKS[1] },
    ],
  })
  // Listing gives the same shape as creating, and as the next check shows, it asks the person
  // nothing.
  expect(await call('scheduler_list')).toEqual([made])
  expect(takeCards()).toEqual([])

  // One answer for each task.
  server.play(['Two builds have failed.', 'Both lack a key.'])
  const { scheduleId } = made
  // The tool calls it executionId, the channels runId; the value is the same.
  const { executionId: runId } = await call('scheduler_run', { scheduleId })
  expect(takeCards()).toMatchObject([{ toolName: 'scheduler_run' }])
  const readRun = async () => (await invoke('scheduler:executions', { scheduleId }))[0]
  // The call returns before the run has ended, so the end has to be polled for.
  await expect.poll(async () => (await readRun())?.endedAt).toBeDefined()
  expect(await readRun()).toMatchObject({ runId, status: 'success', costUsd: expect.any(Number) })
  const { markdown } = (await invoke('scheduler:report', { scheduleId, runId }))!
  expect(markdown).toContain('Both lack a key.')
  expect(takeCards()).toEqual([])
})

test('nothing is left of an automation that the person refuses, or that could never run', async () => {
  const { call, decide, invoke, server, takeCards } = await openWorld()
  await expect(call('scheduler_create', { ...ORDER, tools: ['telepathy'] })).rejects.toThrow('unknown tool')
  server.play(['Every day!'])
  await expect(call('scheduler_create', ORDER)).rejects.toThrow('no JSON object')
  // Both failures come before the card, so the person is not asked about an automation that could
  // not run.
  expect(takeCards()).toEqual([])

  server.play([JSON.stringify(UNDERSTOOD)])
  decide('deny')
  await expect(call('scheduler_create', ORDER)).rejects.toThrow('Scheduler create was denied.')
  // Tasks are stored as a workflow beside the schedule, so both lists have to be empty.
  expect([await invoke('scheduler:list', {}), await invoke('workflow:list')]).toEqual([[], []])
})
