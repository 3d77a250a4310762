import { modelContextWindow, type ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMemorySecretStore } from '../secrets/index.ts'
import { catalogEntryToUpsert } from './providerCatalog.ts'
import { storedProviders } from './providerRecord.ts'
import { openTestProviders, serve } from './testProviders.fixture.ts'

const KEY = 'sk-pretend-0123456789'
const NOWHERE = 'http://127.0.0.1:1/v1'
const compatible = { type: 'openai-compatible', baseUrl: NOWHERE } as const

test('a saved provider is there at once, its models follow, and its key shows nowhere', async () => {
  const server = await serve({ '/v1/models': { data: [{ id: 'large' }, { id: 'small' }] } })
  const { invoke, nextNotice, readConfig } = openTestProviders()
  const answer = await invoke('provider:upsert', {
    ...compatible,
    name: 'Mine',
    baseUrl: server.url,
    apiKey: ` ${KEY}\n`,
  })
  expect(answer).toMatchObject({ name: 'Mine', alias: 'mine1', hasApiKey: true })
  const notice = await nextNotice()
  expect(notice).toEqual({ ok: true, providerId: answer.id, models: ['large', 'small'] })

  const options = await invoke('provider:modelOptions')
  expect(options.map(({ label }) => label)).toEqual(['mine1-large', 'mine1-small'])
  expect(server.requests[0]?.headers.authorization).toBe(`Bearer ${KEY}`)
  const list = await invoke('provider:list')
  expect(JSON.stringify([answer, notice, options, list, readConfig()])).not.toContain(KEY)
})

test('a wrong address is reported, and the provider stays so that it can be corrected', async () => {
  const server = await serve({})
  await server.close()
  const { invoke, nextNotice } = openTestProviders()
  const { id } = await invoke('provider:upsert', { ...compatible, name: 'Mine', baseUrl: server.url })
  const error = `Cannot reach ${server.url} — check the URL and that the server is running. (fetch failed (ECONNREFUSED))`
  expect(await nextNotice()).toEqual({ ok: false, providerId: id, error: expect.stringContaining(error) })
  await expect(invoke('provider:test', { id })).rejects.toThrow(error)
  expect(await invoke('provider:list')).toHaveLength(1)
})

test.each(['anthropic', 'openai-compatible'] as const)('a key of %s follows no address but its own', async (type) => {
  const other = await serve({ '/v1/models?limit=1000': { data: [{ id: 'm' }] } })
  const moved = `${other.url}/models?limit=1000`
  const server = await serve({ '/v1/models?limit=1000': moved, '/v1/models': moved })
  const { invoke, providers } = openTestProviders()
  const { id } = await providers.upsertProvider({ type, name: 'Mine', baseUrl: server.url, apiKey: KEY })
  await expect(invoke('provider:test', { id })).rejects.toThrow(`It points to ${other.url}/models)`)
  expect(other.requests).toEqual([])
})

test('a provider that moves with a new key never has the key of one server and the address of the other', async () => {
  const stored = createMemorySecretStore()
  const pairs: unknown[] = []
  const notePair = () => {
    for (const { id: known, baseUrl } of providers.listProviders()) {
      pairs.push([baseUrl, providers.getProviderApiKey(known)])
    }
  }
  const { providers } = openTestProviders({
    get: stored.get,
    set: (secretId, key) => stored.set(secretId, key).then(notePair),
    delete: (secretId) => stored.delete(secretId).then(notePair),
  })
  const { id } = await providers.upsertProvider({ ...compatible, name: 'Mine', apiKey: 'old' })
  const moved = 'http://127.0.0.1:2/v1'
  await providers.upsertProvider({ ...compatible, id, name: 'Mine', baseUrl: moved, apiKey: 'new' })
  await providers.editProvider(id, { baseUrl: NOWHERE, apiKey: 'newest' })
  expect(pairs).toEqual([
    [NOWHERE, undefined],
    [moved, 'new'],
    [moved, undefined],
    [NOWHERE, 'newest'],
  ])
})

test.each([
  ['localhost:1234/v1', 'The address must begin with "http://" or "https://".'],
  ['/v1', 'The server answers, but with no list of models. Its address often ends with "/v1".'],
  ['/page', 'The server answers, but with no list of models. Its address often ends with "/v1".'],
])('an address that no list of models can come from is no empty list: %s', async (address, reason) => {
  const server = await serve({ '/v1/models': { error: 'Unexpected endpoint' }, '/page/models': Buffer.from('<html>') })
  const { providers, refresher } = openTestProviders()
  const baseUrl = address.startsWith('/') ? server.origin + address : address
  const { id } = await providers.upsertProvider({ ...compatible, name: 'Mine', baseUrl })
  await expect(refresher.refreshProviderModels(id)).rejects.toThrow(
    `Cannot reach ${baseUrl} — check the URL and that the server is running. (${reason})`,
  )
})

test('Google calls a wrong key a malformed request, and the person hears what it is', async () => {
  const refusal = { error: { code: 400, status: 'INVALID_ARGUMENT', details: [{ reason: 'API_KEY_INVALID' }] } }
  const server = await serve({ '/v1beta/models?pageSize=1000': new Response(JSON.stringify(refusal), { status: 400 }) })
  const { invoke } = openTestProviders()
  const pick = { catalogId: 'gemini', baseUrl: server.origin, apiKey: KEY, alias: 'ignored' }
  const { id } = await invoke('provider:upsert', pick)
  await expect(invoke('provider:test', { id })).rejects.toThrow('does not accept the API key')
})

test('a known service that lists no models gets those of the catalogue', async () => {
  const { providers, refresher } = openTestProviders()
  const { id } = await providers.upsertProvider(catalogEntryToUpsert({ catalogId: 'deepseek', apiKey: KEY }))
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('', { status: 404 }))
  onTestFinished(() => asked.mockRestore())
  const { models } = await refresher.refreshProviderModels(id)
  expect(models).toContain('deepseek-flash')
  // Elsewhere the address may be wrong.
  const elsewhere = { ...compatible, catalogId: 'deepseek', name: 'Proxy' }
  const { id: proxy } = await providers.upsertProvider(elsewhere)
  await expect(refresher.refreshProviderModels(proxy)).rejects.toThrow('Cannot reach')
})

test('an address without the "/v1" at its end is corrected', async () => {
  const server = await serve({ '/v1/models': { data: [{ id: 'm' }] } })
  const { invoke, providers } = openTestProviders()
  const { id } = await providers.upsertProvider({ ...compatible, name: 'Mine', baseUrl: `${server.origin}/` })
  expect(await invoke('provider:test', { id })).toEqual({ ok: true, models: 1, baseUrl: server.url })
  expect(providers.connect({ providerId: id, modelId: 'm' }).baseUrl).toBe(server.url)
})

test('an edit changes what it names, and the key only when it holds one', async () => {
  const { invoke, notices, providers } = openTestProviders()
  const entered = { ...compatible, name: 'Claude', apiKey: KEY, defaultMode: 'yolo', costCurrency: 'EUR' } as const
  const { id } = await invoke('provider:upsert', entered)
  await providers.updateRecord(id, () => ({ models: ['m'], modelsRefreshedAt: 1, modelMaxSubagents: { m: 0 } }))

  const renamed = await invoke('provider:upsert', { ...compatible, id, name: 'Other' })
  expect(renamed).toMatchObject({ name: 'Other', alias: 'clau1', defaultMode: 'yolo', costCurrency: 'EUR' })
  expect(providers.requireRecord(id)).toMatchObject({ models: ['m'], modelMaxSubagents: { m: 0 } })
  expect([providers.getModelMaxSubagents(id, 'm'), providers.getModelMaxSubagents(id, 'n')]).toEqual([0, 4])
  const choice = { providerId: id, modelId: 'm' }
  expect(providers.connect(choice)).toMatchObject({ providerId: 'openai-compatible', apiKey: KEY })

  const cleared = { ...compatible, id, name: 'Other', apiKey: '', defaultMode: '', baseUrl: undefined } as const
  expect(await invoke('provider:upsert', cleared)).toMatchObject({ hasApiKey: false })
  expect(providers.requireRecord(id)).not.toHaveProperty('defaultMode')
  expect(providers.connect(choice)).toMatchObject({ apiKey: undefined, baseUrl: undefined })

  await invoke('provider:delete', { id })
  expect(notices.at(-1)).toEqual({ ok: true, providerId: id, models: [] })
  await invoke('provider:delete', { id })
  expect(await invoke('provider:list')).toEqual([])
  await expect(invoke('provider:upsert', { ...compatible, id, name: 'Gone' })).rejects.toThrow(id)
})

test.each([
  { chosen: 4096, declared: 65_536, expected: 4096 },
  { chosen: 0, declared: 65_536, expected: 65_536 },
  { expected: 1024 },
])('the window of $chosen, $declared and the general 1024 is $expected', async ({ chosen, declared, expected }) => {
  const { config, invoke, providers } = openTestProviders()
  const { id } = await invoke('provider:upsert', { ...compatible, name: 'Mine' })
  const pricing = { input: 1, output: 2 }
  await providers.updateRecord(id, () => ({
    modelPricing: { m: { pricing } },
    modelVision: { m: 'yes' },
    ...(declared && { manualModelContextWindows: { m: declared } }),
  }))
  await config.set(modelContextWindow, 1024)
  expect(providers.connect({ providerId: id, modelId: 'm', contextWindow: chosen })).toMatchObject({
    modelId: 'm',
    knownModels: { m: { contextWindow: expected, pricing } },
    capabilities: ['images'],
  })
})

test('two providers saved at the same moment are both there, each with its key', async () => {
  const { invoke, providers } = openTestProviders()
  const save = (apiKey: string) => invoke('provider:upsert', { ...compatible, name: 'Twin', apiKey })
  const [a, b] = await Promise.all([save('key-a'), save('key-b')])
  expect([a, b].map(({ id }) => providers.getProviderApiKey(id))).toEqual(['key-a', 'key-b'])
  expect((await invoke('provider:list')).map(({ alias }) => alias)).toEqual(['twin1', 'twin2'])
})

test.each([
  [{ alias: 'CLAU1 ' }, 'Alias "CLAU1 " is already used by another provider'],
  [{ alias: 'muchtoolong' }, 'Invalid alias "muchtoolong" (too-long)'],
  [{ alias: 'a-b' }, 'Invalid alias "a-b" (invalid-chars)'],
  [{ baseUrl: 'https://me:hidden@models.example/v1' }, 'must not hold a name, a password'],
  [{ baseUrl: 'models.example/v1?key=hidden' }, 'must not hold a name, a password or a "?"'],
  [{ apiKey: 'hidden\nkey' }, 'character that no key has'],
])('%o is refused and changes nothing', async (fields, message) => {
  const { invoke, providers } = openTestProviders()
  await invoke('provider:upsert', { ...compatible, name: 'Claude' })
  const { id } = await invoke('provider:upsert', { ...compatible, name: 'Mine', apiKey: KEY })
  const before = providers.listProviders()
  const edit = invoke('provider:upsert', { ...compatible, id, name: 'New', apiKey: 'new', ...fields })
  await expect(edit).rejects.toThrow(message)
  await expect(edit).rejects.not.toThrow('hidden')
  expect(providers.listProviders()).toEqual(before)
  expect(providers.getProviderApiKey(id)).toBe(KEY)
})

test('a key that cannot be read leaves the others usable and can be entered again', async () => {
  const secrets = createMemorySecretStore()
  let damaged: string | undefined
  const { invoke, providers } = openTestProviders({
    ...secrets,
    get(id) {
      if (damaged && id.includes(damaged)) throw new Error('Stored secret cannot be decrypted.')
      return secrets.get(id)
    },
  })
  const first = await invoke('provider:upsert', { ...compatible, name: 'First', apiKey: KEY })
  await invoke('provider:upsert', { ...compatible, name: 'Second', apiKey: KEY })
  damaged = first.id
  expect((await invoke('provider:list')).map(({ hasApiKey }) => hasApiKey)).toEqual([false, true])
  expect(() => providers.connect({ providerId: first.id, modelId: 'm' })).toThrow('cannot be decrypted')
})

test('records of other versions are read: unknown kinds are left out, and missing tags are made, none of them twice', async () => {
  const { config, invoke, providers } = openTestProviders()
  const claude = { type: 'anthropic', name: 'Claude', later: { kept: true } }
  const unknown = { id: 'c', type: 'future', name: 'Claude', alias: 'clau1' }
  const stored = [{ ...claude, id: 'a' }, { ...claude, id: 'b' }, unknown, null]
  await config.set(storedProviders, stored)
  const expected = [
    { id: 'a', alias: 'clau2', authMode: 'api-key' },
    { id: 'b', alias: 'clau3', authMode: 'api-key' },
  ]
  expect(await invoke('provider:list')).toMatchObject(expected)
  await config.set(storedProviders, [{ ...claude, id: 'a', alias: 12 }])
  expect(await invoke('provider:list')).toMatchObject([{ id: 'a', alias: '12' }])
  await config.set(storedProviders, stored)
  // Another order would give them other tags, had the first write not stored them.
  await providers.deleteProvider('a')
  expect(await invoke('provider:upsert', { id: 'b', type: 'anthropic', name: 'Mine' })).not.toHaveProperty('later')
  expect(providers.listProviders()).toMatchObject([{ id: 'b', alias: 'clau3' }])
  // Another version knows more.
  expect(config.get(storedProviders)).toEqual([
    expect.objectContaining({ id: 'b', later: { kept: true } }),
    unknown,
    null,
  ])
  expect(await invoke('provider:upsert', { type: 'anthropic', name: 'Claude' })).toMatchObject({ alias: 'clau2' })
})

test.each([
  { service: 'openrouter', baseUrl: 'https://openrouter.ai/api/v1' },
  { service: 'openrouter', baseUrl: 'https://proxy.example/v1', catalogId: 'openrouter' },
  { service: 'deepseek', baseUrl: 'https://api.deepseek.com/v1', catalogId: 'openrouter' },
  { service: undefined, baseUrl: 'https://api.anthropic.com/v1', catalogId: 'anthropic' },
])('requests to $baseUrl look as $service wants them', async ({ service, ...entered }) => {
  const { providers } = openTestProviders()
  const { id } = await providers.upsertProvider({ type: 'openai-compatible', name: 'Mine', ...entered })
  const connection = { routingProviderId: service, accountId: id }
  expect(providers.connect({ providerId: id, modelId: 'm' })).toMatchObject(connection)
  expect(providers.getServiceId(id)).toBe(service ?? 'openai-compatible')
})

test('every entry of the catalogue makes a provider, and its address survives an edit', async () => {
  const { invoke, providers } = openTestProviders()
  const catalog = await invoke('provider:catalog')
  const made = new Map<string, ProviderSummary>()
  for (const { id: catalogId } of catalog) {
    made.set(catalogId, await providers.upsertProvider(catalogEntryToUpsert({ catalogId, apiKey: KEY })))
  }
  expect(made.get('openai-native')).toMatchObject({ type: 'openai', catalogId: 'openai-native' })
  expect(made.get('ollama')).toMatchObject({ type: 'ollama', catalogId: undefined })

  const deepseek = { type: 'openai-compatible', catalogId: 'deepseek', baseUrl: 'https://api.deepseek.com/v1' } as const
  const { id, ...others } = made.get('deepseek') ?? {}
  expect(others).toMatchObject(deepseek)
  expect(await providers.upsertProvider({ id, type: deepseek.type, name: 'Mine' })).toMatchObject(deepseek)
  const own = catalogEntryToUpsert({ catalogId: 'deepseek', baseUrl: 'https://proxy.example/v1' })
  expect(own).toMatchObject({ name: 'DeepSeek', baseUrl: 'https://proxy.example/v1' })
  await expect(invoke('provider:upsert', { catalogId: 'nobody' })).rejects.toThrow('Unknown catalog provider "nobody".')
})
