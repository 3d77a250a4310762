/*
 * Checks that a tool is looked for in `.local/bin` of the home even when `PATH` lacks that folder.
 * The file is there from the start, but it is found only once `chmodSync` makes it executable.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { resolveCliPath } from './resolveCliPath.ts'

afterEach(() => vi.unstubAllEnvs())

test("a tool is also found in the home's own folder for programs, and only where it can run", () => {
  const home = useFolder()
  vi.stubEnv('HOME', home)
  vi.stubEnv('PATH', '/usr/bin')
  const program = join(home, '.local', 'bin', 'some-agent')
  mkdirSync(dirname(program), { recursive: true })
  writeFileSync(program, '')
  expect(resolveCliPath('some-agent')).toBeUndefined()
  chmodSync(program, 0o755)
  expect(resolveCliPath('some-agent')).toBe(program)
})
