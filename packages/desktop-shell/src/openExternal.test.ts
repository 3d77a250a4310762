/*
 * Checks which addresses get to the browser, in what form, and how a failure shows. A script named
 * `xdg-open` stands in for the opener and notes its arguments in a file, which each test reads or
 * expects to be absent. The folder and the PATH are new for each test, so a test without
 * `installOpener` has no opener at all.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { openExternal } from './openExternal.ts'

let folder: string
/**
 * A function, because the folder changes before each test.
 */
const opened = () => join(folder, 'opened')
beforeEach(() => {
  folder = useFolder()
  vi.stubEnv('PATH', folder)
})
afterEach(() => vi.unstubAllEnvs())

/** What opens the default browser on Linux. */
function installOpener(lastLine: string): void {
  // One line for each argument, so an address that was split would show as several lines.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nfor a in "$@"; do echo "$a" >> ${opened()}; done\n${lastLine}\n`)
  chmodSync(join(folder, 'xdg-open'), 0o755)
}

test.skipIf(process.platform !== 'linux')(
  'an address reaches the browser as one argument, whatever it holds',
  async () => {
    installOpener('exit 0')
    // Parsing encodes the spaces and the quotation marks in the fragment, but leaves `$(` and the
    // backticks as they are.
    await openExternal('https://example.com/a b?q=$(touch x)&r=`id`;ls #"quoted"')
    expect(readFileSync(opened(), 'utf8')).toBe('https://example.com/a%20b?q=$(touch%20x)&r=`id`;ls%20#%22quoted%22\n')
  },
)

test.each([
  'file:///etc/passwd',
  'javascript:alert(1)',
  'mailto:a@b.c',
  '--help',
  'example.com',
  '',
  'C:\\Windows\\calc.exe',
])('%j is not opened', async (address) => {
  // This opener would succeed, so a missing file shows that nothing was started.
  installOpener('exit 0')
  await expect(openExternal(address)).rejects.toThrow('Only web addresses')
  expect(existsSync(opened())).toBe(false)
})

test.skipIf(process.platform !== 'linux')('a browser that does not open is no success', async () => {
  // First there is no program to start, then one that ends with code 3. Both give the same
  // message, with the address in its parsed form, hence the final slash.
  await expect(openExternal('https://example.com')).rejects.toThrow('did not open https://example.com/')
  installOpener('exit 3')
  await expect(openExternal('https://example.com')).rejects.toThrow('did not open https://example.com/')
})
