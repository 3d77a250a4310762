/*
 * Checks which folders join the `PATH` on each platform. The platform is only an argument, so the
 * Windows cases run on the host too, and expect its separators.
 */
import { homedir } from 'node:os'
import { afterEach, expect, test, vi } from 'vitest'
import { hostCliPath } from './macCliPath.ts'

afterEach(() => vi.unstubAllEnvs())

// Additions go to the end, and a folder already there keeps its first place. Without `/usr/bin`
// macOS gets none; empty pieces and repeats drop out.
test.each([
  ['darwin', '/usr/bin:/bin', '/usr/bin:/bin:/opt/homebrew/bin:/usr/local/bin'],
  ['darwin', '/usr/local/bin:/usr/bin', '/usr/local/bin:/usr/bin:/opt/homebrew/bin'],
  ['darwin', '/somewhere/bin', '/somewhere/bin'],
  ['linux', ':/usr/bin::/bin:/usr/bin', '/usr/bin:/bin'],
] as const)('on %s the path %s becomes %s', (platform, given, wanted) => {
  expect(hostCliPath(platform, given)).toBe(wanted)
})

test('on Windows the folders of per-user tools are added where they are known', () => {
  vi.stubEnv('LOCALAPPDATA', undefined)
  vi.stubEnv('APPDATA', undefined)
  expect(hostCliPath('win32', '/tools')).toBe(`/tools:${homedir()}/.local/bin`)

  vi.stubEnv('LOCALAPPDATA', '/local')
  vi.stubEnv('APPDATA', '/roaming')
  expect(hostCliPath('win32', '/tools')).toBe(`/tools:${homedir()}/.local/bin:/local/agy/bin:/roaming/npm`)
})
