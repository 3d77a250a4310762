/*
 * Checks how a provider's message and status become a kind of failure, and when images are named
 * as a possible reason. Each row is one test, with its status in the error's cause, where
 * `describeTurnFailure` looks for it.
 */
import { expect, test } from 'vitest'
import { describeTurnFailure } from './index.ts'

// The words of a refusal go before its status, so a 429 about a quota is "credit" and a bare one
// "busy". They count only below 500: the crashed vision encoder is "busy", not "images".
test.each([
  ['credit', 402, 'HTTP 402 from host'],
  ['credit', 400, 'Your credit balance is too low to access the API. Please go to Plans & Billing.'],
  ['credit', 429, 'You exceeded your current quota, please check your plan and billing details.'],
  ['key', 401, 'HTTP 401 (authentication_error) from host: invalid x-api-key'],
  ['model', 404, 'The model `gpt-image-9` does not exist or you do not have access to it.'],
  ['model', 400, 'fast-9 is not a valid model ID'],
  ['model', 404, 'model "qwen" not found, try pulling it first'],
  ['images', 404, 'No endpoints found that support image input'],
  ['images', 400, 'unknown variant `image_url`, expected `text`'],
  ['context', 400, 'prompt is too long: 210000 tokens > 200000 maximum'],
  ['busy', 429, 'HTTP 429 (rate_limit_error) from host'],
  ['busy', 529, 'Overloaded'],
  ['busy', 500, 'The vision encoder has crashed.'],
  ['connection', undefined, 'Cannot connect to API: connect ECONNREFUSED 127.0.0.1:1'],
  ['connection', undefined, 'The connection was closed before the answer was complete.'],
  [undefined, 400, 'temperature: must be at most 1'],
  [undefined, undefined, 'ENOSPC: no space left on device'],
])('the kind of failure is %s for %s %s', (kind, status, message) => {
  expect(describeTurnFailure(new Error(message, { cause: { status } }), 0).kind).toBe(kind)
})

// Images are suspected only when no kind was found and the status is 400, 415 or 422. The credit
// message already has its kind.
test.each([
  [true, 400, 'messages.1.content: Input should be a valid string'],
  [true, 422, 'HTTP 422 from host'],
  [undefined, 400, 'Your credit balance is too low to access the API.'],
  [undefined, 404, 'HTTP 404 from host'],
  [undefined, 500, 'Input should be a valid string'],
])('that images may be the reason is %s for %s %s', (mayBeImages, status, message) => {
  const describe = (hadImages: boolean) =>
    describeTurnFailure(new Error(message, { cause: { status, hadImages } }), 0).mayBeImages
  expect(describe(true)).toBe(mayBeImages)
  // Without a suspicion the property is left out, so it is undefined rather than false.
  expect(describe(false)).toBeUndefined()
})
