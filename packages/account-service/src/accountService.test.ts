/*
 * Drives the whole account service through its public functions, against a real database file and
 * outbox folder that are new for each test. Requests go straight to the service's handler, and one
 * test at the end sends them over HTTP. The tests share a clock that they move by hand, which lets
 * weeks pass at once. Links are taken from the newest mail in the outbox, so the clock has to
 * advance between two mails whose order matters.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { type AccountServer, type AccountService, openAccountService, serveAccounts } from './index.ts'
import { Passwords } from './passwords.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const password = 'correct horse'

let folder: string
let now: number
let service: AccountService
const log = {
  info: vi.fn<(context: object, message: string) => void>(),
  // Throws what the service logs as an error, so that an unexpected fault surfaces in the test
  // with its cause.
  error({ err }: { err?: unknown }): never {
    throw err
  },
}

const open = () =>
  openAccountService({
    file: join(folder, 'account.db'),
    publicUrl: 'https://accounts.example',
    outbox: join(folder, 'outbox'),
    log,
    // Reads the variable at each call, so a test moves the time of the open service by assigning
    // to it.
    now: () => now,
    // The real cost would take most of the time here.
    passwords: new Passwords(2 ** 4),
  })

// The folder and the clock must be set before the service opens, because opening it uses the
// folder for its database.
beforeEach(() => {
  folder = useFolder()
  now = Date.parse('2027-01-01T12:00:00Z')
  service = open()
})

afterEach(() => service.close())

/**
 * A body decides the method: without one this is a GET. A POST that has nothing to say therefore
 * passes an empty object, as the sign-out does.
 */
async function call(path: string, body?: object, token?: string) {
  const response = await service.handle(
    new Request(new URL(path, 'https://accounts.example'), {
      method: body ? 'POST' : 'GET',
      headers: { ...(token && { authorization: `Bearer ${token}` }), 'accept-language': 'es' },
      ...(body && { body: JSON.stringify(body) }),
    }),
  )
  const data = (await response.json()) as Record<string, unknown> | null
  // A missing header gives null, which is turned into undefined so that a result without a token
  // can be matched as such.
  return { status: response.status, data, token: response.headers.get('set-auth-token') ?? undefined }
}

const signUp = (email: string) =>
  call('/sign-up/email', {
    name: 'Ana',
    lastName: 'Ruiz',
    country: 'ES',
    email,
    password,
    callbackURL: 'https://evil.example/steal',
  })
const signIn = (email: string, with_ = password) => call('/sign-in/email', { email, password: with_ })

/**
 * File names begin with the time of the mail, so the last name in order is the newest. Two mails
 * of the same millisecond are ordered by their random part, that is, by chance.
 */
function newestMail(): string {
  const [file] = readdirSync(join(folder, 'outbox')).toSorted().toReversed()
  return readFileSync(join(folder, 'outbox', String(file)), 'utf8')
}
const newestLink = () => /https:\S+/.exec(newestMail())?.[0] ?? ''

/**
 * With a form this is a POST of its encoded fields, without one a GET, as when a person follows
 * the link.
 */
async function openPage(url: string, form?: Record<string, string>) {
  const response = await service.handle(
    new Request(url, form && { method: 'POST', body: new URLSearchParams(form).toString() }),
  )
  return { status: response.status, html: await response.text() }
}

/**
 * Answers the token of a signed-in person with a confirmed address. Run it for one person after
 * the other, since it opens whatever link is newest. The added second makes the next mail sort
 * after this one.
 */
async function register(email: string): Promise<string> {
  await signUp(email)
  await openPage(newestLink())
  now += 1000
  return (await signIn(email)).token as string
}

test('a person signs up, confirms the address from the mail and signs in', async () => {
  expect(await signUp(' Ana@Example.org ')).toMatchObject({ status: 200, token: undefined })
  expect(await signIn('ana@example.org')).toMatchObject({ status: 403, data: { code: 'EMAIL_NOT_VERIFIED' } })

  // The link leads to the service's own page, whatever address the request named.
  expect(newestMail()).toContain('To: ana@example.org\r\n')
  // The Spanish path comes from the accept-language header that every call here sends.
  expect(newestLink()).toMatch(/^https:\/\/accounts\.example\/es\/cuenta-verificada\?token=/)
  // Mail programs open links before people do.
  expect([await openPage(newestLink()), await openPage(newestLink())]).toEqual([
    { status: 200, html: expect.stringContaining('Tu dirección está confirmada') },
    { status: 200, html: expect.stringContaining('Tu dirección está confirmada') },
  ])

  const { token, data } = await signIn('ana@example.org')
  const user = { name: 'Ana', lastName: 'Ruiz', country: 'ES', email: 'ana@example.org', emailVerified: true }
  expect(data).toMatchObject({ user })
  expect((await call('/get-session', undefined, token)).data).toMatchObject({ user })
  expect((await call('/organization/mine', undefined, token)).data).toMatchObject({
    organizations: [{ personal: true, role: 'owner' }],
  })
  // Neither the log nor the database holds what opens the account.
  const written =
    JSON.stringify(log.info.mock.calls) +
    ['account.db', 'account.db-wal'].map((name) => readFileSync(join(folder, name), 'latin1')).join('')
  // Read as latin1, each byte of the files becomes one character, so plain text is found even
  // between binary data.
  for (const secret of [password, String(token), newestLink().split('token=')[1]]) expect(written).not.toContain(secret)
})

// Follows one reset link through its life: opening the form and sending a weak password leave it
// valid, and the first good password uses it up.
test('a forgotten password is replaced once, and ends the sessions of whoever knew it', async () => {
  const token = await register('ana@example.org')
  // An address without an account gets the same status as a known one.
  expect(await call('/request-password-reset', { email: 'nobody@example.org' })).toMatchObject({ status: 200 })
  await call('/request-password-reset', { email: 'ana@example.org', redirectTo: 'https://evil.example' })
  const link = newestLink()
  expect((await openPage(link)).html).toContain('<form method="post">')
  expect(await openPage(link, { password: 'short' })).toMatchObject({ status: 400 })
  expect(await openPage(link, { password: 'another one' })).toMatchObject({ status: 200 })
  // The password is long enough this time. It is refused because setting the new one deleted the
  // account's links.
  expect(await openPage(link, { password: 'of a thief' })).toMatchObject({ status: 400 })

  expect((await call('/get-session', undefined, token)).data).toBeNull()
  expect(await signIn('ana@example.org')).toMatchObject({ status: 401, data: { code: 'INVALID_EMAIL_OR_PASSWORD' } })
  expect(await signIn('ana@example.org', 'another one')).toMatchObject({ status: 200 })
})

test('links and sessions end: by time, by signing out, with the account', async () => {
  await signUp('late@example.org')
  // A confirmation link lasts seven days, so after eight it is refused.
  now += 8 * DAY_MS
  expect(await openPage(newestLink())).toMatchObject({ status: 400 })

  // Three sessions of one account, opened at the same time: one will be used, one left alone and
  // one signed out.
  const [used, idle, closed] = [
    await register('ana@example.org'),
    (await signIn('ana@example.org')).token,
    (await signIn('ana@example.org')).token,
  ]
  await call('/sign-out', {}, closed)
  now += 20 * DAY_MS
  // This lookup is also what prolongs the session. It would have ended on day 30, and being used
  // on day 20 moves its end to day 50.
  expect((await call('/get-session', undefined, used)).data).not.toBeNull()
  now += 20 * DAY_MS
  // Now it is day 40. The used session lasts until day 50, the idle one ended on day 30, and the
  // closed one was deleted by the sign-out.
  const sessions = await Promise.all([used, idle, closed].map((token) => call('/get-session', undefined, token)))
  expect(sessions.map(({ data }) => data !== null)).toEqual([true, false, false])

  expect((await call('/delete-user', {}, used)).data).toEqual({ code: 'PASSWORD_REQUIRED' })
  expect((await call('/delete-user', { password: 'wrong' }, used)).data).toEqual({ code: 'INVALID_PASSWORD' })
  expect((await call('/delete-user', { password }, used)).status).toBe(200)
  // The token has not run out, but its account is gone.
  expect((await call('/organization/mine', undefined, used)).status).toBe(401)
  // Deleting the account frees its address for a new sign-up.
  expect((await signUp('ana@example.org')).status).toBe(200)
})

test('whoever deletes an account takes no organization of others with it', async () => {
  const [ana, eva] = [await register('ana@example.org'), await register('eva@example.org')]
  const listMine = async (token: string) => (await call('/organization/mine', undefined, token)).data
  const before = await listMine(ana)
  // Nothing in the service's routes adds members here, so the test writes them through a
  // connection of its own. The statement pairs both organizations with both accounts, which makes
  // each person a member of the other's.
  const db = loadSqliteDb(join(folder, 'account.db'))
  db.exec(
    "INSERT OR IGNORE INTO members SELECT organizations.id, accounts.id, 'member', '' FROM organizations, accounts",
  )
  db.close()
  expect((await call('/delete-user', { password }, eva)).status).toBe(200)
  // Ana's own organization survives although Eva was a member of it, and Eva's is gone from Ana's
  // list.
  expect(await listMine(ana)).toEqual(before)
})

test('a password cannot be guessed by trying on and on', async () => {
  await register('ana@example.org')
  // The second time somebody sets the clock right.
  for (const change of [DAY_MS, -DAY_MS]) {
    // Sent together, the guesses still count one by one: ten are checked and answered 401, the
    // eleventh gets 429.
    const guesses = await Promise.all(Array.from({ length: 11 }, () => signIn('ana@example.org', 'guess')))
    expect(guesses.map(({ status }) => status)).toEqual([...Array.from({ length: 10 }, () => 401), 429])
    // Even the right password is refused now, because the count is checked before the password.
    expect((await signIn('ana@example.org')).status).toBe(429)
    // A day in either direction is further than ten minutes from the start of the period, so a new
    // one begins. The sign-in that follows clears the count for the next round.
    now += change
    expect((await signIn('ana@example.org')).status).toBe(200)
  }
})

// Each case changes one thing in a sign-up that would otherwise succeed. A case without a code
// expects a 404.
test.each([
  {
    fault: 'a taken address',
    path: '/sign-up/email',
    change: { email: 'ana@example.org' },
    code: 'USER_ALREADY_EXISTS',
  },
  { fault: 'no address', path: '/sign-up/email', change: { email: 'ana' }, code: 'INVALID_EMAIL' },
  {
    fault: 'an address with more lines',
    path: '/sign-up/email',
    change: { email: 'a@b.c\nBcc: d@e.f' },
    code: 'INVALID_EMAIL',
  },
  { fault: 'a short password', path: '/sign-up/email', change: { password: '1234567' }, code: 'PASSWORD_TOO_SHORT' },
  { fault: 'a missing field', path: '/sign-up/email', change: { name: undefined }, code: 'INVALID_REQUEST' },
  { fault: 'a route that comes later', path: '/organization/invite', change: {}, code: undefined },
])('$fault is refused by its code', async ({ path, change, code }) => {
  if (code === 'USER_ALREADY_EXISTS') await signUp('ana@example.org')
  // The empty last name and the unknown country are no faults. A field set to undefined is dropped
  // by JSON.stringify and so is missing from the body.
  const body = { name: 'Eva', lastName: '', country: 'ZZ', email: 'eva@example.org', password, ...change }
  const { status, data } = await call(path, body)
  expect([status, data?.code]).toEqual([code ? 400 : 404, code])
})

test('the local account is the same at every start, in a new file too', async () => {
  const first = service.openLocalSession()
  await call('/update-user', { name: 'Ana', lastName: '', country: 'ZZ' }, first.token)
  service.close()
  service = open()
  const second = service.openLocalSession()
  // The country is still null, because "ZZ" is not a known code. Only the name differs.
  expect(second.user).toEqual({ ...first.user, name: 'Ana' })
  // The digest of a local session is held in memory alone, so the token does not outlive the
  // service that opened it.
  expect((await call('/get-session', undefined, first.token)).data).toBeNull()
  const mine = await call('/organization/mine', undefined, second.token)
  expect(mine.data).toMatchObject({ organizations: [{ id: first.user.id, role: 'owner' }] })
  // Without a password there is no other way in.
  expect((await signIn(first.user.email, '')).status).toBe(401)

  service.close()
  // The service is closed before its file is removed. The account is then made anew, but with its
  // fixed id.
  rmSync(join(folder, 'account.db'))
  service = open()
  expect(service.openLocalSession().user.id).toBe(first.user.id)
})

test('the same service answers over HTTP', async () => {
  // Port 0 lets the system choose a free port, which the server then reports.
  const server: AccountServer = await serveAccounts(service, { port: 0 })
  try {
    const url = `http://127.0.0.1:${server.port}`
    const { token } = service.openLocalSession()
    const session = await fetch(`${url}/get-session`, { headers: { authorization: `Bearer ${token}` } })
    expect(await session.json()).toMatchObject({ user: { id: 'local' } })
    // The JSON breaks off in the middle, and the answer is a refusal rather than a server fault.
    const refused = await fetch(`${url}/sign-up/email`, { method: 'POST', body: '{"email":' })
    expect([refused.status, await refused.json()]).toEqual([400, { code: 'INVALID_REQUEST' }])
    const tooLong = await fetch(`${url}/sign-up/email`, { method: 'POST', body: 'x'.repeat(2_000_000) }).catch(
      () => null,
    )
    // The server may answer 413 or drop the connection while the body is still being sent. In the
    // second case fetch fails, which counts as refused too.
    expect(tooLong?.status ?? 413).toBe(413)
  } finally {
    await server.close()
  }
})
