/*
 * Checks which requests `PasswordWatch` lets through, what it tells its listeners and what it
 * strikes out of texts. The helper below catches the function that the watch would hand to the
 * browser, so the tests put requests to it directly and nothing touches a network.
 */
import type { EmbeddedRequest } from '@loomdesk/desktop-shell'
import { expect, test } from 'vitest'
import { PasswordWatch, type SentPassword } from './passwordWatch.ts'

/**
 * These characters differ by encoding: a form writes the space as `+` and the plus as `%2B`, an
 * address writes the space as `%20`, and `ä` takes two bytes in UTF-8.
 */
const password = 'päss (w+rd)/!?'
const base64 = Buffer.from(password).toString('base64')

async function watch(origin: string) {
  let mayLeave!: (request: EmbeddedRequest) => boolean
  // `add` calls this before it resolves, so `mayLeave` is set only once that promise has been
  // awaited.
  const passwords = new PasswordWatch(async (given) => void (mayLeave = given))
  await passwords.add(password, origin)
  // The body is a buffer even when empty, since a request without one counts as a stream and is
  // judged by its site alone.
  const ask = (url: string, body = '', headers = {}) => mayLeave({ url, body: Buffer.from(body), headers })
  return { passwords, mayLeave, ask }
}

test.each<[what: string, url: string, body?: string, headers?: Record<string, string>]>([
  ['in an address', `https://b.example/?p=${encodeURIComponent(password)}`],
  ['in base64 within an address', `https://b.example/${encodeURIComponent(base64)}`],
  ['encoded twice', `https://b.example/?next=${encodeURIComponent(`/?p=${encodeURIComponent(base64)}`)}`],
  ['in hexadecimal, as the name of a host', `https://${Buffer.from(password).toString('hex')}.b.example/`],
  ['in a form', 'https://b.example/', new URLSearchParams({ password }).toString()],
  ['in JSON', 'https://b.example/', JSON.stringify({ password })],
  ['in a header', 'https://b.example/', '', { authorization: `Basic ${btoa('ada:')}${base64}` }],
  ['without encryption', 'http://www.a.example/', password],
  ['to a neighbour', 'https://other.github.io/', password],
  ['to another machine', 'https://10.0.0.2/', password],
])('a password leaves its site in no form: %s', async (_, url, body, headers) => {
  // The site is `a.example` for the first, the whole host for the second, as names under
  // `github.io` count as separate domains, and the bare address without its port for the third.
  for (const origin of ['https://www.a.example', 'https://shop.github.io', 'https://10.0.0.1:8443']) {
    const { ask } = await watch(origin)
    expect(ask(url, body, headers)).toBe(false)
    // All else goes on, such as a sign-in that leads to another site.
    expect(ask(url.replace(/[?].*|(?<=example\/).*|[\da-f]{20,}\./, ''), 'token=4711')).toBe(true)
  }
})

test('agents read a password in no way that pages write it, and other texts as they are', async () => {
  const { passwords } = await watch('https://a.example')
  const long = 'Correct Horse Battery Staple'
  await passwords.add(long, 'https://a.example')
  // The cut text is `Correct Horse Batter`, while `annals` and `horses` only resemble a secret and
  // must stay.
  const text = `${password}, ${long.toUpperCase()}, ${long.slice(0, 20)}… of ANNA LEE, the annals of horses`
  expect(passwords.redact(text, ['Anna Lee'])).toBe(
    '[REDACTED], [REDACTED], [REDACTED]… of [REDACTED], the annals of horses',
  )
})

test('a stream, which may hold anything, leaves for no other site', async () => {
  const { mayLeave } = await watch('https://www.a.example')
  expect(mayLeave({ url: 'https://api.a.example/', headers: {} })).toBe(true)
  expect(mayLeave({ url: 'https://b.example/', headers: {} })).toBe(false)
})

test('a password reaches all hosts of each site where it was entered, and whoever follows it hears the rest', async () => {
  const { passwords, ask } = await watch('https://www.a.example')
  const heard: Omit<SentPassword, 'password'>[] = []
  passwords.onSent(({ site, outcome }) => heard.push({ site, outcome }))
  expect(ask('https://api.a.example:8443/', password)).toBe(true)
  expect(ask('https://b.example/', password)).toBe(false)
  await passwords.add(password, 'https://b.example')
  expect(ask('https://b.example/', password)).toBe(true)
  expect(ask('http://b.example/', password)).toBe(false)
  // Listeners get `c.example` rather than the full host, which would repeat the password in
  // hexadecimal.
  passwords.noteMessage(`wss://${Buffer.from(password).toString('hex')}.c.example/`)
  expect(heard).toEqual([
    { site: 'a.example', outcome: 'sent' },
    { site: 'b.example', outcome: 'stopped' },
    { site: 'b.example', outcome: 'sent' },
    { site: 'http://b.example', outcome: 'stopped' },
    { site: 'c.example', outcome: 'escaped' },
  ])
})

test('a password goes where the person wants once they have entered it themselves, until an agent does again', async () => {
  const { passwords, ask } = await watch('https://a.example')
  const isSent = () => ask('https://sign-in.example/', password)
  const type = (text: string) => {
    for (const key of text) passwords.followPerson(key, key)
  }
  // The wrong last character keeps the password incomplete until Backspace removes it from the
  // noted text.
  type(`ada${password.slice(0, -1)}x`)
  expect(isSent()).toBe(false)
  passwords.followPerson('Backspace')
  type(password.slice(-1))
  expect(isSent()).toBe(true)
  await passwords.add(password, 'https://a.example')
  // Any further key searches the noted text again, so without `add` clearing it, this `x` would
  // release the password once more.
  type('x')
  expect(isSent()).toBe(false)
  // Many programs copy the end of the line as well.
  passwords.followPerson('', `${password}\n`)
  expect(isSent()).toBe(true)
})
