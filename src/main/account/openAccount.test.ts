/*
 * Checks how an account opens, survives damage on disk and changes hands between people. The tests
 * work with real files in the folder of a test base, with an account service inside the process or
 * behind a local port, and in the last test with a replaced fetch. Several open the account
 * repeatedly on the same folder, so each opening has to be disposed of before files are damaged or
 * the next one begins.
 */
import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { openAccountService, serveAccounts } from '@loomdesk/account-service'
import type { ChannelName } from '@loomdesk/ipc'
import { authBaseUrl } from '@loomdesk/ipc/areas/auth'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { createMemorySecretStore, createSecretStore } from '../secrets/index.ts'
import { PermissionGate } from '../permissions/index.ts'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openAccount } from './index.ts'

let base: TestBase
let folder: string
beforeEach(() => {
  base = openTestBase()
  folder = base.dataDir
})

/** What an account needs besides its secrets. */
function standIns() {
  // Each call makes a new gate, so a role given in one opening cannot help the next one pass.
  const gate = new PermissionGate({ accessLog: { record: async () => {} }, resolveActorId: () => undefined })
  return { ...base, gate, openExternal: async () => {} }
}

/**
 * 36 characters repeated 100 times make 3600 bytes: more than SQLite's header of 100 bytes, yet
 * less than a page of 4096.
 */
const damage = 'longer than the header of a database'.repeat(100)

const open = () => openAccount({ ...standIns(), secrets: createMemorySecretStore() })

/** Starts the application's account, asks it over its channels, and closes it. */
async function run(calls: [channel: ChannelName, input?: object][]) {
  const needs = standIns()
  const account = await openAccount({ ...needs, secrets: createSecretStore(base) })
  // Whoever opens the workspace can begin a session at once.
  await needs.gate.requirePermission('project:launch')
  try {
    const invoke: (channel: ChannelName, input?: object) => unknown = connectWindow(account.channels)
    const answers: unknown[] = []
    // The calls are awaited one after another, so a later one sees the effect of those before it.
    for (const [channel, input] of calls) answers.push(await invoke(channel, input))
    return { answers, token: account.auth.sessionToken() }
  } finally {
    // Runs also when a call is refused, so the database is closed before the next opening.
    await account.dispose()
  }
}

test('the workspace opens without a question, always with the same account', async () => {
  const first = await run([['auth:status'], ['team:organizations']])
  expect(first.answers).toEqual([
    expect.objectContaining({ signedIn: true, unverified: false, local: true }),
    { ok: true, organizations: [expect.objectContaining({ personal: true, role: 'owner' })] },
  ])
  const organizationId = (first.answers[1] as { organizations: { id: string }[] }).organizations[0]?.id
  const same = [
    expect.objectContaining({ signedIn: true }),
    { ok: true, organizations: [expect.objectContaining({ id: organizationId })] },
  ]

  // The local session is made anew in memory at each start, so a ruined secrets file must change
  // nothing.
  writeFileSync(join(folder, 'secrets.json'), 'damaged')
  expect((await run([['auth:status'], ['team:organizations']])).answers).toEqual(same)
  writeFileSync(join(folder, 'account.db'), damage)
  const anew = await run([['auth:status'], ['team:organizations']])
  expect(anew.answers).toEqual(same)
  // `run` does not call `start`, which is what begins the copying. There is nothing to restore
  // from, and the damaged file is just set aside.
  const repair = { preservedPath: join(folder, 'account.db.corrupt-0'), restoredFrom: null }
  expect(anew.answers[0]).toMatchObject({ repair })
})

async function create({ auth }: Awaited<ReturnType<typeof open>>, title: string): Promise<void> {
  await auth.ask('POST', '/project', { organizationId: 'local', title, idea: '', repoPath: '/work' })
}

test('projects survive the damage of their database as they were when the application was closed', async () => {
  const first = await open()
  // Starts the copying of the database. Without it the damage below could not be undone.
  await first.start()
  await create(first, 'Kept')
  await first.dispose()

  // In the middle, where nothing looks when the database is opened.
  const file = openSync(join(folder, 'account.db'), 'r+')
  // Skips the first two pages. In a file of 40,960 bytes this overwrites pages 2 to 9, beginning
  // at offset 8192; as each write is shorter than a page, the file does not grow.
  for (let page = 2; page < statSync(join(folder, 'account.db')).size / 4096; page++) {
    writeSync(file, damage, page * 4096)
  }
  closeSync(file)
  const second = await open()
  const isThere = { data: { projects: [{ title: 'Kept' }] } }
  expect(await second.auth.ask('GET', '/project/list?organizationId=local')).toMatchObject(isThere)
  const { repair } = second.auth.status()
  // The copy must be less than a minute old. Without a restore date the parse gives NaN, and the
  // comparison fails.
  expect(Date.parse(repair?.restoredFrom ?? '')).toBeGreaterThan(Date.now() - 60_000)
  expect(existsSync(repair?.preservedPath ?? '')).toBe(true)
  await second.dispose()

  const third = await open()
  // The repair is reported by the start that made it. The next one finds a sound file and has
  // nothing to tell.
  expect(third.auth.status().repair).toBeUndefined()
  await third.dispose()

  // As a power failure can leave it. SQLite takes it for a new one.
  truncateSync(join(folder, 'account.db'))
  const fourth = await open()
  expect(await fourth.auth.ask('GET', '/project/list?organizationId=local')).toMatchObject(isThere)
  await fourth.dispose()
})

test('the profile can be changed, but nobody leaves an account without a way back', async () => {
  const profile = { name: 'Ana', lastName: 'Ruiz', country: 'ES' }
  await run([['auth:updateProfile', profile]])
  // A second opening reads the profile, which shows that it was stored and not merely kept in
  // memory.
  const { answers, token } = await run([['auth:status'], ['auth:socialProviders']])
  expect(answers).toEqual([expect.objectContaining({ user: expect.objectContaining(profile) }), { google: false }])
  await expect(run([['auth:signOut']])).rejects.toThrow('auth.baseUrl')
  await expect(run([['auth:deleteAccount', {}]])).rejects.toThrow('auth.baseUrl')

  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  for (const { parentPath, name } of files) {
    // Reading as latin1 turns each byte into one character, so the token can be searched for in
    // binary files such as the database, too.
    expect(readFileSync(join(parentPath, name), 'latin1')).not.toContain(token)
  }
})

test('with an address of a service people sign in there, and a new address waits for the next start', async () => {
  const outbox = join(folder, 'outbox')
  const publicUrl = 'https://accounts.example'
  const service = openAccountService({ file: join(folder, 'team.db'), publicUrl, outbox, log: base.log })
  // Port 0 lets the system choose a free one, which is why the origin is put together afterwards.
  const server = await serveAccounts(service, { port: 0 })
  const origin = `http://127.0.0.1:${server.port}`
  await base.config.set(authBaseUrl, `${origin}/`)
  // A busy machine may take longer for a password than people are made to wait.
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal)
  onTestFinished(() => limit.mockRestore())
  const account = await open()
  try {
    const { auth } = account
    // With an address set, nobody is signed in at first, and the application's own database is not
    // even created.
    expect([auth.status().signedIn, existsSync(join(folder, 'account.db'))]).toEqual([false, false])
    const [email, password] = ['ana@example.org', 'correct horse']
    await auth.signUp({ name: 'Ana', lastName: '', country: null, email, password })
    const mail = readFileSync(join(outbox, String(readdirSync(outbox)[0])), 'utf8')
    // The link in the mail names the public address, where no server listens in this test. Its
    // origin is swapped for the local one, and opening it confirms the email before the sign-in.
    await fetch(String(/https:\S+/.exec(mail)?.[0]).replace(publicUrl, origin))

    // Removes the setting while the account is open. The sign-in that follows must still reach the
    // outside service, because the address was read at the opening.
    await base.config.set(authBaseUrl, undefined)
    expect(await auth.signIn(email, password)).toMatchObject({ ok: true, status: { signedIn: true } })
    expect(auth.status().local).toBeUndefined()
    expect(await auth.listOrganizations()).toMatchObject({ ok: true, organizations: [{ role: 'owner' }] })
  } finally {
    await account.dispose()
    // The server closes after its client and before the service whose requests it passes on.
    await server.close()
    service.close()
  }
})

/** How the service answers a sign-in. */
function signIn(id: string): Response {
  // One id serves as user, email and token, so the replaced fetch can recognise the person in any
  // later request.
  const user = { id, email: id, createdAt: '2027-01-01T00:00:00Z', emailVerified: true }
  return Response.json({ user }, { headers: { 'set-auth-token': id } })
}

test('nobody works with the role of the account before, or waits for the service to sign out', async () => {
  // Holds back Eva's list of organizations until the test releases it.
  const slowListing = Promise.withResolvers<Response>()
  const organizations = [{ id: 'team', name: 'Team', slug: 'team', personal: false, role: 'owner' }]
  const answers: Record<string, () => Response | Promise<Response>> = {
    '/sign-in/email ana': () => signIn('ana'),
    '/sign-in/email eva': () => signIn('eva'),
    '/organization/mine ana': () => Response.json({ organizations }),
    '/organization/mine eva': () => slowListing.promise,
  }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const { pathname } = new URL(url)
    // The name is found in the body when signing in and in the authorization header afterwards;
    // `init` contains both.
    const person = /ana|eva/.exec(JSON.stringify(init))?.[0]
    // A request without an entry, such as `/sign-out ana`, stays unanswered for good. `signOut`
    // would hang here if it waited for the service.
    return answers[`${pathname} ${person}`]?.() ?? new Promise<Response>(() => {})
  })
  await base.config.set(authBaseUrl, 'https://accounts.example')
  const needs = standIns()
  const account = await openAccount({ ...needs, secrets: createMemorySecretStore() })
  onTestFinished(() => account.dispose())
  const heard: unknown[] = []
  base.onEvent(({ kind, payload }) => {
    if (kind === 'auth-status') heard.push(payload.user?.id ?? null)
  })

  await account.auth.signIn('ana', 'correct horse')
  await expect.poll(() => heard).toEqual(['ana'])
  await needs.gate.requirePermission('project:launch')
  await account.auth.signOut()
  await expect(needs.gate.requirePermission('project:launch')).rejects.toThrow('No tienes permiso')

  await account.auth.signIn('eva', 'correct horse')
  // Eva is signed in, but her list is still pending. Ana's role as owner must not count for her.
  await expect(needs.gate.requirePermission('project:launch')).rejects.toThrow('No tienes permiso')
  await account.auth.signOut()
  slowListing.resolve(Response.json({ organizations }))
  // One turn of the event loop lets the late list be processed, so that a wrong announcement would
  // be heard before the check.
  await setImmediate()
  // Ana's sign-in and the two sign-outs are heard. Eva's id is missing because her announcement
  // was still waiting for the list when her sign-out overtook it.
  expect(heard).toEqual(['ana', null, null])
})
