/*
 * Checks how the session of a call gets into outgoing HTTP requests, as a JSON field or as a
 * header. The `send` helper wraps a recording fetch, passes one call through it and returns the
 * body and header that arrived, so nothing reaches the network. The last test compares the
 * returned functions themselves.
 */
import { expect, test } from 'vitest'
import { testCall } from '../request/testCall.fixture.ts'
import { wrapFetchForStickySession } from './index.ts'

type Sent = { body: unknown; header: string | null }

const url = 'https://api.invalid/chat'
const form = new FormData()

// The bytes are a view that starts after the `x`, so decoding its whole buffer would give text
// that is no JSON object and stays unchanged.
test.each([
  ['a text', { body: '{"a":1}' }, '{"a":1,"session":"s1"}'],
  ['bytes', { body: new TextEncoder().encode('x{"a":1}').subarray(1) }, '{"a":1,"session":"s1"}'],
  ['a field that holds no text', { body: '{"session":5}' }, '{"session":"s1"}'],
  ['a field that is taken', { body: '{"session":"own"}' }, '{"session":"own"}'],
  ['a list', { body: '[1]' }, '[1]'],
  ['broken JSON', { body: '{"a"' }, '{"a"'],
  ['a form', { body: form }, form],
  ['no body', { body: null }, null],
])('the session joins the JSON body: %s', async (_name, init, expected) => {
  expect((await send('json-body', url, { method: 'POST', ...init })).body).toEqual(expected)
})

test('the session joins the body of a request object, which its owner can still read', async () => {
  const request = new Request(url, { method: 'POST', body: '{"a":1}', headers: { 'x-own': '1' } })
  const sent = await send('json-body', request)
  expect(sent.body).toBe('{"a":1,"session":"s1"}')
  expect(await request.text()).toBe('{"a":1}')
})

test('the session becomes a header unless there is one', async () => {
  expect((await send('header', new Request(url, { headers: { session: ' ' } }))).header).toBe('s1')
  expect((await send('header', url, { headers: { Session: 'own' } })).header).toBe('own')
})

test('requests without a session go out as they are', () => {
  const stickySession = { metadataKey: 'sessionId', transport: 'header', field: 'session' } as const
  for (const call of [
    testCall({ metadata: { sessionId: 's1' } }),
    testCall({ provider: { metadata: { stickySession } }, metadata: { sessionId: '  ' } }),
    testCall({ provider: { metadata: { stickySession } } }),
  ]) {
    // Without a setting, or with a blank or absent session id, the very same function must come
    // back, not a wrapper.
    expect(wrapFetchForStickySession(fetch, ...call)).toBe(fetch)
    expect(wrapFetchForStickySession(undefined, ...call)).toBeUndefined()
  }
})

async function send(transport: 'json-body' | 'header', input: string | Request, init?: RequestInit): Promise<Sent> {
  const metadata = { stickySession: { metadataKey: 'sessionId', transport, field: 'session' } }
  // The spaces around the id show that it is trimmed, as the tests expect a plain `s1`.
  const call = testCall({ provider: { metadata }, metadata: { sessionId: ' s1 ' } })
  let sent: Sent | undefined
  const baseFetch: typeof fetch = async (input, init) => {
    // A body in `init` takes precedence over that of the request object, as in fetch itself.
    const body = input instanceof Request && init?.body === undefined ? await input.text() : init?.body
    sent = { body, header: new Headers(init?.headers).get('session') }
    return new Response()
  }
  await wrapFetchForStickySession(baseFetch, ...call)?.(input, init)
  return sent ?? { body: undefined, header: null }
}
