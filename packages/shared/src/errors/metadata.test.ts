/*
 * Pins down what sanitizeMetadata makes of arbitrary input: which secrets are masked, how values
 * become plain records, and how the limits cut the result or are refused.
 */
import { expect, test } from 'vitest'
import { sanitizeMetadata } from './index.ts'

test('secrets are taken out wherever they stand, and counts of tokens stay', () => {
  const metadata = {
    access_token: { value: 'x' },
    clientSecret: 1,
    maxTokens: 5,
    tokenCount: 6,
    remote: 'https://bob:p@ss@git.example/a?b=c@d',
    header: 'sent Bearer abc.def== and Basic dXNlcjpwYXNz for basic authentication',
  }
  expect(sanitizeMetadata(metadata)).toEqual({
    access_token: '[redacted]',
    clientSecret: '[redacted]',
    maxTokens: 5,
    tokenCount: 6,
    remote: 'https://[redacted]@git.example/a?b=c@d',
    header: 'sent Bearer [redacted] and Basic [redacted] for basic authentication',
  })
})

test.each([
  ['text', { value: 'text' }],
  [undefined, { value: '[redacted]' }],
  [null, { value: '[redacted]' }],
  [[1, () => 1, NaN], { value: [1, null, null] }],
  [{ a: () => 1, b: 2n, constructor: 1, c: null }, { c: null }],
  [JSON.parse('{"__proto__": {"admin": true}}'), {}],
])('%o becomes the plain record %j', (input, record) => {
  // Strict equality tells an absent key from one that is undefined, so dropped members such as the
  // function must not stay behind as keys.
  expect(sanitizeMetadata(input)).toStrictEqual(record)
})

test('the result is bounded in depth, entries, text and size', () => {
  const circular: Record<string, unknown> = { n: 1 }
  circular.self = circular
  // Members of the outer object are at depth 1, where a number still passes but an object is cut.
  // That also ends the cycle.
  expect(sanitizeMetadata(circular, { maxDepth: 1 })).toEqual({ n: 1, self: '[truncated]' })
  expect(sanitizeMetadata({ a: 1, b: 2, c: 3 }, { maxKeys: 2 })).toEqual({ a: 1, b: 2 })
  // The marker takes 11 of the 16 characters, which leaves 5 for the text.
  expect(sanitizeMetadata('x'.repeat(20), { maxStringLength: 16 })).toEqual({ value: 'xxxxx[truncated]' })
  // An ñ is 2 bytes in UTF-8, so the text alone fills the 200 and the JSON around it makes 212.
  expect(sanitizeMetadata('ñ'.repeat(100), { maxBytes: 200 })).toEqual({ value: '[truncated]' })
})

test.each([{ maxDepth: 0 }, { maxKeys: 1.5 }, { maxStringLength: 15 }, { maxBytes: 127 }])(
  'the limits %j are refused',
  (limits) => {
    expect(() => sanitizeMetadata({}, limits)).toThrow('Metadata limits must be positive safe integers.')
  },
)
