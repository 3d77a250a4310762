/*
 * Checks that the data directory is worked out anew on each call: an unset or empty variable gives
 * the folder in the home, and a custom one moves the paths under it.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { getDataDir, getDataPath } from './dataDir.ts'

afterEach(() => vi.unstubAllEnvs())

test('the data directory follows the environment from one call to the next', () => {
  for (const unset of [undefined, '']) {
    vi.stubEnv('LOOMDESK_DATA_DIR', unset)
    expect(getDataDir()).toBe(join(homedir(), '.loomdesk'))
  }
  vi.stubEnv('LOOMDESK_DATA_DIR', '/custom/data')
  expect(getDataDir()).toBe('/custom/data')
  expect(getDataPath('a', 'b.json')).toBe('/custom/data/a/b.json')
})
