/*
 * Sets a locked read, change and write of a settings file against a plain replacement of a file
 * with the same text, and times the lock alone. All of it happens in one folder, which is removed
 * even if a round fails.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'

const ROUNDS = 100

export const title = 'Shared files'

/** What a change of a shared file costs, against the least that any write needs to survive a crash. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    const file = join(folder, 'settings.json')
    // An entry takes about 101 characters of JSON, quotes, colon and comma included, so 1000 of
    // them make the 100 kB named in the result.
    const settings = Object.fromEntries(Array.from({ length: 1_000 }, (_, i) => [`setting ${i}`, 'x'.repeat(84)]))
    const text = JSON.stringify(settings)
    writeFileSync(file, text)

    const { bare, locked, lock } = await timeByTurns(ROUNDS, {
      bare: () => replaceFile(join(folder, 'bare.json'), text),
      locked: (round) => withFileLock(file, () => writeJsonAtomic(file, change(readJsonFile(file), round))),
      lock: () => withFileLock(file, () => {}),
    })
    const baseline = { name: 'write, flush and rename', value: bare }
    return [
      { name: 'a locked read, change and write of 100 kB of JSON', value: locked, unit: 'ms', baseline },
      { name: 'the lock alone', value: lock, unit: 'ms' },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/**
 * Changes the object it is given. The round as the new value makes each written text differ from
 * the one before.
 */
function change(settings: unknown, round: number): unknown {
  return Object.assign(settings as object, { 'setting 0': round })
}
