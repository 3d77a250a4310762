/*
 * Draws real random secrets and checks them from outside. Tables of policies are matched against
 * regular expressions, a large sample is counted to show an even spread, and impossible policies
 * must be refused with a message that names the broken rule. As nothing is seeded, the shape tests
 * repeat their draws and the counting test leaves wide margins.
 */
import { expect, test } from 'vitest'
import {
  DEFAULT_PASSWORD_SYMBOLS,
  describeSecret,
  generateSecret,
  randomInteger,
  type SecretPolicy,
} from './passwordGenerator.ts'

const draw = (count: number, policy?: SecretPolicy) => Array.from({ length: count }, () => generateSecret(policy))

test('a password has 24 characters of every class, and only symbols that websites take', () => {
  for (const value of draw(200)) {
    // The length is taken out so that the minimum below looks at the four class counts alone.
    const { length, ...classes } = describeSecret(value)
    expect(length).toBe(24)
    expect(Math.min(...Object.values(classes))).toBeGreaterThan(0)
    const symbols = value.replaceAll(/[a-z\d]/gi, '')
    expect(Array.from(symbols).filter((symbol) => !DEFAULT_PASSWORD_SYMBOLS.includes(symbol))).toEqual([])
  }
})

test.each<[SecretPolicy, RegExp]>([
  [{ length: 20, symbols: '' }, /^[a-z\d]{20}$/i],
  [{ kind: 'hex', length: 32 }, /^[\da-f]{32}$/],
  [
    { length: 16, minLower: 4, minUpper: 5, minDigits: 3, minSymbols: 2 },
    /^(?=(.*[a-z]){4})(?=(.*[A-Z]){5})(?=(.*\d){3})(?=(.*[\W_]){2}).{16}$/,
  ],
  [
    { length: 64, maxRepeat: 1, minDigits: 10, startWithLetter: true, symbols: '' },
    /^(?!.*(.)\1)(?=(.*\d){10})[A-Za-z].{63}$/,
  ],
  [{ kind: 'hex', startWithLetter: true }, /^[a-f]/],
  [{ kind: 'hex', length: 256, maxRepeat: 1 }, /^(?!.*(.)\1).{256}$/],
  [
    { kind: 'base64url', length: 256, maxRepeat: 1, exclude: 'abcdefghijklmnopqrstuvwxyz' },
    /^(?!.*(.)\1)[A-Z\d_-]{256}$/,
  ],
  [{ avoidAmbiguous: true, exclude: 'abc', length: 256 }, /^[^abcIl1O0o]{256}$/],
])('every secret keeps the rules %j', (policy, shape) => {
  // One secret could fit its shape by luck, so 50 are drawn for each policy.
  for (const value of draw(50, policy)) expect(value).toMatch(shape)
})

/**
 * A character that never occurs has no entry here, not a zero. Callers therefore check how many
 * counts there are before they trust the smallest.
 */
function count(characters: Iterable<string>): number[] {
  const counts = new Map<string, number>()
  for (const character of characters) counts.set(character, (counts.get(character) ?? 0) + 1)
  return [...counts.values()]
}

test('no character is preferred, wherever it stands', () => {
  // A required class would be drawn more often than its share of the alphabet, so all minimums are
  // off for an even spread.
  const none = { minLower: 0, minUpper: 0, minDigits: 0, minSymbols: 0 }
  // 600 secrets of 100 characters make 60,000, about 968 for each of the 62 letters and digits.
  // The bounds below accept roughly 677 to 1258.
  const all = count(draw(600, { ...none, symbols: '', length: 100, maxRepeat: 8 }).join(''))
  expect(all).toHaveLength(62)
  expect(Math.min(...all)).toBeGreaterThan((60_000 / 62) * 0.7)
  expect(Math.max(...all)).toBeLessThan((60_000 / 62) * 1.3)
  // The first place is counted by itself, since a faulty shuffle could favour some characters
  // there while the totals stay even. 6000 draws over 16 hex digits give 375 each, and 225 to 525
  // passes.
  const first = count(draw(6000, { kind: 'hex', length: 8 }).map((value) => value[0]!))
  expect(first).toHaveLength(16)
  expect(Math.min(...first)).toBeGreaterThan(375 * 0.6)
  expect(Math.max(...first)).toBeLessThan(375 * 1.4)
})

test.each<[SecretPolicy, string]>([
  [{ length: 7 }, 'length'],
  [{ length: 257 }, 'length'],
  [{ maxRepeat: 9 }, 'maxRepeat'],
  [{ symbols: 'a' }, 'symbols'],
  [{ minUpper: 65 }, 'uppercase'],
  [{ length: 8, minLower: 3, minUpper: 3, minDigits: 2, minSymbols: 2 }, 'minimums add up to 10'],
  [{ exclude: '0123456789', minDigits: 2 }, 'digits'],
  [{ symbols: '', minSymbols: 1 }, 'symbols'],
  [{ exclude: 'abcdefghijklmnopqrstuvwxyz', minLower: 1 }, 'lowercase'],
  [{ kind: 'hex', exclude: '0123456789abcdef' }, 'empty'],
  [{ kind: 'hex', exclude: 'abcdef', startWithLetter: true }, 'letter'],
  [{ kind: 'hex', length: 8, minDigits: 8, startWithLetter: true }, 'letter'],
  // No value has only one letter and never repeats it.
  [{ kind: 'hex', exclude: '0123456789bcdef', maxRepeat: 1 }, 'maxRepeat'],
])('rules that nothing can keep are refused: %j', (policy, reason) => {
  // A text given to toThrow has to be part of the message, so each row names just the words that
  // tell its rule from the others.
  expect(() => generateSecret(policy)).toThrow(reason)
})

test('a secret is described by counts, with an emoji as one symbol', () => {
  // The emoji takes two UTF-16 units but counts once, and the blank is a symbol too: 2 lower, 1
  // upper, 2 digits and 2 symbols make 7.
  expect(describeSecret('aB1 c2😀')).toEqual({ length: 7, lower: 2, upper: 1, digits: 2, symbols: 2 })
})

test('a random number has a range of at most 32 bits', () => {
  expect(randomInteger(1)).toBe(0)
  expect(randomInteger(2 ** 32)).toBeLessThan(2 ** 32)
  for (const range of [0, 1.5, 2 ** 32 + 1]) expect(() => randomInteger(range)).toThrow('between 1 and 2^32')
})
