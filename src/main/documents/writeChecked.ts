import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  AtomicWriteDurabilityError,
  hasErrorCode,
  withFileLock,
  writeFileAtomic,
} from '@loomdesk/engine-shared/storage'
import { DocumentServiceError, errorFrom } from './documentError.ts'

interface CheckedWrite {
  /** The folder in which the file is locked: a lock beside it would lie in the person's repository. */
  dataDir: string
  /** Judges the path and answers it without links. It is asked again right before the file is replaced. */
  locate(): string
  /** What messages call the file. */
  label: string
  /** The digest of the file that is replaced. Missing for a new one. */
  expectedDigest: string | undefined
  /** What to write in place of the present bytes. */
  encode(current: Buffer | undefined): Uint8Array
}

/** Writes a file unless it is no longer the one that the writer has read. */
export function writeChecked({ dataDir, locate, label, expectedDigest, encode }: CheckedWrite) {
  const realPath = locate()
  return lockDocument(dataDir, realPath, () => {
    // Other programs know nothing of the lock, so nothing may wait from here to the end.
    const target = locate()
    if (target !== realPath) throw hasChanged(label)
    const current = readIfThere(target, label)
    requireExpected(current, expectedDigest, label)
    const bytes = encode(current)
    try {
      writeFileAtomic(target, bytes, { preserveMode: true, sweepStaleTemporaries: false })
    } catch (error) {
      // The new text is in place, and whoever wrote it must not meet it as somebody else's.
      if (!(error instanceof AtomicWriteDurabilityError)) throw errorFrom(error, 'escribir', label)
    }
    return { bytes: bytes.length, digest: documentDigest(bytes), realPath }
  })
}

/** Keeps all others of the application from changing the file meanwhile. */
export function lockDocument<T>(dataDir: string, realPath: string, section: () => T | Promise<T>): Promise<T> {
  return withFileLock(join(dataDir, 'document-locks', hash('sha256', realPath)), section)
}

export function documentDigest(bytes: Uint8Array): string {
  return hash('sha256', bytes)
}

function requireExpected(current: Buffer | undefined, expectedDigest: string | undefined, path: string): void {
  if (current === undefined) {
    if (expectedDigest === undefined) return
    throw new DocumentServiceError('conflict', `El fichero "${path}" ya no existe`, {
      key: 'files.gone',
      params: { path },
    })
  }
  if (expectedDigest === undefined) {
    const message = `Actualizar "${path}" requiere expectedDigest para evitar sobrescrituras`
    throw new DocumentServiceError('conflict', message, { key: 'documentFailures.exists', params: { path } })
  }
  if (documentDigest(current) !== expectedDigest) throw hasChanged(path)
}

function hasChanged(path: string): DocumentServiceError {
  const message = `El fichero "${path}" cambió desde la lectura`
  return new DocumentServiceError('conflict', message, { key: 'files.conflict', params: { path } })
}

function readIfThere(path: string, label: string): Buffer | undefined {
  try {
    return readFileSync(path)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw errorFrom(error, 'leer antes de escribir', label)
  }
}
