import { requireBrowser } from './browser.ts'
import { run } from './process.ts'

// Kills or quits the application in the middle of its work: a hundred times, or as often as LOOMDESK_KILLS says. With the seed
// of a failure, only as it was there.
requireBrowser()
const [seed] = process.argv.slice(2)
process.env.LOOMDESK_KILLS ??= seed === undefined ? '100' : '2'
process.env.LOOMDESK_KILL_SEED = seed ?? String(Date.now() % 1_000_000)
process.exitCode = await run('vitest', ['run', '--project', 'browser', 'test/app/kills'])
