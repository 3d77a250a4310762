/*
 * Checks askOnce against a model server that plays a script. Most cases go through one helper,
 * which starts the server, saves a provider with its address, asks, and hands back the answer with
 * the first request that arrived. They cover the joined text, several error codes and the second
 * try without a response format.
 */
import { expect, test } from 'vitest'
import { type Script, startModelServer } from '../../../test/support/modelServer/index.ts'
import { askOnce } from './askOnce.ts'
import { openTestProviders } from './testProviders.fixture.ts'

/**
 * The options are spread over the question last, so a case can add a time limit, a signal or a
 * format. With "await using" the server is disposed of also when askOnce rejects.
 */
async function ask(script: Script, options: Partial<Parameters<typeof askOnce>[1]> = {}) {
  await using server = await startModelServer()
  server.play(script)
  const { providers } = openTestProviders()
  const saved = { type: 'openai-compatible', name: 'P', baseUrl: server.url, apiKey: 'sk-pretend' } as const
  const { id: providerId } = await providers.upsertProvider(saved)
  const question = { systemPrompt: 'Name it.', userPrompt: 'A red fox.', providerId, modelId: 'pretend-small' }
  const answer = await askOnce(providers, { ...question, ...options })
  return { answer, request: server.requests[0] }
}

test('one question gets one answer from the model that was named', async () => {
  // The thought must not show up in the text: readAnswer joins only the chunks of type 'text',
  // here 'Red ' and 'fox'.
  const { answer, request } = await ask([[{ think: 'Hm.' }, 'Red ', 'fox']])
  expect(answer).toMatchObject({ text: 'Red fox', use: { account: expect.any(String) } })
  expect(request?.body.model).toBe('pretend-small')
  expect(request?.headers.authorization).toBe('Bearer sk-pretend')
})

// The slow model sends some text and then waits 60 seconds against a limit of 30 ms, so the half
// answer is dropped. The answer ' ' is empty once trimmed, and counts as a model error.
test.each([
  ['a slow model', [['Half of it', { wait: 60_000 }]], { timeoutMs: 30 }, 'timeout', 'within 30 ms'],
  ['a withdrawn question', ['Hello.'], { signal: AbortSignal.abort() }, 'aborted', 'withdrawn'],
  ['a refused request', [{ fail: 429 }], {}, 'model-error', 'HTTP 429'],
  ['an empty answer', [' '], {}, 'model-error', 'answered nothing'],
] as const)('%s answers nothing', async (_case, script, options, code, message) => {
  await expect(ask(script as unknown as Script, options)).rejects.toMatchObject({
    code,
    message: expect.stringContaining(message),
  })
})

// The refusal has to name response_format, because askOnce looks for that word before it asks
// again. The request checked here is the first one, which still carries the format; '{}' can come
// only from the second.
test('a server that cannot be held to JSON is asked without', async () => {
  const message = "'response_format.type' must be 'json_schema' or 'text'"
  const script: Script = [({ body }) => (body.response_format ? { fail: 400, message } : '{}')]
  const { answer, request } = await ask(script, { responseFormat: 'json' })
  expect(request?.body.response_format).toEqual({ type: 'json_object' })
  expect(answer.text).toBe('{}')
})

// Nothing was saved under 'gone', so connecting fails before any request, and no server is needed.
test('a deleted provider cannot be asked', async () => {
  const question = { systemPrompt: '', userPrompt: 'Hello', providerId: 'gone', modelId: 'm' }
  await expect(askOnce(openTestProviders().providers, question)).rejects.toMatchObject({ code: 'provider-unavailable' })
})
