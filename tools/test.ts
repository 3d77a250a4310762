import { requireBrowser } from './browser.ts'
import { check } from './check.ts'
import { run } from './process.ts'

// With arguments it is vitest on those tests alone; without, everything that must hold before work lands.
requireBrowser()
const args = process.argv.slice(2)
if (args.length > 0) {
  process.exitCode = await run('vitest', ['run', ...args])
} else {
  const checked = await check()
  // Among thousands of tests that start processes, one that a busy machine has upset shall not hold up everybody's work.
  // It is named at the end, since its race is still to be found.
  const secondTry = ['--retry=1', '--reporter=default', '--reporter=./tools/secondTries.ts']
  const code = await run('vitest', ['run', ...secondTry])
  process.exitCode = checked ? code : 1
}
