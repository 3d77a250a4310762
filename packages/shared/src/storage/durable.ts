import { randomUUID } from 'node:crypto'
import { closeSync, fchmodSync, fsyncSync, openSync, renameSync, rmSync, statSync, writeSync } from 'node:fs'
import { hasErrorCode } from './errorCode.ts'

/**
 * Writes every byte or throws: a single write may take only a part of them, for example on a full
 * disk. Without a position it goes on where the last write ended.
 */
export function writeAllSync(fd: number, bytes: Uint8Array, position?: number): void {
  let offset = 0
  while (offset < bytes.length) {
    const target = position === undefined ? null : position + offset
    const written = writeSync(fd, bytes, offset, bytes.length - offset, target)
    if (written <= 0) {
      throw new Error(
        `writeSync made no progress (${offset}/${bytes.length} bytes written) — the file may be truncated (disk full?).`,
      )
    }
    offset += written
  }
}

/**
 * Creates a file that did not exist and returns when its whole contents are on the disk. It has the
 * permission bits `mode` from its first moment. On failure no file is left.
 */
export function createFlushedFile(path: string, contents: string | Uint8Array, mode?: number): void {
  const bytes = typeof contents === 'string' ? Buffer.from(contents) : contents
  const fd = openSync(path, 'wx', mode)
  try {
    try {
      writeAllSync(fd, bytes)
      // The process's umask may have taken bits away.
      if (mode !== undefined) fchmodSync(fd, mode)
      fsyncSync(fd)
    } finally {
      closeSync(fd)
    }
  } catch (error) {
    removeQuietly(path)
    throw error
  }
}

/**
 * Replaces a file in one step: readers and crashes meet the old or the new contents, whole. The
 * temporary name must stand in the same directory. On failure the file stays as it was.
 */
export function replaceFile(path: string, temporary: string, contents: string | Uint8Array, mode?: number): void {
  createFlushedFile(temporary, contents, mode)
  try {
    renameOver(temporary, path)
  } catch (error) {
    removeQuietly(temporary)
    throw error
  }
}

/** A free name beside a file, for its next contents. */
export function temporaryPath(path: string): string {
  return `${path}.${process.pid}.${randomUUID()}.tmp`
}

/** Undefined when there is no such file. */
export function permissionBits(path: string): number | undefined {
  const file = statSync(path, { throwIfNoEntry: false })
  return file && file.mode & 0o7777
}

/** Makes the names in a directory as durable as the files behind them. */
export function syncDirectory(path: string): void {
  // Windows cannot open a directory as a file.
  if (process.platform === 'win32') return
  const fd = openSync(path, 'r')
  try {
    fsyncSync(fd)
  } catch (error) {
    // Some network and shared folders have nothing to flush for a directory and say so this way.
    if (!hasErrorCode(error, 'EINVAL', 'ENOTSUP')) throw error
  } finally {
    closeSync(fd)
  }
}

/** Blocks the thread. */
export function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}

const RENAME_PATIENCE_MS = 1_000

/** Gives a file the name of another, which it replaces. Blocks for a moment where others have that one open. */
export function renameOver(from: string, to: string): void {
  const deadline = performance.now() + RENAME_PATIENCE_MS
  for (;;) {
    try {
      renameSync(from, to)
      return
    } catch (error) {
      // On Windows a virus scanner or a reader that has the target open for an instant blocks the rename.
      const passing = process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY')
      if (!passing || performance.now() >= deadline) throw error
      sleepSync(10)
    }
  }
}

/** Removes a file that is of no more use. That it stays is no reason to fail. */
export function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // For example: on Windows a virus scanner has it open.
  }
}
