/*
 * Runs the benchmark files one after another and prints a table row for each measurement, then a
 * count of the goals met. A file is imported only when its turn comes, and its rows appear once
 * its `bench` has returned all its measurements. The verdict of `meetsGoal` colours the row, sets
 * the mark in its last column and feeds the counters behind the summary. Missed goals are listed
 * at the end but leave the exit code as it is.
 */
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { styleText } from 'node:util'
import type { Measurement } from '../bench/measure.ts'
import { projectRoot } from './process.ts'

/** What each file of `bench` exports. */
interface Bench {
  title: string
  bench(): Promise<Measurement[]>
}

// With an argument, only the files that have it in their name.
const wanted = process.argv[2] ?? ''
/**
 * The text is looked for in the whole relative path, so `bench` or `.ts` matches every file.
 */
const files = globSync('bench/*.bench.ts', { cwd: projectRoot }).filter((file) => file.includes(wanted))
if (files.length === 0) {
  console.error(`No file in "bench" has "${wanted}" in its name.`)
  process.exit(1)
}

const started = performance.now()
const missed: string[] = []
let goals = 0
printRow(['', 'result', 'against', 'goal'], 'dim')
for (const file of files.toSorted()) {
  const { title, bench } = (await import(join(projectRoot, file))) as Bench
  console.log(styleText('bold', `\n${title}`))
  for (const measurement of await bench()) {
    // Without a goal this is undefined, which counts neither as met nor as missed; hence the
    // strict comparisons below.
    const isMet = meetsGoal(measurement)
    printRow(describe(measurement), isMet === false ? 'red' : 'reset')
    if (measurement.detail) console.log(styleText('dim', `    ${measurement.detail}`))
    if (isMet !== undefined) goals += 1
    if (isMet === false) missed.push(measurement.name)
  }
}
const seconds = Math.round((performance.now() - started) / 1000)
console.log(`\n${goals - missed.length} of ${goals} goals met, in ${seconds} s.`)
for (const name of missed) console.log(styleText('red', `  missed: ${name}`))

function printRow([name, result, baseline, goal]: readonly string[], colour: 'dim' | 'red' | 'reset'): void {
  const row = `  ${name!.padEnd(58)}${result!.padStart(14)}   ${baseline!.padEnd(40)}${goal!}`
  console.log(styleText(colour, row.trimEnd()))
}

function describe(measurement: Measurement): string[] {
  const { name, value, unit, baseline, goal } = measurement
  const mark = meetsGoal(measurement) ? '✓' : '✗ missed'
  return [
    name,
    formatAmount(value, unit),
    baseline ? `${formatNumber(value / baseline.value)} × ${baseline.name}` : '',
    goal ? `${describeGoal(goal, unit)} ${mark}` : '',
  ]
}

function describeGoal(goal: NonNullable<Measurement['goal']>, unit: Measurement['unit']): string {
  if ('under' in goal) return `< ${goal.under} ${unit}`
  return 'underTimes' in goal ? `< ${goal.underTimes} ×` : `> ${goal.overTimes} ×`
}

/**
 * A value of 30 against a baseline of 10 is 3 times as much, which meets `underTimes: 4`. Without
 * a baseline the ratio is NaN, every comparison with it is false, and the goal counts as missed.
 */
function meetsGoal({ value, baseline, goal }: Measurement): boolean | undefined {
  if (!goal) return undefined
  if ('under' in goal) return value < goal.under
  const times = value / (baseline?.value ?? Number.NaN)
  return 'underTimes' in goal ? times < goal.underTimes : times > goal.overTimes
}

function formatAmount(value: number, unit: Measurement['unit']): string {
  // Short times change their unit: 0.0123 ms becomes 12.3 µs.
  return unit === 'ms' && value < 0.1 ? `${formatNumber(value * 1000)} µs` : `${formatNumber(value)} ${unit}`
}

/** Writes a number with as many digits as say something. */
function formatNumber(value: number): string {
  // 3.14159 becomes 3.14, 42.567 becomes 42.6 and 1234.56 becomes 1,235.
  return value.toLocaleString('en', { maximumFractionDigits: value < 10 ? 2 : value < 100 ? 1 : 0 })
}
