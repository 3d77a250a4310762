import { expect, test } from 'vitest'
import {
  assertSafeSessionId,
  createSessionId,
  deriveSubsessionStatus,
  makeSquadTaskSubSessionId,
  makeSubSessionId,
  parseSquadTaskSubSessionId,
  parseSubSessionId,
} from './index.ts'

test('a new session id names a folder, differs from every other and belongs to no other session', () => {
  const id = createSessionId('job-')

  expect(id).toMatch(/^job-\d{13}_/)
  expect(assertSafeSessionId(id)).toBe(id)
  expect(createSessionId('job-')).not.toBe(id)
  expect(parseSubSessionId(id)).toBeNull()
  expect(() => assertSafeSessionId('../s1')).toThrow('sessionId is not a safe relative path component.')
})

test('the id of a sub-session leads back to its chat and its agent', () => {
  const root = createSessionId()
  expect(parseSubSessionId(makeSubSessionId(root, 'agent__7'))).toEqual({ rootSessionId: root, agentId: 'agent__7' })

  const task = makeSquadTaskSubSessionId(root, 'a__b')
  expect(parseSquadTaskSubSessionId(task)).toMatchObject({ rootSessionId: root, agentId: 'a__b' })
  expect(parseSubSessionId(task)).toBeNull()
  expect(makeSquadTaskSubSessionId(root, 'a__b')).not.toBe(task)
})

test.each([
  ['s1', null],
  ['s1__', null],
  ['__x', null],
  ['__squadtask__a__x', null],
  ['s1__squadtask__agent', { rootSessionId: 's1', agentId: 'squadtask__agent' }],
])('%s is no squad task, and as a sub-agent it is %j', (id, subSession) => {
  expect(parseSquadTaskSubSessionId(id)).toBeNull()
  expect(parseSubSessionId(id)).toEqual(subSession)
})

test.each([
  ['agent_end', undefined, 'completed'],
  ['agent_error', undefined, 'failed'],
  ['session_shutdown', undefined, 'completed'],
  ['session_shutdown', 'Provider error', 'failed'],
  ['session_shutdown', 'Error: Interrupted by the user', 'cancelled'],
  ['tool_call', 'error', 'running'],
])('after %s with the reason %s a sub-session is %s', (hookName, reason, status) => {
  expect(deriveSubsessionStatus({ hookName, reason })).toBe(status)
})
