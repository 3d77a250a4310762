import { type BigIntStats, constants } from 'node:fs'
import { type FileHandle, open, stat as lookAt } from 'node:fs/promises'

interface OpenedFile {
  handle: FileHandle
  stats: BigIntStats
}

/**
 * Opens what lies at a path, which `locate` judges and answers without links. Whoever replaces it by a link after that does
 * not get another file read. It may be a folder or a pipe.
 */
export async function openJudgedFile(locate: () => string): Promise<OpenedFile> {
  const realPath = locate()
  const handle = await open(realPath, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    const [stats, found] = await Promise.all([handle.stat({ bigint: true }), lookAt(locate(), { bigint: true })])
    if (stats.dev === found.dev && stats.ino === found.ino) return { handle, stats }
    throw new Error(`"${realPath}" changed while it was being opened`)
  } catch (error) {
    await handle.close()
    throw error
  }
}
