import type { AgentMessage } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { estimateRequestInputTokens, resolveGatewayRequestMaxTokens } from './requestSize.ts'

test.each([
  { name: 'neither asked for nor known', requested: undefined, model: { contextWindow: 1000 }, limit: undefined },
  { name: 'what was asked for', requested: 50.7, model: {}, limit: 50 },
  { name: 'nothing sensible asked for', requested: 0, model: { maxOutputTokens: 70 }, limit: 70 },
  { name: 'more than the model can', requested: 90, model: { maxOutputTokens: 70 }, limit: 70 },
  { name: 'more than there is room for', requested: 90, model: { contextWindow: 1000 }, limit: 1 },
])('the output limit, $name: $limit', ({ requested, model, limit }) => {
  const size = { estimatedInputTokens: 899, reserveTokens: 100 }
  expect(resolveGatewayRequestMaxTokens({ requestedMaxTokens: requested, model, ...size })).toBe(limit)
})

test('a request that fills the context window is not sent', () => {
  const overflows: object[] = []
  const onOverflow = (overflow: object) => void overflows.push(overflow)
  const input = { model: { contextWindow: 1000 }, estimatedInputTokens: 900, reserveTokens: 100, onOverflow }
  expect(() => resolveGatewayRequestMaxTokens(input)).toThrow(
    'Gateway request exceeds model context window: estimated 900 tokens, reserve 100, context 1000.',
  )
  expect(overflows).toEqual([{ contextWindow: 1000, estimatedInputTokens: 900, reserveTokens: 100 }])
})

test('a screenshot does not fill the context window, whoever took it', () => {
  const picture = 'A'.repeat(4_000_000)
  const messages: AgentMessage[] = [
    { id: '1', role: 'user', createdAt: 0, content: [{ type: 'image', image: picture }] },
    { id: '1', role: 'user', createdAt: 0, content: [{ type: 'image', image: new Uint8Array(100_000) }] },
    {
      id: '2',
      role: 'tool',
      createdAt: 0,
      content: [
        { type: 'tool-result', toolCallId: 'c', toolName: 't', output: { shots: [{ type: 'image', data: picture }] } },
      ],
    },
  ]
  const tokens = estimateRequestInputTokens({ messages })
  expect(tokens).toBeGreaterThan(2_000)
  expect(tokens).toBeLessThan(5_000)
  expect(messages[0]?.content).toEqual([{ type: 'image', image: picture }])
})
