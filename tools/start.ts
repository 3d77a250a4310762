import { existsSync } from 'node:fs'
import { requireBrowser } from './browser.ts'
import { build, findNewSources } from './build.ts'

const main = new URL('../dist/main/main.js', import.meta.url)

requireBrowser()
const sources = findNewSources()
if (sources !== undefined) {
  const { isRunning } = await import('@loomdesk/desktop-shell/launch')
  // A running application still loads parts of its build, which a new build would replace.
  if (existsSync(main) && isRunning('LoomDesk')) {
    console.log('An earlier version of LoomDesk is still open. Quit it and start again for the new one.')
  } else build(sources)
}
await import(main.href)
