/*
 * Checks which of three sizes becomes a session's context window: its own choice, the declared one
 * or the general setting.
 */
import { expect, test } from 'vitest'
import { setConfig } from '../platform/index.ts'
import { resolveContextWindow } from './engineStart.ts'
import { newRecord } from './newRecord.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

// A chosen 0 counts as no choice, so 65536 wins. A declared Infinity is passed over too, which
// leaves 1024.
test.each([
  { chosen: 4096, declared: 65536, expected: 4096 },
  { chosen: 0, declared: 65536, expected: 65536 },
  { declared: Infinity, expected: 1024 },
  { expected: 1024 },
])('the window of $chosen, $declared and the general 1024 is $expected', async ({ chosen, declared, expected }) => {
  await prepareWorld()
  await setConfig('models.contextWindow', 1024)
  const record = newRecord('s', { contextWindow: chosen })
  const resolveModelContext = () => ({ contextWindow: declared, source: 'provider', editable: true }) as const
  expect(resolveContextWindow({ providers: { resolveModelContext } }, record)).toBe(expected)
})
