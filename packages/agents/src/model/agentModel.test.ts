import type {
  AgentModel,
  AgentModelEvent,
  AgentModelRequest,
  HandlerStreamChunk,
  ModelHandler,
} from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { createAgentModelFromApiHandler, toAgentModelEvents } from './index.ts'

test.each<[string, Omit<HandlerStreamChunk, 'id'> | object, Partial<AgentModelEvent> | undefined]>([
  ['text', { type: 'text', text: 'a' }, { type: 'text-delta', text: 'a' }],
  [
    'signed reasoning',
    { type: 'reasoning', reasoning: '', signature: 's', details: [1] },
    { type: 'reasoning-delta', text: '', metadata: { thoughtSignature: 's', details: [1] } },
  ],
  [
    'a piece of arguments',
    { type: 'tool_calls', tool_call: { call_id: 'c', function: { id: 'f', name: 'look', arguments: '{"a' } } },
    { type: 'tool-call-delta', toolCallId: 'c', toolName: 'look', inputText: '{"a' },
  ],
  [
    'parsed arguments',
    { type: 'tool_calls', signature: 's', tool_call: { function: { id: 'f', arguments: { a: 1 } } } },
    { type: 'tool-call-delta', toolCallId: 'f', input: { a: 1 }, metadata: { thoughtSignature: 's' } },
  ],
  [
    'usage',
    { type: 'usage', inputTokens: 3, outputTokens: 2, thoughtsTokenCount: 1, totalCost: 0.5 },
    { type: 'usage', usage: { inputTokens: 3, outputTokens: 2, reasoningTokenCount: 1, totalCost: 0.5 } },
  ],
  [
    'an end at the limit',
    { type: 'done', success: true, incompleteReason: 'max_tokens' },
    { type: 'finish', reason: 'max-tokens' },
  ],
  [
    'a failure',
    { type: 'done', success: false, error: 'Busy', status: 503, retryAfterMs: 9 },
    { type: 'finish', reason: 'error', error: 'Busy', status: 503, retryAfterMs: 9 },
  ],
  [
    'an answer cut by a time limit',
    { type: 'done', success: true, error: 'Timed out' },
    { type: 'finish', reason: 'error', error: 'Timed out' },
  ],
  ['something unknown', { type: 'news' }, undefined],
])('the agent loop understands %s', (_, chunk, event) => {
  expect(toAgentModelEvents({ id: 'gw_1', ...chunk } as HandlerStreamChunk)).toEqual(event ? [event] : [])
})

const toolCall = {
  type: 'tool_calls',
  id: '',
  tool_call: { function: { id: 'f', name: 'look', arguments: '{}' } },
} as const
const usage = { type: 'usage', id: '', inputTokens: 0, outputTokens: 0 } as const

test('every answer has one end', async () => {
  expect(await endOf(['a'])).toEqual({ type: 'finish', reason: 'stop' })
  expect(await endOf([toolCall])).toEqual({ type: 'finish', reason: 'tool-calls' })
  expect(await endOf(['a', new Error('Lost')])).toMatchObject({ reason: 'error', error: 'Lost' })
  expect(await endOf([{ type: 'done', id: '', success: true }, new Error('Lost')])).toMatchObject({ reason: 'stop' })
})

test('a request that failed before it answered shows its failure first', async () => {
  const failed = createAgentModelFromApiHandler(handler([usage, { type: 'done', id: '', success: false }]))
  expect((await read(failed)).map(({ type }) => type)).toEqual(['finish'])
  const answered = createAgentModelFromApiHandler(handler([usage, 'a']))
  expect((await read(answered)).map(({ type }) => type)).toEqual(['usage', 'text-delta', 'finish'])
})

test('only a stop of the request itself is a stop', async () => {
  const timeout = Object.assign(new Error('Timed out'), { name: 'TimeoutError' })
  expect(await endOf(['a', timeout])).toMatchObject({ reason: 'error' })
  const signal = AbortSignal.abort()
  expect(await endOf(['a', timeout], { signal })).toMatchObject({ reason: 'aborted' })
  expect(await endOf([{ type: 'done', id: '', success: true }], { signal })).toMatchObject({ reason: 'aborted' })
})

test('a handler is opened once, and again after it could not be opened', async () => {
  let openings = 0
  let disposals = 0
  const model = createAgentModelFromApiHandler(async () => {
    openings += 1
    if (openings === 1) throw new Error('No key')
    return { ...handler(['a'], ['b']), dispose: async () => void (disposals += 1) }
  })
  await model.dispose()
  expect(openings).toBe(0)

  expect((await read(model)).at(-1)).toMatchObject({ reason: 'error', error: 'No key' })
  await model.dispose()
  expect((await read(model))[0]).toEqual({ type: 'text-delta', text: 'a' })
  expect((await read(model))[0]).toEqual({ type: 'text-delta', text: 'b' })
  await model.dispose()
  expect({ openings, disposals }).toEqual({ openings: 2, disposals: 1 })
})

async function endOf(answer: Answer, request?: Partial<AgentModelRequest>): Promise<AgentModelEvent | undefined> {
  return (await read(createAgentModelFromApiHandler(handler(answer)), request)).at(-1)
}

async function read(model: AgentModel, request?: Partial<AgentModelRequest>): Promise<AgentModelEvent[]> {
  const events: AgentModelEvent[] = []
  for await (const event of model.stream({ messages: [], tools: [], ...request })) events.push(event)
  return events
}

type Answer = (string | HandlerStreamChunk | Error)[]

function handler(...answers: Answer[]): ModelHandler {
  async function* play(): AsyncGenerator<HandlerStreamChunk> {
    for (const piece of answers.shift() ?? []) {
      if (piece instanceof Error) throw piece
      yield typeof piece === 'string' ? { type: 'text', id: '', text: piece } : piece
    }
  }
  return { createMessage: () => Object.assign(play(), { id: '' }) }
}
