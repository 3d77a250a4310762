/*
 * Checks that a picture adds a fixed number of tokens to the estimate, not the length of its data,
 * and that measuring leaves the message as it was.
 */
import { expect, test } from 'vitest'
import type { AgentMessage } from '../messages/index.ts'
import { estimateRequestInputTokens } from './requestSize.ts'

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
  // The two pictures held as text cost 1,600 each, so 3,200 together; the bytes are dropped
  // uncounted.
  expect(tokens).toBeGreaterThan(2_000)
  expect(tokens).toBeLessThan(5_000)
  expect(messages[0]?.content).toEqual([{ type: 'image', image: picture }])
})
