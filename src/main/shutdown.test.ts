import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runShutdown, SHUTDOWN_GUARD_TIMEOUT_MS, type ShutdownInput } from './shutdown.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const never = () => new Promise(() => {})
const fail = (message: string) => () => {
  throw new Error(message)
}

/** Starts a shutdown in which everything closes at once but what a test replaces. */
function shutDown(input: Partial<ShutdownInput>) {
  const errors: { message: string; reason: string }[] = []
  const log = {
    error: (context: object, message: string) =>
      void errors.push({ message, reason: (context as { err: Error }).err.message }),
  }
  const state = { errors, completed: false }
  const complete = async () => {
    await runShutdown({ disposeGateway() {}, stopStaticServer() {}, disposeEngine() {}, ...input }, log)
    state.completed = true
  }
  void complete()
  return state
}

test('what throws, rejects or hangs keeps nothing else from closing and is named in the log', async () => {
  const disposeEngine = vi.fn<() => void>()
  const shutdown = shutDown({
    stopServices: [
      { label: 'terminals', dispose: fail('no terminal') },
      { label: 'scheduler', dispose: never },
      { label: 'vault', dispose: () => Promise.reject(new Error('locked')) },
    ],
    disposeGateway: fail('no gateway'),
    disposeEngine,
  })

  await vi.advanceTimersByTimeAsync(SHUTDOWN_GUARD_TIMEOUT_MS - 1)
  expect(disposeEngine).toHaveBeenCalledOnce()
  expect(shutdown.completed).toBe(false)

  await vi.advanceTimersByTimeAsync(1)
  expect(shutdown.completed).toBe(true)
  expect(shutdown.errors).toEqual([
    { message: 'Error disposing terminals during shutdown', reason: 'no terminal' },
    { message: 'Error disposing scheduler during shutdown', reason: 'scheduler disposer timed out after 5000ms' },
    { message: 'Error disposing vault during shutdown', reason: 'locked' },
    { message: 'Error disposing gateway during shutdown', reason: 'no gateway' },
  ])
})

test('it completes as soon as the slowest has closed', async () => {
  const gateway = Promise.withResolvers<void>()
  const staticServer = Promise.withResolvers<void>()
  const shutdown = shutDown({
    disposeGateway: () => gateway.promise,
    stopStaticServer: () => staticServer.promise,
  })

  gateway.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(shutdown.completed).toBe(false)

  staticServer.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(shutdown.completed).toBe(true)
  expect(shutdown.errors).toEqual([])
  expect(vi.getTimerCount()).toBe(0)
})
