import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createStandInBrowser } from '../../../test/support/standInPage.ts'
import { BrowserProcess } from './browserProcess.ts'

test.skipIf(process.platform === 'win32')(
  'a browser that finds its profile taken, by one that is just ending, starts again',
  async () => {
    const folder = useFolder(afterAll)
    const browser = createStandInBrowser(folder)
    const program = join(folder, 'busy.sh')
    const refusals = join(folder, 'refusals')
    writeFileSync(
      program,
      `#!/bin/sh\n[ "$(cat ${refusals} 2>/dev/null)" = xx ] && exec ${browser} "$@"\nprintf x >>${refusals}\nexit 21\n`,
      { mode: 0o700 },
    )
    const options = {
      program,
      profile: join(folder, 'profile'),
      proxyPort: 1,
      headless: true,
      debuggingPort: undefined,
    }
    const url = 'http://loomdesk.localhost/'
    const started = await BrowserProcess.start({ ...options, windowClass: 'test', crashDumpsDir: folder }, url)
    expect(await started.open(url)).toEqual({ targetId: 'page', sessionId: 'page' })
    expect(existsSync(refusals) && readFileSync(refusals, 'utf8')).toBe('xx')
    await started.end()
  },
)
