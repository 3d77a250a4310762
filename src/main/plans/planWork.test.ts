/*
 * Drives a whole app world against a scripted model server and checks when a blocked plan item
 * passes to a stronger profile and when it stays. Profiles are saved and answers are played before
 * the first message is sent. Turns run on in the background, so the tests poll the plan until it
 * shows what they wait for.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import { escalationAttemptCosts } from '../../shared/planEscalation.ts'

const update = (...operations: object[]): AnswerPart => ({ call: 'plan_update', input: { operations } })
/**
 * Copies the start of the second line that renderNextItems writes for a ready item. It fits only
 * while the item has no note, dependencies, doneWhen or attachments, because those facts come
 * before the profile.
 */
const describe = (profile: string) => `(task) [profile: ${profile}]`

test('a task that one profile has failed is tried again by a stronger one, and says what each attempt has used', async () => {
  const { create, invoke, server, asked } = await openAgentWorld()
  for (const [name, reasoningEffort] of [
    ['Quick', 'low'],
    ['Thorough', 'high'],
  ] as const) {
    const profile = { name, reasoningEffort, description: 'Works.', systemPrompt: 'You work.', models: [] }
    await invoke('profile:save', { profile: { ...profile, scope: 'global' } })
  }
  // After Quick's subagent has run, the main agent blocks the item. With one item newly blocked in
  // that turn, the failure is clear enough for a retry.
  server.play({
    plan: [update({ id: 'a', title: 'A', status: 'pending', type: 'task', agent: 'Quick' }), 'Planned.'],
    [describe('Thorough')]: [update({ id: 'a', status: 'done' }), 'Done.'],
    [describe('Quick')]: [
      { call: 'tool_search', input: { name: 'subagent_quick', load: true } },
      { call: 'subagent_quick', input: { task: 'try' } },
      update({ id: 'a', status: 'blocked' }),
      'It is too hard.',
    ],
    try: [['I cannot.', { usage: { input: 10_000, output: 1 } }]],
  })
  const sessionId = await create()
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await invoke('session:send', { sessionId, text: 'plan' })
  const readItem = async () => (await invoke('session:planGet', { sessionId })).items[0]
  await expect.poll(readItem).toMatchObject({ status: 'done' })
  // The status changes during the turn, but usage is recorded only when the turn ends, so this
  // needs a poll of its own.
  await expect.poll(async () => escalationAttemptCosts((await readItem())!)?.retried?.inputTokens).toBeGreaterThan(0)
  const item = await readItem()
  expect(item).toMatchObject({ agent: 'Thorough', escalation: { failedAgent: 'Quick', retriedAgent: 'Thorough' } })
  const { failed } = escalationAttemptCosts(item!) ?? {}
  // JSON.stringify escapes the quotes inside the prompt, so the expected text has to contain the
  // backslashes.
  expect(JSON.stringify(asked().at(-1)?.body)).toContain(String.raw`Retry it ONCE using the \"Thorough\" agent profile`)
  // What the profile's agent has used counts for the task.
  expect(failed?.inputTokens).toBeGreaterThan(10_000)
  expect(failed?.costUsd).toBeGreaterThan(0)
})

test('neither what a person blocks nor a task whose agent they have chosen goes to a stronger agent', async () => {
  // With this order Quick has a stronger successor; without one, the lack of a retry would prove
  // nothing.
  const { create, invoke, server } = await openAgentWorld({ 'profiles.escalationOrder': ['Quick', 'Thorough'] })
  for (const name of ['Quick', 'Thorough']) {
    const profile = { name, description: 'Works.', systemPrompt: 'You work.', models: [] }
    await invoke('profile:save', { profile: { ...profile, scope: 'global' } })
  }
  const { promise: isBlocked, resolve: goOn } = Promise.withResolvers<void>()
  // An answer without a call ends a turn: the first two answers serve 'go', the last two 'go on'.
  server.play([
    [update({ id: 'b', status: 'in_progress' })],
    ['I look', { wait: isBlocked }, ' at B.'],
    [update({ id: 'b', status: 'blocked' })],
    'It is too hard.',
  ])
  const sessionId = await create()
  const items = ['a', 'b'].map((id) => ({ op: 'add', id, title: id, status: 'pending', type: 'task' }) as const)
  await invoke('session:planUserEdit', { sessionId, ops: items.map((item) => ({ ...item, agent: 'Quick' })) })
  await invoke('session:send', { sessionId, text: 'go' })
  const readItems = async () => (await invoke('session:planGet', { sessionId })).items
  await expect.poll(readItems).toMatchObject([{}, { status: 'in_progress' }])
  // The turn is still held open here. followEdit adds this status to those the turn began with, so
  // item a does not count as worked on.
  await invoke('session:planUserEdit', { sessionId, ops: [{ op: 'update', id: 'a', status: 'blocked' }] })
  goOn()
  await expect.poll(readItems).toMatchObject([{ status: 'blocked' }, { usage: {} }])
  expect((await readItems())[0]).not.toHaveProperty('usage')

  const readTokens = async () => (await readItems())[1]?.usage?.inputTokens
  const before = await readTokens()
  await invoke('session:send', { sessionId, text: 'go on' })
  // Usage and retry reach the store in one recordExecution call, so once the count has changed, a
  // retry would be visible too.
  await expect.poll(readTokens).not.toBe(before)
  expect((await readItems())[1]).toMatchObject({ status: 'blocked', agent: 'Quick' })
})
