import { expect, test } from 'vitest'
import { describeFailure, describeHttpFailure, isLikelyAuthError } from './failure.ts'

const url = 'https://api.example.com/v1/messages'

test.each([
  {
    error: { statusCode: 401, url, responseBody: '{"error":{"type":"x"}}' },
    text: 'HTTP 401 (x) from api.example.com',
  },
  { error: { statusCode: 500, url, responseBody: '<html>' }, text: 'HTTP 500 from api.example.com' },
  { error: { statusCode: 429, error: { type: ' ' }, responseBody: { error: { type: 'y' } } }, text: 'HTTP 429 (y)' },
  { error: { error: { type: 'z' } }, text: 'z' },
  { error: 'text', text: undefined },
])('$error is described as $text', ({ error, text }) => {
  expect(describeHttpFailure(error)).toBe(text)
})

test('a key that an error repeats is not passed on', () => {
  const error = new TypeError('Headers.append: "Bearer sk-1\nsk-2" is an invalid header value.')
  expect(describeFailure(error, ['sk-1\nsk-2']).error).toBe(
    'Headers.append: "Bearer [redacted]" is an invalid header value.',
  )
})

test.each([
  { value: '1.5', delay: 1500 },
  { value: 'Thu, 01 Jan 1970 00:00:00 GMT', delay: 0 },
  { value: '9'.repeat(30), delay: 2 ** 31 - 1 },
  { value: 'soon', delay: undefined },
])('"Retry-After: $value" asks for $delay ms', ({ value, delay }) => {
  expect(describeFailure({ responseHeaders: { 'retry-after': value } }, []).retryAfterMs).toBe(delay)
})

test('a run that failed for its credentials is recognised by its message alone', () => {
  expect(isLikelyAuthError(new Error('HTTP 401 (authentication_error) from api.example.com'))).toBe(true)
  expect(isLikelyAuthError(new Error('HTTP 429 (rate_limit_error) from api.example.com'))).toBe(false)
})
