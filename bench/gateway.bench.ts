/*
 * Measures what the engine's way to a model costs beyond the bare ai library: the pace of a long
 * answer for three providers, a turn after a long conversation, and the notes on limits and cache.
 * Each measurement records one answer of the local server first and then replays its events from
 * memory to both sides. What the server plays is shared between them, so they have to run one
 * after another.
 */
import { Readable } from 'node:stream'
import { createAnthropic } from '@ai-sdk/anthropic'
import { createOpenAI } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { SessionRuntime } from '@loomdesk/engine-agents'
import { createHandlerAsync, setRateLimitSink } from '@loomdesk/engine-llms'
import type { ModelHandler } from '@loomdesk/engine-shared'
import { type LanguageModel, streamText } from 'ai'
import { type ModelServer, startModelServer } from '../test/support/modelServer/index.ts'
import { type Measurement, timeByTurns } from './measure.ts'

const TOKENS = 20_000
const ROUNDS = 7
const MESSAGES = 10_000
const TOOLS = 200
const WORDS_OF_AN_ANSWER = 200

export const title = 'The model gateway'

/** How fast an answer passes the gateway, on a stream that is replayed from memory, and what a long conversation costs. */
export async function bench(): Promise<Measurement[]> {
  await using server = await startModelServer()
  // The three comparisons below record this answer. The two measurements after them call play
  // again with a shorter one, so they must come last.
  server.play(['word '.repeat(TOKENS)])
  const baseURL = server.url
  const apiKey = 'any'
  return [
    await compare('openai-compatible', 'pretend', baseURL, (fetch) =>
      createOpenAICompatible({ name: 'pretend', baseURL, apiKey, fetch, includeUsage: true }).chatModel('pretend'),
    ),
    await compare('openai-native', 'gpt-5', baseURL, (fetch) =>
      createOpenAI({ baseURL, apiKey, fetch }).responses('gpt-5'),
    ),
    await compare('anthropic', 'claude-sonnet-4-5', baseURL, (fetch) =>
      createAnthropic({ baseURL, apiKey, fetch }).languageModel('claude-sonnet-4-5'),
    ),
    await measureLongConversation(server),
    await measureNotes(server),
  ]
}

/** One more turn of a session, with everything that happens before its request leaves. */
async function measureLongConversation(server: ModelServer): Promise<Measurement> {
  server.play(['Done.'])
  const { replay, record } = createReplay()
  const connection = { providerId: 'openai-compatible', modelId: 'pretend', baseUrl: server.url, apiKey: 'any' }
  const messages = Array.from({ length: MESSAGES }, (_, index) => ({
    role: index % 2 === 0 ? ('user' as const) : ('assistant' as const),
    content: 'A line of a long conversation.',
  }))
  const ask = (client: typeof fetch, prompt: typeof messages) => {
    const provider = createOpenAICompatible({ name: 'pretend', baseURL: server.url, fetch: client })
    return streamText({ model: provider.chatModel('pretend'), messages: prompt }).consumeStream()
  }
  // Fills the replay, which has nothing to give before. One message is enough, because only the
  // answer is kept.
  await ask(record, messages.slice(0, 1))

  const createHandler = () => createHandlerAsync({ ...connection, fetch: replay })
  const session = new SessionRuntime(connection, { createHandler })
  // The session takes over the conversation once, before the clock starts. The timed part is only
  // what a further turn needs.
  session.restore(messages)
  const { bare, turn } = await timeByTurns(ROUNDS * 3, {
    bare: () => ask(replay, messages),
    async turn() {
      const { finishReason, text } = await session.continue('Go')
      // A failed turn is reported in the result and does not throw. It could be over quickly and
      // would pass for a fast one.
      if (finishReason !== 'completed') throw new Error(text)
    },
  })
  await session.shutdown()
  return {
    name: `a turn after ${MESSAGES} messages`,
    value: turn,
    unit: 'ms',
    baseline: { name: 'the library alone', value: bare },
    goal: { underTimes: 1.5 },
  }
}

/** What it costs to note the limits of the account, and whether the provider's cache holds. */
async function measureNotes(server: ModelServer): Promise<Measurement> {
  server.play(['word '.repeat(WORDS_OF_AN_ANSWER)])
  const { replay, record } = createReplay()
  // Gives four headers, x-ratelimit-limit-requests, x-ratelimit-limit-tokens and the same two with
  // remaining, each with the value 1000.
  const limits = ['limit', 'remaining'].flatMap((field) =>
    ['requests', 'tokens'].map((id): [string, string] => [`x-ratelimit-${field}-${id}`, '1000']),
  )
  // Passes on the replayed body and adds the headers, so both sides read the same answer.
  const withLimits: typeof fetch = async (...request) => {
    const { body } = await replay(...request)
    return new Response(body, { headers: limits })
  }
  const tools = Array.from({ length: TOOLS }, (_, index) => ({
    name: `tool_${index}`,
    description: 'What it does, and when it is of use. '.repeat(10),
    inputSchema: {
      type: 'object',
      properties: Object.fromEntries(
        Array.from({ length: 10 }, (_unused, field) => [`field_${field}`, { type: 'string', description: 'A text.' }]),
      ),
    },
  }))
  const connect = (client: typeof fetch, cacheScopeId?: string) =>
    createHandlerAsync({
      providerId: 'openai-compatible',
      modelId: 'pretend',
      baseUrl: server.url,
      cacheScopeId,
      fetch: client,
    })
  const ask = async (handler: ModelHandler) => {
    // The empty loop reads the answer to its end. Without it the time would not cover the stream.
    for await (const _ of handler.createMessage('You help.'.repeat(2_000), [{ role: 'user', content: 'Go' }], tools));
  }
  await ask(await connect(record))
  // Both handlers are made before the clock starts, so creating them is not part of the
  // comparison. Only the second one has a scope for the cache.
  const [plain, noting] = [await connect(replay), await connect(withLimits, 'session')]
  let noted = 0
  const { without, with: withNotes } = await timeByTurns(ROUNDS * 15, {
    async without() {
      // The sink belongs to the whole module and not to a handler, so each side sets its own
      // before it asks. After the rounds it is taken away again.
      setRateLimitSink(undefined)
      await ask(plain)
    },
    async with() {
      setRateLimitSink(() => (noted += 1))
      await ask(noting)
    },
  })
  setRateLimitSink(undefined)
  // Each of the 105 answers must have reached the sink exactly once, or the comparison would show
  // the price of notes that nobody took.
  if (noted !== ROUNDS * 15) throw new Error(`${noted} answers told their limits.`)
  return {
    name: `an answer with ${TOOLS} tools, limits and cache noted`,
    value: withNotes,
    unit: 'ms',
    baseline: { name: 'without the notes', value: without },
    goal: { underTimes: 1.05 },
  }
}

async function compare(
  providerId: string,
  modelId: string,
  baseUrl: string,
  createModel: (replay: typeof fetch) => LanguageModel,
): Promise<Measurement> {
  const { replay, record } = createReplay()
  // Makes a new handler for each answer, and its creation is timed. The library's side is treated
  // alike, as it makes its model in each round too.
  const ask = async (client: typeof fetch) => {
    const handler = await createHandlerAsync({ providerId, modelId, baseUrl, apiKey: 'any', fetch: client })
    return count(handler.createMessage('', [{ role: 'user', content: 'Go' }]), 'text')
  }
  await ask(record)

  const { bare, gateway } = await timeByTurns(ROUNDS, {
    // The library calls a piece of text text-delta, the gateway calls it text. Both have to
    // deliver all 20,000.
    bare: () => count(streamText({ model: createModel(replay), prompt: 'Go' }).fullStream, 'text-delta'),
    gateway: () => ask(replay),
  })
  // Turns milliseconds into a pace: 20,000 tokens in 50 ms are 400,000 a second. More is better
  // here, so the goal is a lower bound: 0.8 of the library's pace.
  return {
    name: `an answer of ${providerId}`,
    value: (TOKENS * 1000) / gateway,
    unit: 'tokens/s',
    baseline: { name: 'the library alone', value: (TOKENS * 1000) / bare },
    goal: { overTimes: 0.8 },
  }
}

/** Records one answer of the server, and gives it again piece by piece without a network. */
function createReplay(): { record: typeof fetch; replay: typeof fetch } {
  // Shared by the two functions below. It is empty until record has run, and a replay before that
  // would give an empty body.
  let events: Uint8Array[] = []
  return {
    async record(...request) {
      const text = await (await fetch(...request)).text()
      // Cuts behind each blank line and keeps it, so that every chunk is one whole event: two
      // events ending in blank lines become two chunks.
      events = text.split(/(?<=\n\n)/).map((event) => new TextEncoder().encode(event))
      // Reading the text has used up the server's response, so the caller gets a new one with the
      // same text.
      return new Response(text)
    },
    // A stream can be read only once, so each call builds its own from the recorded events.
    replay: async () => new Response(Readable.toWeb(Readable.from(events)) as ReadableStream),
  }
}

async function count(answer: AsyncIterable<{ type: string }>, type: string): Promise<void> {
  let pieces = 0
  for await (const piece of answer) if (piece.type === type) pieces += 1
  // An exact count, so that lost or joined pieces stop the bench and do not make an answer look
  // fast.
  if (pieces !== TOKENS) throw new Error(`${pieces} of ${TOKENS} pieces arrived.`)
}
