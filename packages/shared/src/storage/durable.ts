import { writeSync } from 'node:fs'

/** Writes every byte or throws: a single write may take only a part of them, for example on a full disk. */
export function writeAllSync(fd: number, bytes: Uint8Array): void {
  let offset = 0
  while (offset < bytes.length) {
    const written = writeSync(fd, bytes, offset, bytes.length - offset)
    if (written <= 0) {
      throw new Error(
        `writeSync made no progress (${offset}/${bytes.length} bytes written) — the file may be truncated (disk full?).`,
      )
    }
    offset += written
  }
}
