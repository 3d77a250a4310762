import { rmSync } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import {
  createDurableDirectory,
  removeHalfWrittenFiles,
  removeQuietly,
  renameOver,
  syncDirectory,
  temporaryPath,
} from '@loomdesk/engine-shared/storage'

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
    const file = await open(temporary, 'wx', 0o600)
    try {
      await writePieces(file, pieces)
      await file.sync()
    } finally {
      await file.close()
    }
    renameOver(temporary, path)
  } catch (error) {
    removeQuietly(temporary)
    throw error
  }
  flushNames(folder)
}

/** In one step, and without a copy of them all, which takes longer than to write them. */
async function writePieces(file: FileHandle, pieces: readonly Uint8Array[]): Promise<void> {
  let left = pieces
  while (left.length > 0) {
    let { bytesWritten } = await file.writev(left)
    // The system may take only a part of them.
    left = left.flatMap((piece) => {
      const rest = piece.subarray(bytesWritten)
      bytesWritten -= piece.length - rest.length
      return rest.length > 0 ? [rest] : []
    })
  }
}

/** Gives a file another name in the same folder, for good. */
export function renameDurably(from: string, to: string): void {
  renameOver(from, to)
  flushNames(dirname(to))
}

export function removeDurably(path: string): void {
  rmSync(path)
  flushNames(dirname(path))
}

/** By now the change is made. Who heard of a failure would make it a second time. */
function flushNames(folder: string): void {
  for (let attempt = 1; attempt <= 2; attempt++) {
    try {
      syncDirectory(folder)
      return
    } catch {
      // A second attempt usually helps. Else a power failure could still bring back the old state.
    }
  }
}
