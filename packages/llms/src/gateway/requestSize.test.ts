/*
 * Checks the two steps that decide whether a request fits and how much the model may write. The
 * cases for the limit feed in made-up sizes, so they do not depend on the token estimator. The
 * cases for the size go through the real estimator with a short conversation and compare rounded
 * numbers.
 */
import type { AgentMessage } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { measureRequest, resolveGatewayRequestMaxTokens } from './requestSize.ts'

test.each([
  { name: 'neither asked for nor known', requested: undefined, model: { contextWindow: 1000 }, limit: undefined },
  { name: 'what was asked for', requested: 50.7, model: {}, limit: 50 },
  { name: 'nothing sensible asked for', requested: 0, model: { maxOutputTokens: 70 }, limit: 70 },
  { name: 'more than the model can', requested: 90, model: { maxOutputTokens: 70 }, limit: 70 },
  { name: 'more than there is room for', requested: 90, model: { contextWindow: 1000 }, limit: 1 },
])('the output limit, $name: $limit', ({ requested, model, limit }) => {
  // In a window of 1000 this leaves room for 1000 - 899 - 100 = 1 token, the smallest room that
  // does not throw.
  const size = { estimatedInputTokens: 899, reserveTokens: 100 }
  expect(resolveGatewayRequestMaxTokens({ requestedMaxTokens: requested, model, ...size })).toBe(limit)
})

test('a request that fills the context window is not sent', () => {
  const overflows: object[] = []
  const onOverflow = (overflow: object) => void overflows.push(overflow)
  const input = { model: { contextWindow: 1000 }, estimatedInputTokens: 900, reserveTokens: 100, onOverflow }
  // Here the room is exactly 0, which already counts as an overflow. The callback runs before the
  // throw, so it has been told by the time the error arrives.
  expect(() => resolveGatewayRequestMaxTokens(input)).toThrow(
    'Gateway request exceeds model context window: estimated 900 tokens, reserve 100, context 1000.',
  )
  expect(overflows).toEqual([{ contextWindow: 1000, estimatedInputTokens: 900, reserveTokens: 100 }])
})

test.each([
  { name: 'the reported size and what is new', usage: { inputTokens: 900, outputTokens: 100 }, size: 1000 },
  { name: 'cached tokens that stand beside the others', usage: { inputTokens: 10, cacheReadTokens: 990 }, size: 1000 },
  { name: 'an estimate where the provider cannot be right', usage: { inputTokens: 1 }, size: 300 },
  { name: 'an estimate behind a summary', usage: { inputTokens: 900 }, summarizedAt: 3, size: 500 },
  { name: 'an estimate where nothing would fit', usage: { inputTokens: 9_000 }, size: 500 },
])('the size of a request is $name', ({ usage, summarizedAt = 1, size }) => {
  const content = [{ type: 'text' as const, text: 'x'.repeat(1900) }]
  // The answer's usage counts only if no earlier message is younger than it. With `summarizedAt` 3
  // against the answer's 2, the reported 900 is ignored and the whole conversation is estimated.
  const messages: AgentMessage[] = [
    { id: '1', role: 'user', createdAt: summarizedAt, content },
    { id: '2', role: 'assistant', createdAt: 2, content: [], metrics: usage },
    { id: '3', role: 'user', createdAt: 4, content: [] },
  ]
  // Rounding to hundreds absorbs the few tokens the estimator may add. A reported 9000 plus the
  // output reserve of 1024 exceeds 10,000, so that case falls back to the estimate.
  expect(Math.round(measureRequest({ messages }, 10_000).inputTokens / 100) * 100).toBe(size)
})
