import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type {
  AgentMessage,
  AgentMessagePart,
  AgentModelEvent,
  BegunToolCall,
  EngineLogger,
  ToolResultPart,
} from '@loomdesk/engine-shared'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type AnswerPart, type ModelServer, startModelServer } from '../../../../test/support/modelServer/index.ts'
import type { GatewayProviderConfig, GatewayRequest } from '../request/index.ts'
import { createGateway } from './gateway.ts'

const KEY = 'sk-pretend-0123456789'
const READ_FILES = {
  name: 'read_files',
  description: 'Reads files.',
  inputSchema: { type: 'object', properties: { path: { type: 'string' } } },
}

/** One provider and model for each kind of API. */
const APIS = [
  {
    api: 'chat completions',
    model: { providerId: 'openai-compatible', modelId: 'pretend-large' },
    // The server checks each signature that it gets back, so here it matters that there is one, and where.
    signedAnswer: {
      messages: [{}, { reasoning_details: [{ signature: expect.any(String) }], tool_calls: [{}] }, { role: 'tool' }],
    },
  },
  {
    api: 'responses',
    model: { providerId: 'openai-native', modelId: 'gpt-5' },
    signedAnswer: {
      input: [
        {},
        { type: 'reasoning', encrypted_content: expect.any(String) },
        { role: 'assistant' },
        { type: 'function_call' },
        { type: 'function_call_output' },
      ],
    },
  },
  {
    api: 'messages',
    // It keeps its thoughts to itself unless it is asked for them.
    model: { providerId: 'anthropic', modelId: 'claude-opus-5-5' },
    signedAnswer: {
      messages: [
        {},
        { content: [{ type: 'thinking', signature: expect.any(String) }, { type: 'text' }, { type: 'tool_use' }] },
        {},
      ],
    },
  },
]

let server: ModelServer
beforeAll(async () => {
  server = await startModelServer()
})
afterAll(() => server.close())

test.for(APIS)('a conversation with thoughts and a tool is the same over $api', async ({ model, signedAnswer }) => {
  server.play([
    [
      { usage: { input: 1000, cacheRead: 800, output: 50, reasoning: 20 } },
      { think: 'The file should say it.\n\nI need to read it.' },
      'I look.',
      { call: 'read_files', input: { path: 'a.txt' } },
    ],
    'It says hello.',
  ])
  const question = userMessage('What does a.txt say?')
  const begunCalls: BegunToolCall[] = []
  const first = await ask({ ...model, messages: [question], onToolCallBegun: (call) => begunCalls.push(call) })
  expect(begunCalls).toEqual([{ toolName: 'read_files' }, { toolName: 'read_files', path: 'a.txt' }])
  expect(summarize(first)).toEqual([
    { type: 'reasoning-delta', text: 'The file should say it.\n\nI need to read it.' },
    { type: 'text-delta', text: 'I look.' },
    { type: 'tool-call-delta', toolName: 'read_files', input: { path: 'a.txt' } },
    { type: 'usage', inputTokens: 1000, cacheReadTokens: 800, outputTokens: 50, reasoningTokenCount: 20 },
    { type: 'finish', reason: 'tool-calls' },
  ])

  const answer = toAssistantMessage(first)
  const second = await ask({ ...model, messages: [question, answer, ...toResults(answer, 'hello')] })
  expect(summarize(second)).toMatchObject([
    { type: 'text-delta', text: 'It says hello.' },
    { type: 'usage' },
    { type: 'finish', reason: 'stop' },
  ])
  expect(server.requests[1]?.body).toMatchObject(signedAnswer)
})

test('arguments with a small mistake are mended, and an unknown tool does not end the turn', async () => {
  server.play([
    [
      { call: 'read_files', input: '{"path": "a.txt",}' },
      { call: 'make_coffee', input: { cups: 2 } },
    ],
    'No coffee, then.',
  ])
  const question = userMessage('Read a.txt and make coffee.')
  const first = await ask({ messages: [question] })
  expect(first.filter(({ type }) => type === 'tool-call-delta')).toMatchObject([
    { toolName: 'read_files', input: { path: 'a.txt' } },
    { toolName: 'make_coffee', input: { cups: 2 } },
  ])
  expect(first.at(-1)).toEqual({ type: 'finish', reason: 'tool-calls' })

  const answer = toAssistantMessage(first)
  const second = await ask({ messages: [question, answer, ...toResults(answer, 'Unknown tool', true)] })
  expect(second[0]).toMatchObject({ text: 'No ' })
})

test.for(APIS)('a call that was cut in a string is not completed over $api', async ({ model }) => {
  const input = '{"path": "a.txt; rm'
  server.play([{ call: 'read_files', input }])
  const events = await ask(model)
  expect(events.find(({ type }) => type === 'tool-call-delta')).toMatchObject({ inputText: input })
})

test.for(APIS)('a stop closes the connection over $api', async ({ model }) => {
  server.play([['One.', { wait: Infinity }]])
  const stop = new AbortController()
  const events: AgentModelEvent[] = []
  for await (const event of open({ ...model, signal: stop.signal })) {
    events.push(event)
    stop.abort()
  }
  expect(events.map(({ type }) => type)).toEqual(['text-delta', 'finish'])
  expect(events.at(-1)).toEqual({ type: 'finish', reason: 'aborted' })
  expect(await server.requests[0]?.ended).toBe('broken')

  // Whoever stops reading needs no signal.
  const reading = open(model)[Symbol.asyncIterator]()
  await reading.next()
  await reading.return?.()
  expect(await server.requests[1]?.ended).toBe('broken')
})

test.for(APIS)('a refused key is reported once and appears nowhere over $api', async ({ model }) => {
  server.play([{ fail: 401 }])
  const lines: unknown[] = []
  const log = (...line: unknown[]) => void lines.push(line)
  const events = await ask(model, {}, { debug: log, log, error: log })
  const host = new URL(server.url).host
  const error = `HTTP 401 (authentication_error) from ${host}: Incorrect API key provided: [redacted].`
  expect(events).toEqual([{ type: 'finish', reason: 'error', error, status: 401 }])
  expect(server.requests).toHaveLength(1)
  expect(lines).toHaveLength(1)
  expect(JSON.stringify([events, lines])).not.toContain(KEY)
})

test.for(APIS)('an address of the person never sees a key of the environment over $api', async ({ model }) => {
  for (const name of ['OPENAI_COMPATIBLE_API_KEY', 'OPENAI_API_KEY', 'ANTHROPIC_API_KEY']) vi.stubEnv(name, KEY)
  onTestFinished(() => void vi.unstubAllEnvs())
  server.play(['Hello.'])
  await ask(model, { apiKey: undefined })
  expect(server.requests).toHaveLength(1)
  expect(JSON.stringify(server.requests)).not.toContain(KEY)
})

test.for([
  { providerId: 'ollama', base: '', path: '/v1/chat/completions' },
  { providerId: 'ollama', base: '/v1/', path: '/v1/chat/completions' },
  { providerId: 'anthropic', base: '', path: '/v1/messages' },
  { providerId: 'anthropic', base: '/v1', path: '/v1/messages' },
  { providerId: 'openai-compatible', base: '/v1', path: '/v1/chat/completions' },
  { providerId: 'openai-compatible', base: '/proxy', path: '/proxy/chat/completions' },
])('$providerId at "$base" is asked at $path', async ({ providerId, base, path }) => {
  server.play(['Hello.'])
  await ask({ providerId }, { baseUrl: server.origin + base })
  expect(server.requests.map((request) => request.path)).toEqual([path])
})

test('a picture in the result of a tool reaches a model whose API knows only text there', async () => {
  server.play([{ call: 'screenshot' }, 'A red dot.'])
  const question = userMessage('What do you see?')
  const answer = toAssistantMessage(await ask({ messages: [question] }))
  const picture = [{ type: 'image', data: 'iVBORw0KGgoAAAA=', mediaType: 'image/png' }]
  await ask({ messages: [question, answer, ...toResults(answer, picture)] })
  expect(server.requests[1]?.body).toMatchObject({
    messages: [
      {},
      {},
      { role: 'tool' },
      { role: 'user', content: [{ image_url: { url: 'data:image/png;base64,iVBORw0KGgoAAAA=' } }] },
    ],
  })
})

test('the prompt cache is marked at the parts of messages, where routers look', async () => {
  server.play(['Hello.'])
  await ask({ providerId: 'openrouter', modelId: 'anthropic/claude-opus-5.5', systemPrompt: 'Be kind.' })
  const cache_control = { type: 'ephemeral' }
  expect(server.requests[0]?.body.messages).toEqual([
    { role: 'system', content: [{ type: 'text', text: 'Be kind.', cache_control }] },
    { role: 'user', content: [{ type: 'text', text: 'Hello', cache_control }] },
  ])
})

test("a model that wants to see all thoughts takes over another model's conversation", async () => {
  server.play(['Hello.', 'Yes.'])
  const answer: AgentMessage = { ...userMessage('Hello.'), role: 'assistant' }
  const messages = [userMessage('Hello'), answer, userMessage('Are you another one?')]
  await ask({ providerId: 'deepseek', modelId: 'deepseek-flash', messages })
  expect(server.requests[0]?.body.messages).toMatchObject([{}, { reasoning_content: '' }, {}])
})

test('the agent loop gets a model that takes its options and throws nothing', async () => {
  server.play(['Hello.'])
  const gateway = createGateway({ providerConfigs: [{ providerId: 'anthropic', baseUrl: server.url, apiKey: KEY }] })
  const question = { messages: [userMessage('Hello')], tools: [] }
  const model = gateway.createAgentModel({ providerId: 'anthropic', modelId: 'claude-sonnet-4-5' }, { maxTokens: 9 })
  await collect(model.stream({ ...question, options: { maxTokens: 3000, thinking: true, thinkingBudgetTokens: 2000 } }))
  expect(server.requests[0]?.body).toMatchObject({ max_tokens: 5000, thinking: { budget_tokens: 2000 } })

  const [finish, ...rest] = await collect(gateway.createAgentModel({ providerId: 'unheard-of' }).stream(question))
  expect(finish).toEqual({ type: 'finish', reason: 'error', error: 'There is no provider "unheard-of".' })
  expect(rest).toEqual([])
})

const FAILURES: { name: string; script: readonly AnswerPart[]; timeoutMs?: number; finish: object }[] = [
  {
    name: 'a broken connection',
    script: ['Half an', { end: 'broken' }],
    finish: { reason: 'error', error: 'The connection was closed before the answer was complete.' },
  },
  {
    name: 'an answer that ends without its end',
    script: ['Half an', { end: 'unfinished' }],
    finish: { reason: 'error', error: 'The connection was closed before the answer was complete.' },
  },
  {
    name: 'a failure inside the stream',
    script: ['Half an', { fail: 529, message: 'Overloaded' }],
    finish: { reason: 'error', error: 'Overloaded' },
  },
  {
    name: 'a rate limit',
    script: [{ fail: 429, retryAfter: 2 }],
    finish: { reason: 'error', status: 429, retryAfterMs: 2000 },
  },
  {
    name: 'a reached output limit',
    script: ['Half an', { end: 'max-tokens' }],
    finish: { reason: 'max-tokens' },
  },
  {
    name: 'a provider that falls silent',
    script: ['Half an', { wait: Infinity }],
    timeoutMs: 100,
    finish: { reason: 'error', error: 'The request timed out: the provider said nothing for 0.1 seconds.' },
  },
]

test.for(APIS.flatMap((api) => FAILURES.map((failure) => ({ timeoutMs: undefined, ...api, ...failure }))))(
  '$name is no success over $api',
  async ({ model, script, timeoutMs, finish }) => {
    server.play([script])
    const events = await ask(model, { timeoutMs })
    expect(events.at(-1)).toMatchObject({ type: 'finish', ...finish })
    expect(await server.requests[0]?.ended).toBeDefined()
  },
)

test.for(APIS)('odd numbers of usage fail no answer over $api', async ({ model }) => {
  const odd = { input: '120', cacheRead: -1, output: null, reasoning: 'none' } as unknown as { input: number }
  server.play([['Hello.', { usage: odd }]])
  const [, usage, finish] = await ask(model)
  expect(usage).toMatchObject({ type: 'usage', usage: { inputTokens: expect.any(Number), outputTokens: 0 } })
  expect(finish).toEqual({ type: 'finish', reason: 'stop' })
})

test('a provider that reads for long is not given up', async () => {
  const name = Symbol.for('undici.globalDispatcher.1')
  const connections = Reflect.get(globalThis, name) as { constructor: new (options: object) => object }
  Reflect.set(globalThis, name, new connections.constructor({ headersTimeout: 1, bodyTimeout: 1 }))
  onTestFinished(() => void Reflect.set(globalThis, name, connections))
  server.play([[{ wait: 1500 }, 'Half ', { wait: 1500 }, 'an answer.']])
  expect((await ask({})).at(-1)).toEqual({ type: 'finish', reason: 'stop' })
})

test.for(APIS)('an address where no model is shows itself as wrong over $api', async ({ model }) => {
  expect(await ask(model, { fetch: openWebPage })).toEqual([
    { type: 'finish', reason: 'error', error: expect.stringContaining('Check the address') },
  ])
})

test('a line without an end does not fill the memory', async () => {
  let sent = 0
  const line = new ReadableStream<Uint8Array>({
    pull(controller) {
      sent += 1
      controller.enqueue(new Uint8Array(1024 * 1024).fill(120))
    },
  })
  const send = async () => new Response(line, { headers: { 'content-type': 'text/event-stream' } })
  expect(await ask({}, { fetch: send })).toMatchObject([{ type: 'finish', error: expect.stringContaining('16 MB') }])
  expect(sent).toBeLessThan(30)
})

test.for([
  { baseUrl: 'localhost:1234/v1', error: 'must begin with "http://"' },
  { baseUrl: 'https://me:hidden@models.example/v1', error: 'must not hold a name or a password' },
])('the address $baseUrl is refused, and not repeated', async ({ baseUrl, error }) => {
  const reason: unknown = await ask({}, { baseUrl }).catch((thrown: unknown) => thrown)
  expect(String(reason)).toContain(error)
  expect(String(reason)).not.toContain(baseUrl)
})

test.for(APIS)('no other address gets the key and the conversation over $api', async ({ model }) => {
  const moved = createServer((request, response) => {
    response.writeHead(307, { location: new URL(String(request.url), server.url).href }).end()
  })
  await once(moved.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    moved.close().closeAllConnections()
  })
  const asked = server.requests.length
  const baseUrl = `http://127.0.0.1:${(moved.address() as AddressInfo).port}/v1`
  const error = expect.stringContaining(`points to ${new URL(server.url).origin}. Check the address`)
  expect(await ask(model, { baseUrl })).toEqual([{ type: 'finish', reason: 'error', error }])
  expect(server.requests).toHaveLength(asked)
})

async function openWebPage(): Promise<Response> {
  return new Response('<html></html>', { headers: { 'content-type': 'text/html' } })
}

type Question = Partial<GatewayRequest>

function open(
  question: Question,
  config: Partial<GatewayProviderConfig> = {},
  logger?: EngineLogger,
): AsyncIterable<AgentModelEvent> {
  const { providerId = 'openai-compatible', modelId = 'pretend-large' } = question
  const gateway = createGateway({
    providerConfigs: [{ providerId, baseUrl: server.url, apiKey: KEY, ...config }],
    logger,
  })
  const reasoning = { enabled: true }
  return gateway.stream({
    messages: [userMessage('Hello')],
    tools: [READ_FILES],
    reasoning,
    ...question,
    providerId,
    modelId,
  })
}

function ask(...question: Parameters<typeof open>): Promise<AgentModelEvent[]> {
  return collect(open(...question))
}

async function collect(answer: AsyncIterable<AgentModelEvent>): Promise<AgentModelEvent[]> {
  const events: AgentModelEvent[] = []
  for await (const event of answer) events.push(event)
  return events
}

function userMessage(text: string): AgentMessage {
  return { id: text, role: 'user', content: [{ type: 'text', text }], createdAt: 0 }
}

/** Joins what arrives in pieces, and leaves out what differs from one provider to the next. */
function summarize(events: readonly AgentModelEvent[]): object[] {
  const summary: { type: string; text?: string }[] = []
  for (const event of events) {
    const last = summary.at(-1)
    if (event.type === 'text-delta' || event.type === 'reasoning-delta') {
      if (last?.type === event.type) last.text += event.text
      else summary.push({ type: event.type, text: event.text })
    } else if (event.type === 'tool-call-delta') {
      const { type, toolName, input } = event
      summary.push({ type, toolName, input } as object as { type: string })
    } else if (event.type === 'usage') {
      const { totalCost: _, cacheWriteTokens: __, ...tokens } = event.usage
      summary.push({ type: event.type, ...tokens })
    } else {
      summary.push(event)
    }
  }
  return summary
}

/** The answer as the agent loop keeps it. */
function toAssistantMessage(events: readonly AgentModelEvent[]): AgentMessage {
  const content: AgentMessagePart[] = []
  for (const event of events) {
    const last = content.at(-1)
    if (event.type === 'text-delta') {
      if (last?.type === 'text') last.text += event.text
      else content.push({ type: 'text', text: event.text })
    } else if (event.type === 'reasoning-delta') {
      if (last?.type !== 'reasoning') content.push({ type: 'reasoning', text: event.text })
      else Object.assign(last, { text: last.text + event.text, metadata: { ...last.metadata, ...event.metadata } })
    } else if (event.type === 'tool-call-delta') {
      const { toolCallId, toolName = '', input, metadata } = event
      content.push({ type: 'tool-call', toolCallId, toolName, input, metadata })
    }
  }
  return { id: 'answer', role: 'assistant', content, createdAt: 0 }
}

function toResults({ content }: AgentMessage, output: unknown, isError = false): AgentMessage[] {
  return content
    .filter((part) => part.type === 'tool-call')
    .map(({ toolCallId, toolName }): ToolResultPart => ({ type: 'tool-result', toolCallId, toolName, output, isError }))
    .map((part) => ({ id: part.toolCallId, role: 'tool', content: [part], createdAt: 0 }))
}
