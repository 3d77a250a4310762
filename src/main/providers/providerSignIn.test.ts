/*
 * Runs subscription sign-in from the channel calls down to the secret store, against a local
 * identity service and a local model server. One helper opens a provider that is not signed in yet
 * and returns the handles by which a test changes what those servers answer. The tests then cover
 * the normal course, outages and ended sessions, a change of account during a refresh, an
 * unreadable secret, competing attempts, and a change of provider type.
 */
import type { DeviceSignIn } from '@loomdesk/ipc/areas/provider'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startIdentityService } from '../../../test/support/identityService.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { openTestProviders, serve } from './testProviders.fixture.ts'

/**
 * The query is part of the key under which the model server looks up its answer.
 */
const MODELS = '/backend-api/codex/models?client_version=0.177.0'

/** A person who has chosen their ChatGPT plan, and has not signed in yet. */
async function openSubscription() {
  // Only `Date` is faked. It stands still until a test moves it, while real timers and network
  // calls go on.
  vi.useFakeTimers({ toFake: ['Date'] })
  const identity = await startIdentityService()
  // Handed out to the tests, which can replace an answer while the server runs.
  const answers: Record<string, unknown> = {
    [MODELS]: {
      models: [
        {
          slug: 'gpt-new',
          display_name: 'GPT New',
          visibility: 'list',
          context_window: 300_000,
          supported_reasoning_levels: [{ effort: 'low' }, { effort: 'high' }],
        },
        { slug: 'gpt-inside', visibility: 'hide' },
      ],
    },
  }
  const chatGpt = await serve(answers)
  vi.stubEnv('LOOMDESK_OPENAI_AUTH_URL', identity.url)
  vi.stubEnv('LOOMDESK_CHATGPT_URL', `${chatGpt.origin}/backend-api`)
  onTestFinished(async () => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await identity.close()
  })
  const secrets = createMemorySecretStore()
  const world = openTestProviders(secrets)
  const { invoke } = world
  const { id } = await invoke('provider:upsert', { catalogId: 'openai-codex' })
  // Nobody can ask for its models yet.
  expect(await world.nextNotice()).toEqual({ ok: true, providerId: id, models: [] })

  const startCode = () => invoke('provider:deviceAuthStart', { id })
  // Moves the clock on by one interval before polling, because an earlier poll is answered with
  // "not connected" without asking the service.
  const enterCode = async ({ loginId, userCode, intervalMs }: DeviceSignIn) => {
    identity.enterCode(userCode)
    vi.setSystemTime(Date.now() + intervalMs)
    expect(await invoke('provider:deviceAuthPoll', { id, loginId })).toMatchObject({ connected: true })
  }
  return {
    ...world,
    id,
    identity,
    answers,
    chatGpt,
    secrets,
    startCode,
    signIn: async () => enterCode(await startCode()),
    getAccount: () => invoke('provider:oauthStatus', { id }),
    /** Resolves the key as the engine does before each request. */
    resolveKey: (refusedKey?: string) => world.providers.resolveApiKey(id, refusedKey),
  }
}

test('a person signs in with a code, has the models of their plan, and no token shows anywhere', async () => {
  const { id, invoke, signIn, getAccount, nextNotice, resolveKey, providers, chatGpt, readConfig } =
    await openSubscription()
  expect(await getAccount()).toEqual({ connected: false })
  await expect(invoke('provider:test', { id })).rejects.toThrow('"ChatGPT" is not signed in')
  await signIn()
  // Signing in sets off a model refresh by itself. "gpt-inside" is missing because its visibility
  // is "hide".
  expect(await nextNotice()).toEqual({ ok: true, providerId: id, models: ['gpt-new'] })

  const account = await getAccount()
  expect(account).toEqual({ connected: true, email: 'ada@example.com' })
  const summary = { type: 'openai-codex-oauth', authMode: 'oauth-native', catalogId: 'openai-codex', hasApiKey: true }
  const list = await invoke('provider:list')
  expect(list).toEqual([expect.objectContaining(summary)])
  const options = await invoke('provider:modelOptions')
  expect(options).toMatchObject([
    { modelId: 'gpt-new', contextWindow: 300_000, reasoning: { effortLevels: ['low', 'high'] } },
  ])
  expect(await invoke('provider:capabilities', { providerId: id })).toMatchObject({ fastMode: true, advisor: true })

  const key = await resolveKey()
  // The model server was sent the same key that the engine would get, along with the account it
  // belongs to.
  expect(chatGpt.requests.at(-1)?.headers).toMatchObject({
    authorization: `Bearer ${key}`,
    'chatgpt-account-id': 'account-1',
  })
  // Nothing hands it out once and for all.
  expect(providers.connect({ providerId: id, modelId: 'gpt-new' })).toMatchObject({
    providerId: 'openai-codex',
    apiKey: undefined,
  })
  const { refresh } = providers.getSignIn(id)!
  // Both tokens are listed as secrets, which is why neither may turn up in the answers or the
  // saved configuration below.
  expect(providers.listApiKeys()).toEqual([key, refresh])
  const shown = JSON.stringify([account, list, options, readConfig()])
  for (const token of [key!, refresh]) expect(shown).not.toContain(token)
})

test('who is offline stays signed in, and who was signed out hears it, also from a key that was fine', async () => {
  const { id, invoke, identity, answers, signIn, startCode, getAccount, resolveKey, refresher, notices } =
    await openSubscription()
  // The key has expired as soon as it is issued, so resolving it has to go through the identity
  // service, which is then made unreachable.
  identity.keyLifetimeMs = 0
  await signIn()
  identity.isDown = true
  await expect(startCode()).rejects.toThrow('does not answer')
  await expect(resolveKey()).rejects.toThrow('fetch failed')
  expect(await getAccount()).toMatchObject({ connected: true })
  identity.isDown = false
  // From here a key lasts 60 × 60,000 ms, one hour. The key resolved next is therefore still
  // within its time when the sign-ins end.
  identity.keyLifetimeMs = 60 * 60_000
  const key = await resolveKey()
  expect(identity.acceptsKey(key!)).toBe(true)

  identity.endSignIns()
  answers[MODELS] = 401
  // Emptied so that the last notice can only come from the refresh that follows.
  notices.length = 0
  await refresher.refreshAllProviders(new AbortController().signal)
  expect(notices.at(-1)).toMatchObject({ ok: true, providerId: id })
  await expect(invoke('provider:test', { id })).rejects.toThrow('The "ChatGPT" session expired')
  // The email outlives the session, so the account can still be named when it is no longer
  // connected.
  expect(await getAccount()).toEqual({ connected: false, email: 'ada@example.com' })
  // Passing the key as refused forces the matter: by its lifetime alone it would still count as
  // good.
  await expect(resolveKey(key)).rejects.toMatchObject({ status: 401 })
  await signIn()
  expect(await getAccount()).toMatchObject({ connected: true })
})

test('who signs into another account while the old one is refreshed does not get that one back', async () => {
  const { identity, signIn, getAccount, resolveKey } = await openSubscription()
  // An expired first key makes the next `resolveKey` start a refresh. The lifetime goes up again
  // before the second sign-in, so that the new key needs no renewal before the last comparison.
  identity.keyLifetimeMs = 0
  await signIn()
  identity.keyLifetimeMs = 60 * 60_000
  // Two gates fix the order: the first opens once the refresh has reached the service, the second
  // holds back its answer until the other account has signed in.
  const [isAsked, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  identity.beforeAnswer = () => {
    isAsked.resolve()
    return released.promise
  }
  const key = resolveKey()
  await isAsked.promise
  identity.person = { accountId: 'account-2', email: 'bert@example.com' }
  await signIn()
  released.resolve()
  // The held call yields the key of the new account, not the one its own refresh was answered
  // with, as the equality at the end confirms.
  expect(identity.acceptsKey((await key)!)).toBe(true)
  expect(await getAccount()).toEqual({ connected: true, email: 'bert@example.com' })
  expect(await resolveKey()).toBe(await key)
})

test('who can no longer read the stored sign-in signs in anew', async () => {
  const { secrets, signIn, getAccount, resolveKey } = await openSubscription()
  await signIn()
  const reading = vi.spyOn(secrets, 'get').mockImplementation(() => {
    throw new Error('The keychain has another key.')
  })
  await expect(getAccount()).rejects.toThrow('The sign-in to "ChatGPT" cannot be read')
  await expect(resolveKey()).rejects.toMatchObject({ status: 401 })
  // Taken before the spy replaces it, since calling `secrets.set` inside the mock would call the
  // mock again.
  const { set } = secrets
  // Reading works again only once something is written, so the new sign-in must get as far as
  // storing while the old one is still unreadable.
  vi.spyOn(secrets, 'set').mockImplementation((...secret) => {
    reading.mockRestore()
    return set(...secret)
  })
  await signIn()
  expect(await getAccount()).toMatchObject({ connected: true })
})

test('one attempt at a time, which asks no more often than it may and stores nothing once it has ended', async () => {
  const { id, invoke, identity, startCode, getAccount, providers } = await openSubscription()
  const first = await startCode()
  const second = await startCode()
  // The second start ended the first attempt, so its `loginId` no longer counts.
  await expect(invoke('provider:deviceAuthPoll', { id, loginId: first.loginId })).rejects.toThrow(
    'CHATGPT_DEVICE_AUTH_EXPIRED',
  )
  identity.enterCode(second.userCode)
  const poll = () => invoke('provider:deviceAuthPoll', { id, loginId: second.loginId })
  // The code has been entered, but the clock has not moved since the start, so the poll comes too
  // early and the service is not asked.
  expect(await poll()).toEqual({ connected: false })
  await invoke('provider:deviceAuthCancel', { id, loginId: first.loginId })
  await invoke('provider:deviceAuthCancel', { id, loginId: second.loginId })
  await expect(poll()).rejects.toThrow('CHATGPT_DEVICE_AUTH_EXPIRED')
  expect(await getAccount()).toEqual({ connected: false })

  // Leaves an attempt open while its provider is deleted.
  await startCode()
  await invoke('provider:delete', { id })
  await expect(startCode()).rejects.toThrow(id)
  await expect(getAccount()).rejects.toThrow(id)
  expect(providers.listProviders()).toEqual([])
})

test('a sign-in never goes out as a key, and a subscription has no other address', async () => {
  const { id, invoke, signIn, providers, secrets } = await openSubscription()
  await signIn()
  // Tries to give the subscription an address and a key mode of its own. Both are overruled by its
  // type, and the sign-in survives the renaming.
  const renamed = { id, type: 'openai-codex-oauth', name: 'Plan', baseUrl: 'http://127.0.0.1:1/v1' } as const
  const kept = await invoke('provider:upsert', { ...renamed, authMode: 'api-key', apiKey: undefined })
  expect(kept).toMatchObject({ authMode: 'oauth-native', hasApiKey: true })
  expect(kept.baseUrl).toBeUndefined()

  // The same id becomes a provider with a key. The stored sign-in has to go, or it would be sent
  // to the new service as its key.
  const changed = await invoke('provider:upsert', { id, type: 'openai', name: 'Key' })
  expect(changed).toMatchObject({ authMode: 'api-key', hasApiKey: false })
  expect(providers.connect({ providerId: id, modelId: 'm' }).apiKey).toBeUndefined()
  expect(secrets.get(`provider:${id}:apiKey`)).toBeNull()
})
