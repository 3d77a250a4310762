import { expect, test } from 'vitest'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { countMessageTextBytes, truncateToTotalTextBudget } from './textBudget.ts'

const long = 'x'.repeat(10_000)

const conversation: ProviderMessage[] = [
  { role: 'user', content: long },
  {
    role: 'assistant',
    content: [
      { type: 'thinking', thinking: long, signature: 's' },
      { type: 'tool_use', id: '1', name: 'editor', input: { edits: [{ text: long }], count: 1 } },
    ],
  },
  {
    role: 'user',
    content: [
      {
        type: 'tool_result',
        tool_use_id: '1',
        content: [
          { type: 'text', text: long },
          { query: 'ls', result: [long, { type: 'image', data: long, mediaType: 'image/png' }] },
        ],
      },
      { type: 'image', data: long, mediaType: 'image/png' },
    ],
  },
]

test('every text counts that a model reads, and no image', () => {
  expect(countMessageTextBytes(conversation)).toBe(50_002)
  expect(countMessageTextBytes([{ role: 'user', content: 'é😀' }])).toBe(6)
})

test('a conversation within its budget is not copied', () => {
  expect(truncateToTotalTextBudget(conversation, 50_002)).toBe(conversation)
})

test('tool results give way first, in steps that keep the rest as it was sent', () => {
  const before = structuredClone(conversation)
  const shaped = truncateToTotalTextBudget(conversation, 40_000)

  expect(countMessageTextBytes(shaped)).toBeLessThanOrEqual(40_000)
  expect(countMessageTextBytes(shaped)).toBeGreaterThan(34_900)
  expect(shaped.slice(0, 2)).toEqual(conversation.slice(0, 2))
  expect(JSON.stringify(shaped[2])).toContain(JSON.stringify({ type: 'image', data: long, mediaType: 'image/png' }))
  expect(conversation).toEqual(before)
})

test('arguments of tool calls give way next, signed thinking and short texts never', () => {
  const shaped = truncateToTotalTextBudget(conversation, 0)

  expect(shaped[0]).toEqual(conversation[0])
  expect(shaped[1]?.content).toEqual([
    { type: 'thinking', thinking: long, signature: 's' },
    {
      type: 'tool_use',
      id: '1',
      name: 'editor',
      input: { edits: [{ text: expect.stringMatching(/^x+\n\[\.{3} \d+ characters left out.*\]\nx+$/) }], count: 1 },
    },
  ])
  expect(countMessageTextBytes(shaped)).toBeLessThan(27_000)
})
