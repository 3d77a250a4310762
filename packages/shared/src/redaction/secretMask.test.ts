import { expect, test } from 'vitest'
import { SecretMask } from './secretMask.ts'

function mask(secrets: readonly string[], ...output: readonly (string | Buffer)[]): string {
  const masked = new SecretMask(secrets, '[*]')
  return output.map((piece) => masked.append(piece)).join('') + masked.end()
}

const odd = `it's "50%" \\ $HOME\nünd more`

test.each<[form: string, printed: string]>([
  ['plain', odd],
  ['with the line breaks of another system', odd.replace('\n', '\r\n')],
  ['as JSON', JSON.stringify({ odd }).slice(8, -2)],
  ['in an address', encodeURIComponent(odd)],
  ['in a form', encodeURIComponent(odd).replaceAll('%20', '+')],
  ['in hexadecimal', Buffer.from(odd).toString('hex')],
  ['between single quotes', odd.replaceAll("'", String.raw`'\''`)],
  ['between double quotes', odd.replaceAll(/["\\$]/g, String.raw`\$&`)],
  ['in base64', Buffer.from(odd).toString('base64')],
  ['in base64 of several lines', Buffer.from(odd).toString('base64').replaceAll(/.{10}/g, '$&\n')],
])('a secret is masked %s', (_, printed) => {
  expect(mask([odd], `before ${printed} behind`)).toMatch(/^before \[\*\]=*\s+behind$/)
})

test('it is masked where a shell has split it into words', () => {
  expect(mask([' hunter2  and\nmore '], 'hunter2 and more, hunter2')).toBe('[*], hunter2')
})

test('it is masked in base64 of something longer, wherever it begins there', () => {
  for (const before of ['', 'a', 'ab', 'abc']) {
    const printed = Buffer.from(`${before}correct horse!xyz`).toString('base64')
    const shown = mask(['correct horse!'], printed).replace('[*]', '')
    expect(Buffer.from(shown, 'base64').toString()).not.toMatch(/orrect|horse/)
    expect(shown.length).toBeLessThan(14)
  }
})

test('single lines of a key are masked, and secrets that overlap are one', () => {
  const key = '-----BEGIN KEY-----\nb3BlbnNzaC1rZXk\nAAAA\n-----END KEY-----\n'
  expect(mask([key], 'line 2: b3BlbnNzaC1rZXk, AAAA')).toBe('line 2: [*], AAAA')
  expect(mask(['password', 'password-1'], 'password-1 password')).toBe('[*] [*]')
  expect(mask(['', 'secret'], 'nothing')).toBe('nothing')
})

test('no secret gets through wherever the output is cut, and nothing else is lost', () => {
  const secret = 'sécret-0123456789'
  const line = `${'x'.repeat(997)}${secret}\n`
  const output = Buffer.from(line.repeat(2000))
  const pieces = Array.from({ length: Math.ceil(output.length / 4099) }, (_, at) =>
    output.subarray(at * 4099, (at + 1) * 4099),
  )
  expect(mask([secret], ...pieces) === `${'x'.repeat(997)}[*]\n`.repeat(2000)).toBe(true)
})
