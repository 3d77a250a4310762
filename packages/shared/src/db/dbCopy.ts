import { statSync, utimesSync } from 'node:fs'
import { dirname } from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import { removeHalfWrittenFiles, removeQuietly, renameOver, temporaryPath } from '../storage/index.ts'
import { isDbReadable } from './damagedDb.ts'

/** More than any database has, so that writers never make the copy begin again. */
const ALL_PAGES = 2 ** 31 - 1

/**
 * Copies a database that others may go on using, unless the copy is as new. An earlier copy stays until the new one is whole
 * and can be read. The copy's date is that of its contents.
 */
export async function copyDb(path: string, copy: string): Promise<void> {
  const startedAt = new Date()
  if (findLastChange(path) < findLastChange(copy)) return
  removeHalfWrittenFiles(dirname(copy))
  // Another process may copy the same database at the same time.
  const unfinished = temporaryPath(copy)
  const source = new DatabaseSync(path)
  try {
    await backup(source, unfinished, { rate: ALL_PAGES })
    if (!isDbReadable(unfinished)) throw new Error(`No copy could be made of the database ${path}, which is damaged.`)
    utimesSync(unfinished, startedAt, startedAt)
    renameOver(unfinished, copy)
  } catch (error) {
    // On a full disk it would keep the last room from everybody else.
    removeQuietly(unfinished)
    throw error
  } finally {
    source.close()
  }
}

/** The newest changes may still stand in the log beside the database. */
function findLastChange(path: string): number {
  const times = [path, `${path}-wal`].map((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0)
  return Math.max(...times)
}
