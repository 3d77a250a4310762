/*
 * Checks how a stored conversation is turned into the message list of the AI SDK. The cases go
 * through convert, which puts a system prompt first, so index 1 of a result is the first message
 * of the conversation. The reasoning history passed to it decides which thoughts survive. Metadata
 * and tool names are also tested directly, since the conversion builds on both.
 */
import type { AgentMessage, AgentMessagePart } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { toAiSdkMessages, toReasoningMetadata, toWireToolName, type ReasoningHistory } from './index.ts'

const png = 'iVBORw0KGgo='

test('a conversation keeps its order and its calls in the form of the model interface', () => {
  // Four parts take a special path: the image given as bytes becomes a placeholder, the empty text
  // and the one of line breaks vanish, and the input that is no object becomes {}. The last answer
  // has no parts, so no message is left of it.
  const messages = [
    message('user', [
      { type: 'text', text: 'Read this' },
      { type: 'file', path: 'a.md', content: 'Hello' },
      { type: 'image', image: png, mediaType: 'image/png' },
      { type: 'image', image: new Uint8Array(1) },
      { type: 'text', text: '' },
    ]),
    message('assistant', [
      { type: 'text', text: 'Let me see' },
      { type: 'text', text: '\n\n' },
      { type: 'tool-call', toolCallId: 'c1', toolName: 'read', input: 'no object' },
    ]),
    message('tool', [{ type: 'tool-result', toolCallId: 'c1', toolName: 'read', output: 'gone', isError: true }]),
    message('assistant', []),
  ]
  // With 'all' the answer would also carry providerOptions with an empty reasoning_content,
  // because it holds no thought. toEqual ignores keys that are undefined, such as the
  // providerOptions of the call.
  expect(convert(messages, 'anthropic')).toEqual([
    { role: 'system', content: 'Be kind.' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Read this' },
        { type: 'text', text: '<file_content path="a.md">\nHello\n</file_content>' },
        { type: 'image', image: png, mediaType: 'image/png' },
        { type: 'text', text: expect.stringContaining('Image omitted') },
      ],
    },
    {
      role: 'assistant',
      content: [
        { type: 'text', text: 'Let me see' },
        { type: 'tool-call', toolCallId: 'c1', toolName: 'read', input: {} },
      ],
    },
    {
      role: 'tool',
      content: [
        { type: 'tool-result', toolCallId: 'c1', toolName: 'read', output: { type: 'error-text', value: 'gone' } },
      ],
    },
  ])
})

test('a server that numbers the calls of each answer anew gets its own numbers back', () => {
  // Both calls had the id call_0 at the provider, and the second was stored as call_0_a1 to keep
  // them apart. A result has no providerCallId, so it must find its id through the call before it.
  const messages = ['call_0', 'call_0_a1'].flatMap((toolCallId) => [
    message('assistant', [
      { type: 'tool-call', toolCallId, toolName: 't', input: {}, metadata: { providerCallId: 'call_0' } },
    ]),
    message('tool', [{ type: 'tool-result', toolCallId, toolName: 't', output: toolCallId }]),
  ])
  const [, ...sent] = convert(messages, 'openaiCompatible')
  expect(sent).toMatchObject(messages.map(() => ({ content: [{ toolCallId: 'call_0' }] })))
  // The output shows that the last result is still that of the second call, though all four ids
  // are now the same.
  expect(sent[3]).toMatchObject({ content: [{ output: { value: 'call_0_a1' } }] })
})

test('what a tool says in several texts is one text, and with a picture among them it stays in parts', () => {
  const texts = ['one', 'two'].map((text) => ({ type: 'text', text }))
  // Joining needs every part to be text: two of two in the first output, but two of three in the
  // second, which therefore keeps its list.
  const outputs = [texts, [...texts, { type: 'image', data: png, mediaType: 'image/png' }]]
  const results = outputs.map((output): AgentMessagePart => ({
    type: 'tool-result',
    toolCallId: 'c',
    toolName: 't',
    output,
  }))
  expect(convert([message('tool', results)], 'all')[1]?.content).toMatchObject([
    { output: { type: 'text', value: 'one\ntwo' } },
    { output: { type: 'content', value: [{}, {}, { type: 'image-data' }] } },
  ])
})

test('thoughts go back to the provider with all that it gave along', () => {
  // A lone signature moves to its own field and leaves no details. The other two have no signature
  // and are kept whole under details.
  const anthropic = toReasoningMetadata({ anthropic: { signature: 'sig' } })
  const hidden = toReasoningMetadata({ anthropic: { redactedData: 'xyz' } })
  const openai = toReasoningMetadata({ openai: { itemId: 'rs_1', reasoningEncryptedContent: 'abc' } })
  expect([toReasoningMetadata(undefined), toReasoningMetadata({ anthropic: {} })]).toEqual([undefined, undefined])

  // The fourth thought has no metadata, so it passes only where the history is 'all'.
  const content = [anthropic, hidden, openai, undefined].map((metadata): AgentMessagePart => ({
    type: 'reasoning',
    text: 'Hm',
    metadata,
  }))
  const signed = [
    { type: 'reasoning', text: 'Hm', providerOptions: { anthropic: { signature: 'sig' } } },
    { type: 'reasoning', text: 'Hm', providerOptions: { anthropic: { redactedData: 'xyz' } } },
    {
      type: 'reasoning',
      text: 'Hm',
      providerOptions: { openai: { itemId: 'rs_1', reasoningEncryptedContent: 'abc' } },
    },
  ]
  // Text after the thoughts keeps them in: trailing thoughts are cut for 'anthropic' and 'openai'.
  const said = { type: 'text' as const, text: 'Yes.' }
  const messages = [message('assistant', [...content, said])]
  expect(convert(messages, 'anthropic')[1]?.content).toEqual([...signed.slice(0, 2), said])
  expect(convert(messages, 'openai')[1]?.content).toEqual([...signed.slice(2), said])
  expect(convert(messages, 'openaiCompatible')[1]?.content).toEqual([said])
  const unsigned = { type: 'reasoning', text: 'Hm', providerOptions: {} }
  expect(convert(messages, 'all')[1]?.content).toEqual([...signed, unsigned, said])

  // APIs refuse an answer that was stopped before it said anything.
  for (const history of ['anthropic', 'openai', 'all'] as const) {
    // Only the system prompt is left. Even 'all', which keeps thoughts at the end of an answer,
    // drops one that consists of nothing else.
    expect(convert([message('assistant', content)], history)).toHaveLength(1)
  }
})

test('every tool has a name that the model APIs accept, and its own', () => {
  expect(toWireToolName('read_file')).toBe('read_file')
  // The first two both turn into files_read, and the long ones share their first 55 characters, so
  // only the hash tells them apart. 55 characters, "_" and 8 digits of hash make exactly 64.
  const names = ['files.read', 'files/read', 'x'.repeat(65), `${'x'.repeat(65)}y`].map((name) => toWireToolName(name))
  expect(new Set(names).size).toBe(4)
  for (const name of names) expect(name).toMatch(/^[\w-]{1,64}$/)
})

/**
 * Without modelInfo no message counts as another model's, so signatures and provider ids are kept.
 */
function message(role: AgentMessage['role'], content: AgentMessagePart[]): AgentMessage {
  return { id: role, role, content, createdAt: 0 }
}

function convert(messages: AgentMessage[], reasoningHistory: ReasoningHistory) {
  return toAiSdkMessages({ messages, systemPrompt: 'Be kind.', providerId: 'p', modelId: 'm' }, reasoningHistory)
}
