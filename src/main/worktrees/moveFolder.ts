import { randomUUID } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { cp, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { Logger } from '../platform/index.ts'

/**
 * Moves a folder, also to another drive. It is whole in one of the two places when this fails, and after a crash as soon as
 * `finishMove` was called for both.
 */
export async function moveFolder(from: string, to: string, log: Logger): Promise<void> {
  try {
    await rename(from, to)
    return
  } catch (error) {
    if (!hasErrorCode(error, 'EXDEV')) throw error
  }
  const arriving = arrivingAt(to)
  const leaving = join(dirname(from), `${leavingFrom(from)}${randomUUID()}`)
  try {
    await rm(arriving, { recursive: true, force: true })
    await cp(from, arriving, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
    // Only a whole folder is in neither place: `finishMove` relies on it.
    await rename(from, leaving)
  } catch (error) {
    await rm(arriving, { recursive: true, force: true }).catch((err: unknown) => log.warn({ err }, LEFTOVER))
    throw error
  }
  await rename(arriving, to)
  // The person may not be allowed to delete all of it.
  await rm(leaving, { recursive: true }).catch((err: unknown) => log.warn({ err }, LEFTOVER))
}

/** Ends a move to this place that a crash has interrupted behind its last file. Call it where the folder is in neither place. */
export async function finishMove(to: string): Promise<void> {
  if (exists(arrivingAt(to))) await rename(arrivingAt(to), to)
}

/** Deletes what moves between drives have left beside the folder. */
export async function removeLeftovers(path: string): Promise<void> {
  const folder = dirname(path)
  const names = exists(folder) ? await readdir(folder) : []
  const left = names.filter((name) => name.startsWith(leavingFrom(path))).map((name) => join(folder, name))
  for (const one of [...left, arrivingAt(path)]) await rm(one, { recursive: true, force: true })
}

export function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined
}

const LEFTOVER = 'A folder was moved to another drive, and something of it could not be deleted'

// No branch has a folder whose name begins with a dot.
function arrivingAt(path: string): string {
  return join(dirname(path), `.${basename(path)}.arriving`)
}

function leavingFrom(path: string): string {
  return `.${basename(path)}.leaving-`
}
