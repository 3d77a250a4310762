/*
 * Checks how thrown values are classified, what a caller may override, and how stored errors are
 * read back. The reason is derived first, and the cause, the advice to retry and the delay follow
 * from it unless they are given. Reading back checks the stored fields and then goes through the
 * same creation.
 */
import { expect, test } from 'vitest'
import { createStructuredError, deserializeStructuredError } from './index.ts'

test.each([
  ['the provider is busy', Object.assign(new Error('Slow down'), { status: 429 }), 'rate_limited', true],
  ['only the sentence is left', '429 Too Many Requests', 'rate_limited', true],
  ['the provider is broken', { statusCode: 529 }, 'unavailable', true],
  ['a request was wrapped', new Error('fetch failed', { cause: { code: 'ECONNRESET' } }), 'connection_closed', true],
  ['the time was up', new DOMException('', 'TimeoutError'), 'timeout', true],
  ['somebody stopped it', new DOMException('', 'AbortError'), 'aborted', false],
  ['the key is wrong', { status: 401 }, 'unauthorized', false],
  ['nothing is known', undefined, 'unknown', false],
  ['an odd name is met', { code: 'constructor', name: 'toString' }, 'unknown', false],
])('when %s, a failure says why and whether to try again', (_, error, reasonCode, recoverable) => {
  // The odd names in the last row are inherited by plain objects, where a lookup would find a
  // function. The maps of codes and names have no such entries, so the reason stays unknown.
  expect(createStructuredError(error)).toMatchObject({ reasonCode, recoverable })
})

test('a structured error holds what the caller knows, and no secrets', () => {
  const error = createStructuredError(new Error('Slow down'), {
    scope: 'provider',
    reasonCode: 'rate_limited',
    recoverable: false,
    userAction: '',
    safeMetadata: { apiKey: 'sk-1', model: 'm' },
  })
  // The empty userAction must leave no key. The delay of 1,000 follows from the reason alone, even
  // though the caller has ruled out a retry.
  expect(error).toStrictEqual({
    errorId: 'provider.limit.rate_limited',
    scope: 'provider',
    recoverable: false,
    retryAfterMs: 1_000,
    causeCategory: 'limit',
    reasonCode: 'rate_limited',
    safeMetadata: { apiKey: '[redacted]', model: 'm' },
    message: 'Slow down',
  })
  // 0 is a valid delay and must not give way to the default for this reason.
  expect(createStructuredError('', { reasonCode: 'rate_limited', retryAfterMs: 0 }).retryAfterMs).toBe(0)
  expect(() => createStructuredError('', { retryAfterMs: 1.5 })).toThrow(
    'retryAfterMs must be a non-negative safe integer.',
  )
})

test('a stored error survives, and what is wrong in it is made good', () => {
  const error = createStructuredError({ status: 503 }, { scope: 'provider', userAction: 'Wait a minute' })
  expect(deserializeStructuredError(JSON.parse(JSON.stringify(error)))).toEqual(error)

  // The scope falls back to the argument, and "toString" is no reason of the table's own, so it is
  // worked out anew. The stored cause "service" is valid and stays, hence the identifier below,
  // which is built again and never taken over.
  const forged = { ...error, errorId: 'x', scope: 'moon', reasonCode: 'toString', safeMetadata: ['Bearer abc'] }
  expect(deserializeStructuredError(forged, 'provider')).toMatchObject({
    errorId: 'provider.service.unknown',
    safeMetadata: { value: ['Bearer [redacted]'] },
  })
  expect(deserializeStructuredError('Request timed out', 'provider')).toMatchObject({
    scope: 'provider',
    reasonCode: 'timeout',
    message: 'Request timed out',
  })
})
