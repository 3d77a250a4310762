/*
 * Sends requests for several hosted providers over real HTTP to servers on the loopback address,
 * then checks what arrived and which events came back. `listen` starts a server that records
 * requests and answers as the test decides, and `ask` sends one user message through a new handler
 * and collects its events. Where a test cares about the request alone, the server just refuses it.
 * Both helpers register their cleanup with the running test, so they have to be called inside one.
 */
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { AgentMessage, AgentMessagePart, AgentModelEvent, ProviderConfig } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { pngPicture } from '../../../../test/support/picture.ts'
import { createHandlerAsync } from './apiHandler.ts'

type Exchange = { path: string; headers: IncomingHttpHeaders; body: string }

/**
 * An answer of `undefined` becomes status 403 with an empty JSON object, and a string becomes
 * status 200 with that text as the body.
 */
async function listen(answer: (exchange: Exchange) => string | undefined | Promise<string>) {
  const requests: Exchange[] = []
  const server = createServer(async (request, response) => {
    // The body is read to its end before the exchange is recorded, so `requests` follows the order
    // in which bodies were complete.
    const exchange = { path: request.url ?? '', headers: request.headers, body: await text(request) }
    // Recorded before the answer is awaited, so a request whose answer is held back is already in
    // the list.
    requests.push(exchange)
    const body = await answer(exchange)
    response.writeHead(body === undefined ? 403 : 200, { 'content-type': 'text/event-stream' }).end(body ?? '{}')
  })
  // Port 0 lets the system choose a free port. The number is known once the server listens, which
  // is why the address is read after this wait.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return { requests, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

async function ask(
  config: ProviderConfig,
  content: AgentMessagePart[] = [{ type: 'text', text: 'Hello' }],
): Promise<AgentModelEvent[]> {
  const handler = await createHandlerAsync(config)
  // Registered before the stream is read, so the handler is released even if reading throws.
  onTestFinished(() => handler.dispose?.())
  const messages = [{ id: 'a', role: 'user' as const, content, createdAt: 0 }]
  const events: AgentModelEvent[] = []
  for await (const event of handler.stream!({ messages, tools: [] })) events.push(event)
  return events
}

test('an application of Dify answers', async () => {
  const { requests, url } = await listen(() =>
    [
      { event: 'message', answer: 'Hi', conversation_id: 'c', message_id: 'm' },
      { event: 'message_end', conversation_id: 'c', message_id: 'm', metadata: { usage: { prompt_tokens: 1 } } },
    ]
      .map((event) => `data: ${JSON.stringify(event)}\n\n`)
      .join(''),
  )
  const events = await ask({ providerId: 'dify', modelId: 'app', baseUrl: url, apiKey: 'app-pretend' })
  expect(events).toContainEqual({ type: 'text-delta', text: 'Hi' })
  expect(events.at(-1)).toEqual({ type: 'finish', reason: 'stop' })
  expect(requests).toMatchObject([{ path: '/chat-messages', headers: { authorization: 'Bearer app-pretend' } }])
})

test('an application of Dify gets pictures in their order, and a redirect leads no word elsewhere', async () => {
  const elsewhere = await listen(() => '{}')
  // Holds back the answer for the small picture until the wide one has arrived. Uploads made one
  // after the other would wait here until the test times out.
  const wideArrived = Promise.withResolvers<void>()
  const { requests, url } = await listen(({ path, body }) => {
    if (path !== '/files/upload') return undefined
    // In a PNG the width follows the name IHDR as four bytes, highest first, so this looks for a
    // width of 8. These bytes are ASCII and survive the reading of the body as text.
    if (!body.includes('IHDR\0\0\0\b')) {
      wideArrived.resolve()
      return '{"id":"wide"}'
    }
    return wideArrived.promise.then(() => '{"id":"small"}')
  })
  const image = { type: 'image' as const, image: pngPicture(), mediaType: 'image/png' }
  const config = { providerId: 'dify', modelId: 'app', apiKey: 'app-pretend' }
  await ask({ ...config, baseUrl: url }, [{ type: 'text', text: 'Look' }, image, { ...image, image: pngPicture(16) }])
  expect(requests.map(({ path }) => path)).toEqual(['/files/upload', '/files/upload', '/chat-messages'])
  // The wide picture is answered first, yet the small one has to be listed first: the order
  // follows the message and not the end of the uploads.
  const files = ['small', 'wide'].map((id) => ({ type: 'image', transfer_method: 'local_file', upload_file_id: id }))
  expect(JSON.parse(requests[2]?.body ?? '')).toMatchObject({ query: 'Look', user: 'loomdesk', files })

  // Status 307 asks a client to repeat the same method and body at the new address, so a redirect
  // that was followed would show up in `elsewhere.requests`.
  const redirect = createServer((_, response) => response.writeHead(307, { location: elsewhere.url }).end())
  await once(redirect.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void redirect.close())
  const baseUrl = `http://127.0.0.1:${(redirect.address() as AddressInfo).port}`
  const events = await ask({ ...config, baseUrl }, [{ type: 'text', text: 'Look' }, image])
  expect(events.at(-1)).toMatchObject({ reason: 'error' })
  expect(elsewhere.requests).toEqual([])
})

test('Bedrock is asked at its address, and with the key that was entered', async () => {
  // Stays set for all three requests below, so each of them also shows that what was configured
  // goes before the token of the environment.
  vi.stubEnv('AWS_BEARER_TOKEN_BEDROCK', 'of-the-environment')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { requests, url } = await listen(() => undefined)
  const aws = { accessKey: 'AKIA', secretKey: 'hidden' }
  const config = { providerId: 'bedrock', modelId: 'anthropic.claude-x', baseUrl: url, region: 'eu-west-1' }
  const credentials = join(useFolder(), 'credentials')
  writeFileSync(credentials, '[work]\naws_access_key_id = AKIAWORK\naws_secret_access_key = hidden\n')
  // Points the AWS libraries to the file written here, so the profile "work" does not depend on
  // the machine's own credentials.
  vi.stubEnv('AWS_SHARED_CREDENTIALS_FILE', credentials)
  await ask({ ...config, apiKey: 'entered' })
  await ask({ ...config, aws: { profile: 'work' } })
  // The last event is the "finish" event, which carries the status of the server's refusal.
  const [refusal] = (await ask({ ...config, aws })).slice(-1)
  expect(refusal).toMatchObject({ reason: 'error', status: 403 })
  // In the order of the calls: the entered key as a bearer token, then signatures made with the
  // keys of the profile and with those given directly. The region is part of a signature's
  // credential scope, so the third pattern can look for it.
  expect(requests.map(({ headers }) => headers.authorization)).toEqual([
    'Bearer entered',
    expect.stringContaining('Credential=AKIAWORK'),
    expect.stringMatching(/^AWS4-HMAC-SHA256 Credential=AKIA.*eu-west-1/),
  ])
})

test.each(['low', 'medium', 'max'])('Mistral thinks where the effort "%s" is chosen', async (reasoningEffort) => {
  const { requests, url } = await listen(() => undefined)
  const config = { providerId: 'mistral', modelId: 'mistral-medium-latest', baseUrl: url, apiKey: 'k' }
  await ask({ ...config, thinking: true, reasoningEffort })
  // All three levels arrive as "high", so "low" is raised and "max" is lowered.
  expect(JSON.parse(requests[0]?.body ?? '')).toMatchObject({ reasoning_effort: 'high' })
})

test('Claude on Bedrock thinks as much as it shall, and caches the conversation', async () => {
  const { requests, url } = await listen(() => undefined)
  const config = { providerId: 'bedrock', modelId: 'eu.anthropic.claude-opus-5-5-v1:0', baseUrl: url, apiKey: 'k' }
  await ask({ ...config, region: 'eu-west-1', thinking: true, reasoningEffort: 'high' })
  // The cache point stands behind the text, so the cached part includes the message. The effort
  // travels beside the adaptive thinking, without a token budget.
  expect(JSON.parse(requests[0]?.body ?? '')).toMatchObject({
    messages: [{ content: [{ text: 'Hello' }, { cachePoint: { type: 'default' } }] }],
    additionalModelRequestFields: { thinking: { type: 'adaptive' }, output_config: { effort: 'high' } },
  })
})

const metadata = { details: { bedrock: { signature: 's' } } }
/**
 * The number serves as id, time and part of the thought's text, so a thought found in a request
 * body tells which message it came from.
 */
const answerAt = (createdAt: number): AgentMessage => ({
  id: `${createdAt}`,
  role: 'assistant',
  content: [
    { type: 'reasoning', text: `Thought ${createdAt}`, metadata },
    { type: 'text', text: 'Hi' },
  ],
  createdAt,
})
/**
 * Keeps the reasoning part although the role is "user", so these messages would also show up in
 * the search for thoughts.
 */
const sayAsPerson = (createdAt: number): AgentMessage => ({ ...answerAt(createdAt), role: 'user' })

test('Claude on Bedrock sees its thoughts again while nothing before them has changed', async () => {
  const { requests, url } = await listen(() => undefined)
  const config = { providerId: 'bedrock', modelId: 'eu.anthropic.claude-opus-5-5-v1:0', baseUrl: url, apiKey: 'k' }
  const handler = await createHandlerAsync({ ...config, region: 'eu-west-1', thinking: true })
  onTestFinished(() => handler.dispose?.())
  // The summary is newer than the answer that it has left word for word.
  const messages = [sayAsPerson(1), answerAt(2), sayAsPerson(5), answerAt(4), answerAt(6)]
  for await (const _ of handler.stream!({ messages, tools: [] })) continue
  // Answer 4 stands behind a message made later, at 5, so it was not written with that message
  // before it. Answer 6 is newer than everything ahead of it and keeps its thought. Thought 2 and
  // those in the user messages are left out as well.
  expect(requests[0]?.body.match(/Thought \d/g)).toEqual(['Thought 6'])
})

test('an endpoint of Azure learns for which version a request was written', async () => {
  const { requests, url } = await listen(() => undefined)
  const azure = { apiVersion: '2026-10-01' }
  // The version is set under `azure` although the provider id is a general one:
  // `buildProviderOptions` passes it on whatever the provider is.
  await ask({ providerId: 'openai-compatible', modelId: 'gpt', baseUrl: url, apiKey: 'k', azure })
  expect(requests.map(({ path }) => path)).toEqual(['/chat/completions?api-version=2026-10-01'])
})

test('two accounts of SAP AI Core each work with their own sign-in', async () => {
  const { requests, url } = await listen(({ path, headers }) => {
    if (path !== '/oauth/token') return undefined
    // Basic authorization is the base64 form of id and secret with a colon between them. The part
    // before the colon goes into the token, so client "one" receives "token-of-one".
    const [client] = Buffer.from(String(headers.authorization).replace('Basic ', ''), 'base64').toString().split(':')
    return JSON.stringify({ access_token: `token-of-${client}`, expires_in: 3600 })
  })
  for (const clientId of ['one', 'two', 'one']) {
    const sap = { clientId, clientSecret: 'hidden', tokenUrl: url, deploymentId: 'd1' }
    await ask({ providerId: 'sapaicore', modelId: 'gpt', baseUrl: url, sap })
  }
  const asked = requests.filter(({ path }) => path !== '/oauth/token')
  // Sets are compared, so the repeated account counts once and order plays no part.
  expect(new Set(asked.map(({ headers }) => headers.authorization))).toEqual(
    new Set(['Bearer token-of-one', 'Bearer token-of-two']),
  )
  // The environment belongs to the whole process, so a key left there would reach beyond the
  // account it was meant for.
  expect(process.env.AICORE_SERVICE_KEY).toBeUndefined()

  const incomplete = { providerId: 'sapaicore', modelId: 'gpt', baseUrl: url, sap: { clientId: 'one', tokenUrl: url } }
  // Incomplete settings make `ask` reject, unlike a refusal by the server, which arrives as the
  // last event.
  await expect(ask(incomplete)).rejects.toThrow('missing required configuration: sap.clientSecret.')
})
