/*
 * Checks that conversations in the request formats of several model providers pass a local
 * scripted server without being refused. The gateway tests build a history by hand with message,
 * picture and shot, send it through createGateway and look at the last part of the stream. The
 * session tests let SessionRuntime run whole turns, in which the script may call a tool and the
 * session answers with its result. In both, server.play lays down the answers first, and
 * server.requests shows afterwards what was sent.
 */
import { SessionRuntime } from '@loomdesk/engine-agents'
import { createGateway, createHandlerAsync, loadModelCatalog, registerCatalogModels } from '@loomdesk/engine-llms'
import { type AgentMessage, type AgentMessagePart, createTool, type ToolResultPart } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test } from 'vitest'
import { openTestProviders } from '../../src/main/providers/testProviders.fixture.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { pngPicture } from '../support/picture.ts'

const look = createTool({
  name: 'look',
  description: 'Looks.',
  inputSchema: { type: 'object', properties: {} },
  execute: async () => [{ type: 'text', text: '' }, shot(pngPicture())],
})

const APIS = [
  { api: 'chat completions', providerId: 'openai-compatible', modelId: 'pretend-large' },
  { api: 'responses', providerId: 'openai-native', modelId: 'gpt-5' },
  { api: 'messages', providerId: 'anthropic', modelId: 'claude-opus-5-5' },
  { api: 'contents', providerId: 'gemini', modelId: 'gemini-3.8-flash' },
  { api: "Vertex's contents", providerId: 'vertex', modelId: 'gemini-2.5-pro', path: '/v1beta' },
  { api: "Mistral's chat completions", providerId: 'mistral', modelId: 'mistral-large-latest' },
]

/** What somebody or something has put into a conversation once, and every later request carries again. */
const BLOCKS: {
  name: string
  said?: AgentMessagePart[]
  /**
   * Stands in both the call and its result, which must agree. The long one among the blocks has 10
   * + 80 + 2 = 92 characters, with a dot and a colon.
   */
  toolCallId?: string
  /**
   * Input of the call. In the block with half a surrogate pair, the first half ends a key and the
   * second begins a value, so neither string is valid Unicode by itself.
   */
  called?: object
  answered?: Partial<ToolResultPart>
}[] = [
  { name: 'a text file that is named .png', said: [picture(base64('Hello'))] },
  { name: 'an SVG', said: [picture(base64('<svg xmlns="http://www.w3.org/2000/svg"/>'), 'image/svg+xml')] },
  { name: 'a BMP', answered: { output: [shot(base64(`BM${'\0'.repeat(60)}`), 'image/bmp')] } },
  { name: 'a picture of a whole page', said: [picture(pngPicture(10, 8001))] },
  { name: 'half a surrogate pair in a call', called: { 'text \uD83D': ['\uDE00 text'] } },
  { name: "another provider's call id", toolCallId: `functions.${'look'.repeat(20)}:0` },
  { name: 'an empty text beside a picture', answered: { output: [{ type: 'text', text: '' }, shot(pngPicture())] } },
  { name: 'an error without text', answered: { output: '', isError: true } },
  { name: 'an error of empty texts', answered: { output: [{ type: 'text', text: ' ' }], isError: true } },
  { name: '150 pictures in one result', answered: { output: Array.from({ length: 150 }, () => shot(pngPicture())) } },
  {
    name: '21 pictures of a large screen',
    answered: { output: Array.from({ length: 21 }, () => shot(pngPicture(2560))) },
  },
]

// Pairs each of the 6 APIs with each of the 11 blocks, which makes 66 tests. The /v1 stands before
// the spread of the API, so an entry with its own path overrides it.
test.for(APIS.flatMap((api) => BLOCKS.map((block) => ({ path: '/v1', ...api, ...block }))))(
  '$name does not end a session over $api',
  async ({ providerId, modelId, path, said = [], toolCallId = 'call_0', called = {}, answered }) => {
    await using server = await startModelServer({ strict: true })
    // The history below already holds two rounds with calls, which take up the first two answers;
    // the one request made here gets Hello.
    server.play([{ call: 'look' }, { call: 'look' }, 'Hello.'])
    const call = { type: 'tool-call', toolCallId, toolName: 'look', input: called } as const
    const result = { type: 'tool-result', toolCallId, toolName: 'look', output: 'ok', ...answered } as const
    const modelInfo = { id: 'another-model', provider: 'openai-compatible' }
    // Some models use the same ids again in every answer.
    const rounds = [1, 2].flatMap(() => [
      { ...message('assistant', [{ ...call }]), modelInfo },
      message('tool', [{ ...result }]),
    ])
    const messages = [message('user', [{ type: 'text', text: 'Look.' }, ...said]), ...rounds]
    // Whatever the gateway logs counts as a failure, even if the stream then comes to a good end.
    const failures: unknown[] = []
    const gateway = createGateway({
      providerConfigs: [{ providerId, baseUrl: server.origin + path, apiKey: 'sk-pretend' }],
      logger: { debug() {}, log: (_, details) => void failures.push(details) },
    })
    const finish = await lastOf(gateway.stream({ providerId, modelId, messages }))
    expect(failures).toEqual([])
    expect(finish).toEqual({ type: 'finish', reason: 'stop' })
  },
)

test('a session goes from model to model, with pictures, thoughts and failed tools', async () => {
  const server = await startModelServer({ strict: true })
  const fail = createTool({
    name: 'fail',
    description: 'Fails.',
    inputSchema: { type: 'object', properties: {} },
    execute: async () => {
      throw new Error('')
    },
  })
  const connection = { apiKey: 'sk-pretend', baseUrl: server.url, thinking: true, tools: [look, fail] }
  // The list ends with the model it began with, so that one gets back its own messages along with
  // those of all the others.
  const models = [
    { providerId: 'anthropic', modelId: 'claude-opus-5-5' },
    { providerId: 'openai', modelId: 'gpt-6-sol' },
    { providerId: 'openai-compatible', modelId: 'mistral-large' },
    { providerId: 'gemini', modelId: 'gemini-3.8-flash' },
    { providerId: 'anthropic', modelId: 'claude-haiku-4-5' },
    { providerId: 'anthropic', modelId: 'claude-haiku-5-5' },
    { providerId: 'openai-compatible', modelId: 'deepseek-flash' },
    { providerId: 'gemini', modelId: 'gemini-2.5-pro' },
    { providerId: 'openai', modelId: 'gpt-5' },
    { providerId: 'openai-compatible', modelId: 'anthropic/claude-opus-5.5' },
    { providerId: 'anthropic', modelId: 'claude-opus-5-5' },
  ]
  const session = new SessionRuntime({ ...connection, ...models[0]! }, { createHandler: createHandlerAsync })
  onTestFinished(async () => {
    await session.shutdown()
    await server.close()
  })
  // Two answers serve all 11 turns, so the script has to begin again with each of them: first
  // thought and calls, then the end.
  server.play({
    '*': [
      [{ think: 'I look.' }, { call: 'look' }, { call: 'fail' }],
      [{ think: 'Well.' }, 'Done.'],
    ],
  })
  for (const model of models) {
    // Each turn goes on from the one before.
    // oxlint-disable-next-line no-await-in-loop
    session.updateConnection(model)
    const { finishReason, text } = await session.continue({
      userMessage: `Look, ${model.modelId}.`,
      userImages: [`data:image/png;base64,${pngPicture()}`],
    })
    expect({ model, finishReason, text }).toEqual({ model, finishReason: 'completed', text: 'Done.' })
  }
})

test('a Claude with a thinking budget goes on in a turn whose beginning was summed up', async () => {
  await using server = await startModelServer({ strict: true })
  server.play(['Hello.', 'Hello.', 'Hello.'])
  const [providerId, modelId] = ['anthropic', 'claude-sonnet-4-5']
  const gateway = createGateway({ providerConfigs: [{ providerId, baseUrl: server.url, apiKey: 'sk-pretend' }] })
  const question = message('user', [{ type: 'text', text: 'Look.' }])
  const call = message('assistant', [{ type: 'tool-call', toolCallId: 'call_0', toolName: 'look', input: {} }])
  const result = message('tool', [{ type: 'tool-result', toolCallId: 'call_0', toolName: 'look', output: 'ok' }])
  const ask = async (...messages: AgentMessage[]) => {
    const reasoning = { enabled: true, effort: 'high' }
    expect(await lastOf(gateway.stream({ providerId, modelId, messages, reasoning }))).toMatchObject({ reason: 'stop' })
    return server.requests.at(-1)?.body.thinking
  }
  // With thinking on, Claude's API wants a turn that calls a tool to begin with its thinking
  // block. The call here has none, as its beginning was summed up, so thinking is left out until
  // the turn is over.
  expect(await ask(question, call, result)).toBeUndefined()
  // An answer has closed that turn and a new question has begun another, so thinking is on again.
  expect(
    await ask(question, call, result, message('assistant', [{ type: 'text', text: 'Hi.' }]), question),
  ).toBeDefined()
})

test('a long turn with Claude through OpenRouter is read from the prompt cache', async () => {
  const server = await startModelServer({ strict: true })
  const { providers } = openTestProviders()
  const { id: providerId } = await providers.upsertProvider({
    type: 'openai-compatible',
    catalogId: 'openrouter',
    name: 'OpenRouter',
    baseUrl: server.url,
    apiKey: 'sk-pretend',
  })
  const { capabilities: _, ...connection } = providers.connect({ providerId, modelId: 'anthropic/claude-opus-5.5' })
  const session = new SessionRuntime(
    { ...connection, sessionId: 's1', systemPrompt: 'You are a careful engineer.', tools: [look] },
    { createHandler: createHandlerAsync },
  )
  onTestFinished(async () => {
    await session.shutdown()
    await server.close()
  })
  const cacheReads: (number | undefined)[] = []
  session.subscribeEvents((event) => {
    if (event.type === 'usage') cacheReads.push(event.cacheReadTokens)
  })
  server.play([...Array.from({ length: 30 }, (_item, place) => ({ call: 'look', input: { place } })), 'Done.'])
  await expect(session.continue('Look thirty times.')).resolves.toMatchObject({ text: 'Done.' })
  expect(server.requests).toHaveLength(31)
  expect(server.requests[0]?.body).toMatchObject({ session_id: 's1', max_tokens: 128_000 })
  // Nothing is in the cache for the first request; each of the 30 after it must read some tokens
  // from there.
  expect(cacheReads).toEqual([0, ...Array.from({ length: 30 }, () => expect.toSatisfy((tokens) => tokens > 0))])
})

test('Gemini works at the address that was entered, and goes on after a restart', async () => {
  const server = await startModelServer({ strict: true })
  const { invoke, providers } = openTestProviders()
  const pick = { catalogId: 'gemini', baseUrl: server.origin, apiKey: 'AIza-pretend' }
  const { id: providerId } = await invoke('provider:upsert', pick)
  expect(await invoke('provider:test', { id: providerId })).toEqual({ ok: true, models: 2, baseUrl: server.origin })

  const { capabilities: _, ...connection } = providers.connect({ providerId, modelId: 'gemini-3.8-flash' })
  // Both sessions share the connection and nothing else, so second starts like one after a restart
  // and knows just what restore gives it.
  const open = () => {
    const session = new SessionRuntime(
      { ...connection, thinking: true, reasoningEffort: 'high', tools: [look] },
      { createHandler: createHandlerAsync },
    )
    onTestFinished(() => session.shutdown())
    return session
  }
  // Vitest runs these hooks in reverse order. This one is registered before any session opens, so
  // the server closes after them.
  onTestFinished(() => server.close())
  const usage = { input: 1_000_000, cacheRead: 400_000, output: 100_000, reasoning: 0 }
  server.play([
    [{ think: 'I look.' }, { call: 'look' }],
    [{ usage }, 'A fox.'],
    'Still a fox.',
    { fail: 400, message: 'API key not valid.' },
  ])
  const first = open()
  const {
    text,
    usage: counted,
    messages,
  } = await first.continue({
    userMessage: 'What is this?',
    userImages: [`data:image/png;base64,${pngPicture()}`],
  })
  expect(text).toBe('A fox.')
  expect(server.requests.at(-1)?.headers['x-goog-api-key']).toBe(pick.apiKey)
  expect(server.requests.at(-1)?.body).toMatchObject({
    generationConfig: { thinkingConfig: { thinkingLevel: 'high', includeThoughts: true } },
  })
  const { input = 0, output = 0, cacheRead = 0 } = connection.knownModels?.['gemini-3.8-flash']?.pricing ?? {}
  // If no price were known, both would be 0 and this would fail, so the sum below cannot pass by
  // comparing 0 with 0.
  expect(cacheRead).toBeLessThan(input / 2)
  // The 1,000,000 input tokens include the 400,000 from the cache, so 600,000 are left at the full
  // price. With prices of 2, 10 and 0.2 per million, this would be 1.2 + 1 + 0.08 = 2.28. Two
  // decimals allow a difference below 0.005, which leaves room for what the first request adds.
  expect(counted.totalCost).toBeCloseTo(0.6 * input + 0.1 * output + 0.4 * cacheRead, 2)

  const second = open()
  second.restore(messages)
  await expect(second.continue('Sure?')).resolves.toMatchObject({ text: 'Still a fox.' })
  const refusals: unknown[] = []
  // Subscribed after the turn that went well, so just the refusal of the last one is collected. It
  // comes as an event, and continue does not throw.
  second.subscribeEvents((event) => event.type === 'error' && refusals.push(event.error))
  await second.continue('And now?')
  expect(refusals).toMatchObject([{ kind: 'key' }])
})

test('a conversation full of code fills the whole context window', async () => {
  const contextWindow = 200_000
  const server = await startModelServer({ strict: true, contextWindow, charactersPerToken: 2.9 })
  // Each result has 15 * 2000 = 30,000 characters, about 10,300 tokens at 2.9 each. 17 of them
  // take about 176,000 of the 200,000, so the last request has some 24,000 left, far less than the
  // 64,000 of the first.
  const read = { ...look, name: 'read', execute: async () => 'const one = 1;\n'.repeat(2000) }
  const modelId = 'claude-opus-4-5'
  const session = new SessionRuntime(
    {
      providerId: 'anthropic',
      modelId,
      apiKey: 'sk-pretend',
      baseUrl: server.url,
      knownModels: { [modelId]: { id: modelId, contextWindow, maxTokens: 64_000 } },
      tools: [read],
    },
    { createHandler: createHandlerAsync },
  )
  onTestFinished(async () => {
    await session.shutdown()
    await server.close()
  })
  server.play([...Array.from({ length: 17 }, (_item, place) => ({ call: 'read', input: { place } })), 'Done.'])
  await expect(session.continue('Read it all.')).resolves.toMatchObject({ text: 'Done.' })
  const [first, last] = [server.requests[0], server.requests.at(-1)].map((request) => Number(request?.body.max_tokens))
  expect(first).toBe(64_000)
  expect(last).toBeGreaterThan(1000)
})

test('a model whose answers may fill its window has room for a long conversation, too', async () => {
  const contextWindow = 131_072
  const server = await startModelServer({ strict: true, contextWindow, charactersPerToken: 2.9 })
  // The answer may be as long as the window, so reserving all of it would leave no room for the
  // question.
  const limit = { context: contextWindow, output: contextWindow }
  const catalog = { groq: { models: { verbose: { tool_call: true, limit } } } }
  // fetch is replaced by a function that returns the catalog itself. The catalog is registered
  // before connect, which is expected to take the size of the window from it.
  registerCatalogModels(await loadModelCatalog('http://catalog', { fetch: async () => Response.json(catalog) }))
  const { providers } = openTestProviders()
  const account = { type: 'openai-compatible', catalogId: 'groq', name: 'Groq', baseUrl: server.url } as const
  const { id: providerId } = await providers.upsertProvider({ ...account, apiKey: 'sk-pretend' })
  const { capabilities: _, ...connection } = providers.connect({ providerId, modelId: 'verbose' })
  expect(connection.knownModels).toMatchObject({ verbose: { contextWindow } })
  const session = new SessionRuntime(connection, { createHandler: createHandlerAsync })
  onTestFinished(async () => {
    await session.shutdown()
    await server.close()
  })
  server.play(['Done.'])
  // 15 * 19,300 = 289,500 characters make about 99,800 tokens, which leaves some 31,000 of the
  // window.
  const code = 'const one = 1;\n'.repeat(19_300)
  await expect(session.continue(`What does this do?\n${code}`)).resolves.toMatchObject({ text: 'Done.' })
  expect(server.requests.at(-1)?.body).not.toHaveProperty('max_tokens')
})

function message(role: AgentMessage['role'], content: AgentMessagePart[]): AgentMessage {
  return { id: role, role, content, createdAt: 0 }
}

/**
 * For a message of the user, where the data is called image; in the output of a tool, shot calls
 * it data.
 */
function picture(data: string, mediaType = 'image/png'): AgentMessagePart {
  return { type: 'image', image: data, mediaType }
}

function shot(data: string, mediaType = 'image/png') {
  return { type: 'image', data, mediaType }
}

function base64(text: string): string {
  return Buffer.from(text, 'latin1').toString('base64')
}

/**
 * Reads the stream to its end, so the request is complete when this returns. An empty stream gives
 * undefined, and an error in the stream is thrown on.
 */
async function lastOf<Item>(items: AsyncIterable<Item>): Promise<Item | undefined> {
  let last: Item | undefined
  for await (const item of items) last = item
  return last
}
