import { expect, test } from 'vitest'
import { openToolUser } from '../../../test/support/toolUser.ts'
import { serve } from './testProviders.fixture.ts'

const KEY = 'sk-pretend-0123456789'
const models = { '/v1/models': { data: [{ id: 'm', context_length: 4096 }, { id: 'n' }] } }

test('an agent adds a server of the person and tests it, for which they are asked once', async () => {
  const server = await serve(models)
  const { call, create, invoke, takeCards } = await openToolUser()
  const sessionId = await create('auto')
  await expect(call(sessionId, 'providers_upsert', { name: 'Mine' })).rejects.toThrow('providers_catalog')
  await call(sessionId, 'providers_upsert', { name: 'Mine', baseUrl: server.url, apiKey: KEY })
  for (const baseUrl of ['localhost:1234', `http://me:${KEY}@localhost:1234`]) {
    await expect(call(sessionId, 'providers_upsert', { name: 'Mine', baseUrl })).rejects.toThrow('address')
  }
  const [card, ...others] = takeCards()
  expect(others).toEqual([])
  expect(card?.input).toEqual({ action: 'add', name: 'Mine', address: server.url, key: 'new' })
  expect(await call(sessionId, 'providers_test', { provider: ' MINE ' })).toContain('answered correctly: 2 model(s)')
  const listMine = async () => (await invoke('provider:modelOptions')).filter(({ alias }) => alias === 'mine1')
  await expect.poll(listMine).toHaveLength(2)
  const listed = await call(sessionId, 'providers_list')
  expect(listed).toMatch(/"Mine", alias mine1, .* api key set — 2 model\(s\) cached/)
  expect(listed).not.toContain(KEY)
  expect(takeCards()).toEqual([])

  await expect(call(sessionId, 'providers_test')).rejects.toThrow('There are 2 providers, so you must say which one')
  await call(sessionId, 'providers_upsert', { name: 'mine', baseUrl: server.url })
  await expect(call(sessionId, 'providers_delete', { provider: 'Mine' })).rejects.toThrow('More than one provider')
  await expect(call(sessionId, 'providers_delete', { provider: 'Yours' })).rejects.toThrow('no provider called "Yours"')
  expect(await call(sessionId, 'providers_delete', { provider: 'mine1' })).toContain('Removed provider "Mine"')
  expect((await invoke('provider:list')).map(({ name }) => name)).toEqual(['A', 'mine'])
})

test('an agent that changes an address takes neither key nor headers to another server', async () => {
  const [server, other] = [await serve(models), await serve(models)]
  const { call, create, decide, invoke, providers, takeCards } = await openToolUser()
  const sessionId = await create('auto')
  const { id } = await invoke('provider:upsert', {
    type: 'openai-compatible',
    name: 'Mine',
    baseUrl: server.url,
    apiKey: KEY,
  })
  await providers.updateRecord(id, () => ({ headers: { 'x-token': KEY } }))
  const change = (input: object) => call(sessionId, 'providers_upsert', { provider: id, ...input })

  await change({ name: 'Ours' })
  expect(providers.requireRecord(id)).toMatchObject({ name: 'Ours', baseUrl: server.url, headers: { 'x-token': KEY } })
  expect(providers.getProviderApiKey(id)).toBe(KEY)
  takeCards()

  decide('deny')
  await expect(change({ baseUrl: other.url })).rejects.toThrow('denied')
  expect(providers.getProviderApiKey(id)).toBe(KEY)
  decide('allow')
  expect(await change({ baseUrl: other.url })).toContain('The stored key was for the earlier server and was removed.')
  const move = { action: 'move', name: 'Ours', address: other.url, key: 'removed' }
  expect(takeCards().map(({ input }) => input)).toEqual([move, move])
  await call(sessionId, 'providers_models', { provider: id, refresh: true })
  expect(other.requests.length).toBeGreaterThan(0)
  expect(JSON.stringify(other.requests)).not.toContain(KEY)
})

test('the catalogue says what can be created here', async () => {
  const { call, create } = await openToolUser()
  const sessionId = await create('auto')
  expect(await call(sessionId, 'providers_catalog', { query: 'deepseek' })).toMatch(/^- deepseek .*can be created$/)
  expect(await call(sessionId, 'providers_catalog', { query: 'bedrock' })).toContain('NOT creatable in this app yet')
  expect(await call(sessionId, 'providers_catalog', { query: 'zzz' })).toBe('Nothing in the catalog matches "zzz".')
  await expect(call(sessionId, 'providers_upsert', { catalogId: 'bedrock' })).rejects.toThrow('cannot be created')
  const known = await call(sessionId, 'providers_upsert', { catalogId: 'deepseek', alias: 'dsk' })
  expect(known).toMatch(/"DeepSeek" .*alias dsk, .*endpoint https:\/\/api\.deepseek\.com/)
  const local = await call(sessionId, 'providers_upsert', { type: 'ollama', name: 'Desk' })
  expect(local).toMatch(/"Desk" .*type ollama, endpoint http:\/\/(?:localhost|127\.0\.0\.1):11434/)
})
