/*
 * Takes the scheduler channels from end to end, with a person who answers an approval card for
 * each change. The schedule is written straight into the database, then listed, inspected, paused
 * and deleted through `invoke`. Each change runs alongside answerNext, because it waits for its
 * card to be answered. The events collected by the world are compared at the end.
 */
import { join } from 'node:path'
import { SqliteCronStore } from '@loomdesk/engine-core/automations'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('a person reads automations, and each change of theirs is asked for once and told to all', async () => {
  const world = await openAgentWorld()
  const sessionId = await world.create()
  // Another process has made it.
  const store = new SqliteCronStore({ dbPath: join(world.dataDir, 'automations.db') })
  const { externalId: scheduleId, revision: first } = store.createHubSchedule({
    name: 'Failed builds',
    prompt: 'Look through the failed builds.',
    cronPattern: '0 0 1 1 *',
    workspaceRoot: world.project,
  })
  store.close()
  const listCards = () => world.events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : []))
  const answerNext = async (decision: 'allow' | 'deny') => {
    // Counts the cards already there and waits for one more, so that no earlier card is answered
    // again. It must start before the new card arrives, or it would wait for yet another.
    const seen = listCards().length
    await expect.poll(() => listCards().length).toBeGreaterThan(seen)
    const { approvalId, input } = listCards().at(-1)!
    expect(input).toMatchObject({ scheduleId, name: 'Failed builds' })
    await world.invoke('approval:resolve', { sessionId, approvalId, decision })
  }
  const change = { scheduleId, approvalSessionId: sessionId }

  expect(await world.invoke('scheduler:list', {})).toMatchObject([{ scheduleId, enabled: true }])
  expect(await world.invoke('scheduler:inspect', { scheduleId })).toMatchObject({
    prompt: 'Look through the failed builds.',
  })

  await Promise.all([
    expect(world.invoke('scheduler:pause', { ...change, expectedRevision: first })).rejects.toThrow(
      'Scheduler pause was denied.',
    ),
    answerNext('deny'),
  ])
  // The denied pause has changed nothing, so the first revision still fits.
  const [paused] = await Promise.all([
    world.invoke('scheduler:pause', { ...change, expectedRevision: first }),
    answerNext('allow'),
  ])
  expect(paused.enabled).toBe(false)
  // Allowed by the person and still rejected, since the schedule is paused by now.
  await Promise.all([
    expect(world.invoke('scheduler:run', change)).rejects.toThrow('is unavailable or paused'),
    answerNext('allow'),
  ])
  // An approval does not override the revision check: a revision other than the current one is
  // rejected.
  await Promise.all([
    expect(world.invoke('scheduler:delete', { ...change, expectedRevision: first + 5 })).rejects.toThrow(
      'reload before retrying',
    ),
    answerNext('allow'),
  ])
  await Promise.all([
    world.invoke('scheduler:delete', { ...change, expectedRevision: paused.revision }),
    answerNext('allow'),
  ])
  expect(await world.invoke('scheduler:list', {})).toEqual([])
  // The lengths must match too, so neither the denied pause nor the delete with the wrong revision
  // has sent a notification.
  expect(
    world.events.filter(({ kind }) => kind === 'scheduler-notification').map(({ payload }) => payload),
  ).toMatchObject([
    { status: 'accepted', operation: 'pause' },
    { status: 'failed', operation: 'run' },
    { status: 'accepted', operation: 'delete' },
  ])
  // The tombstone carries the last revision that the schedule had, the one from the pause.
  expect(world.events.find(({ kind }) => kind === 'remote-tombstone')?.payload).toEqual({
    resource: 'schedule',
    id: scheduleId,
    revision: paused.revision,
  })
})
