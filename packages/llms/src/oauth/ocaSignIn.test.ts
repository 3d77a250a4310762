/*
 * Runs OCA sign-ins from end to end against a stubbed identity service, then tries endpoint
 * discovery and the cache by themselves. The stubbed fetch plays the service and records token
 * requests, while the real fetch plays the browser that returns to the local callback server.
 * Tests steer the outcome through the shared nonce and answer. The nonce is not reset before each
 * test, so a test that needs a matching one empties it first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getProviderAuthHandler } from './authHandlers.ts'
import { BoundedTtlCache } from './boundedTtlCache.ts'
import { discoverTokenEndpoint, exchangeAuthorizationCode } from './ocaTokens.ts'
import { resolveConfig } from './ocaConfig.ts'

const handler = getProviderAuthHandler('oca')!
const realFetch = fetch

/**
 * Goes into the ID token. While it is empty, onAuth takes over the nonce of the sign-in address,
 * so the check passes; a value set beforehand stays and makes the check fail.
 */
let nonce = ''
/** What the identity service says of its tokens, besides what every test needs. */
let answer: object
let requests: { url: string; form: Record<string, string> }[]

const toToken = (claims: object) => `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`

beforeEach(() => {
  answer = {}
  requests = []
  vi.stubEnv('TARVO_OCA_INTERNAL_CLIENT_ID', 'inside')
  vi.stubEnv('TARVO_OCA_INTERNAL_IDCS_URL', 'https://inside.example/')
  vi.stubEnv('TARVO_OCA_EXTERNAL_CLIENT_ID', 'outside')
  vi.stubEnv('TARVO_OCA_EXTERNAL_IDCS_URL', 'https://outside.example')
  vi.stubGlobal('fetch', async (url: string, { body }: { body?: URLSearchParams } = {}) => {
    // Discovery finds nothing, so tokens are asked for at the usual path. Returning before the
    // push keeps these calls out of requests, and requests[0] is the code exchange.
    if (url.endsWith('/.well-known/openid-configuration')) return new Response('', { status: 404 })
    requests.push({ url, form: Object.fromEntries(body ?? []) })
    const idToken = toToken({ sub: 'ada', email: 'ada@example.com', nonce })
    // The test's own fields come last and win. One set to undefined vanishes in the JSON, which is
    // how a test leaves a token out.
    return Response.json({ access_token: 'a', refresh_token: 'r', id_token: idToken, expires_in: 60, ...answer })
  })
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/** The person says yes in the browser. */
function onAuth({ url }: { url: string }) {
  const { searchParams: query } = new URL(url)
  nonce ||= query.get('nonce') ?? ''
  // The global fetch is stubbed by now, but the callback server really listens, so the saved one
  // has to be used. Nothing waits for it here: the sign-in itself picks up the result.
  void realFetch(`${query.get('redirect_uri')}?code=c&state=${query.get('state')}`)
}

function signIn(mode?: string) {
  return handler.login({ settings: { provider: 'oca', oca: { mode } }, callbacks: { onAuth } })
}

test('people stay signed in where they have signed in', async () => {
  nonce = ''
  const credentials = await signIn('external')
  expect(credentials).toMatchObject({ accountId: 'ada', email: 'ada@example.com', metadata: { mode: 'external' } })
  // The external client and address show that the mode chosen at login reached the exchange. A
  // PKCE verifier has at least 43 characters.
  expect(requests[0]).toMatchObject({
    url: 'https://outside.example/oauth2/v1/token',
    form: { client_id: 'outside', code: 'c', code_verifier: expect.stringMatching(/^.{43,}$/) },
  })
  const manager = { saveProviderSettings: vi.fn<() => void>() }
  const settings = handler.saveCredentials({ manager, credentials })
  expect(settings).toMatchObject({ provider: 'oca', oca: { mode: 'external' }, auth: { refreshToken: 'r' } })
  expect(manager.saveProviderSettings).toHaveBeenCalledWith(settings, { tokenSource: 'oauth' })

  // The service sends no new refresh token this time, so the stored 'r' has to survive the
  // refresh.
  answer = { refresh_token: undefined }
  // An expiry of 0 lies long in the past, so the refresh really asks the service.
  const stored = { access: 'a', refresh: 'r', expires: 0 }
  expect(await handler.refresh({ settings, credentials: stored })).toMatchObject({ refresh: 'r' })
  expect(requests[1]).toMatchObject({ form: { client_id: 'outside', refresh_token: 'r' } })
})

test('an answer that is not for this sign-in is refused', async () => {
  // Not empty, so onAuth leaves it alone and the ID token carries a nonce that this sign-in never
  // made.
  nonce = 'of-another'
  await expect(signIn()).rejects.toThrow('OIDC nonce verification failed')
  nonce = ''
  answer = { id_token: undefined }
  await expect(signIn()).rejects.toThrow('No ID token received from OCA')
  const config = resolveConfig()
  const exchange = exchangeAuthorizationCode({ state: 'unknown', code: 'c', mode: 'internal', config })
  await expect(exchange).rejects.toThrow('No PKCE verifier found for this state')
})

test('tokens go to safe addresses only, and a sign-in names what is missing', async () => {
  vi.stubEnv('TARVO_OCA_INTERNAL_IDCS_URL', 'http://inside.example')
  await expect(signIn()).rejects.toThrow('Tokens go to https addresses only')
  // The address is still the http one from above, yet the error names the client ID, because that
  // is checked first.
  vi.stubEnv('TARVO_OCA_INTERNAL_CLIENT_ID', '')
  await expect(signIn()).rejects.toThrow('TARVO_OCA_INTERNAL_CLIENT_ID is not set')
  // Both attempts failed while the sign-in address was being built, before a token request went
  // out.
  expect(requests).toEqual([])
})

// One row for each source of the expiry: 60 seconds from the answer, then the exp claim of the
// access token (2,000,000,000 seconds, in milliseconds) because 0 does not count, then the assumed
// hour.
test.each([
  [{ expires_in: 60 }, 60_000],
  [{ expires_in: 0, access_token: toToken({ exp: 2_000_000_000 }) }, 2_000_000_000_000],
  [{ expires_in: undefined }, 3_600_000],
])('the key of an answer with %o ends in time', async (fields, end) => {
  nonce = ''
  answer = fields
  const now = Date.now()
  const { expires } = await signIn()
  // An end beyond the present is a point in time, as in the second row; a smaller one is a span
  // counted from now.
  const expected = end > now ? end : now + end
  expect(expires - expected).toBeGreaterThanOrEqual(0)
  expect(expires - expected).toBeLessThan(30_000)
})

test('a service that cannot say where its tokens are is soon asked again', async () => {
  const url = 'https://discovered.example'
  // Only the clock is faked, so that cache entries can age while real timers go on running.
  vi.useFakeTimers({ toFake: ['Date'] })
  expect(await discoverTokenEndpoint(url, 1_000)).toBe(`${url}/oauth2/v1/token`)
  vi.stubGlobal('fetch', async () => Response.json({ token_endpoint: `${url}/tokens` }))
  // The service would now name an endpoint, but the fallback is still remembered. The trailing
  // slash makes no difference to the cache key.
  expect(await discoverTokenEndpoint(`${url}/`, 1_000)).toBe(`${url}/oauth2/v1/token`)
  vi.advanceTimersByTime(60_000)
  expect(await discoverTokenEndpoint(url, 1_000)).toBe(`${url}/tokens`)
  vi.useRealTimers()
})

test('a full cache forgets what nobody has used for longest', () => {
  const cache = new BoundedTtlCache<number>({ ttlMs: 10, maxEntries: 2 })
  cache.set('a', 1, 0)
  cache.set('b', 2, 0)
  // This read makes 'b' the one unused for longest, so 'b' has to give way when 'c' arrives.
  cache.get('a', 1)
  cache.set('c', 3, 1, 1)
  expect(['a', 'b', 'c'].map((key) => cache.get(key, 1))).toEqual([1, undefined, 3])
  // 'c' was stored at 1 with a lifetime of its own of 1, so it is over at 2; 'a' has 10 from time
  // 0.
  expect(['a', 'c'].map((key) => cache.get(key, 2))).toEqual([1, undefined])
})
