/*
 * Checks with fake timers that closing ends in bounded time, whatever a disposer or a request
 * does. The shutDown helper starts runShutdown without waiting for it and hands back a state
 * object, which the tests read again after each step of the clock. The last test drives
 * RequestGate by itself, once with a request that finishes and once with one that hangs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Disposer, LAST_REQUESTS_MS, RequestGate, runShutdown, SHUTDOWN_GUARD_TIMEOUT_MS } from './shutdown.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Its promise settles at no time, so nothing but a time limit can end the wait for it.
 */
const never = () => new Promise(() => {})
/**
 * Throws at the call itself instead of returning a rejected promise. disposeInTime calls dispose
 * inside a then, which turns both into a rejection.
 */
const fail = (message: string) => () => {
  throw new Error(message)
}

/**
 * Read completed from the returned object each time: a destructured copy would stay false.
 */
function shutDown(disposers: readonly Disposer[]) {
  const errors: { message: string; reason: string }[] = []
  const log = {
    error: (context: object, message: string) =>
      void errors.push({ message, reason: (context as { err: Error }).err.message }),
  }
  const state = { errors, completed: false }
  const complete = async () => {
    await runShutdown(disposers, log)
    state.completed = true
  }
  void complete()
  return state
}

test('what throws, rejects or hangs keeps nothing else from closing and is named in the log', async () => {
  const dispose = vi.fn<() => void>()
  const shutdown = shutDown([
    { label: 'terminals', dispose: fail('no terminal') },
    { label: 'scheduler', dispose: never },
    { label: 'vault', dispose: () => Promise.reject(new Error('locked')) },
    { label: 'engine', dispose },
  ])

  // At 4999 ms the engine, last in the list, has long been closed, because all disposers start
  // together. The scheduler alone still holds up completion.
  await vi.advanceTimersByTimeAsync(SHUTDOWN_GUARD_TIMEOUT_MS - 1)
  expect(dispose).toHaveBeenCalledOnce()
  expect(shutdown.completed).toBe(false)

  await vi.advanceTimersByTimeAsync(1)
  expect(shutdown.completed).toBe(true)
  // The errors come in the order of the disposers, not of the failures: the vault rejected almost
  // 5 seconds before the scheduler ran out of time.
  expect(shutdown.errors).toEqual([
    { message: 'Error disposing terminals during shutdown', reason: 'no terminal' },
    { message: 'Error disposing scheduler during shutdown', reason: 'scheduler disposer timed out after 5000ms' },
    { message: 'Error disposing vault during shutdown', reason: 'locked' },
  ])
})

test('it completes as soon as the slowest has closed', async () => {
  const gateway = Promise.withResolvers<void>()
  const engine = Promise.withResolvers<void>()
  const shutdown = shutDown([
    { label: 'gateway', dispose: () => gateway.promise },
    { label: 'engine', dispose: () => engine.promise },
  ])

  gateway.resolve()
  // Moving the clock by 0 ms lets settled promises run their callbacks without reaching any time
  // limit.
  await vi.advanceTimersByTimeAsync(0)
  expect(shutdown.completed).toBe(false)

  engine.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(shutdown.completed).toBe(true)
  expect(shutdown.errors).toEqual([])
  // No time limit may go on ticking once its disposer has closed.
  expect(vi.getTimerCount()).toBe(0)
})

test('what the application was asked before it closes is done first, unless it takes long, and the rest is refused', async () => {
  const gate = new RequestGate()
  const done: string[] = []
  const saving = Promise.withResolvers<void>()
  void gate.answer(() => saving.promise.then(() => done.push('saved')))
  void gate.close().then(() => done.push('closed'))
  // close() sets its flag before it waits, so this request is refused while the earlier one is
  // still open. It is not even called, hence no 'late' in the list.
  await expect(gate.answer(async () => done.push('late'))).rejects.toThrow('LoomDesk is closing.')
  saving.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(done).toEqual(['saved', 'closed'])

  const patient = new RequestGate()
  void patient.answer(never)
  void patient.close().then(() => done.push('closed'))
  // After 1000 ms close() gives up on the hanging request and resolves all the same, which adds
  // the second 'closed'.
  await vi.advanceTimersByTimeAsync(LAST_REQUESTS_MS)
  expect(done).toEqual(['saved', 'closed', 'closed'])
})
