/*
 * Runs withTimeout against an operation that never settles and against others that settle in time,
 * by success or by failure.
 */
import { expect, test } from 'vitest'
import { TimeoutError, withTimeout } from './index.ts'

const never = new Promise<never>(() => {})

test('an operation that takes too long fails with the given message', async () => {
  const error = await withTimeout(never, 5, 'Too slow').catch((reason: unknown) => reason)
  expect(error).toBeInstanceOf(TimeoutError)
  expect(error).toMatchObject({ message: 'Too slow', timeoutMs: 5 })
})

test('an operation in time keeps its own outcome, also without a limit', async () => {
  await expect(withTimeout(Promise.resolve('done'), 1_000, '')).resolves.toBe('done')
  await expect(withTimeout(Promise.reject(new Error('own')), 1_000, '')).rejects.toThrow('own')

  // Infinity is capped at the longest delay of a timer. Handed on as it is, it would fire at once
  // and beat these 10 ms.
  const slow = new Promise((resolve) => setTimeout(resolve, 10, 'done'))
  await expect(withTimeout(slow, Infinity, '')).resolves.toBe('done')
})
