/*
 * Checks the text that an agent gets from a search in its history: the order of the hits, what is
 * not searched, how long texts are cut, and what is said about matches that are left out.
 * Conversations are plain arrays looked up by session id.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { createHistorySearch } from './historySearch.ts'

const say = (id: string, content: ProviderMessage['content'], role: ProviderMessage['role'] = 'user') => ({
  id,
  role,
  content,
})
const answer = (toolCallId: string, name: string, content: string) =>
  ({ type: 'tool_result', tool_use_id: toolCallId, name, content }) as const

function search(conversations: Record<string, ProviderMessage[]>) {
  // An id without a conversation reads as an empty one.
  return createHistorySearch(async (sessionId) => conversations[sessionId] ?? [])
}

test('an agent finds what was said and what tools have answered, the best and newest first', async () => {
  // Placed before and after the hit, so the excerpt must be cut around the match and not from the
  // start of the text.
  const noise = 'x'.repeat(50_000)
  const ask = search({
    s1: [
      say('a', 'Use the blue door'),
      say('b', [answer('1', 'run_commands', `${noise} error E42 behind the door ${noise}`)]),
      say('c', [answer('2', 'search_history', 'Use the blue door')]),
      { ...say('d', 'A summary: the blue door'), metadata: { kind: 'compaction_summary' } },
      say('e', [{ type: 'thinking', thinking: 'The blue door?' }], 'assistant'),
      say('f', 'A door it is', 'assistant'),
    ],
  })
  // Message a has both words and leads. Messages f and b have "door" alone, so the newer f comes
  // before b.
  const text = String(await ask('blue DOOR', 's1', undefined, []))
  expect(text.match(/^--- .*$/gm)).toEqual(['--- user (a)', '--- assistant (f)', '--- user (b) [truncated]'])
  expect(text).toContain('error E42 behind the door')
  expect(text.length).toBeLessThan(5000)
  // Three of six messages count: the answer of `search_history`, the summary and the thinking are
  // passed over.
  expect(await ask('window', 's1', undefined, [])).toBe('No earlier message matches "window" (searched 3 messages).')
})

test('a search goes on in the conversations before a handover, and says what it leaves out', async () => {
  const long = (id: string) => Array.from({ length: 8 }, (_, index) => say(`${id}${index}`, `door ${'y'.repeat(3900)}`))
  const ask = search({ s1: [say('a', 'Hello')], s2: long('b'), s3: long('c'), s4: [say('d', 'a door')] })
  // The session's own id among the earlier ones must not be searched twice. Then s2 fills the
  // budget, and s3 and s4 are the two sessions left out.
  const text = String(await ask('door', 's1', 8, ['s2', 's1', 's3', 's4']))
  expect(text).toContain('--- user (b7) [previous session s2]')
  expect(text).toContain('[2 more match(es) left out to stay within budget')
  expect(text).toContain('[Matches in 2 earlier session(s) left out to stay within budget')
  expect(await ask('gate', 's1', 8, ['s2'])).toBe(
    'No earlier message matches "gate" (searched 9 messages across this session and 1 earlier one(s)).',
  )
})
