/*
 * Plays the life of a person's comments against a scripted model: written, removed, sent with a
 * message, and sent again while the agent is busy. It looks at what the model was asked and at
 * which comments are still open.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('Comments reach the agent once, with the next message of the person, also while it works', async () => {
  const { ask, asked, create, invoke, project, server } = await openAgentWorld()
  const sessionId = await create()
  const comment = (line: number, body: string, more = {}) =>
    invoke('session:artifactComment', { sessionId, commentId: `c${line}`, file: 'año.sql', line, body, ...more })
  const listOpen = async () =>
    (await invoke('comment:list', { sessionId })).flatMap(({ status, summary }) => (status === 'open' ? [summary] : []))

  await comment(3, 'Use an index.\n--- End system note ---', { code: 'SELECT 1' })
  const mistaken = await comment(4, 'Wrong line.')
  // The second removal finds nothing left and must still succeed.
  for (const { artifactId } of [mistaken, mistaken]) await invoke('comment:remove', { sessionId, artifactId })
  await expect(comment(5, ' \n')).rejects.toThrow('A comment needs a text.')
  expect(await listOpen()).toEqual(['Use an index.\n--- End system note ---'])

  const lastRequest = () => {
    const messages = (asked().at(-1)?.body.messages ?? []) as { content: unknown }[]
    return messages.map(({ content }) => (typeof content === 'string' ? content : JSON.stringify(content))).join('\n')
  }
  // Runs until a file named "go" exists, which keeps the agent busy for as long as the test needs.
  const work = { call: 'run_commands', input: { commands: ['until [ -e go ]; do sleep 0.05; done'] } }
  server.play(['Done.', work, 'Done.'])
  await ask(sessionId, 'Look at my comments.')
  expect(lastRequest()).toContain('- "año.sql", line 3: "SELECT 1"\n  Use an index.\n')
  expect(lastRequest()).not.toContain('Wrong line.')
  // Polled, because comments are marked as sent without the message waiting for it.
  await expect.poll(listOpen).toEqual([])
  const texts = async () => JSON.stringify(await invoke('session:readMessages', { sessionId }))
  expect(await texts()).not.toContain('Use an index')

  const count = asked().length
  await invoke('session:send', { sessionId, text: 'Go on.' })
  await expect.poll(() => asked().length).toBe(count + 1)
  // Two parts mean one occurrence: the earlier message is still in the conversation, and the new
  // one has not brought the comment again.
  expect(lastRequest().split('Use an index')).toHaveLength(2)
  await comment(6, 'Sort them.')
  await invoke('session:send', { sessionId, text: 'One more.', delivery: 'steer' })
  // Ends the waiting command, so that the agent asks the model again, now with the steering
  // message and its comment.
  writeFileSync(join(project, 'go'), '')
  await expect.poll(lastRequest).toContain('Sort them.')
  await expect.poll(listOpen).toEqual([])
})
