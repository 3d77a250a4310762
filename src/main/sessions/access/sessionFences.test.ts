/*
 * Checks when `SessionFences` lets producers and deletions in, and when it releases what a stopped
 * engine leaves. The stubs note each release in `events`, and promises settled by hand keep a
 * producer or a cleanup open while the order is looked at.
 */
import { expect, test } from 'vitest'
import type { Logger } from '../../platform/index.ts'
import { SessionFences } from './sessionFences.ts'

const log: Logger = { debug() {}, info() {}, warn() {}, error() {}, isLevelEnabled: () => true }

function createFences(cleanup = Promise.resolve()) {
  const events: string[] = []
  const fences = new SessionFences({
    releaseEngine: (sessionId) => void events.push(`release ${sessionId}`),
    sessionResourceCleanup(sessionId) {
      events.push(`clean ${sessionId}`)
      return cleanup
    },
    log,
  })
  return { fences, events }
}

test('Resources of a stopped engine go when the last producer has left, and before the next one starts', async () => {
  const cleanup = Promise.withResolvers<void>()
  const { fences, events } = createFences(cleanup.promise)
  await fences.whileProducing('a', async () => {
    // The nested producer raises the count to two. Its leaving brings it back to one, so the
    // release waits for the outer one.
    await fences.whileProducing('a', () => fences.markResourcesForRelease('a'))
    events.push('last leaves')
  })
  const next = fences.whileProducing('a', () => events.push('next'))
  expect(events).toEqual(['last leaves', 'release a', 'clean a'])
  events.push('cleaned')
  // The failure is logged and swallowed, so `next` still gets its turn.
  cleanup.reject(new Error('A cleanup that fails must not close the session for ever.'))
  await next
  expect(events.slice(3)).toEqual(['cleaned', 'next'])
})

test('A deletion runs alone, and the session opens again when it fails', async () => {
  const { fences, events } = createFences()
  const producer = Promise.withResolvers<void>()
  const producing = fences.whileProducing('a', () => producer.promise)
  const deleting = fences.whileDeletingAll(['b', 'a', 'b'], () => {
    events.push('delete')
    throw new Error('failed')
  })
  // The ids are sorted and freed of duplicates, giving a, then b. The deletion still waits at a,
  // so b is not closed yet.
  expect([fences.hasProducers('a'), fences.isBeingDeleted('a'), fences.isBeingDeleted('b')]).toEqual([
    true,
    true,
    false,
  ])
  await expect(fences.whileProducingForAll(['b', 'a'], () => {})).rejects.toThrow(
    'Session a deletion is already in progress.',
  )
  expect(events).toEqual([])
  producer.resolve()
  await producing
  await expect(deleting).rejects.toThrow('failed')
  // The error passed through both nested deletions, and each opened its session again.
  expect(await fences.whileProducingForAll(['b', 'a'], () => 'open')).toBe('open')
})
