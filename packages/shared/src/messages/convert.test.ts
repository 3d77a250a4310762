/*
 * Checks the conversion between the agent loop's messages and the stored or sent ones, mostly by
 * going through both directions and comparing. The conversations are built by two small helpers at
 * the end, which fix ids and times so that results can be compared whole. One reasoning part is
 * shared by several tests, so none of them may change it.
 */
import { expect, test } from 'vitest'
import {
  type AgentMessage,
  type AgentMessagePart,
  agentMessagesToMessages,
  agentMessagesToMessagesWithMetadata,
  agentMessageToMessageWithMetadata,
  cloneMessages,
  EMPTY_CONTENT_TEXT,
  messagesToAgentMessages,
  messageToAgentMessages,
  type ProviderMessage,
  textFromToolMessage,
} from './index.ts'

/**
 * Has both a signature and details, so that the tests see whether either gets lost on the way.
 */
const reasoned: AgentMessagePart = {
  type: 'reasoning',
  text: 'Look first.',
  metadata: { signature: 'signed', details: [{ index: 0 }] },
}

// Each role occurs once here, since the helper derives the id from the role and a conversation
// needs unique ids.
test('a conversation is the same after it was stored and loaded', () => {
  const conversation: AgentMessage[] = [
    agentMessage('user', [
      { type: 'text', text: 'What is in this picture?' },
      { type: 'image', image: 'AAAA', mediaType: 'image/jpeg' },
      { type: 'file', path: 'notes.md', content: '# Notes' },
    ]),
    {
      ...agentMessage('assistant', [
        reasoned,
        { type: 'reasoning', text: '', redacted: true, metadata: { data: 'opaque' } },
        { type: 'text', text: 'I will look.' },
        { type: 'tool-call', toolCallId: 'call', toolName: 'look', input: { at: 1 }, metadata: { signature: 's' } },
      ]),
      modelInfo: { id: 'model', provider: 'provider' },
      metrics: { inputTokens: 10, outputTokens: 5, cacheReadTokens: 0, totalCost: 0.5 },
    },
    agentMessage('tool', [{ type: 'tool-result', toolCallId: 'call', toolName: 'look', output: 'A cat' }]),
  ]

  // Going through JSON drops keys whose value is undefined, as real storage would. The comparison
  // below still holds because `toEqual` takes a missing key and an undefined one as equal.
  const stored = JSON.parse(JSON.stringify(agentMessagesToMessagesWithMetadata(conversation))) as ProviderMessage[]

  // The tool message is stored under the role "user". It becomes a "tool" message again on loading
  // because its only block is a tool result.
  expect(stored.map(({ role }) => role)).toEqual(['user', 'assistant', 'user'])
  expect(stored[1]?.metrics).toMatchObject({ inputTokens: 10, cost: 0.5 })
  expect(messagesToAgentMessages(stored)).toEqual(conversation)
})

// The order of the parts must survive as well, and a call without arguments must arrive with an
// empty object as its input.
test('a model gets its signed reasoning back before the call, under either name of the signature', () => {
  const call: AgentMessagePart = {
    type: 'tool-call',
    toolCallId: 'call',
    toolName: 'look',
    input: undefined,
    metadata: { thoughtSignature: 'call signature' },
  }
  const streamed: AgentMessagePart = { type: 'reasoning', text: 'Hm.', metadata: { thoughtSignature: 'streamed' } }

  expect(agentMessagesToMessages([agentMessage('assistant', [reasoned, streamed, call])])[0]?.content).toEqual([
    { type: 'thinking', thinking: 'Look first.', signature: 'signed', details: [{ index: 0 }] },
    { type: 'thinking', thinking: 'Hm.', signature: 'streamed' },
    { type: 'tool_use', id: 'call', name: 'look', input: {}, signature: 'call signature' },
  ])
})

test('a stored message splits at its tool results into messages with lasting ids', () => {
  const split = messageToAgentMessages({
    id: 'M',
    role: 'user',
    content: [
      { type: 'text', text: 'before' },
      { type: 'tool_result', tool_use_id: 'A', content: 'a' },
      { type: 'tool_result', tool_use_id: 'B', content: 'b' },
      { type: 'text', text: 'after' },
    ],
  })
  // The first run of other blocks keeps the id M, and the second becomes M_part_1. Results are
  // named after their calls, so they do not advance that counter.
  expect(split.map(({ id, role }) => [id, role])).toEqual([
    ['M', 'user'],
    ['M_tool_A', 'tool'],
    ['M_tool_B', 'tool'],
    ['M_part_1', 'user'],
  ])

  const single: ProviderMessage = {
    id: 'M',
    role: 'user',
    content: [{ type: 'tool_result', tool_use_id: 'A', content: 'a' }],
  }
  // A lone result keeps the plain id. With a suffix, the id would grow each time the message is
  // stored and loaded.
  const [tool, ...others] = messageToAgentMessages(single)
  expect(others).toEqual([])
  expect(tool).toMatchObject({ id: 'M', role: 'tool' })
  expect(agentMessageToMessageWithMetadata(tool as AgentMessage)).toMatchObject(single)
})

// The three cases reach the placeholder by different ways: the empty text yields no blocks, the
// empty list has none, and the unknown block is dropped during conversion.
test.each<[string, ProviderMessage['content']]>([
  ['an empty text', ''],
  ['no blocks', []],
  ['only blocks of a later version', [{ type: 'hologram' } as never]],
])('a message of %s keeps its place with a placeholder, since no API takes empty ones', (_, content) => {
  const messages = messageToAgentMessages({ id: 'M', role: 'assistant', content, ts: 7 })
  expect(messages).toMatchObject([
    { id: 'M', role: 'assistant', createdAt: 7, content: [{ type: 'text', text: EMPTY_CONTENT_TEXT }] },
  ])
})

// Results 1 to 3 are neighbours and share a message, while the assistant's message in between
// gives result 4 one of its own. The picture is not base64 text, so its message stays with no
// blocks and must not be joined to the results before it.
test('neighbouring tool results reach the model in one message, in the order of the calls', () => {
  const list = [{ type: 'text', text: 'listed' }]
  const conversation = [
    agentMessage('user', [{ type: 'text', text: 'Go' }]),
    toolMessage('1', undefined),
    toolMessage('2', { lines: 3 }),
    toolMessage('3', list),
    agentMessage('assistant', [{ type: 'text', text: 'More' }]),
    toolMessage('4', 'text'),
    agentMessage('user', [{ type: 'image', image: new Uint8Array(1) }]),
  ]

  const request = agentMessagesToMessages(conversation)

  expect(request.map(({ role, content }) => [role, content.length])).toEqual([
    ['user', 1],
    ['user', 3],
    ['assistant', 1],
    ['user', 1],
    ['user', 0],
  ])
  // A missing output becomes the text "null" and an object its JSON text, but a list stays a list.
  expect(request[1]?.content).toMatchObject([{ content: 'null' }, { content: '{"lines":3}' }, { content: list }])
})

test('the text of a tool message is empty for a failure', () => {
  expect(textFromToolMessage(toolMessage('1', 'done'))).toBe('done')
  expect(textFromToolMessage(toolMessage('1', { ok: true }))).toBe('{"ok":true}')
  expect(textFromToolMessage(toolMessage('1', 'broken', true))).toBe('')
  expect(textFromToolMessage(undefined)).toBe('')
})

test('a copied conversation can be changed without touching the original', () => {
  // The part is copied first, so that a failing `cloneMessages` could not spoil `reasoned` for
  // other tests.
  const original = [{ ...agentMessage('assistant', [{ ...reasoned }]), metadata: { kind: 'a' } }]
  const [copy] = cloneMessages(original)
  Object.assign(copy?.metadata ?? {}, { kind: 'b' })
  Object.assign(copy?.content[0] ?? {}, { text: 'changed' })
  expect(original).toMatchObject([{ metadata: { kind: 'a' }, content: [{ text: 'Look first.' }] }])
})

/**
 * Messages of the same role get the same id. That does no harm where the result carries no ids, as
 * in a model request.
 */
function agentMessage(role: AgentMessage['role'], content: AgentMessagePart[]): AgentMessage {
  return { id: `${role} message`, role, content, createdAt: 1 }
}

function toolMessage(toolCallId: string, output: unknown, isError?: boolean): AgentMessage {
  return agentMessage('tool', [{ type: 'tool-result', toolCallId, toolName: 'look', output, isError }])
}
