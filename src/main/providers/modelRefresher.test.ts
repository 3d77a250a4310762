/*
 * Runs the model refresher against test servers that answer from a table of paths, and checks what
 * is fetched, stored and announced. Most tests take one path: start a server, save a provider that
 * points at it, refresh it by its id, then compare the stored record, the notices and the requests
 * that the server saw. A table covers how the answers of the different types of provider are read.
 * The tests after it cover failures, refused keys, the order of refreshes and the pass at
 * start-up.
 */
import { setImmediate } from 'node:timers/promises'
import { inspect } from 'node:util'
import type { ProviderType } from '@loomdesk/ipc/areas/provider'
import { expect, test } from 'vitest'
import type { ProviderRecord } from './providerRecord.ts'
import { openTestProviders, serve } from './testProviders.fixture.ts'

/**
 * The start-up test searches the log for this exact text, so it must stay unlike anything else
 * that gets logged.
 */
const KEY = 'sk-pretend-0123456789'

/**
 * Low and max are supported and medium is not, so the effort levels come out as low and max. The
 * supported thinking type "enabled" goes with canDisableThinking being true.
 */
const anthropicModel = {
  id: 'claude-new',
  max_input_tokens: 300_000,
  capabilities: {
    effort: { supported: true, low: { supported: true }, medium: { supported: false }, max: { supported: true } },
    thinking: { types: { enabled: { supported: true } } },
  },
}

/**
 * In the first row, five entries become three models: the second "flash" and the entry without an
 * id are dropped, and the blanks around "Flash 4" are trimmed.
 */
const DISCOVERIES: {
  type: ProviderType
  /**
   * Joined to the server's origin. "/v1" and "/v1/" both lead to "/v1/models", while Ollama is
   * asked at "/api/tags" although its base is "/v1".
   */
  base?: string
  /**
   * Keyed by path and query. A number stands for an HTTP status, and a function works out its
   * answer from the request. Ollama's "mute" gets 500 for its details and still stays in the list.
   */
  answers: Record<string, unknown>
  /**
   * Compared as a subset, so a row names just the fields that it is about. Arrays must still match
   * in full, so a surplus model fails the row.
   */
  expected: Partial<ProviderRecord>
}[] = [
  {
    type: 'openai-compatible',
    base: '/v1',
    answers: {
      '/v1/models': {
        data: [
          { id: 'flash', name: ' Flash 4 ', context_window: 1_048_576, input_modalities: ['text', 'image'] },
          { id: 'deepseek-flash', display_name: 'Deep', reasoning: { low: true, max: true, default_level: 'low' } },
          { id: 'plain', context_length: 0, supported_reasoning_levels: [{ effort: 'high' }, 'high', 'default_level'] },
          { id: 'flash' },
          { name: 'nameless' },
        ],
      },
    },
    expected: {
      models: ['flash', 'deepseek-flash', 'plain'],
      modelDisplayNames: { flash: 'Flash 4', 'deepseek-flash': 'Deep' },
      // What the endpoint leaves out is filled in from the catalogue.
      reportedModelContextWindows: { flash: 1_048_576, 'deepseek-flash': expect.any(Number) as number },
      reportedModelReasoning: {
        'deepseek-flash': { effortLevels: ['low', 'max'], canDisableThinking: false },
        plain: { effortLevels: ['high'], canDisableThinking: false },
      },
      reportedModelCapabilities: { flash: ['images'] },
    },
  },
  {
    type: 'openai-compatible',
    base: '/router',
    answers: {
      '/router/models': {
        data: [
          {
            id: 'free',
            reasoning: { mandatory: false, supported_efforts: ['high', 'medium', 'low'], default_effort: 'medium' },
          },
          { id: 'bound', reasoning: { mandatory: true, supports_max_tokens: true, supported_efforts: ['max', 'low'] } },
          { id: 'silent', reasoning: { supported_efforts: ['low', 'none'] } },
        ],
      },
    },
    expected: {
      reportedModelReasoning: {
        free: { effortLevels: ['low', 'medium', 'high'], canDisableThinking: true },
        bound: { effortLevels: ['low', 'max'], canDisableThinking: false },
        silent: { effortLevels: ['low'], canDisableThinking: true },
      },
    },
  },
  {
    type: 'openai-compatible',
    base: '/list',
    answers: { '/list/models': [{ id: 'a/talks', type: 'chat' }, { id: 'a/draws', type: 'image' }, { id: 'a/plain' }] },
    expected: { models: ['a/talks', 'a/plain'] },
  },
  {
    type: 'openai',
    base: '/v1/',
    answers: { '/v1/models': { data: [{ id: 'gpt-new' }, { id: 'text-embedding-3-large' }, { id: 'gpt-image-2' }] } },
    expected: { models: ['gpt-new'] },
  },
  {
    type: 'lmstudio',
    base: '',
    answers: { '/v1/models': { data: [{ id: 'local' }] } },
    expected: { models: ['local'] },
  },
  {
    type: 'anthropic',
    base: '/v1/',
    answers: { '/v1/models?limit=1000': { data: [anthropicModel] } },
    expected: {
      models: ['claude-new'],
      reportedModelContextWindows: { 'claude-new': 300_000 },
      reportedModelReasoning: { 'claude-new': { effortLevels: ['low', 'max'], canDisableThinking: true } },
    },
  },
  {
    type: 'ollama',
    base: '/v1',
    answers: {
      '/api/tags': {
        models: [{ name: 'thinker:8b', details: { context_length: 4096 } }, { model: 'seer' }, { name: 'mute' }],
      },
      '/api/show': (body: string) =>
        ({
          'thinker:8b': { capabilities: ['completion', 'thinking'], model_info: { 'x.context_length': 1 } },
          seer: {
            capabilities: ['vision', 'tools'],
            model_info: { 'general.architecture': 'x', 'x.context_length': 8192 },
          },
        })[(JSON.parse(body) as { model: string }).model] ?? 500,
    },
    expected: {
      models: ['thinker:8b', 'seer', 'mute'],
      reportedModelContextWindows: { 'thinker:8b': 4096, seer: 8192 },
      reportedModelReasoning: { 'thinker:8b': { effortLevels: [], canDisableThinking: true } },
      reportedModelCapabilities: { 'thinker:8b': ['text'], seer: ['text', 'images', 'tools'] },
    },
  },
]

test.each(DISCOVERIES)('the models of type $type come from its server', async ({ type, base, answers, expected }) => {
  const server = await serve(answers)
  const { providers, refresher, notices } = openTestProviders()
  const { id } = await providers.upsertProvider({ type, name: 'Mine', baseUrl: server.origin + base, apiKey: KEY })
  const { models } = await refresher.refreshProviderModels(id)
  expect(providers.requireRecord(id)).toMatchObject(expected)
  // Exactly one notice may go out for a refresh, with the same models that the caller gets.
  expect(notices).toEqual([{ ok: true, providerId: id, models }])
  // A connection test asks the server anew and sends no notice, so its count has to agree with the
  // refresh before it.
  expect(await refresher.testConnection(id)).toMatchObject({ ok: true, models: models.length })
})

test('a provider that does not answer keeps its models, and what the person said of them', async () => {
  // Were the list read without its limit, it would be empty and the rename below would be refused.
  const server = await serve({ '/v1/models?limit=1000': { data: [anthropicModel] }, '/v1/models': { data: [] } })
  const { providers, refresher, invoke } = openTestProviders()
  const provider = { type: 'anthropic', name: 'Claude', baseUrl: server.url, apiKey: KEY } as const
  const { id } = await providers.upsertProvider(provider)
  await refresher.refreshProviderModels(id)
  // This has to follow the refresh, because only a model that the provider has listed can be
  // renamed.
  await invoke('provider:setModelAlias', { id, modelId: 'claude-new', alias: 'Best' })
  // With the server gone, the next refresh fails before it reaches the step that writes the
  // record.
  await server.close()
  await expect(refresher.refreshProviderModels(id)).rejects.toThrow('Cannot reach')
  expect(await invoke('provider:modelOptions')).toMatchObject([{ modelId: 'claude-new', label: 'clau1-Best' }])
})

test('an account whose key is refused offers the known models, but fails its test', async () => {
  const server = await serve({ '/v1/models?limit=1000': 401 })
  const { providers, refresher } = openTestProviders()
  const { id } = await providers.upsertProvider({ type: 'anthropic', name: 'A', baseUrl: server.url, apiKey: KEY })
  // The refusal does not reject an ordinary refresh. The models it resolves with cannot come from
  // this server, which answers with nothing but the status.
  const { models } = await refresher.refreshProviderModels(id)
  expect(models).toContain('claude-opus-5-5')
  // The bracket stays open on purpose: toThrow looks for this text anywhere in the message, so
  // what follows the status may vary.
  const failure = `${server.url} does not accept the API key. (Request to ${server.url}/models?limit=1000 failed with HTTP 401`
  await expect(refresher.testConnection(id)).rejects.toThrow(failure)
  // Naming the id changes the saved provider instead of adding one. The server still answers 401,
  // but the message now asks for a key.
  await providers.upsertProvider({ id, type: 'anthropic', name: 'A', baseUrl: server.url, apiKey: '' })
  await expect(refresher.testConnection(id)).rejects.toThrow(`${server.url} wants an API key.`)
})

test.each([
  { type: 'lmstudio', list: '/v1/models' },
  { type: 'ollama', list: '/api/tags' },
] as const)('a server of the type $type that wants a key gets it, or asks for it', async ({ type, list }) => {
  // One body holds both shapes, "data" for LM Studio and "models" for Ollama, so the same answer
  // fits either row.
  const server = await serve({ [list]: { data: [{ id: 'large' }], models: [{ name: 'large' }] } })
  const { providers, refresher } = openTestProviders()
  const { id } = await providers.upsertProvider({ type, name: 'Mine', baseUrl: server.origin, apiKey: KEY })
  expect(await refresher.testConnection(id)).toMatchObject({ ok: true, models: 1 })
  expect(server.requests.map(({ headers }) => headers.authorization)).toContain(`Bearer ${KEY}`)
  // The provider is moved to a second server that answers its list with 401.
  const guarded = await serve({ [list]: 401 })
  await providers.upsertProvider({ id, type, name: 'Mine', baseUrl: guarded.origin, apiKey: '' })
  await expect(refresher.testConnection(id)).rejects.toThrow(`${guarded.origin} wants an API key.`)
})

test('a server without models empties the list', async () => {
  const server = await serve({ '/api/tags': { models: [] } })
  const { providers, refresher } = openTestProviders()
  const { id } = await providers.upsertProvider({ type: 'ollama', name: 'Local', baseUrl: server.origin })
  // Without a model in the record beforehand, the test would pass even if the refresh left the
  // list alone.
  await providers.updateRecord(id, () => ({ models: ['removed'] }))
  await refresher.refreshProviderModels(id)
  expect(providers.listModelOptions()).toEqual([])
})

test('refreshes of one provider follow one another, and others do not wait for them', async () => {
  const slow = Promise.withResolvers<void>()
  let asked = 0
  // The number is taken on arrival, before the wait. The first request therefore answers
  // "answer-1" however late it is let go, and only that one is held back.
  const server = await serve({
    '/slow/models': async () => {
      asked += 1
      const data = [{ id: `answer-${asked}` }]
      if (asked === 1) await slow.promise
      return { data }
    },
    '/quick/models': { data: [{ id: 'quick' }] },
  })
  const { providers, refresher } = openTestProviders()
  // The name doubles as the path, which picks the slow or the quick answer.
  const save = (name: string) =>
    providers.upsertProvider({ type: 'openai-compatible', name, baseUrl: `${server.origin}/${name}` })
  const { id } = await save('slow')
  // Neither call is awaited, so the second is queued while the first still hangs on its answer.
  const refreshes = [refresher.refreshProviderModels(id), refresher.refreshProviderModels(id)]
  // This would never finish if all providers shared one queue, as the slow answer is released
  // further down.
  await refresher.refreshProviderModels((await save('quick')).id)
  // Gives the event loop a turn, so that a second request sent too early has a chance to be
  // counted.
  await setImmediate()
  expect(asked).toBe(1)
  slow.resolve()
  await Promise.all(refreshes)
  // The later refresh writes last, so its answer is the one that stays.
  expect(providers.requireRecord(id).models).toEqual(['answer-2'])
})

test('the models of a corrected address do not wait for the wrong one', async () => {
  // It never settles, so a question at the wrong address can end only by being given up.
  const never = new Promise<never>(() => {})
  const server = await serve({ '/wrong/models': () => never, '/v1/models': { data: [{ id: 'right' }] } })
  const { invoke, refresher, nextNotice } = openTestProviders()
  const provider = { type: 'openai-compatible', name: 'Mine' } as const
  const { id } = await invoke('provider:upsert', { ...provider, baseUrl: `${server.origin}/wrong` })
  const asked = refresher.refreshProviderModels(id)
  // Waits until the wrong address has really been asked. Otherwise the correction could be saved
  // before there is anything to give up.
  await expect.poll(() => server.requests).toHaveLength(1)
  await invoke('provider:upsert', { ...provider, id, baseUrl: server.url })
  expect(await nextNotice()).toEqual({ ok: true, providerId: id, models: ['right'] })
  // The promise handed out before the correction still resolves, with the models of the new
  // address: an aborted refresh runs again and reads the record anew.
  expect(await asked).toMatchObject({ models: ['right'] })
})

test('at start-up one broken provider keeps no other from its models and opens no notice', async () => {
  const server = await serve({ '/v1/models': { data: [{ id: 'm' }] } })
  const { providers, refresher, notices, logged } = openTestProviders()
  const save = (baseUrl: string) =>
    providers.upsertProvider({ type: 'openai-compatible', name: 'P', baseUrl, apiKey: KEY })
  // The server has no answer for this path, so this refresh fails.
  const broken = await save(`${server.origin}/nowhere`)
  const sound = await save(server.url)
  await refresher.refreshAllProviders(new AbortController().signal)
  // The quiet pass hands on only notices of success, so the broken provider appears in the log
  // alone.
  expect(notices).toEqual([{ ok: true, providerId: sound.id, models: ['m'] }])
  expect(logged).toMatchObject([{ context: { providerId: broken.id } }])
  // By default, inspect cuts off deeply nested objects, and a key inside the logged error could go
  // unseen.
  expect(inspect(logged, { depth: Infinity })).not.toContain(KEY)
  // Emptied so that the last check sees only the requests of the aborted pass, which returns
  // before its first provider.
  server.requests.length = 0
  await refresher.refreshAllProviders(AbortSignal.abort())
  expect(server.requests).toEqual([])
})
