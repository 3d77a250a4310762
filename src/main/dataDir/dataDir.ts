import { chmod, mkdir, readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { resolveDefaultHomeDir } from '@loomdesk/engine-shared'

/**
 * The folder that holds everything the application keeps. It is worked out on every call, so a process that sets
 * `LOOMDESK_DATA_DIR` before its stores start moves all of them.
 */
export function getDataDir(): string {
  const chosen = process.env.LOOMDESK_DATA_DIR
  if (chosen) return resolve(chosen)
  const home = resolveDefaultHomeDir()
  if (home === undefined) throw new Error('There is no home folder. Set LOOMDESK_DATA_DIR to where the data may lie.')
  return join(home, '.loomdesk')
}

/**
 * Makes the folder and shuts it to other users: what people and agents write there is nobody else's business. A folder that
 * the person chose and that holds something already keeps its rights, since others may need it.
 */
export async function prepareDataDir(): Promise<void> {
  const folder = getDataDir()
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const isOurs = !process.env.LOOMDESK_DATA_DIR || (await readdir(folder)).length === 0
  // Some disks know no rights.
  if (isOurs) await chmod(folder, 0o700).catch(() => {})
}

/**
 * Names the person's home to all that asks the environment for it, programs that are started included. Where that names no
 * folder, they would write into the current one, and even the key of all secrets would lie in a project.
 */
export function nameHome(): void {
  const home = resolveDefaultHomeDir()
  if (home !== undefined && !isAbsolute(homedir())) process.env.HOME = home
}

/** A path inside the data directory. */
export function getDataPath(...segments: string[]): string {
  return join(getDataDir(), ...segments)
}
