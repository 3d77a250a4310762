import { JSONParseError, TypeValidationError } from '@ai-sdk/provider'
import { expect, test } from 'vitest'
import { describeFailure, describeHttpFailure, isLikelyAuthError, readProviderMessage } from './failure.ts'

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

const key = 'sk-7Hq/x+Yt3ZpLm9/RvKs2WdNb5Gc=='
test.each([
  { spelling: 'in an address', repeated: encodeURIComponent(key) },
  { spelling: 'in JSON', repeated: key.replaceAll('/', '\\/') },
  { spelling: 'behind a user name, in base64', repeated: Buffer.from(`me:${key}`).toString('base64') },
  { spelling: 'only in part', repeated: `${key.slice(0, 20)}...` },
])('a key that a server repeats $spelling does not reach the log', ({ repeated }) => {
  const message = readProviderMessage({ responseBody: `Wrong credentials: ${repeated} (try again)` }, [key])
  expect(message).toMatch(/^Wrong credentials: .{0,7}\[redacted\].{0,4} \(try again\)$/)
})

test('an answer in an unknown form is one sentence, or the failure that it reports', () => {
  const cause = new Error('Invalid input: expected string')
  const unreadable = { error: 'The provider has sent something that cannot be read as an answer.' }
  expect(describeFailure(new JSONParseError({ text: '{broken', cause }), [])).toMatchObject(unreadable)
  expect(describeFailure(new TypeValidationError({ value: { id: 1 }, cause }), [])).toMatchObject(unreadable)
  const value = { error: { message: 'The quota is used up.', code: 429 } }
  expect(describeFailure(new TypeValidationError({ value, cause }), [])).toMatchObject({
    error: 'The quota is used up.',
    status: 429,
  })
})

test('a run that failed for its credentials is recognised by its message alone', () => {
  expect(isLikelyAuthError(new Error('HTTP 401 (authentication_error) from api.example.com'))).toBe(true)
  expect(isLikelyAuthError(new Error('HTTP 429 (rate_limit_error) from api.example.com'))).toBe(false)
})
