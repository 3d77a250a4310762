/*
 * Plays the device code sign-in, the refresh and the code exchange of the Tarvo account service
 * against a stubbed fetch. Each test queues answers in the order in which the code will ask for
 * them, and every request is recorded with its decoded body. An empty queue stands for a lost
 * connection, so a test also fails when the code asks more often than planned, unless it treats
 * that as an outage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getProviderAuthHandler } from './authHandlers.ts'
import { exchangeTarvoAuthorizationCode } from './index.ts'

const handler = getProviderAuthHandler('tarvo')!

/** What the services answer, in turn. */
let answers: Response[]
let requests: { url: string; body: unknown }[]

beforeEach(() => {
  answers = []
  requests = []
  vi.stubEnv('TARVO_API_BASE_URL', 'https://accounts.example/')
  vi.stubEnv('TARVO_WORKOS_API_BASE_URL', 'https://workos.example')
  vi.stubEnv('TARVO_WORKOS_CLIENT_ID', 'client')
  vi.stubGlobal('fetch', async (url: string, { body }: { body: URLSearchParams | string }) => {
    // The account service is sent JSON text and WorkOS a form; both are recorded as plain objects
    // so that tests can compare them alike.
    requests.push({ url, body: typeof body === 'string' ? JSON.parse(body) : Object.fromEntries(body) })
    // A TypeError is what fetch itself rejects with when the network fails.
    return answers.shift() ?? Promise.reject(new TypeError('fetch failed'))
  })
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/**
 * The interval is in seconds, so polls are 1 ms apart and the tests need no fake timers.
 */
const DEVICE = { device_code: 'd', user_code: 'CODE', verification_uri: 'https://enter.example', interval: 0.001 }

/**
 * A good answer of the account service. Fields passed in replace whole entries of data, userInfo
 * included.
 */
const account = (fields = {}) =>
  Response.json({
    data: {
      accessToken: 'access',
      refreshToken: 'next',
      expiresAt: '2030-01-01T00:00:00Z',
      userInfo: { tarvoUserId: 'me' },
      ...fields,
    },
  })

const problem = (error: string) => Response.json({ error }, { status: 400 })

test('people sign in to their account service with a code', async () => {
  const tokens = Response.json({ access_token: 'w', refresh_token: 'x' })
  // In the order of the calls: the device code, one poll that comes too early, the poll that
  // brings the WorkOS tokens, and their registration with the account service.
  answers = [Response.json(DEVICE), problem('authorization_pending'), tokens, account()]
  const onAuth = vi.fn<() => void>()
  const credentials = await handler.login({ callbacks: { onAuth } })
  // The device answer has no address with the code in it, so the plain one is shown.
  expect(onAuth).toHaveBeenCalledWith({ url: 'https://enter.example', instructions: 'Sign in with the code CODE.' })
  expect(credentials).toMatchObject({ access: 'access', accountId: 'me', expires: Date.parse('2030-01-01') })
  // The WorkOS tokens are only handed on; the credentials above hold the tokens that the account
  // service gave in return.
  expect(requests.at(-1)).toEqual({
    url: 'https://accounts.example/api/v1/auth/register',
    body: { accessToken: 'w', refreshToken: 'x' },
  })

  const settings = handler.saveCredentials({ manager: { saveProviderSettings() {} }, credentials, save: false })
  // The blanks around the stored token have to be gone from the key.
  const key = handler.getApiKey({ ...settings, auth: { accessToken: ` ${settings.auth?.accessToken} ` } })
  expect(key).toBe(settings.auth?.accessToken)
  // Normalizing the stored form leads back to the bare token that the service issued.
  expect(handler.normalizeStoredAccessToken?.(key ?? '')).toBe('access')
})

// The first two are outcomes of the sign-in itself and carry its codes; an error that the polling
// does not know keeps the status and the service's own code.
test.each([
  [problem('access_denied'), { code: 'declined' }],
  [problem('expired_token'), { code: 'timed-out' }],
  [problem('invalid_client'), { message: 'Device authorization failed: 400', errorCode: 'invalid_client' }],
])('a sign-in that comes to nothing says why: %#', async (answer, expected) => {
  // The device code is granted each time, so it is the first poll that fails.
  answers = [Response.json(DEVICE), answer]
  await expect(handler.login({ callbacks: {} })).rejects.toMatchObject(expected)
})

test('a sign-in names what is missing', async () => {
  vi.stubEnv('TARVO_WORKOS_CLIENT_ID', '')
  await expect(handler.login({ callbacks: {} })).rejects.toThrow('TARVO_WORKOS_CLIENT_ID is not set')
})

test('an ended sign-in is told from an outage', async () => {
  // Still good for a minute, so a failed refresh need not end the sign-in.
  const credentials = { access: 'old', refresh: 'spent', expires: Date.now() + 60_000 }
  // No answer is queued, so the request fails as in an outage and the very same object comes back.
  expect(await handler.refresh({ credentials })).toBe(credentials)
  // Without a new refresh token in the answer, the old one stays in use.
  answers = [account({ refreshToken: null, userInfo: null })]
  const settings = { provider: 'tarvo', baseUrl: 'https://own.example/api/v1' }
  expect(await handler.refresh({ settings, credentials })).toMatchObject({ access: 'access', refresh: 'spent' })
  // The stored address already ends in /api/v1, and that part must not appear twice.
  expect(requests.at(-1)?.url).toBe('https://own.example/api/v1/auth/refresh')
  answers = [Response.json({ message: 'The session has expired' }, { status: 401 })]
  // A 401 means that the service itself has ended the session, so nothing is left to use.
  expect(await handler.refresh({ credentials })).toBeUndefined()
})

test('a program with a page of its own gets tokens for the code', async () => {
  // The second answer is a success without tokens, which must not pass for credentials.
  answers = [account(), Response.json({ data: {} })]
  const options = { apiBaseUrl: 'http://localhost:1', provider: 'github' }
  // A function, because it runs twice and each run takes the next answer.
  const exchange = () => exchangeTarvoAuthorizationCode('c', 'http://localhost/back', options)
  expect(await exchange()).toMatchObject({ metadata: { provider: 'github' } })
  expect(requests[0]?.body).toMatchObject({ grant_type: 'authorization_code', code: 'c', provider: 'github' })
  await expect(exchange()).rejects.toThrow('Invalid token exchange response')
})
