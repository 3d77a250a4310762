import { copyFile, stat, utimes } from 'node:fs/promises'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/**
 * Copies an index file, and answers whether there was one. Of files as old as its index, git does not trust time and size. So
 * the copy keeps the age.
 */
export async function copyIndex(from: string, to: string): Promise<boolean> {
  try {
    const { atime, mtime } = await stat(from)
    await copyFile(from, to)
    await utimes(to, atime, mtime)
    return true
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false
    throw error
  }
}
