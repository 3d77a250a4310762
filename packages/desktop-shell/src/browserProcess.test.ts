import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, describe, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createStandInBrowser } from '../../../test/support/standInPage.ts'
import { BrowserProcess } from './browserProcess.ts'

describe.skipIf(process.platform === 'win32')('a browser that outlives its application', () => {
  const folder = useFolder(afterAll)
  const browser = createStandInBrowser(folder)
  const url = 'http://loomdesk.localhost/'

  // The name also makes the profile's path, so two starts with the same name compete for one
  // profile.
  const start = (name: string, script: string) => {
    const program = join(folder, `${name}.sh`)
    writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
    const place = { profile: join(folder, name), crashDumpsDir: folder, windowClass: 'test' }
    return BrowserProcess.start({ program, ...place, proxyPort: 1, headless: true, debuggingPort: undefined }, url)
  }

  test('refuses the next one its profile for a while, which then starts again', async () => {
    const refusals = join(folder, 'refusals')
    // Two launches add an x and exit with 21. The third finds "xx" and becomes the browser.
    const started = await start(
      'busy',
      `[ "$(cat ${refusals} 2>/dev/null)" = xx ] && exec ${browser} "$@"\nprintf x >>${refusals}\nexit 21`,
    )
    expect(await started.open(url)).toEqual({ targetId: 'page', sessionId: 'page' })
    expect(existsSync(refusals) && readFileSync(refusals, 'utf8')).toBe('xx')
    await started.end()
  })

  test('keeps the next one waiting until it has saved its files, also without a lock', async () => {
    const story = join(folder, 'story')
    const script = `echo starts >>${story}\n${browser} "$@"\nsleep 0.5\necho has saved >>${story}`
    const first = await start('saving', script)
    // Not awaited, so that the second start falls into the first one's half second of saving.
    void first.end()
    const second = await start('saving', script)
    await second.end()
    expect(readFileSync(story, 'utf8')).toBe('starts\nhas saved\nstarts\nhas saved\n')
  })
})
