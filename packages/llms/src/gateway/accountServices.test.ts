/*
 * Sends one question through a complete handler with a fake HTTP client, to check which address a
 * provider's request goes to and which error text a refusal ends with. Addresses come from stubbed
 * environment variables or from the configuration.
 */
import type { AgentModelEvent, ProviderConfig } from '@loomdesk/engine-shared'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createHandlerAsync } from './apiHandler.ts'

afterEach(() => {
  // Without this, the stubbed addresses would still be set in later tests.
  vi.unstubAllEnvs()
})

/** Asks a model, and answers where the request went and how the answer ended. */
async function ask(config: ProviderConfig, answer = Response.json({}, { status: 500 })) {
  let url = ''
  const send: typeof fetch = async (input) => {
    // `fetch` may be given a string, a URL or a Request, and wrapping it yields the address for
    // all three.
    url = new Request(input).url
    return answer
  }
  // `config` comes last, so that a test can replace the defaults.
  const handler = await createHandlerAsync({ modelId: 'm', apiKey: 'key', fetch: send, ...config })
  onTestFinished(() => handler.dispose?.())
  const messages = [{ id: 'a', role: 'user' as const, content: [{ type: 'text' as const, text: 'Hi' }], createdAt: 0 }]
  const events: AgentModelEvent[] = []
  // The stream has to be read to its end, because the last event tells how the answer ended.
  for await (const event of handler.stream!({ messages, tools: [] })) events.push(event)
  return { url, end: events.at(-1) }
}

test('each account reaches the models of its own service', async () => {
  vi.stubEnv('TARVO_API_BASE_URL', 'https://accounts.example')
  vi.stubEnv('TARVO_OCA_INTERNAL_BASE_URL', 'https://inside.example')
  vi.stubEnv('TARVO_OCA_EXTERNAL_BASE_URL', 'https://outside.example')
  expect(await ask({ providerId: 'tarvo' })).toMatchObject({ url: 'https://accounts.example/api/v1/chat/completions' })
  expect(await ask({ providerId: 'oca' })).toMatchObject({ url: 'https://inside.example/chat/completions' })
  const outside = { providerId: 'oca', oca: { mode: 'external' } }
  expect(await ask(outside)).toMatchObject({ url: 'https://outside.example/chat/completions' })
})

// Both the wording and the status count: an unknown message with 403, or a known one with 401, is
// reported by its HTTP status.
test.each([
  ['An organization cannot use an individual inference subscription', 403, 'Choose your personal account.'],
  ['The user is not subscribed', 403, 'Your account has no subscription'],
  ['The model is not for you', 403, 'HTTP 403'],
  ['The user is not subscribed', 401, 'HTTP 401'],
])('"%s" with status %i', async (message, status, expected) => {
  const config = { providerId: 'tarvo-pass', baseUrl: 'https://accounts.example/api/v1' }
  const { end } = await ask(config, Response.json({ error: { message } }, { status }))
  expect(end).toMatchObject({ reason: 'error', status, error: expect.stringContaining(expected) })
})
