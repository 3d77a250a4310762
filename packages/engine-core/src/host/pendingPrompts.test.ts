/*
 * Checks that a queue of prompts refuses outdated edits, reports what it delivers, keeps what was
 * handed over until it is stored, and ends prompts whose sender aborted. Each test builds its own
 * queue, whose callbacks record into arrays or do nothing.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { PendingPrompts } from './pendingPrompts.ts'

const sessionId = 'chat'

test('a queue is edited only where it is still the one that the person saw', () => {
  const reported: string[][] = []
  const steered: string[] = []
  const queue = new PendingPrompts({
    onChange: (_, prompts) => reported.push(prompts.map(({ prompt }) => prompt)),
    onSteer: (id) => steered.push(id),
  })
  for (const prompt of ['a', 'b', 'c']) queue.add(sessionId, { prompt, delivery: 'queue' })
  const [a = '', b = '', c = ''] = queue.list({ sessionId }).map(({ id }) => id)

  queue.reorder({ sessionId, expectedOrder: [a, b, c], orderedIds: [c, a, b] })
  // This and the next two calls change and report nothing: here the expected order is gone, then
  // `b` is missing, and then the repeated `a` collapses, which leaves two ids for three prompts.
  queue.reorder({ sessionId, expectedOrder: [a, b, c], orderedIds: [a, b, c] })
  queue.reorder({ sessionId, expectedOrder: [c, a, b], orderedIds: [c, a] })
  queue.reorder({ sessionId, expectedOrder: [c, a, b], orderedIds: [c, a, a] })
  expect(queue.update({ sessionId, promptId: a, prompt: 'A' })).toMatchObject({ updated: true })
  expect(() => queue.update({ sessionId, promptId: a, prompt: ' ' })).toThrow('prompt cannot be empty')
  queue.delete({ sessionId, promptId: c })
  expect(queue.delete({ sessionId, promptId: c }).prompts).toHaveLength(2)
  expect(queue.steer({ sessionId, promptId: b })).toMatchObject({
    updated: true,
    prompts: [
      { prompt: 'A', delivery: 'queue' },
      { prompt: 'b', delivery: 'steer' },
    ],
  })
  expect(queue.steer({ sessionId, promptId: c })).toMatchObject({ updated: false })

  // The first three reports come from `add`. The refused reorders, the blank prompt, the second
  // deletion of `c` and the steering of `c` wrote nothing, so four reports remain.
  expect(reported.slice(3)).toStrictEqual([
    ['c', 'a', 'b'],
    ['c', 'A', 'b'],
    ['A', 'b'],
    ['A', 'b'],
  ])
  expect(steered).toStrictEqual([sessionId])
  // The steered `b` overtakes `A`, although it stands behind it in the queue.
  expect([queue.takeNext(sessionId)?.prompt, queue.takeNext(sessionId)?.prompt]).toStrictEqual(['b', 'A'])
})

test('whoever follows a queue learns which prompt the agent got, and whether it opens a turn', () => {
  const delivered: unknown[] = []
  const queue = new PendingPrompts({
    // Adding and deleting also call this, but without a delivered prompt, so only deliveries are
    // recorded.
    onChange: (_, prompts, prompt) => prompt && delivered.push([prompt.prompt, prompt.delivery, prompts.length]),
    onSteer() {},
  })
  for (const prompt of ['later', 'deleted']) queue.add(sessionId, { prompt, delivery: 'queue' })
  for (const prompt of ['now', 'too late']) queue.add(sessionId, { prompt, delivery: 'steer' })
  queue.delete({ sessionId, promptId: queue.list({ sessionId })[1]?.id ?? '' })

  queue.consumeSteer(sessionId)
  // No running agent took the second steered prompt, so it opens a turn before the older `later`
  // and is reported as `queue`.
  queue.takeNext(sessionId)
  queue.takeNext(sessionId)
  // Nothing waits any more, so this call adds no fourth entry.
  queue.takeNext(sessionId)
  expect(delivered).toStrictEqual([
    ['now', 'steer', 2],
    ['too late', 'queue', 1],
    ['later', 'queue', 0],
  ])
})

test('what an agent got waits again if it did not reach the conversation, and is kept until that is stored', () => {
  const queue = new PendingPrompts({ onChange() {}, onSteer() {} })
  for (const prompt of ['first', 'second', 'third']) {
    // Only `first` brings its own client id; the others get their queue id as one.
    queue.add(sessionId, { prompt, delivery: 'queue', ...(prompt === 'first' && { clientMessageId: 'own' }) })
  }
  const readUnstored = () => queue.listUnstored({ sessionId }).map(({ prompt }) => prompt)
  const conversation = [queue.takeNext(sessionId), queue.takeNext(sessionId)].map((taken): ProviderMessage => {
    return { role: 'user', content: '', metadata: { clientMessageId: taken?.clientMessageId } }
  })
  expect(readUnstored()).toEqual(['first', 'second', 'third'])
  queue.settle(sessionId, conversation.slice(0, 1))
  // Both messages are in this conversation, so nothing returns to the queue and only `third`
  // waits.
  queue.takeBack(sessionId, conversation)
  expect(queue.list({ sessionId })).toHaveLength(1)
  expect(readUnstored()).toEqual(['second', 'third'])
  // Now `second` is missing from the conversation and goes back in front of `third`.
  queue.takeBack(sessionId, conversation.slice(0, 1))
  expect(queue.list({ sessionId }).map(({ prompt }) => prompt)).toEqual(['second', 'third'])
})

test('a prompt whose sender has given up never gets a turn, however early that was', () => {
  const queue = new PendingPrompts({ onChange: () => {}, onSteer: () => {} })
  const [early, late] = [new AbortController(), new AbortController()]
  const ends: string[] = []
  early.abort()
  // A signal that has already aborted fires no further event, so `add` must look at its state as
  // well as listen.
  for (const { signal } of [early, late]) {
    queue.add(sessionId, {
      prompt: 'a',
      delivery: 'queue',
      signal,
      onEnd: ({ finishReason }) => ends.push(finishReason),
    })
  }
  late.abort()
  expect(ends).toEqual(['aborted', 'aborted'])
  expect(queue.isEmpty({ sessionId })).toBe(true)
})
