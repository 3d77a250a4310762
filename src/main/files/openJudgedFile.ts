import { type BigIntStats, constants } from 'node:fs'
import { type FileHandle, open, stat as lookAt } from 'node:fs/promises'

const MAX_ATTEMPTS = 10

interface OpenedFile {
  handle: FileHandle
  stats: BigIntStats
}

/**
 * Opens what lies at a path, which `locate` judges and answers without links. Whoever replaces it by a link after that does
 * not get another file read. It may be a folder or a pipe.
 */
export async function openJudgedFile(locate: () => string): Promise<OpenedFile> {
  // Whoever saves a file puts a new one in its place, perhaps in this very moment.
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const opened = await openOnce(locate)
    if (opened) return opened
  }
  throw new Error(`"${locate()}" changed while it was being opened`)
}

/** Answers nothing where another file has taken the place of the one that was opened. */
async function openOnce(locate: () => string): Promise<OpenedFile | undefined> {
  const handle = await open(locate(), constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    const [stats, found] = await Promise.all([handle.stat({ bigint: true }), lookAt(locate(), { bigint: true })])
    if (stats.dev === found.dev && stats.ino === found.ino) return { handle, stats }
  } catch (error) {
    await handle.close()
    throw error
  }
  await handle.close()
  return undefined
}
