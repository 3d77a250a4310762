import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { compatiblePowerShell, resolvePowerShellRuntime } from './index.ts'

const programs = 'C:\\Program Files'
const env = { PATH: 'C:\\a;C:\\b', ProgramFiles: programs, SystemRoot: 'C:\\Windows' }
const legacy = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'

test.each([
  ['the first in PATH', {}, ['C:\\b\\pwsh.EXE', 'C:\\a\\pwsh.CMD'], 'C:\\a\\pwsh.CMD'],
  ['the installed one', {}, [legacy, `${programs}\\PowerShell\\7\\pwsh.exe`], `${programs}\\PowerShell\\7\\pwsh.exe`],
  ["Windows' own", {}, [legacy], legacy],
  ['the chosen one', { POWERSHELL_EXE: ' C:\\c\\my.exe ' }, ['C:\\a\\pwsh.EXE', 'C:\\c\\my.exe'], 'C:\\c\\my.exe'],
  ['no other than the chosen one', { POWERSHELL_EXE: 'my' }, ['C:\\a\\pwsh.EXE'], undefined],
  ['none when none is wanted', { POWERSHELL_EXE: ' ' }, ['C:\\a\\pwsh.EXE'], undefined],
])('Windows runs commands with %s', (_, variables, installed, found) => {
  const isExecutable = (path: string) => installed.includes(path)
  const search = { platform: 'win32' as const, env: { ...env, ...variables }, isExecutable, isCompatible: () => true }
  expect(resolvePowerShellRuntime(search)).toBe(found)
})

test.skipIf(process.platform === 'win32')('only a PowerShell of a known version counts', () => {
  const folder = useFolder()
  const answers = ['LOOM|Core|7|4', 'LOOM|Desktop|5|1', 'LOOM|Core|6|2', 'LOOM|Desktop|4|0', 'nothing']
  const verdicts = answers.map((answer, index) => {
    const path = join(folder, String(index))
    writeFileSync(path, `#!/bin/sh\necho '${answer}'\n`)
    chmodSync(path, 0o755)
    return compatiblePowerShell(path)
  })
  expect(verdicts).toEqual([true, true, false, false, false])
})
