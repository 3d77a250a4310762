/*
 * Checks the login item on Linux with a real launcher: `gio` runs the entry that `set` wrote, and
 * a file made by the started program proves that its arguments survived. The entry is then hidden
 * by hand and finally removed, so each step builds on the one before.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { loginItem } from './loginItem.ts'

const canLogIn = process.platform === 'linux' && spawnSync('gio', ['version']).status === 0

test.skipIf(!canLogIn)(
  'a login starts the program from wherever it lies, until the system or the person says no',
  async () => {
    // Percent, quotes, dollar, backticks and backslash have meanings in an Exec line, so a gap in
    // the quoting would change the path.
    const folder = join(useFolder(), 'año 5% "x" $HOME `id` \\n')
    mkdirSync(folder)
    vi.stubEnv('XDG_CONFIG_HOME', folder)
    onTestFinished(() => void vi.unstubAllEnvs())
    expect(await loginItem.isOn()).toBe(false)

    const sign = join(folder, 'a sign')
    await loginItem.set([process.execPath, '-e', 'require("fs").writeFileSync(process.argv[1], "")', sign])
    expect(await loginItem.isOn()).toBe(true)
    const entry = join(folder, 'autostart', 'LoomDesk.desktop')
    spawnSync('gio', ['launch', entry])
    await expect.poll(() => existsSync(sign)).toBe(true)

    writeFileSync(entry, `${readFileSync(entry, 'utf8')}Hidden=true\n`)
    expect(await loginItem.isOn()).toBe(false)
    await loginItem.set(undefined)
    expect(existsSync(entry)).toBe(false)
  },
)
