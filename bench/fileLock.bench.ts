import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile, withFileLock, writeJsonAtomic } from '../src/main/platform/index.ts'
import type { Measurement } from '../tools/bench.ts'
import { median, replaceFile, time } from './measure.ts'

const ROUNDS = 100

/** What a change of a shared file costs, against the least that any write needs to survive a crash. */
export async function bench(): Promise<Measurement[]> {
  // The system's folder for temporary files is often kept in memory, where flushing costs nothing.
  const cache = join(import.meta.dirname, '..', '.cache')
  mkdirSync(cache, { recursive: true })
  const folder = mkdtempSync(join(cache, 'bench-file-lock-'))
  try {
    const file = join(folder, 'settings.json')
    const settings = Object.fromEntries(Array.from({ length: 1_000 }, (_, i) => [`setting ${i}`, 'x'.repeat(84)]))
    const text = JSON.stringify(settings)
    writeFileSync(file, text)

    const bare: number[] = []
    const locked: number[] = []
    const lockAlone: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      bare.push(await time(() => replaceFile(join(folder, 'bare.json'), text)))
      locked.push(await time(() => withFileLock(file, () => writeJsonAtomic(file, change(readJsonFile(file), round)))))
      lockAlone.push(await time(() => withFileLock(file, () => {})))
    }
    const [bareMs, lockedMs, lockMs] = [bare, locked, lockAlone].map(median) as [number, number, number]
    return [
      {
        name: `locked read, change and write of ${Math.round(text.length / 1000)} KB of JSON`,
        baseline: 'write, flush and rename',
        ratio: lockedMs / bareMs,
        detail: `${lockedMs.toFixed(2)} ms against ${bareMs.toFixed(2)} ms; the lock alone ${lockMs.toFixed(2)} ms`,
      },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

function change(settings: unknown, round: number): unknown {
  return Object.assign(settings as object, { 'setting 0': round })
}
