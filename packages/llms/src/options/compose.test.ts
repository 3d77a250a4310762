/*
 * Checks what `composeAiSdkProviderOptions` makes of a call, mostly by its effect on the wire. For
 * the first table, `sendThroughAdapter` hands the options to a real AI SDK adapter whose `fetch`
 * is replaced, catches the request body, and the test compares what goes beyond the ordinary
 * fields. This also shows options that an adapter drops or renames. The later tests look at the
 * composed options themselves, where it matters under which adapter's name they stand.
 */
import { createAnthropic } from '@ai-sdk/anthropic'
import { createOpenAI } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import type { LanguageModelV3, LanguageModelV3Prompt } from '@ai-sdk/provider'
import { isRecord } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { BUILTIN_PROVIDER_MAP, type ProviderClient } from '../providers/index.ts'
import type { GatewayRequest } from '../request/index.ts'
import { testCall } from '../request/testCall.fixture.ts'
import { composeAiSdkProviderOptions } from './index.ts'

/**
 * Taken from the fixture, so a field added to `testCall` can be used in the rows at once.
 */
type Call = Parameters<typeof testCall>[0]

const thinking = { enabled: true, effort: 'high' }
/**
 * Keeps an effort on purpose of the comparison: rows with it show that the switch wins, as where
 * OpenRouter gets "none" and not "high".
 */
const off = { enabled: false, effort: 'high' }

/** What stands in every request. */
const ORDINARY = ['model', 'messages', 'input', 'max_tokens', 'max_output_tokens', 'stream']

// Each row has a name, the call and the fields expected beyond `ORDINARY`. The older Claude's
// budget of 8000 is four fifths of 10_001, rounded down. A session id of 65 characters has to come
// out as 64 hexadecimal digits, while the short "s1" goes through unchanged.
test.each<[string, Call, object]>([
  [
    'an adaptive Claude thinks with an effort',
    { providerId: 'anthropic', modelId: 'claude-sonnet-5', reasoning: thinking },
    {
      thinking: { type: 'adaptive', display: 'summarized' },
      output_config: { effort: 'high' },
      cache_control: { type: 'ephemeral' },
    },
  ],
  [
    'an older Claude thinks with a budget',
    { providerId: 'anthropic', modelId: 'claude-haiku-4-5', maxTokens: 10_001, reasoning: thinking },
    { thinking: { type: 'enabled', budget_tokens: 8000 }, cache_control: { type: 'ephemeral' } },
  ],
  [
    'OpenAI gets its effort and the session, and keeps nothing',
    { providerId: 'openai-native', modelId: 'gpt-6-sol', reasoning: thinking, metadata: { sessionId: 's1' } },
    {
      reasoning: { effort: 'high', summary: 'auto' },
      store: false,
      include: ['reasoning.encrypted_content'],
      prompt_cache_key: 's1',
    },
  ],
  [
    'also for a session whose id is longer than OpenAI allows',
    { providerId: 'openai-native', modelId: 'gpt-6-sol', metadata: { sessionId: 's'.repeat(65) } },
    {
      store: false,
      include: ['reasoning.encrypted_content'],
      prompt_cache_key: expect.stringMatching(/^[\da-f]{64}$/),
    },
  ],
  [
    'OpenRouter has one form for all makers',
    { providerId: 'openrouter', modelId: 'anthropic/claude-sonnet-5', reasoning: thinking },
    { reasoning: { effort: 'high' }, cache_control: { type: 'ephemeral' } },
  ],
  [
    'also for a budget',
    { providerId: 'openrouter', modelId: 'x-ai/grok-4.7', reasoning: { ...thinking, budgetTokens: 2048 } },
    { reasoning: { max_tokens: 2048 } },
  ],
  [
    'and for none',
    { providerId: 'openrouter', modelId: 'x-ai/grok-4.7', reasoning: off },
    { reasoning: { effort: 'none' } },
  ],
  [
    'Qwen is cached by marks in its messages',
    { providerId: 'openrouter', modelId: 'qwen/qwen-plus', family: 'qwen' },
    {},
  ],
  [
    'any other endpoint gets the effort alone',
    { providerId: 'openai-compatible', reasoning: thinking },
    { reasoning_effort: 'high' },
  ],
  ['DeepSeek too', { providerId: 'deepseek', reasoning: thinking }, { reasoning_effort: 'high' }],
  [
    'Claude behind a router that knows it, too',
    { providerId: 'requesty', modelId: 'anthropic/claude-sonnet-4.6', reasoning: thinking },
    { reasoning_effort: 'high' },
  ],
  [
    'Claude behind any other endpoint gets nothing it may refuse',
    { providerId: 'openai-compatible', modelId: 'claude-x', reasoning: thinking },
    {},
  ],
  ['which can be told not to think', { providerId: 'deepseek', reasoning: off }, { thinking: { type: 'disabled' } }],
  [
    'also where a person has entered its address',
    { providerId: 'openai-compatible', baseUrl: 'https://api.deepseek.com/v1', reasoning: off },
    { thinking: { type: 'disabled' } },
  ],
  [
    'a server of its own hands it on to the template',
    { providerId: 'openai-compatible', modelId: 'qwen3', baseUrl: 'http://192.168.1.20:8000/v1', reasoning: off },
    { chat_template_kwargs: { enable_thinking: false } },
  ],
  [
    'OpenAI gets the lowest level that the model has',
    { providerId: 'openai-native', modelId: 'gpt-6-sol', effortLevels: ['low', 'none'], reasoning: off },
    { reasoning: { effort: 'none' }, store: false, include: ['reasoning.encrypted_content'] },
  ],
  [
    'and none where nobody knows them',
    { providerId: 'openai-native', modelId: 'gpt-6-sol', reasoning: off },
    { store: false, include: ['reasoning.encrypted_content'] },
  ],
  [
    'Claude behind OpenRouter thinks a little',
    { providerId: 'openrouter', modelId: 'anthropic/claude-opus-5.5', reasoning: off },
    { reasoning: { effort: 'low' }, cache_control: { type: 'ephemeral' } },
  ],
  [
    'Ollama stops a model that thinks by itself',
    { providerId: 'ollama', reasoning: off },
    { reasoning_effort: 'none', reasoning: { effort: 'none' } },
  ],
  [
    "GLM has a switch at its maker's endpoint",
    { providerId: 'openai-compatible', modelId: 'glm-5.3', baseUrl: 'https://api.z.ai/api/paas/v4', reasoning: off },
    { thinking: { type: 'disabled' } },
  ],
  [
    'and another behind OpenRouter',
    { providerId: 'openrouter', modelId: 'z-ai/glm-5.3', reasoning: thinking },
    { reasoning: { effort: 'high', enabled: true } },
  ],
])('%s', async (_name, call, expected) => {
  const body = await sendThroughAdapter(call)
  // Only names at the top level are looked at. Cache marks within `messages` therefore don't show,
  // and the Qwen row expects nothing more.
  const extra = Object.entries(body).filter(([name]) => !ORDINARY.includes(name))
  expect(Object.fromEntries(extra)).toEqual(expected)
})

// The options have to stand under the name that the serving adapter reads, which can differ within
// one service: on Vertex, Gemini's go under `vertex` and Claude's under `anthropic`.
test.each([
  ['gemini', 'gemini-2.5-flash', { google: { thinkingConfig: { thinkingBudget: 0 } } }],
  ['vertex', 'gemini-2.5-flash', { vertex: { thinkingConfig: { thinkingBudget: 0 } } }],
  ['vertex', 'claude-opus-5', { anthropic: { effort: 'low' } }],
  ['ollama', 'qwen3', { openaiCompatible: { reasoningEffort: 'none' } }],
])("a provider of one's own that %s serves can be told not to think", (service, modelId, expected) => {
  const [request, context] = testCall({
    providerId: 'mine',
    modelId,
    reasoning: { enabled: false },
    provider: BUILTIN_PROVIDER_MAP.get(service)?.manifest,
  })
  // Has to be set before the options are composed. The id "mine" doesn't tell which service is
  // behind the provider; this does.
  context.config.routingProviderId = service
  // Compares only the fields named in the row, so other options may stand beside them.
  expect(composeAiSdkProviderOptions(request, context)).toMatchObject(expected)
})

test('a provider that people added is told the options of its adapter', () => {
  // No built-in manifest is used here, only the client's name.
  const provider = { client: 'anthropic' }
  const [request, context] = testCall({ providerId: 'mine', modelId: 'claude-sonnet-5', reasoning: thinking, provider })
  // An exact comparison: no other adapter's options may appear, nor the `cache_control` that the
  // built-in Anthropic provider gets in the table above.
  expect(composeAiSdkProviderOptions(request, context)).toEqual({
    anthropic: { effort: 'high', thinking: { type: 'adaptive', display: 'summarized' } },
  })
})

test('a provider that is only called "openai" is any compatible endpoint', () => {
  // The session id is there to show that it has no effect: neither a cache key nor `store` may
  // come out, though the built-in OpenAI provider gets both.
  const options = composeAiSdkProviderOptions(...testCall({ providerId: 'openai', metadata: { sessionId: 's1' } }))
  expect(options).toEqual({ openaiCompatible: { strictJsonSchema: false }, openai: { strictJsonSchema: false } })
})

test('the Codex server gets its instructions and its speed', () => {
  const call = testCall({ providerId: 'openai-codex', systemPrompt: 'Be kind.', fastMode: true, reasoning: thinking })
  const options = composeAiSdkProviderOptions(...call)
  expect(options['codex-app-server']).toEqual({ configOverrides: { service_tier: 'fast' }, effort: 'high' })
  // The system prompt goes as `instructions`, and "remove" makes the adapter drop system messages,
  // so the two belong together.
  expect(options.openai).toMatchObject({ instructions: 'Be kind.', store: false, systemMessageMode: 'remove' })
})

/** The body that the provider's real adapter makes of the options. */
async function sendThroughAdapter(call: Call): Promise<Record<string, unknown>> {
  // A provider id that isn't built in finds nothing here. The call then has no manifest and goes
  // through the compatible adapter.
  const builtin = BUILTIN_PROVIDER_MAP.get(call.providerId ?? '')
  // The manifest replaces any `provider` in the call, so a row cannot bring its own.
  const [request, context] = testCall({ ...call, provider: builtin?.manifest })
  // Filled by the replaced `fetch` while `doGenerate` runs, so it can be read only after that call
  // has been awaited.
  let body: unknown
  const settings = {
    apiKey: 'k',
    baseURL: 'https://api.invalid',
    // Nothing reaches the network: the body is noted and the request refused. A refusal saves
    // building a valid answer for each adapter's format.
    fetch: async (_input: unknown, init?: RequestInit) => {
      if (typeof init?.body === 'string') body = JSON.parse(init.body)
      // The empty object doesn't have the form of a service's error, so the adapters take the
      // status text as their message.
      return new Response('{}', { status: 400, statusText: 'Refused' })
    },
  }
  const providerOptions = composeAiSdkProviderOptions(request, context)
  const prompt: LanguageModelV3Prompt = [{ role: 'user', content: [{ type: 'text', text: 'Hi' }] }]
  // Waiting for "Refused" proves that the adapter got as far as sending. If it failed earlier, the
  // test would stop here with that error instead of comparing an empty body.
  await expect(adapterFor(request, builtin?.client, settings).doGenerate({ prompt, providerOptions })).rejects.toThrow(
    'Refused',
  )
  return isRecord(body) ? body : {}
}

function adapterFor(
  { providerId, modelId }: GatewayRequest,
  client: ProviderClient | undefined,
  settings: { apiKey: string; baseURL: string; fetch: typeof fetch },
): LanguageModelV3 {
  if (client === 'anthropic') return createAnthropic(settings).languageModel(modelId)
  // The Responses API nests the effort, so the OpenAI rows expect `reasoning.effort` where the
  // compatible ones mostly have `reasoning_effort`.
  if (client === 'openai') return createOpenAI(settings).responses(modelId)
  // Takes every other client, OpenRouter's included. The adapter also reads options under its own
  // name, so it is given the provider's id; otherwise fields meant for that provider alone would
  // be missing from the body.
  return createOpenAICompatible({ ...settings, name: providerId }).chatModel(modelId)
}
