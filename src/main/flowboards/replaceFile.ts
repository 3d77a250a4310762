import { closeSync, fsync, openSync, rmSync, writev } from 'node:fs'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import {
  createDurableDirectory,
  removeHalfWrittenFiles,
  removeQuietly,
  renameOver,
  temporaryPath,
} from '@loomdesk/engine-shared/storage'

// Only these take long. To open and close a file in another thread costs more than it spares.
const flush = promisify(fsync)
const write = promisify(writev)

/**
 * Replaces a large file in one step, while others go on. It fails exactly when the file still has its old contents. Call it
 * under the file's lock.
 */
export async function replaceFile(path: string, pieces: readonly Uint8Array[]): Promise<void> {
  const folder = dirname(path)
  createDurableDirectory(folder)
  removeHalfWrittenFiles(folder)
  const temporary = temporaryPath(path)
  try {
    const file = openSync(temporary, 'wx', 0o600)
    try {
      await writePieces(file, pieces)
      await flush(file)
    } finally {
      closeSync(file)
    }
    renameOver(temporary, path)
  } catch (error) {
    removeQuietly(temporary)
    throw error
  }
  await flushNames(folder)
}

/** Writes the pieces in one step, and without a copy of them all, which takes longer than to write them. */
async function writePieces(file: number, pieces: readonly Uint8Array[]): Promise<void> {
  let left = pieces
  while (left.length > 0) {
    let { bytesWritten } = await write(file, left)
    // The system may take only a part of them.
    left = left.flatMap((piece) => {
      const rest = piece.subarray(bytesWritten)
      bytesWritten -= piece.length - rest.length
      return rest.length > 0 ? [rest] : []
    })
  }
}

/** Gives a file another name in the same folder, for good. */
export async function renameDurably(from: string, to: string): Promise<void> {
  renameOver(from, to)
  await flushNames(dirname(to))
}

export async function removeDurably(path: string): Promise<void> {
  rmSync(path)
  await flushNames(dirname(path))
}

/**
 * Makes the new names last. It never fails, as the change is made by now, and its caller would make it a second time.
 */
async function flushNames(folder: string): Promise<void> {
  // Windows cannot open a directory as a file.
  if (process.platform === 'win32') return
  for (let attempt = 1; attempt <= 2; attempt++) {
    try {
      const names = openSync(folder, 'r')
      await flush(names).finally(() => closeSync(names))
      return
    } catch {
      // A second attempt usually helps. Else a power failure could still bring back the old state.
    }
  }
}
