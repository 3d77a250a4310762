import { requireBrowser } from './browser.ts'
import { check } from './check.ts'
import { run } from './process.ts'

// With arguments it is vitest on those tests alone; without, everything that must hold before work lands.
requireBrowser()
const args = process.argv.slice(2)
const checked = args.length > 0 || (await check())
const code = await run('vitest', ['run', ...args])
process.exitCode = checked ? code : 1
