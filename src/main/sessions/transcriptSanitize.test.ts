/*
 * Runs small hand-built conversations through the repair of tool calls and the removal of images,
 * and compares whole results, so that an unwanted change to any other message shows up too.
 */
import type { ContentBlock, ProviderMessage } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import {
  answerUnansweredToolCalls,
  hasImageAttachments,
  stripImageAttachments,
  transcriptNeedsRepair,
  unansweredToolCalls,
} from './transcriptSanitize.ts'

const image = { type: 'image' as const, data: 'AAAA', mediaType: 'image/png' }
const call = (id: string, name = 'editor', input: unknown = {}): ContentBlock => ({ type: 'tool_use', id, name, input })
/**
 * `name` is left out rather than set to undefined, because `toStrictEqual` tells the two apart.
 */
const result = (id: string, content: string | unknown[] = 'ok', name?: string): ContentBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
  ...(name && { name }),
})
const assistant = (...content: ContentBlock[]): ProviderMessage => ({ role: 'assistant', content })
const user = (...content: ContentBlock[]): ProviderMessage => ({ role: 'user', content })

test('each call that was cut gets one answer right behind it, and nameless answers their tool', () => {
  // "b" is called twice and never answered, "a" has an answer without a name, and "old" answers a
  // call that is not there.
  const messages = [
    { role: 'user' as const, content: 'Hello' },
    assistant(call('a', 'plan_create'), call('b')),
    user(result('a')),
    assistant(call('b')),
    user(result('old')),
  ]
  expect(unansweredToolCalls(messages)).toStrictEqual(['b'])
  const answered = {
    type: 'tool_result',
    tool_use_id: 'b',
    name: 'editor',
    content: '{"error":"Cut.","code":"tool_result_missing","executionOutcome":"unknown"}',
    is_error: true,
  }
  const repaired = answerUnansweredToolCalls(messages, 'Cut.')
  // The answer for "b" goes directly behind the first call, ahead of the existing answer for "a".
  // The second call of "b" gets none, since its id is already used up. "old" has no call to take a
  // name from and becomes "unknown".
  expect(repaired).toStrictEqual([
    messages[0],
    messages[1],
    { role: 'user', content: [answered] },
    user(result('a', 'ok', 'plan_create')),
    messages[3],
    user(result('old', 'ok', 'unknown')),
  ])
  expect(transcriptNeedsRepair(messages)).toBe(true)
  expect(transcriptNeedsRepair(repaired)).toBe(false)
  expect(answerUnansweredToolCalls(repaired, 'Cut.')).toStrictEqual(repaired)
})

test('a conversation for a model without vision loses its images and nothing else', () => {
  const drawing = assistant(call('a', 'draw', { picture: image }))
  const text = { type: 'text' as const, text: 'Look' }
  // An image within the arguments of a tool call does not count.
  expect(hasImageAttachments([drawing, { role: 'user', content: 'Hello' }])).toBe(false)
  // The first message held only an image and disappears entirely, while the image nested in the
  // tool result is taken out of its list.
  expect(
    stripImageAttachments([user(image), user(text, image), drawing, user(result('a', [{ pages: [image, 'p. 2'] }]))]),
  ).toStrictEqual([user(text), drawing, user(result('a', [{ pages: ['p. 2'] }]))])
})
