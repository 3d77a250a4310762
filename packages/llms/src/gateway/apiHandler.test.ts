/*
 * Checks the way of a question through the handler: from a configuration to the gateway's request
 * and model data, and from the gateway's events to the chunks a reader gets. It also covers the
 * second attempt after a refused key, and the choice between a registered handler and the gateway.
 * Where an answer is needed, a fake `fetch` gives it.
 */
import type { AgentModelEvent, AgentModelOptions, ProviderConfig } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import type { GatewayRequest } from '../request/index.ts'
import { createHandlerAsync, GatewayApiHandler, toApiStreamChunk } from './apiHandler.ts'
import { registerHandler } from './customHandlers.ts'
import { buildGatewayConfig, buildGatewayRequest, withNormalizedProviderId } from './gatewayConfig.ts'

// Some rows fix less obvious rules: arguments as written ('{') win over parsed ones, missing token
// counts become 0, and an answer that was cut off or aborted still counts as a success.
test.each<{ event: AgentModelEvent; chunk: object | undefined }>([
  {
    event: { type: 'reasoning-delta', text: '', metadata: { signature: 's', details: 1 } },
    chunk: { type: 'reasoning', reasoning: '', signature: 's', details: 1 },
  },
  {
    event: { type: 'tool-call-delta', toolCallId: 'c', toolName: 't', inputText: '{', input: {} },
    chunk: { type: 'tool_calls', tool_call: { call_id: 'c', function: { id: 'c', name: 't', arguments: '{' } } },
  },
  {
    event: { type: 'usage', usage: { reasoningTokenCount: 3 } },
    chunk: { type: 'usage', inputTokens: 0, outputTokens: 0, thoughtsTokenCount: 3 },
  },
  { event: { type: 'provider-tool', toolName: 't' }, chunk: undefined },
  {
    event: { type: 'finish', reason: 'max-tokens' },
    chunk: { type: 'done', success: true, incompleteReason: 'max_tokens' },
  },
  { event: { type: 'finish', reason: 'aborted' }, chunk: { type: 'done', success: true } },
  {
    event: { type: 'finish', reason: 'error', error: 'e', status: 429, retryAfterMs: 5 },
    chunk: { type: 'done', success: false, error: 'e', status: 429, retryAfterMs: 5 },
  },
])('$event reaches a reader as $chunk', ({ event, chunk }) => {
  // `chunk &&` keeps an expected undefined as it is. `toEqual` ignores keys that are undefined, so
  // the rows need not list empty fields such as `signature`.
  expect(toApiStreamChunk('gw', event)).toEqual(chunk && { id: 'gw', ...chunk })
})

test('the choices of a configuration reach the request, and nothing that was not chosen', () => {
  // An empty cache scope counts as none and must not become a session id.
  expect(readRequest({ cacheScopeId: '' })).toMatchObject({
    providerId: 'openai-native',
    metadata: undefined,
    reasoning: undefined,
  })
  // `false` is a choice of its own and has to arrive, unlike a missing value.
  expect(readRequest({ thinking: false, cacheScopeId: 's' })).toMatchObject({
    metadata: { sessionId: 's' },
    reasoning: { enabled: false },
  })
  expect(readRequest({ reasoningEffort: 'xhigh' }).reasoning).toEqual({ effort: 'xhigh' })

  const config = { thinking: true, reasoningEffort: 'high', temperature: 1, maxOutputTokens: 9 }
  // Options of the single request win over the configuration: 'low' replaces 'high', and a
  // temperature of 0 replaces 1 although it is falsy. The limit of 9 stays, as no option names
  // another.
  expect(readRequest(config, { reasoningEffort: 'low', temperature: 0 })).toMatchObject({
    reasoning: { enabled: true, effort: 'low' },
    temperature: 0,
    maxTokens: 9,
  })
})

test('what a session says of a model is filled up from the catalogue, but its window and price count', () => {
  const id = 'claude-sonnet-4-5'
  // `capabilities: undefined` is there on purpose: a key without a value must not wipe out what
  // the catalogue knows.
  const config: ProviderConfig = {
    providerId: 'anthropic',
    modelId: id,
    accessToken: 'token',
    knownModels: { [id]: { id, contextWindow: 5000, pricing: { input: 1, output: 2 }, capabilities: undefined } },
  }
  const [model] = buildGatewayConfig(config).models ?? []
  expect(model).toMatchObject({ contextWindow: 5000, metadata: { pricing: { input: 1, output: 2 } } })
  expect(model?.maxOutputTokens).toBeGreaterThan(0)
  expect(model?.capabilities).toContain('tools')
  // With no `apiKey` in the configuration, the access token serves as the key.
  expect(buildGatewayConfig(config).apiKey).toBe('token')
  expect(new GatewayApiHandler(config).getModel()).toMatchObject({
    id,
    info: { contextWindow: 5000, name: expect.stringContaining('Claude') },
  })
})

test('a handler tells what it would ask', () => {
  const handler = new GatewayApiHandler({ providerId: 'openai', modelId: 'm' })
  expect(handler.getMessages('Be kind.', [{ role: 'user', content: 'Hi' }])).toMatchObject({
    modelId: 'm',
    systemPrompt: 'Be kind.',
    messages: [{ role: 'user', content: [{ type: 'text', text: 'Hi' }] }],
    tools: undefined,
  })
})

test('a question whose key is refused is asked again with the next key, and only once', async () => {
  let key = 'ended'
  const keys: (string | null)[] = []
  const handler = await createHandlerAsync({
    providerId: 'openai-compatible',
    modelId: 'm',
    baseUrl: 'https://models.example/v1',
    // Moves on only if the refused key is the current one. The first request gets 'ended'; once
    // that is refused, the answer is 'next', and it stays so.
    apiKeyResolver: async (refusedKey) => (refusedKey === key ? (key = 'next') : key),
    async fetch(_input, init) {
      keys.push(new Headers(init?.headers).get('authorization'))
      return Response.json({ error: { message: 'No.' } }, { status: 401 })
    },
  })
  const chunks = []
  for await (const chunk of handler.createMessage('', [{ role: 'user', content: 'Hi' }])) chunks.push(chunk)
  // The first 401 is held back, and the reader sees just the one of the second attempt.
  expect(chunks).toMatchObject([{ type: 'done', success: false, status: 401 }])
  expect(keys).toEqual(['Bearer ended', 'Bearer next'])
})

test('an extension may speak to a provider itself, or leave it to the gateway', async () => {
  const own = new GatewayApiHandler({ providerId: 'own' })
  // A factory may decline by returning undefined, as it does here for the model 'other'.
  registerHandler('own', ({ modelId }) => (modelId === 'mine' ? own : undefined))
  expect(await createHandlerAsync({ providerId: 'own', modelId: 'mine' })).toBe(own)
  expect(await createHandlerAsync({ providerId: 'own', modelId: 'other' })).toBeInstanceOf(GatewayApiHandler)
  const normal = { providerId: 'anthropic' }
  // An id that is already in its normal form gives back the same object, not a copy.
  expect(withNormalizedProviderId(normal)).toBe(normal)
})

function readRequest(config: Partial<ProviderConfig>, options?: AgentModelOptions): GatewayRequest {
  const full = { providerId: 'openai', modelId: 'm', ...config }
  return buildGatewayRequest(full, { messages: [], options })
}
