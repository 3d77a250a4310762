/*
 * Checks in which order `SessionAccess` lets work into a session, and which calls it refuses
 * because they could never finish. Store, lanes and fences are the real ones, while the engine is
 * a stub that is never started and whose claim simply runs the work. Most checks nest one call in
 * another, since the async context tells the inner call what is already held.
 */
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../../test/support/serviceBase.ts'
import { newRecord } from '../newRecord.fixture.ts'
import { SessionStore } from '../sessionStore.ts'
import { SessionSurfaceRegistry } from '../surfaces/sessionSurfaceRegistry.ts'
import { SessionAccess } from './sessionAccess.ts'

const work = async () => {}

function openAccess() {
  const base = openTestBase()
  const store = new SessionStore(base)
  // Both records must exist, because `change` and `write` refuse a session that the store does not
  // know.
  for (const id of ['a', 'b']) store.add(newRecord(id))
  const engines = { isStarted: () => false, releaseEngine() {}, whileClaimed: <T>(_: string, work: () => T) => work() }
  const sessionSurfaceRegistration = new SessionSurfaceRegistry({ ...base, terminateProcess() {} })
  return new SessionAccess({ ...base, store, engines, modules: [], sessionSurfaceRegistration })
}

test('changes follow one another, and what one does in turn with its session belongs to it', async () => {
  const access = openAccess()
  const steps: string[] = []
  const note = async (step: string) => void steps.push(step)
  const first = access.change('a', async () => {
    // The inner `change` finds the outer hold and joins it. Queued in the lane instead, it would
    // wait behind the call that awaits it.
    await access.change('a', () => access.write('a', () => access.read('a', () => note('inside'))))
    await note('first ends')
  })
  const second = access.change('a', () => note('second'))
  await access.change('b', () => note('other session'))
  await Promise.all([first, second])
  // Session b has a lane of its own, so its step may fall anywhere among those of a and is left
  // out.
  expect(steps.filter((step) => step !== 'other session')).toEqual(['inside', 'first ends', 'second'])
})

test('a call that would wait for ever fails at once and says so', async () => {
  const access = openAccess()
  // A deletion waits for the producers inside, and this read is one of them.
  await expect(access.read('a', () => access.remove('a', work))).rejects.toThrow(
    'Something that goes on in session a must not wait for its end.',
  )
  const waiting = 'Work inside session a must not wait for session'
  await expect(access.change('a', () => access.change('b', work))).rejects.toThrow(`${waiting} b.`)
  await expect(access.change('a', () => access.remove('b', work))).rejects.toThrow(`${waiting} b.`)
  // A write holds the lock across processes, so it may not wait even for its own session.
  await expect(access.write('a', () => access.change('a', work))).rejects.toThrow(`${waiting} a.`)

  let leftBehind: Promise<void> | undefined
  const released = Promise.withResolvers<void>()
  await access.change('a', async () => {
    // This outlives the change that started it. The hold is still in its context but marked as no
    // longer held, so the deletion is let through.
    leftBehind = released.promise.then(() => access.remove('a', work))
  })
  released.resolve()
  await leftBehind
})

test.each(['interrupt', 'remove'] as const)(
  '%s tells those who wait or work, and is not held up by them',
  async (end) => {
    const access = openAccess()
    const begun = Promise.withResolvers<void>()
    const working = access.change('a', async (stopped) => {
      begun.resolve()
      await once(stopped, 'abort')
      return 'gave up'
    })
    // The listener for `abort` is attached in the same step that resolves `begun`, so the signal
    // cannot be missed.
    await begun.promise
    const waiting = access.change('a', async (stopped) => stopped.throwIfAborted())
    const ending = access[end]('a', async () => 'ended')
    await expect(waiting).rejects.toThrow('The session was stopped')
    // The running work ends in its own way and keeps its result; being stopped does not make it
    // fail by itself.
    await expect(Promise.all([working, ending])).resolves.toEqual(['gave up', 'ended'])
  },
)
