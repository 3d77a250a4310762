import { closeSync, fsyncSync, mkdirSync, mkdtempSync, openSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { syncDirectory } from '@loomdesk/engine-shared/storage'
import { projectRoot } from '../tools/process.ts'

/** One line of the table. */
export interface Measurement {
  name: string
  value: number
  unit: 'ms' | 's' | 'kB' | 'MB' | 'tokens/s' | 'rows' | 'pictures' | 'events/s'
  /** What the same work costs at least, measured in the same run: the two say more than seconds on a busy machine. */
  baseline?: { name: string; value: number }
  /** For the value, or for how many times the baseline it is. */
  goal?: { under: number } | { underTimes: number } | { overTimes: number }
  /** Where it goes, or what else to know of it. */
  detail?: string
}

/** How long the work takes, in milliseconds. */
export async function time(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The median times of several works, in milliseconds. They take turns, so that a busy moment of the machine slows all. */
export async function timeByTurns<Name extends string>(
  rounds: number,
  works: Record<Name, (round: number) => unknown>,
): Promise<Record<Name, number>> {
  const names = Object.keys(works) as Name[]
  const times = Object.fromEntries(names.map((name) => [name, []])) as unknown as Record<Name, number[]>
  for (let round = 0; round < rounds; round++) {
    for (const name of names) times[name].push(await time(() => works[name](round)))
  }
  return Object.fromEntries(names.map((name) => [name, median(times[name])])) as Record<Name, number>
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}

/** A new folder on the disk: the system's own one for temporary files is often in memory, where flushing costs nothing. */
export function makeFolderOnDisk(): string {
  const cache = join(projectRoot, '.cache')
  mkdirSync(cache, { recursive: true })
  return mkdtempSync(join(cache, 'bench-'))
}

/** The least that a write needs to survive a crash. */
export function replaceFile(path: string, contents: string | Uint8Array): void {
  const temporary = `${path}.tmp`
  const fd = openSync(temporary, 'w')
  writeFileSync(fd, contents)
  fsyncSync(fd)
  closeSync(fd)
  renameSync(temporary, path)
  // The new name is safe only then.
  syncDirectory(dirname(path))
}
