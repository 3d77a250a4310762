/*
 * Checks which program `revealPath` starts, with shell scripts in place of the real ones. Each
 * script writes its name and arguments to the file "shown", which the test then reads.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { revealPath } from './index.ts'

let folder: string
const shown = () => readFileSync(join(folder, 'shown'), 'utf8')
// PATH holds nothing but the test's folder, so a program that was not installed there is not
// found.
beforeEach(() => {
  folder = useFolder()
  vi.stubEnv('PATH', folder)
})
afterEach(() => vi.unstubAllEnvs())

function install(program: string, exitCode = 0): void {
  const script = `#!/bin/sh\necho "${program} $*" > ${folder}/shown\nexit ${exitCode}\n`
  writeFileSync(join(folder, program), script)
  chmodSync(join(folder, program), 0o755)
}

test.skipIf(process.platform !== 'linux')('a file is marked in the file manager, else its folder opens', async () => {
  const file = join(folder, 'a, b.txt')
  await expect(revealPath(file)).rejects.toThrow('ENOENT')
  writeFileSync(file, '')
  install('dbus-send')
  await revealPath(file)
  expect(shown()).toContain(`ShowItems array:string:file://${folder}/a%2C%20b.txt string:`)
  // This script still writes to "shown" before it fails. The one for xdg-open then overwrites the
  // file, so the exact comparison below sees only the fallback.
  install('dbus-send', 1)
  install('xdg-open')
  await revealPath(file)
  expect(shown()).toBe(`xdg-open ${folder}\n`)
})
