import { globSync } from 'node:fs'
import { join } from 'node:path'
import { projectRoot } from './process.ts'

export interface Measurement {
  name: string
  /** What the time is compared with, measured in the same run. */
  baseline: string
  ratio: number
  detail: string
}

// A ratio within one run says more than seconds on a machine that is busy with other things.
const wanted = process.argv[2] ?? ''
const files = globSync('bench/*.bench.ts', { cwd: projectRoot }).filter((file) => file.includes(wanted))
if (files.length === 0) {
  console.error(`No file in "bench" has "${wanted}" in its name.`)
  process.exitCode = 1
}
for (const file of files.toSorted()) {
  const { bench } = (await import(join(projectRoot, file))) as { bench(): Promise<Measurement[]> }
  for (const { name, baseline, ratio, detail } of await bench()) {
    console.log(`${ratio.toFixed(2).padStart(7)}×  ${name}, against ${baseline} (${detail})`)
  }
}
