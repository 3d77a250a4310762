/*
 * Checks where the rows for agents are placed among the dated rows of a conversation, and where
 * they go when there are no dates.
 */
import { expect, test } from 'vitest'
import type { ChatEvent } from './chatEvent.ts'
import { interleaveUltraAgents } from './ultraAgents.ts'

const agent = (taskId: string, startedAt: number) => ({ taskId, startedAt })

test('agents of the plan stand where they began, those of one place in one row', () => {
  const rows: ChatEvent[] = [
    { kind: 'user', id: 'plan it', text: 'plan it', sentAt: 10 },
    { kind: 'assistant', id: 'planned', markdown: 'Planned.', turnStamp: { endedAt: 20 } },
    { kind: 'user', id: 'stop', text: 'stop', sentAt: 40 },
    { kind: 'turn-cut', id: 'cut', by: 'stopped', endedAt: 50 },
  ]
  // Given out of order on purpose. 'removed' began at 5, before the first message at 10, and is
  // left out; 'first' began at 20, exactly when the answer ended, and stands behind it.
  const agents = [agent('late', 60), agent('second', 25), agent('removed', 5), agent('first', 20)]
  const placed = interleaveUltraAgents(rows, agents).map((row) => (row.kind === 'ultra-agents' ? row.taskIds : row.id))
  expect(placed).toEqual(['plan it', 'planned', ['first', 'second'], 'stop', 'cut', ['late']])
})

test('without a time to go by, they stand at the end', () => {
  const undated: ChatEvent = { kind: 'assistant', id: 'hello', markdown: 'Hello.' }
  const row = { kind: 'ultra-agents', id: 'ultra-agents-one', taskIds: ['one'] }
  expect(interleaveUltraAgents([undated], [agent('one', 5)])).toEqual([undated, row])
  // With no rows at all, the agents' row is the whole conversation.
  expect(interleaveUltraAgents([], [agent('one', 5)])).toEqual([row])
})
