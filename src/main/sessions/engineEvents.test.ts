/*
 * Checks which session state one engine event leads to, where undefined means that the event
 * leaves the state alone.
 */
import type { CoreSessionEvent, SessionStreamEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { deriveState } from './engineEvents.ts'

const sessionId = 's'
/**
 * The failure cases differ from this fatal one in a single field, so that field alone decides
 * between 'error' and undefined.
 */
const failure = { type: 'error', error: { name: 'Error', message: 'No' }, recoverable: false, iteration: 1 } as const
/**
 * With a squadAgentId, deriveState answers undefined before it looks at the error, even one that
 * is not recoverable.
 */
const fromAgent = (event: SessionStreamEvent, squadAgentId?: string): CoreSessionEvent => ({
  type: 'agent_event',
  payload: { sessionId, event, squadAgentId },
})

test.each([
  ['a running turn', { type: 'status', payload: { sessionId, status: 'pending' } }, 'running'],
  ['a turn that was cancelled', { type: 'status', payload: { sessionId, status: 'cancelled' } }, 'idle'],
  ['a failure of the agent', fromAgent(failure), 'error'],
  ['a failure that the agent gets over', fromAgent({ ...failure, recoverable: true }), undefined],
  ['a failure of a delegated agent', fromAgent({ ...failure, parentAgentId: 'a' }), undefined],
  ['a failure in a squad', fromAgent(failure, 'a'), undefined],
] satisfies [string, CoreSessionEvent, string | undefined][])('what %s makes of a session', (_, event, state) => {
  expect(deriveState(event)).toBe(state)
})
