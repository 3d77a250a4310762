import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { removeQuietly } from './durable.ts'
import { processExists } from './processIdentity.ts'

/** Removes the temporary files of killed processes from a folder, see `temporaryPath`. The folder may be missing. */
export function removeHalfWrittenFiles(folder: string): void {
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const writer = /\.(\d+)\.[\da-f]{8}-[\da-f-]{27}\.tmp$/.exec(name)?.[1]
    if (writer !== undefined && !processExists(Number(writer))) removeQuietly(join(folder, name))
  }
}
