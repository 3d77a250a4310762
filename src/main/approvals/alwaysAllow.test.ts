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

test('a rule holds for its own project and its very text, and is stored once', async () => {
  await Promise.all([1, 2].map(() => addAlwaysAllow('/a', 'run_commands', 'npm test')))
  await addAlwaysAllow('/a', 'editor')
  expect(listAlwaysAllowed('/a')).toEqual([
    { toolName: 'run_commands', commandPattern: 'npm test' },
    { toolName: 'editor' },
  ])
  expect(isAlwaysAllowed('/a', 'run_commands', 'npm test')).toBe(true)
  expect(isAlwaysAllowed('/a', 'run_commands', 'npm test && rm x')).toBe(false)
  expect(isAlwaysAllowed('/a', 'run_commands')).toBe(false)
  expect(isAlwaysAllowed('/b', 'editor')).toBe(false)
})

test('a project without rules leaves the store, and what is no rule never counts as one', async () => {
  await setConfig('permissions.alwaysAllow', { '/a': [{ toolName: 'editor' }, 'editor', {}], '/b': 'all' })
  expect(listAlwaysAllowed('/a')).toEqual([{ toolName: 'editor' }])
  expect(listAlwaysAllowed('/b')).toEqual([])
  expect(await removeAlwaysAllow('/a', 'editor', 'x')).toBe(false)
  expect(await removeAlwaysAllow('/a', 'editor')).toBe(true)
  expect(getConfig('permissions.alwaysAllow')).toEqual({ '/b': 'all' })
})
