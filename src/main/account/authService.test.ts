/*
 * Tests the account sign-in as a whole, through the service that `createAuthService` builds.
 * `start` stands for one run of the application, with its fetch, secrets, clock and timer
 * replaced; two runs that share a secret store act like a restart. Tests call the public methods,
 * let a check come due by hand, and compare the published statuses, the stored record and the
 * delay until the next check. The first test talks to a real account service in its own folder,
 * while the others use prepared answers.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { openAccountService } from '@loomdesk/account-service'
import type { AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { createMemorySecretStore, type SecretStore } from '../secrets/index.ts'
import { createAuthService } from './authService.ts'
import type { Fetch } from './callAccountsService.ts'
import { AUTH_SESSION_SECRET_ID } from './sessionRecord.ts'

const email = 'ana@example.org'
const password = 'correct horse'
const person = { name: 'Ana', lastName: 'Ruiz', country: 'ES', email, password }

/**
 * Rejects with a TypeError, as fetch does when the network fails.
 */
const offline: Fetch = () => Promise.reject(new TypeError('fetch failed'))

const unasked: Fetch = () => expect.fail('A request was sent.')

/** One run of the application. Its clock and timer stand still until a test moves them. */
function start(fetch: Fetch, secrets: SecretStore, settings = {}, configuredUrl = 'https://accounts.example') {
  const heard: AuthSessionStatus[] = []
  const logged: unknown[] = []
  const log = (context: object, message: string) => void logged.push(context, message)
  const opened: string[] = []
  // One slot is enough, because the session clears its timer before it sets another. Undefined
  // means that no check is planned.
  let timer: { run: () => void; ms: number } | undefined
  const auth = createAuthService({
    fetch,
    config: openTestBase({ settings }).config,
    configuredUrl,
    secrets,
    broadcast: (status) => void heard.push(status),
    openExternal: async (url) => void opened.push(url),
    log: { info: log, warn: log, error: log },
    now: () => Date.parse('2027-01-01T12:00:00Z'),
    setTimer: (run, ms) => (timer = { run, ms }),
    clearTimer: () => (timer = undefined),
  })
  return {
    auth,
    heard,
    opened,
    // JSON.stringify turns an Error into an empty object. Writing out its stack lets the tests
    // find a token that slipped into a message.
    logged: () => JSON.stringify(logged, (_, value: unknown) => (value instanceof Error ? value.stack : value)),
    nextCheck: () => timer?.ms,
    /** Lets the time of the next check come, and answers the status that it publishes. */
    async check(): Promise<AuthSessionStatus | undefined> {
      // Counted before the timer runs, so that an earlier status cannot pass for the new one.
      // Without a timer nothing is published, and the poll below fails.
      const before = heard.length
      timer?.run()
      await expect.poll(() => heard.length, { interval: 1 }).toBeGreaterThan(before)
      return heard.at(-1)
    },
  }
}

/** A service that gives the same answer to everything. */
const answering = (status: number, body: unknown, headers = {}): Fetch => {
  // A string goes out unquoted, which makes answers possible that are not JSON. Each request gets
  // a new Response, since a body can be read only once.
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  return async () => new Response(text, { status, headers })
}

const user = { id: 'u1', email, createdAt: '2027-01-01T00:00:00Z', emailVerified: true }
/**
 * The fields in `more` come last and so replace the defaults. Without a `baseUrl`, the record
 * counts as belonging to whichever service is configured.
 */
const signedIn = (more: object = {}) =>
  createMemorySecretStore({
    [AUTH_SESSION_SECRET_ID]: JSON.stringify({
      token: 'secret-token',
      user,
      expiresAt: null,
      lastVerifiedAt: '',
      ...more,
    }),
  })

let folder: string
beforeEach(() => {
  folder = useFolder()
})

test('a person signs up, confirms, signs in, works offline and signs out', async () => {
  const outbox = join(folder, 'outbox')
  // Any error that the service logs fails this expectation, because its context is an object.
  const log = { info: () => {}, error: (context: object) => expect(context).toBeUndefined() }
  const publicUrl = 'https://accounts.example'
  const service = openAccountService({ file: join(folder, 'account.db'), publicUrl, outbox, log })
  // Hands requests straight to the service's handler, without a network or a port.
  const online: Fetch = (url, init) => service.handle(new Request(url, init))
  const secrets = createMemorySecretStore()

  const first = start(online, secrets, { language: 'es' })
  expect(await first.auth.signUp(person)).toEqual({ ok: true, email })
  expect(first.auth.status()).toMatchObject({ signedIn: false, user: null })
  expect(await first.auth.signIn(email, password)).toEqual({ ok: false, error: 'email_not_verified' })

  // Only the sign-up has sent mail so far, so the first file in the outbox holds the link to
  // confirm.
  const mail = readFileSync(join(outbox, String(readdirSync(outbox)[0])), 'utf8')
  const page = await service.handle(new Request(String(/https:\S+/.exec(mail)?.[0])))
  expect(await page.text()).toContain('Tu dirección está confirmada')

  expect(await first.auth.signIn(email, password)).toMatchObject({ ok: true, status: { signedIn: true } })
  // Signing in stores no end for the session. The first check fetches the one that the service
  // knows.
  expect(await first.check()).toMatchObject({ unverified: false, expiresAt: expect.stringContaining('2027') })
  expect(await first.auth.updateProfile({ name: 'Eva', lastName: '', country: null })).toMatchObject({ ok: true })
  first.auth.dispose()

  const second = start(offline, secrets)
  // The stored record alone is enough to be signed in. It turns unverified only when a check has
  // failed, as the next line shows.
  expect(second.auth.status()).toMatchObject({ signedIn: true, user: { name: 'Eva', email }, unverified: false })
  expect(await second.check()).toMatchObject({ signedIn: true, unverified: true })
  // Not awaited yet on purpose: the next line wants the timer gone while the sign-out is still
  // under way.
  const signedOut = second.auth.signOut()
  expect(second.nextCheck()).toBeUndefined()
  expect(await signedOut).toMatchObject({ signedIn: false, user: null })
  expect(secrets.get(AUTH_SESSION_SECRET_ID)).toBeNull()
  expect(() => second.auth.sessionToken()).toThrow('No account is signed in.')
  service.close()
})

const keeps = { signedIn: true, unverified: true }
const ends = { signedIn: false, unverified: false }
// Half a session has to fail rather than read as null, because null is the service's way of saying
// that there is no session. A 401 without a code counts as a refusal here, but 429 and 500 say
// nothing about the session.
test.each([
  { answer: 'nothing', fetch: offline, expected: keeps },
  { answer: 'a fault', fetch: answering(500, {}), expected: keeps },
  { answer: 'a limit', fetch: answering(429, {}), expected: keeps },
  { answer: "the sign-in page of a hotel's network", fetch: answering(200, '<html>'), expected: keeps },
  { answer: 'half a session', fetch: answering(200, { session: {}, user }), expected: keeps },
  { answer: 'no session', fetch: answering(200, null), expected: ends },
  { answer: 'a refusal', fetch: answering(401, {}), expected: ends },
])('only a clear word of the service ends a session: $answer', async ({ fetch, expected }) => {
  const secrets = signedIn()
  const run = start(fetch, secrets)
  expect(await run.check()).toMatchObject(expected)
  // A session that is kept still has its record and a planned check; one that has ended has
  // neither.
  expect(secrets.get(AUTH_SESSION_SECRET_ID) !== null).toBe(expected.signedIn)
  expect(run.nextCheck() !== undefined).toBe(expected.signedIn)
  expect(run.logged()).not.toContain('secret-token')
})

test('a clock that is wrong by months signs nobody out', async () => {
  // The clock of the run stands at January 2027, so this end seems seven months past. As the
  // service has just confirmed the session, it is stored without an end.
  const run = start(answering(200, { user, session: { expiresAt: '2026-06-01T00:00:00Z' } }), signedIn())
  expect(await run.check()).toMatchObject({ signedIn: true, unverified: false })
})

test('a service that stays away is asked ever more rarely', async () => {
  const run = start(offline, signedIn())
  const delays: (number | undefined)[] = []
  for (let check = 0; check < 10; check++) {
    await run.check()
    delays.push(run.nextCheck())
  }
  // The wait doubles from 30 seconds. The eighth would be 30,000 × 128 = 3,840,000 ms, so from
  // there on the limit of one hour holds.
  expect([delays[0], delays[1], delays[9]]).toEqual([30_000, 60_000, 3_600_000])
})

test('an answer that comes after signing out brings no session back', async () => {
  const slow = Promise.withResolvers<Response>()
  const secrets = signedIn()
  // Only the check's request hangs. Whatever else is sent fails as if offline, and signing out
  // must work all the same.
  const run = start((url) => (url.endsWith('/get-session') ? slow.promise : offline(url, {})), secrets)
  // The check publishes nothing while its answer is missing, so this promise is fulfilled by the
  // status of the sign-out.
  const checked = run.check()
  await run.auth.signOut()
  await checked
  const late = Response.json({ user, session: { expiresAt: '2028-01-01T00:00:00Z' } })
  slow.resolve(late)
  // A used body shows that the late answer has been read. The turn of the event loop after it
  // gives the check time to do damage before the result is compared.
  await expect.poll(() => late.bodyUsed, { interval: 1 }).toBe(true)
  await setImmediate()
  expect([secrets.get(AUTH_SESSION_SECRET_ID), run.heard.length]).toEqual([null, 1])
})

// Each of these leaves the person signed out but able to sign in again. The ended session is past
// by a day and a half on the clock of the run.
test.each([
  { fault: 'text that is no record', secrets: createMemorySecretStore({ [AUTH_SESSION_SECRET_ID]: 'secret-token' }) },
  { fault: 'a record without its person', secrets: signedIn({ user: null }) },
  { fault: 'a session that has ended', secrets: signedIn({ expiresAt: '2026-12-31T00:00:00Z' }) },
  { fault: 'a session with another service', secrets: signedIn({ baseUrl: 'https://other.example' }) },
  {
    fault: 'a keychain that stays locked',
    secrets: {
      ...createMemorySecretStore(),
      get() {
        throw new Error('The key cannot be reached.')
      },
    },
  },
])('nobody is locked out by $fault', async ({ secrets }) => {
  const kept = createMemorySecretStore()
  let isReplaced = false
  const run = start(answering(200, { user }, { 'set-auth-token': 'new' }), {
    // Reads meet the faulty record until something is stored, and the new store from then on, as
    // when a new sign-in replaces the record.
    get: (id) => (isReplaced ? kept : secrets).get(id),
    set(id, value) {
      isReplaced = true
      return kept.set(id, value)
    },
    delete: (id) => kept.delete(id),
  })
  expect(run.auth.status()).toMatchObject({ signedIn: false, user: null })
  expect(() => run.auth.sessionToken()).toThrow('No account is signed in.')
  // The error of a failed JSON.parse can quote the text it was given, which here is the token
  // itself.
  expect(run.logged()).not.toContain('secret-token')
  await run.auth.signIn(email, password)
  expect(run.auth.sessionToken()).toBe('new')
})

test('a slash or a blank at the end of the service’s address signs nobody out', () => {
  for (const configured of ['https://accounts.example/', ' https://accounts.example']) {
    const secrets = signedIn({ baseUrl: 'https://accounts.example' })
    // Reading the status sends no request, so the comparison of the two addresses alone decides.
    expect(start(unasked, secrets, {}, configured).auth.status().signedIn).toBe(true)
  }
})

// The sign-up takes a 401 without a code for a server error, since there is no session that could
// be invalid. The last code is the name of a method that every plain object inherits, and must not
// be found.
test.each([
  { status: 400, code: 'USER_ALREADY_EXISTS', error: 'email_taken' },
  { status: 400, code: 'PASSWORD_TOO_SHORT', error: 'weak_password' },
  { status: 429, code: undefined, error: 'too_many_requests' },
  { status: 401, code: undefined, error: 'server_error' },
  { status: 404, code: 'toString', error: 'server_error' },
])('a refused sign-up says why: $status $code', async ({ status, code, error }) => {
  const { auth } = start(answering(status, { code }), createMemorySecretStore())
  expect(await auth.signUp(person)).toEqual({ ok: false, error })
})

test('an account goes only with its password, and a session only begins with a token', async () => {
  const secrets = signedIn()
  // The code makes this 401 a wrong password and not an invalid session, so the person stays
  // signed in.
  const refused = start(answering(401, { code: 'INVALID_PASSWORD' }), secrets)
  expect(await refused.auth.deleteAccount('wrong')).toEqual({ ok: false, error: 'invalid_credentials' })
  expect(refused.auth.status().signedIn).toBe(true)

  // The token in the body must be ignored: a session takes its token from the header, and without
  // one the sign-in fails before anything is stored.
  const accepted = start(answering(200, { user, token: 'not from here' }), secrets)
  expect(await accepted.auth.deleteAccount(password)).toEqual({ ok: true })
  await expect(accepted.auth.signIn(email, password)).rejects.toThrow('la cabecera set-auth-token')
  expect(accepted.auth.status().signedIn).toBe(false)
})

// The first address cannot be parsed; the second can, but has the wrong scheme. Both make the
// sign-in reject instead of answering with a failure.
test.each([
  { baseUrl: 'accounts', message: 'auth.baseUrl no es una URL válida: accounts' },
  { baseUrl: 'ftp://a.b', message: 'auth.baseUrl debe ser una URL http(s): ftp://a.b' },
])('a wrong address of the service is an error, never another service: $baseUrl', async ({ baseUrl, message }) => {
  const { auth } = start(unasked, createMemorySecretStore(), {}, baseUrl)
  await expect(auth.signIn(email, password)).rejects.toThrow(message)
})

test('the sign-in with Google goes through the browser', async () => {
  const fetch = answering(200, { user }, { 'set-auth-token': 'new' })
  const signInWith = async (answer: string) => {
    const run = start(fetch, createMemorySecretStore())
    const result = run.auth.signInWithGoogle()
    await expect.poll(() => run.opened, { interval: 1 }).toHaveLength(1)
    // Plays the browser's part: takes the return address out of the opened page's address and
    // calls it with the outcome. It already has a query, hence the "&".
    const returnUrl = new URL(String(run.opened[0])).searchParams.get('callbackURL')
    await globalThis.fetch(`${returnUrl}&${answer}`)
    return [await result, run.auth.status().signedIn]
  }
  expect(await signInWith('code=once')).toEqual([expect.objectContaining({ ok: true }), true])
  expect(await signInWith('error=access_denied')).toEqual([{ ok: false, error: 'social_cancelled' }, false])
})

test('screens that ask together for the organizations cause one request', async () => {
  const mine = [{ id: 'o1', name: 'Personal', slug: 'p', personal: true, role: 'owner' }]
  let requests = 0
  let organizations: unknown[] = mine
  const secrets = signedIn()
  const run = start(async (_, { headers }) => {
    requests++
    expect(headers).toMatchObject({ authorization: expect.stringMatching(/^Bearer /) })
    return Response.json({ organizations })
  }, secrets)
  const answers = await Promise.all([run.auth.listOrganizations(), run.auth.listOrganizations()])
  // Two calls at once and one afterwards share a single request, so the answer is kept as well.
  expect([...answers, await run.auth.listOrganizations(), requests]).toEqual([
    ...Array.from({ length: 3 }, () => ({ ok: true, organizations: mine })),
    1,
  ])

  // Another account asks for its own, and half a record is no answer.
  organizations = [...mine, { id: 'o2' }]
  // Changes the account behind the service's back; the new token alone must make the kept answer
  // useless.
  await secrets.set(AUTH_SESSION_SECRET_ID, JSON.stringify({ token: 'other', user }))
  await expect(run.auth.listOrganizations()).rejects.toThrow('está incompleta')
  await expect(run.auth.listOrganizations()).rejects.toThrow('está incompleta')
  // One request for the first account and two for the other, because a failed answer is not kept.
  expect(requests).toBe(3)
})
