/*
 * Checks how running totals become the usage of single answers, and how tool calls get their
 * duration and error. The usage cases share one first report, so each expected value is the
 * difference to it. The tool test moves a clock by hand, which makes the durations exact.
 */
import type { RunUsage, SessionUsageEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { RuntimeEventAdapter } from './runtimeEventAdapter.ts'

const first = { inputTokens: 1000, outputTokens: 50, cacheReadTokens: 800, totalCost: 0.01 }

// In the second case the input grows by 300 and the cache reads by 1000. Input smaller than its
// cached part cannot include it, so the context is 300 + 1000 + 7 = 1307. In the first case 1500
// already covers the 1000.
test.each<[string, RunUsage, Partial<SessionUsageEvent>]>([
  [
    'input that includes what the cache held',
    { inputTokens: 2500, outputTokens: 80, cacheReadTokens: 1800, totalCost: 0.03 },
    { inputTokens: 1500, outputTokens: 30, cost: expect.closeTo(0.02), contextTokens: 1500 },
  ],
  [
    'input without what the cache held',
    { inputTokens: 1300, outputTokens: 80, cacheReadTokens: 1800, cacheWriteTokens: 7, totalCost: 0.01 },
    { inputTokens: 300, outputTokens: 30, cost: undefined, contextTokens: 1307, totalCost: 0.01 },
  ],
  [
    'totals that went back',
    { inputTokens: 10, outputTokens: 5 },
    { inputTokens: 0, outputTokens: 0, cost: -0.01, totalInputTokens: 10 },
  ],
  [
    'more than any model reads',
    { inputTokens: 10_001_001, outputTokens: 51 },
    { inputTokens: 10_000_001, outputTokens: 1, contextTokens: undefined },
  ],
])('the usage of one answer is what the totals grew by: %s', (_, totals, usage) => {
  const adapter = new RuntimeEventAdapter()
  expect(adapter.translateUsage(first, { cacheReadTokens: 800 })).toMatchObject([
    { inputTokens: 1000, outputTokens: 50, cost: 0.01, contextTokens: 1000, cacheReadTokens: 800 },
  ])
  expect(adapter.translateUsage(totals, {})).toMatchObject([usage])
})

test('a tool call says how long it took and why it failed, unless its start was in another run', () => {
  let now = 1000
  const adapter = new RuntimeEventAdapter(() => now)
  const toolCall = { type: 'tool-call', toolCallId: 'call', toolName: 'look', input: {} } as const
  const finish = (output: unknown, isError?: boolean) => {
    const result = { type: 'tool-result', toolCallId: 'call', toolName: 'look', output, isError } as const
    const message = { id: 'm', role: 'tool', content: [result], createdAt: 0 } as const
    return adapter.translateToolFinished({ toolCall, message: { ...message, content: [result] } })[0]
  }
  adapter.translateToolStarted({ toolCall })
  now = 1250
  // The call began at 1000 and ends at 1250. Its output is an object, so the error is that object
  // as JSON.
  expect(finish({ code: 1 }, true)).toMatchObject({ output: { code: 1 }, error: '{"code":1}', durationMs: 250 })

  adapter.translateToolStarted({ toolCall })
  // The reset forgets the start, so the call ends without a duration instead of a wrong one.
  adapter.reset()
  expect(finish('seen')).toMatchObject({ output: 'seen', error: undefined, durationMs: undefined })
})
