/*
 * Runs the token manager against an identity service started for the tests and a real settings
 * file, so refreshes, locks and stored tokens can be observed from outside. A test stores a
 * sign-in with a chosen remaining lifetime, asks for the key, and then compares the answer with
 * the file and with the service's list of spent tokens, which grows by one per refresh. The
 * service is shared by all tests and reset before each; its beforeAnswer hook lets a test act
 * while a refresh is under way.
 */
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { type IdentityService, startIdentityService } from '../../../../test/support/identityService.ts'
import { killAfter } from '../../../../test/support/killAfter.ts'
import { OAuthReauthRequiredError } from '../oauth/index.ts'
import { ProviderSettingsManager, RuntimeOAuthTokenManager } from './index.ts'

const providerId = 'openai-codex'

let service: IdentityService
let folder: string
let filePath: string

beforeAll(async () => {
  service = await startIdentityService()
  // Set in the environment rather than passed along, because the child processes of askFromProgram
  // inherit it and so refresh at the same service.
  process.env.LOOMDESK_OPENAI_AUTH_URL = service.url
})

afterAll(async () => {
  delete process.env.LOOMDESK_OPENAI_AUTH_URL
  await service.close()
})

beforeEach(() => {
  folder = useFolder()
  filePath = join(folder, 'providers.json')
  // The service outlives the single test. An outage, spent tokens or a hook left behind would
  // otherwise reach the next one.
  Object.assign(service, { isDown: false, spentTokens: [], beforeAnswer: undefined })
})

/** Stores a sign-in whose key ends in so many minutes. */
function signIn(minutes: number, accountId = 'account-1') {
  service.person = { accountId, email: `${accountId}@example.com` }
  const tokens = service.signIn()
  const settings = new ProviderSettingsManager({ filePath })
  // The service is not told of the minutes; only the stored expiresAt makes a key look old. With 0
  // it ends at this moment, with 60 it has an hour left.
  settings.saveProviderSettings({
    provider: providerId,
    auth: {
      accessToken: tokens.access_token,
      refreshToken: tokens.refresh_token,
      accountId,
      expiresAt: Date.now() + minutes * 60_000,
    },
  })
  return tokens.access_token
}

function openManager(capture = vi.fn<() => void>()) {
  const providerSettingsManager = new ProviderSettingsManager({ filePath })
  return new RuntimeOAuthTokenManager({ providerSettingsManager, telemetry: { capture } })
}

/**
 * The default is evaluated for each call, so an ask without a manager gets a new one. Pass one in
 * to let several asks share it.
 */
const ask = (request = {}, manager = openManager()) => manager.resolveProviderApiKey({ providerId, ...request })

/** Another program with ten sessions, each of which asks for the key. */
async function askFromProgram(): Promise<string[]> {
  // JSON.stringify turns the address and the path into quoted literals, so backslashes or quotes
  // in them survive. Each session builds both managers itself and has only the file in common with
  // the others.
  const program = `
    const { ProviderSettingsManager, RuntimeOAuthTokenManager } = await import(${JSON.stringify(new URL('index.ts', import.meta.url).href)})
    const answers = await Promise.all(Array.from({ length: 10 }, () => {
      const providerSettingsManager = new ProviderSettingsManager({ filePath: ${JSON.stringify(filePath)} })
      return new RuntimeOAuthTokenManager({ providerSettingsManager }).resolveProviderApiKey({ providerId: 'openai-codex' })
    }))
    console.log(JSON.stringify(answers.map(({ apiKey }) => apiKey)))`
  // The input type allows import and top-level await in the -e text. A program that exits with an
  // error rejects here and fails the test.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', program])
  return JSON.parse(stdout) as string[]
}

test('two programs with ten sessions each refresh once, and stay signed in', async () => {
  signIn(0)
  for (const day of [1, 2]) {
    const keys = (await Promise.all([askFromProgram(), askFromProgram()])).flat()
    expect(keys).toHaveLength(20)
    expect(new Set(keys).size).toBe(1)
    expect(service.acceptsKey(keys[0] ?? '')).toBe(true)
    // Twenty asks spend one token per round: one in total after the first, two after the second.
    expect(service.spentTokens).toHaveLength(day)

    const manager = new ProviderSettingsManager({ filePath })
    const settings = manager.getProviderSettings(providerId)
    // Saving replaces the settings, so the stored tokens are spread in first and only their end
    // moves to now. That forces the next round to refresh with the token that this round has
    // stored.
    manager.saveProviderSettings({ provider: providerId, auth: { ...settings?.auth, expiresAt: Date.now() } })
  }
})

test('whoever is killed during a refresh is signed in, or told to sign in again', async () => {
  const outcomes = new Set<string>()
  // Each round allows one step more than the last, from 0 on, until a refresh gets through without
  // being killed.
  for (let steps = 0, wasKilled = true; wasKilled; steps++) {
    // Every round needs its own sign-in, since the killed refresh before it may have spent the
    // token.
    signIn(0)
    const manager = openManager()
    wasKilled = await killAfter(steps, folder, () => ask({}, manager))
    // Asks with a new manager, as a restarted program would. An unexpected error becomes its own
    // text and so shows up in the comparison below.
    const outcome = await ask().then(
      (key) => (service.acceptsKey(key?.apiKey ?? '') ? 'signed in' : 'a dead key'),
      (error: unknown) => (error instanceof OAuthReauthRequiredError ? 'told' : String(error)),
    )
    outcomes.add(outcome)
  }
  // Both outcomes have to occur, and no other. If the kills missed the critical moments, one of
  // the two would be absent.
  expect([...outcomes].toSorted()).toEqual(['signed in', 'told'])
})

test('what could not be stored is stored by the next attempt', async () => {
  signIn(0)
  const providerSettingsManager = new ProviderSettingsManager({ filePath })
  const manager = new RuntimeOAuthTokenManager({ providerSettingsManager })
  const save = vi.spyOn(providerSettingsManager, 'saveProviderSettingsLocked')
  // Only the first call fails; later ones reach the real method. The token is already spent by
  // then, so the new ones must not get lost.
  save.mockImplementationOnce(() => {
    throw new Error('The disk is full.')
  })
  await expect(ask({}, manager)).rejects.toThrow('The disk is full.')
  const key = await ask({}, manager)
  expect(service.acceptsKey(key?.apiKey ?? '')).toBe(true)
  // The second attempt has stored the tokens of the first instead of spending another one. The new
  // manager below then finds them in the file.
  expect(service.spentTokens).toHaveLength(1)
  expect(await ask()).toEqual({ ...key, refreshed: false })
})

test('nobody is signed out by an outage', async () => {
  const key = signIn(2)
  service.isDown = true
  expect(await ask()).toMatchObject({ apiKey: key, refreshed: false })
  // A key with two minutes left still serves during the outage, but not for a caller who reports
  // it as refused. Then the failure has to surface.
  await expect(ask({ refusedKey: key })).rejects.toThrow('Failed to refresh')
  signIn(0)
  await expect(ask()).rejects.toThrow('Failed to refresh')
  service.isDown = false
  // The failed attempts have left the sign-in in place, so it refreshes as soon as the service is
  // back.
  expect(await ask()).toMatchObject({ accountId: 'account-1', refreshed: true })
})

test('who signs in anew or signs out during a refresh is not brought back', async () => {
  signIn(0, 'old')
  let newKey = ''
  // The new sign-in lands in the file while the old token is being exchanged. The stored refresh
  // token then differs from the spent one, so the store refuses the result and the new key is
  // answered.
  service.beforeAnswer = () => (newKey = signIn(60, 'new'))
  expect(await ask()).toEqual({ apiKey: newKey, accountId: 'new', refreshed: false })
  expect(await ask({ accountId: 'old' })).toBeUndefined()

  signIn(0)
  // Saving without auth is the sign-out here. The refresh finds no matching token to replace and
  // must not write its own.
  service.beforeAnswer = () => new ProviderSettingsManager({ filePath }).saveProviderSettings({ provider: providerId })
  expect(await ask()).toBeUndefined()
})

test('a refused key is replaced once, for all who have had it', async () => {
  // The key has an hour left, so nothing but the refusal can cause a refresh.
  const refusedKey = signIn(60)
  const manager = openManager()
  // Two asks share a manager and the third has its own, which covers agreement within one manager
  // as well as through the file.
  const answers = await Promise.all([ask({ refusedKey }, manager), ask({ refusedKey }, manager), ask({ refusedKey })])
  expect(new Set(answers.map((answer) => answer?.apiKey)).size).toBe(1)
  expect(answers[0]?.apiKey).not.toBe(refusedKey)
  expect(service.spentTokens).toHaveLength(1)
  // Whoever reports the old key late gets the stored one, which already differs, without another
  // refresh.
  expect(await ask({ refusedKey })).toMatchObject({ apiKey: answers[0]?.apiKey, refreshed: false })
})

test('an ended sign-in is told, and stays stored', async () => {
  signIn(0)
  service.endSignIns()
  const capture = vi.fn<() => void>()
  await expect(ask({}, openManager(capture))).rejects.toThrow(OAuthReauthRequiredError)
  expect(capture).toHaveBeenCalledWith({
    event: 'auth.logged_out',
    properties: { provider: providerId, reason: 'invalid_grant' },
  })
  expect(new ProviderSettingsManager({ filePath }).getProviderSettings(providerId)?.auth?.refreshToken).toBeTruthy()
})

test('a refresh keeps what else is stored, and leaves tokens nowhere else', async () => {
  signIn(0)
  const manager = new ProviderSettingsManager({ filePath })
  const { auth } = manager.getProviderSettings(providerId) ?? {}
  manager.saveProviderSettings({ provider: providerId, model: 'm', auth: { ...auth, apiKey: 'kept' } })
  // Saved last, so this becomes the last used provider. The refresh below must not change that.
  manager.saveProviderSettings({ provider: 'deepseek', apiKey: 'plain' })
  let filesMeanwhile: string[] = []
  service.beforeAnswer = () => {
    // Reads whatever lies beside the settings file in the middle of the refresh, subfolders
    // included.
    filesMeanwhile = readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((file) => file.isFile() && file.name !== 'providers.json')
      .map((file) => readFileSync(join(file.parentPath, file.name), 'utf8'))
  }
  const key = await ask()
  expect(manager.getProviderSettings(providerId)).toMatchObject({
    model: 'm',
    auth: { accessToken: key?.apiKey, apiKey: 'kept' },
  })
  expect(manager.read()).toMatchObject({
    lastUsedProvider: 'deepseek',
    providers: { [providerId]: { tokenSource: 'oauth' }, deepseek: { tokenSource: 'manual' } },
  })
  expect(filesMeanwhile.join()).not.toContain(auth?.refreshToken)
  // Shows that the hook ran and found a file to look into. With an empty list the check above
  // would pass for nothing.
  expect(filesMeanwhile).toHaveLength(1)
  expect(readdirSync(folder)).toEqual(['providers.json'])
  // The mask cuts off the bits for the file type, which mode contains as well.
  expect(statSync(filePath).mode & 0o777).toBe(0o600)
  expect(await ask({ providerId: 'deepseek' })).toEqual({ apiKey: 'plain', refreshed: false })
})
