import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { addAlwaysAllow, alwaysAllow, isAlwaysAllowed, listAlwaysAllowed, removeAlwaysAllow } from './alwaysAllow.ts'

const npmTest = { toolName: 'run_commands', commandPattern: 'npm test' }

test('a rule holds for its own project and its very text, and is stored once', async () => {
  const { config } = openTestBase()
  await Promise.all([1, 2].map(() => addAlwaysAllow(config, '/a', npmTest)))
  await addAlwaysAllow(config, '/a', { toolName: 'editor' })
  expect(listAlwaysAllowed(config, '/a')).toEqual([npmTest, { toolName: 'editor' }])
  expect(isAlwaysAllowed(config, '/a', npmTest)).toBe(true)
  expect(isAlwaysAllowed(config, '/a', { ...npmTest, commandPattern: 'npm test && rm x' })).toBe(false)
  expect(isAlwaysAllowed(config, '/a', { toolName: 'run_commands' })).toBe(false)
  expect(isAlwaysAllowed(config, '/b', { toolName: 'editor' })).toBe(false)
})

test('a project without rules leaves the store, and what is no rule never counts as one', async () => {
  const stored = { '/a': [{ toolName: 'editor' }, 'editor', {}], '/b': 'all' }
  const { config } = openTestBase({ settings: { 'permissions.alwaysAllow': stored } })
  expect(listAlwaysAllowed(config, '/a')).toEqual([{ toolName: 'editor' }])
  expect(listAlwaysAllowed(config, '/b')).toEqual([])
  expect(await removeAlwaysAllow(config, '/a', { toolName: 'editor', commandPattern: 'x' })).toBe(false)
  expect(await removeAlwaysAllow(config, '/a', { toolName: 'editor' })).toBe(true)
  expect(config.get(alwaysAllow)).toEqual({ '/b': 'all' })
})
