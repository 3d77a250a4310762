import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getConfig, setConfig } from '../platform/index.ts'
import { addAlwaysAllow, isAlwaysAllowed, listAlwaysAllowed, removeAlwaysAllow } from './alwaysAllow.ts'

let dataDir: string
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'always-allow-'))
  vi.stubEnv('LOOMDESK_DATA_DIR', dataDir)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(dataDir, { recursive: true })
})

const npmTest = { toolName: 'run_commands', commandPattern: 'npm test' }

test('a rule holds for its own project and its very text, and is stored once', async () => {
  await Promise.all([1, 2].map(() => addAlwaysAllow('/a', npmTest)))
  await addAlwaysAllow('/a', { toolName: 'editor' })
  expect(listAlwaysAllowed('/a')).toEqual([npmTest, { toolName: 'editor' }])
  expect(isAlwaysAllowed('/a', npmTest)).toBe(true)
  expect(isAlwaysAllowed('/a', { ...npmTest, commandPattern: 'npm test && rm x' })).toBe(false)
  expect(isAlwaysAllowed('/a', { toolName: 'run_commands' })).toBe(false)
  expect(isAlwaysAllowed('/b', { toolName: 'editor' })).toBe(false)
})

test('a project without rules leaves the store, and what is no rule never counts as one', async () => {
  await setConfig('permissions.alwaysAllow', { '/a': [{ toolName: 'editor' }, 'editor', {}], '/b': 'all' })
  expect(listAlwaysAllowed('/a')).toEqual([{ toolName: 'editor' }])
  expect(listAlwaysAllowed('/b')).toEqual([])
  expect(await removeAlwaysAllow('/a', { toolName: 'editor', commandPattern: 'x' })).toBe(false)
  expect(await removeAlwaysAllow('/a', { toolName: 'editor' })).toBe(true)
  expect(getConfig('permissions.alwaysAllow')).toEqual({ '/b': 'all' })
})
