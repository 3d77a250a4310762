/*
 * Changes automations over the window's channels and checks what is stored, what the cards show
 * and which workflows remain. Tasks live in versioned workflows linked to their schedule, so the
 * tests compare that link with the list of workflows after each step. Every update hands over the
 * revision it was based on, and the next one needs the revision that came back.
 */
import { expect, test } from 'vitest'
import { openToolUser } from '../../../test/support/toolUser.ts'

const TIME = { cronPattern: '15 8 * * 1-5', scheduleLabel: 'De lunes a viernes a las 8:15', timezone: 'Europe/Madrid' }
const TASKS = [{ id: 'look', kind: 'inspect', objective: 'Know which builds have failed', maxIterations: 5 } as const]

async function openWorld() {
  const user = await openToolUser()
  const { create, invoke, project } = user
  const approvalSessionId = await create('yolo')
  const owner = { scope: 'project', id: project } as const
  const input = {
    ...TIME,
    name: 'Repaso diario',
    owner,
    target: { type: 'model-session', id: project } as const,
    policy: {
      timezone: TIME.timezone,
      dst: 'shift-forward',
      misfire: 'skip',
      catchUp: 'none',
      overlap: 'skip',
      concurrency: { maxConcurrent: 1, scope: 'schedule' },
    } as const,
    workspaceRoot: project,
    tools: ['read_files'],
    tasks: TASKS,
    approvalSessionId,
  }
  // Brings workflows into the shape of the link that a schedule carries, so the two can be
  // compared directly.
  const listLinks = async () => (await invoke('workflow:list')).map(({ id, version }) => ({ workflowId: id, version }))
  return { ...user, approvalSessionId, input, listLinks }
}

test('a model says what a time in words means, and writes the tasks of an automation anew', async () => {
  const { input, invoke, server, takeCards } = await openWorld()
  // The model's answer leaves out the time zone, and the result still equals TIME, so the zone
  // comes from the request.
  const { timezone, ...understood } = TIME
  server.play([JSON.stringify(understood)])
  const description = 'weekdays at 8:15'
  expect(await invoke('scheduler:describe', { description, timezone, locale: 'es' })).toEqual(TIME)

  const { scheduleId } = await invoke('scheduler:create', input)
  const tasks = [{ ...TASKS[0], objective: 'Know why builds fail' }]
  server.play([JSON.stringify({ tasks })])
  // Rewriting only proposes: the new tasks come back, while the stored ones are still the old ones
  // in the next check.
  expect(await invoke('scheduler:reprocessTasks', { scheduleId, tasks: TASKS })).toEqual({ tasks })
  expect(await invoke('scheduler:inspect', { scheduleId })).toMatchObject({ tasks: TASKS })
  // Without tasks, and with no prompt either, there is nothing to do, so creation is refused.
  await expect(invoke('scheduler:create', { ...input, tasks: undefined })).rejects.toThrow(
    'what the automation is to do',
  )
  const { cronPattern: _, ...timeless } = input
  await expect(invoke('scheduler:create', { ...timeless, eventType: 'file.changed' })).rejects.toThrow(
    'Unknown automation event type "file.changed". Known types: automation.run.finished, git.head.changed',
  )
  const inSpanish = 'Han cambiado archivos del proyecto.'
  const known = { eventType: 'workspace.files.changed', source: 'workspace', description: inSpanish }
  expect(await invoke('scheduler:eventTypes')).toContainEqual(known)
  // Time zone and policy stay in the input, but neither pattern nor label does, so the card has to
  // describe the event instead.
  const { scheduleLabel: __, ...eventful } = timeless
  // Empties the cards of the earlier creations, so the next one taken belongs to the event.
  takeCards()
  await invoke('scheduler:create', { ...eventful, eventType: known.eventType })
  const [card] = takeCards()
  expect(card?.input).toMatchObject({ schedule: inSpanish })
  expect(card?.input).not.toHaveProperty('timezone')
})

test('tasks change with their automation and go with it, and those of others stay', async () => {
  const { approvalSessionId, input, invoke, listLinks, takeCards } = await openWorld()
  const { scheduleId, revision, workflow } = await invoke('scheduler:create', input)
  // A bystander: its workflow must outlast each change made to the first automation.
  const other = await invoke('scheduler:create', { ...input, name: 'Another' })
  takeCards()

  const change = { scheduleId, approvalSessionId }
  const tasks = [{ id: 'only', kind: 'review', objective: 'See that all is well', maxIterations: 3 } as const]
  const changed = await invoke('scheduler:update', { ...change, expectedRevision: revision, tasks })
  // New tasks become version 2 of the same workflow; its id stays.
  expect(changed.workflow).toEqual({ ...workflow, version: 2 })
  expect(takeCards()).toMatchObject([{ toolName: 'scheduler_update', input: { tasks: ['See that all is well'] } }])
  expect(await invoke('scheduler:inspect', { scheduleId })).toMatchObject({ tasks, ...TIME, tools: input.tools })
  // The first revision is used up by the change above, so this must fail.
  const outdated = invoke('scheduler:update', { ...change, expectedRevision: revision, tasks })
  await expect(outdated).rejects.toThrow('reload before retrying')
  // Two versions of the first automation and one of the other make three; the refused change has
  // added none.
  expect(await listLinks()).toHaveLength(3)

  const prompt = 'Look after the builds.'
  const name = 'Builds'
  const simple = await invoke('scheduler:update', { ...change, expectedRevision: changed.revision, name, prompt })
  // A prompt takes the place of the tasks, so the link goes, and both versions of its workflow
  // with it.
  expect(simple.workflow).toBeUndefined()
  // The card names the automation as the person knows it and shows the new name beside it.
  expect(takeCards().at(-1)?.input).toEqual({ scheduleId, name: input.name, newName: name, prompt })
  expect(await listLinks()).toEqual([other.workflow])

  // Whoever asks from afar may let more happen than before.
  const wider = { enabled: true, webhookEnabled: true, mode: 'act', endsAt: null } as const
  await invoke('scheduler:update', { ...change, expectedRevision: simple.revision, ...wider })
  // The card calls endsAt "until" and shows it even when it is null, since lifting the end lets
  // more happen.
  const { endsAt: until, ...shown } = wider
  expect(takeCards().at(-1)?.input).toEqual({ scheduleId, name, until, ...shown })

  const { workflowId: id, version } = other.workflow!
  // A version that an automation still uses cannot be deleted on its own; it goes with its
  // automation below.
  await expect(invoke('workflow:delete', { id, version })).rejects.toThrow('"Another" uses this version.')
  const { scheduleId: otherId, revision: expectedRevision } = other
  await invoke('scheduler:delete', { scheduleId: otherId, approvalSessionId, expectedRevision })
  expect(await listLinks()).toEqual([])
})
