/*
 * Plays scripted answers through an opened agent world and compares the previews that a search
 * gives for a finished turn and a running one.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('what people have read is found, also in bold, in a link, and while the agent still writes', async () => {
  const { ask, create, invoke, server } = await openAgentWorld()
  // The endless wait keeps the second turn running, so its text must come from the live blocks.
  server.play({
    Where: ['The **blue** door, see [the plan](docs/plan.md).'],
    Write: [['The green door', { wait: Infinity }]],
  })
  const sessionId = await create()
  await ask(sessionId, 'Where')
  await invoke('session:send', { sessionId, text: 'Write' })
  const find = async (query: string) =>
    (await invoke('session:search', { sessionId, query })).map(({ preview }) => preview)
  await expect.poll(() => find('GREEN door')).toEqual(['The green door'])
  expect(await find('blue door, see the plan.')).toEqual(['The blue door, see the plan.'])
  // Matches the raw text only: without markup, the link's target is gone.
  expect(await find('docs/plan')).toHaveLength(1)
  expect(await find('door')).toHaveLength(2)
})
