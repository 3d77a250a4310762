/*
 * Checks where the data directory lies and which rights it gets, with stubbed environment
 * variables and folders made for each case.
 */
import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { getDataDir, getDataPath, nameHome, prepareDataDir } from './dataDir.ts'

afterEach(() => vi.unstubAllEnvs())

test('the data directory follows the environment from one call to the next', () => {
  // An empty value counts as unset, just as a missing one does.
  for (const unset of [undefined, '']) {
    vi.stubEnv('LOOMDESK_DATA_DIR', unset)
    expect(getDataDir()).toBe(join(homedir(), '.loomdesk'))
  }
  // As some containers have it.
  vi.stubEnv('HOME', '~')
  vi.stubEnv('USERPROFILE', '~')
  // `homedir()` would repeat the "~" here, while `userInfo()` asks the system for the account's
  // folder.
  expect(getDataDir()).toBe(join(userInfo().homedir, '.loomdesk'))
  vi.stubEnv('LOOMDESK_DATA_DIR', '/custom/data')
  expect(getDataDir()).toBe('/custom/data')
  expect(getDataPath('a', 'b.json')).toBe('/custom/data/a/b.json')
})

test.skipIf(process.platform === 'win32')('all that looks for the home finds it where "HOME" names no folder', () => {
  // `nameHome` writes to `process.env.HOME` directly. The stub made here is what lets
  // `unstubAllEnvs` put the former value back.
  vi.stubEnv('HOME', '~')
  vi.stubEnv('USERPROFILE', '~')
  nameHome()
  expect(homedir()).toBe(userInfo().homedir)
})

test.skipIf(process.platform === 'win32').each([
  { folder: 'of its own that is missing', mode: 0o700 },
  { folder: 'of its own that an older version left open', file: '.loomdesk/config.json', mode: 0o700 },
  { folder: 'that the person made for it', chosen: 'data', mode: 0o700 },
  { folder: 'that the person shares with others', chosen: 'data', file: 'data/notes.txt', mode: 0o755 },
])('a data directory $folder keeps others out where it may', async ({ chosen = '', file, mode }) => {
  const home = useFolder()
  vi.stubEnv('HOME', home)
  // Without a chosen folder this stubs an empty string, so the data goes to `.loomdesk` in the
  // stubbed home.
  vi.stubEnv('LOOMDESK_DATA_DIR', chosen && join(home, chosen))
  const made = file ? dirname(file) : chosen
  if (made) {
    mkdirSync(join(home, made))
    // Set apart from `mkdirSync`, whose mode the umask may narrow.
    chmodSync(join(home, made), 0o755)
  }
  if (file) writeFileSync(join(home, file), '')
  await prepareDataDir()
  // The mask drops the file type bits and leaves the rights.
  expect(statSync(getDataDir()).mode & 0o777).toBe(mode)
})
