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
for (const file of globSync('bench/*.bench.ts', { cwd: projectRoot }).toSorted()) {
  if (!file.includes(wanted)) continue
  const { bench } = (await import(join(projectRoot, file))) as { bench(): Promise<Measurement[]> }
  for (const { name, baseline, ratio, detail } of await bench()) {
    console.log(`${ratio.toFixed(2).padStart(7)}×  ${name}, against ${baseline} (${detail})`)
  }
}
