/*
 * Checks that known secrets and values behind telling names are masked, even in JSON that is cut
 * off or text with colour codes.
 */
import { expect, test } from 'vitest'
import { redactBackgroundText } from './redactBackgroundText.ts'

// In the first row `abc` stays, although it is listed as a secret.
test.each([
  ['abcd abc abcd-efg', '[REDACTED] abc [REDACTED]'],
  [String.raw`{"password": "a\"b", "user": "ana"}`, '{"password": "[REDACTED]", "user": "ana"}'],
  ['{"maxTokens": "9", "apiKey" : "cut', '{"maxTokens": "9", "apiKey" : "[REDACTED]'],
  ['Authorization: Bearer eyJ0 next', 'Authorization: Bearer [REDACTED] next'],
  ['API_KEY = 12345, next', 'API_KEY=[REDACTED], next'],
  ['\u001B[31mfailed\u001B[0m: API_KEY\u001B[1m=12345', 'failed: API_KEY=[REDACTED]'],
])('%j is shown as %j', (text, shown) => {
  expect(redactBackgroundText(text, ['abc', 'abcd', 'abcd-efg'])).toBe(shown)
})
