/*
 * Checks where prompt cache marks land in the messages of a request. The first table hands single
 * user messages to applyPromptCacheToLastTextPart, while the later tests give whole conversations
 * to buildRequestMessages and look at what comes back. There testCall supplies the request and its
 * context as a pair, spread into the two arguments.
 */
import type { AgentMessage } from '@loomdesk/engine-shared'
import type { ModelMessage } from 'ai'
import { expect, test } from 'vitest'
import {
  applyPromptCacheToLastTextPart,
  buildRequestMessages,
  createAnthropicRoutingMetadata,
  createClaudeRouterMetadata,
} from './index.ts'
import { testCall } from '../request/testCall.fixture.ts'

const mark = { cache_control: { type: 'ephemeral' } }
const space = { type: 'text', text: ' ' }

// The id 'my-api' gives three buckets: the shared one, the id itself and its camel-case key
// 'myApi'. In the third row the text at index 0 takes the mark although the image comes last, and
// the unmarked filler goes behind the image. Without any text the index is -1, so the content
// stays as it was.
test.each([
  {
    name: 'a plain text',
    content: 'Hi',
    includeAnthropic: false,
    expected: [
      { type: 'text', text: 'Hi', providerOptions: { openaiCompatible: mark, 'my-api': mark, myApi: mark } },
      space,
    ],
  },
  {
    name: 'a plain text for Claude',
    content: 'Hi',
    includeAnthropic: true,
    expected: [
      {
        type: 'text',
        text: 'Hi',
        providerOptions: {
          openaiCompatible: mark,
          'my-api': mark,
          myApi: mark,
          anthropic: mark,
          bedrock: { cachePoint: { type: 'default' } },
        },
      },
    ],
  },
  {
    name: 'a text before an image',
    content: [
      { type: 'text' as const, text: 'Look' },
      { type: 'image' as const, image: 'AAAA' },
    ],
    includeAnthropic: false,
    expected: [
      expect.objectContaining({ providerOptions: expect.anything() }),
      { type: 'image', image: 'AAAA' },
      space,
    ],
  },
  {
    name: 'an image alone',
    content: [{ type: 'image' as const, image: 'AAAA' }],
    includeAnthropic: false,
    expected: [{ type: 'image', image: 'AAAA' }],
  },
])('the cache mark of $name', ({ content, includeAnthropic, expected }) => {
  const message: ModelMessage = { role: 'user', content }
  applyPromptCacheToLastTextPart(message, 'my-api', includeAnthropic)
  // The function returns nothing and changes the message itself, in which a plain string has now
  // become a list of parts.
  expect(message.content).toEqual(expected)
})

test('the system prompt and the newest user message are marked where the model has a cache', () => {
  const messages = ['first', 'second'].map((text): AgentMessage => {
    return { id: text, role: 'user', createdAt: 0, content: [{ type: 'text', text }] }
  })
  const call = { providerId: 'anthropic', modelId: 'claude-sonnet-5', systemPrompt: 'Be kind.', messages }
  const marked = buildRequestMessages(...testCall({ ...call, provider: { client: 'anthropic' } }))
  // The first user message is listed without providerOptions, so a mark on it would fail the
  // comparison. objectContaining leaves room for buckets beside 'anthropic'.
  expect(marked).toEqual([
    { role: 'system', content: 'Be kind.', providerOptions: expect.objectContaining({ anthropic: mark }) },
    { role: 'user', content: [{ type: 'text', text: 'first' }] },
    {
      role: 'user',
      content: [{ type: 'text', text: 'second', providerOptions: expect.objectContaining({ anthropic: mark }) }],
    },
  ])
  const unmarked = buildRequestMessages(...testCall(call))
  expect(JSON.stringify(unmarked)).not.toContain('cache_control')
})

// Both kinds of metadata declare the same cache route for Claude. For caching the rows differ by
// provider id: movesPromptCache is true for 'openrouter' whatever its address.
test.each([
  ['Requesty', { id: 'requesty', metadata: createClaudeRouterMetadata() }, true],
  ['OpenRouter, which moves the mark itself', { id: 'openrouter', metadata: createAnthropicRoutingMetadata() }, false],
])('the newest result in a long turn with Claude is marked for %s', (_, provider, isMarked) => {
  const messages: AgentMessage[] = [
    { id: 'a', role: 'user', createdAt: 0, content: [{ type: 'text', text: 'Look' }] },
    {
      id: 'b',
      role: 'assistant',
      createdAt: 0,
      content: [{ type: 'tool-call', toolCallId: 'c', toolName: 'look', input: {} }],
    },
    {
      id: 'c',
      role: 'tool',
      createdAt: 0,
      content: [{ type: 'tool-result', toolCallId: 'c', toolName: 'look', output: 'A fox' }],
    },
  ]
  const call = testCall({ providerId: provider.id, modelId: 'anthropic/claude-sonnet-5', messages, provider })
  // Only the last message, the tool result, is searched, so a mark on the user's message cannot
  // sway the outcome.
  expect(JSON.stringify(buildRequestMessages(...call).at(-1)).includes('cache_control')).toBe(isMarked)
})
