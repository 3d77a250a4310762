/*
 * Checks that a configuration call counts as read-only just for the exact tool name with an
 * `inspect` action, and that null input is refused.
 */
import { expect, test } from 'vitest'
import { configurationToolReadsOnly } from './configurationPolicy.ts'

test.each([
  ['loom_config', { action: 'inspect' }, true],
  ['loom_config', { action: 'set' }, false],
  ['loom_config', null, false],
  ['other_config', { action: 'inspect' }, false],
])('%s with %j only reads: %s', (name, input, readsOnly) => {
  expect(configurationToolReadsOnly(name, input)).toBe(readsOnly)
})
