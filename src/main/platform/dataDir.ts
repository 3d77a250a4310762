import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/**
 * The folder that holds everything the application keeps. It is worked out on every call, so a process that sets
 * `LOOMDESK_DATA_DIR` before its stores start moves all of them.
 */
export function getDataDir(): string {
  const chosen = process.env.LOOMDESK_DATA_DIR
  return chosen ? resolve(chosen) : join(homedir(), '.loomdesk')
}

/** A path inside the data directory. */
export function getDataPath(...segments: string[]): string {
  return join(getDataDir(), ...segments)
}
