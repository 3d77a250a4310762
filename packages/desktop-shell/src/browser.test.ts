/*
 * Checks on Linux which program findBrowser picks from a folder of small scripts, depending on the
 * wanted browser and a made-up PATH.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { findBrowser } from './browser.ts'

const folder = useFolder(afterAll)
const install = (name: string, script = '') => {
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
  chmodSync(join(folder, name), 0o755)
}

beforeAll(() => {
  // Ubuntu's, where the snap is not installed.
  install('chromium-browser', 'if ! [ -x /snap/bin/chromium ]; then echo "requires the chromium snap" >&2; exit 1; fi')
  install('google-chrome')
  install('my-browser')
  // Written without the executable bit, so asking for it by its path falls through to the usual
  // commands.
  writeFileSync(join(folder, 'no-program'), '')
})

test.skipIf(process.platform !== 'linux').each([
  [undefined, 'google-chrome'],
  ['my-browser', 'my-browser'],
  [join(folder, 'my-browser'), 'my-browser'],
  [join(folder, 'no-program'), 'google-chrome'],
  ['', 'google-chrome'],
])('LOOMDESK_BROWSER=%s starts %s', (wanted, found) => {
  // The relative entry in PATH must be passed over, since inPath keeps absolute folders only.
  expect(findBrowser({ PATH: `relative:${folder}`, LOOMDESK_BROWSER: wanted })).toBe(join(folder, found))
})
