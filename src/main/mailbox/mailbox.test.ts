/*
 * Drives the mailbox through the channels of a whole agent world: a message is sent, outlives a
 * restart and is read, and then the sender runs into its limits. The steps build on each other,
 * since the first message also counts towards the rate limit.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('what a session is sent waits until it was read, and no session floods another one', async () => {
  const world = await openAgentWorld()
  const { create, invoke } = world
  const [sourceSessionId, targetSessionId] = [await create(), await create()]
  const send = (text: string) => invoke('session:sendMessage', { sourceSessionId, targetSessionId, text })
  const list = (includeRead?: boolean) => invoke('session:mailbox', { sessionId: targetSessionId, includeRead })
  const { id: messageId } = await send('Look at line 3.')
  await world.restart()
  expect(await list()).toMatchObject([{ sourceSessionId, text: 'Look at line 3.', status: 'queued' }])
  const read = await invoke('session:markMessageRead', { sessionId: targetSessionId, messageId })
  expect(read).toMatchObject({ text: 'Look at line 3.', status: 'read' })
  expect([await list(), await list(true)]).toMatchObject([[], [{ status: 'read' }]])

  const itself = { sourceSessionId, targetSessionId: sourceSessionId, text: 'Hello' }
  await expect(invoke('session:sendMessage', itself)).rejects.toThrow('itself')
  // Together with the first message these 59 make 60 within a minute, so the next one is refused.
  for (let count = 1; count < 60; count += 1) await send(String(count))
  await expect(send('60')).rejects.toThrow('rate limit')
  // Sending looks up the records of both sessions first, so a deleted target is unknown.
  await invoke('session:delete', { sessionId: targetSessionId })
  await expect(send('Gone')).rejects.toThrow('Unknown session')
})
