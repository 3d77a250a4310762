import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import {
  AtomicWriteDurabilityError,
  hasErrorCode,
  readJsonPreservingCorrupt,
  syncDirectory,
  withFileLockSync,
  writeFileAtomic,
  type WriteFileOptions,
} from '@loomdesk/engine-shared/storage'
import type { z } from 'zod'
import type { Logger } from '../platform/index.ts'

/** Tells a record's shape. */
export type RecordSchema<T = unknown> = Pick<z.ZodType<T>, 'safeParse'>

/**
 * Reads a small JSON record on which the safety of others depends. A missing one is undefined. A damaged one fails the
 * call and stays as it is: it never counts as missing.
 */
export function readDurableRecord<T>(path: string, name: string, schema: RecordSchema<T>): T | undefined {
  let value: unknown
  try {
    value = JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    if (error instanceof SyntaxError) throw new Error(`${name} is corrupt: ${path}`, { cause: error })
    throw error
  }
  const parsed = schema.safeParse(value)
  if (!parsed.success) throw new Error(`${name} has an invalid shape: ${path}`, { cause: parsed.error })
  return parsed.data
}

/**
 * Runs a section that writes only in special cases. On a full disk it runs without the lock: there is none to be had, and
 * nobody who could write either.
 */
export function readLocked<T>(path: string, section: () => T): T {
  try {
    return withFileLockSync(path, section)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOSPC')) throw error
    return section()
  }
}

/**
 * Moves a record aside that cannot be read, as a power failure may leave it, and says so in the log. Answers whether it did:
 * the caller knows what has to take its place. That of a later version stays.
 */
export function setAsideIfDamaged(path: string, schema: RecordSchema, log: Pick<Logger, 'error'>): boolean {
  const isReadable = (value: unknown) =>
    schema.safeParse(value).success || (isRecord(value) && isLaterVersion(value.version, 1))
  const reading = readJsonPreservingCorrupt(path, isReadable)
  if (reading.state !== 'corrupt') return false
  const { error, preservedPath } = reading
  log.error({ err: error, path, preservedPath }, 'A record is damaged')
  return preservedPath !== null
}

function isLaterVersion(version: unknown, known: number): version is number {
  return Number.isInteger(version) && (version as number) > known
}

/** Call it under a lock that keeps others from writing the same record. */
export function writeDurableRecord(path: string, value: unknown): void {
  removeTemporaries(path)
  writeConfirmed(path, JSON.stringify(value, null, 2), { sweepStaleTemporaries: false })
}

/** Replaces a file. It fails exactly when the file still has its old contents. */
export function writeConfirmed(path: string, contents: string | Uint8Array, options?: WriteFileOptions): void {
  try {
    writeFileAtomic(path, contents, options)
  } catch (error) {
    if (!(error instanceof AtomicWriteDurabilityError)) throw error
    // The contents are in place, but a power failure could still undo that. Writing again usually mends it.
    try {
      writeFileAtomic(path, contents, options)
    } catch (secondError) {
      const expected = typeof contents === 'string' ? Buffer.from(contents) : contents
      if (!readFileSync(path).equals(expected)) throw secondError
    }
  }
}

/** Removes a record for good. When it fails, the record is still there or may come back after a power failure. */
export function removeDurableRecord(path: string, value: unknown): void {
  try {
    removeFile(path)
  } catch (error) {
    if (existsSync(path)) throw error
    writeDurableRecord(path, value)
    try {
      removeFile(path)
    } catch (secondError) {
      if (existsSync(path)) throw secondError
    }
  }
}

function removeFile(path: string): void {
  rmSync(path)
  syncDirectory(dirname(path))
}

/** What killed writers have left. Usually the next write, an hour later, removes it; for many records there is none. */
function removeTemporaries(path: string): void {
  const prefix = `${basename(path)}.`
  for (const name of listFolder(dirname(path))) {
    if (name.startsWith(prefix) && /^\d+\.[\da-f-]{36}\.tmp$/.test(name.slice(prefix.length))) {
      rmSync(join(dirname(path), name), { force: true })
    }
  }
}

/** The names in a folder, which need not exist. */
export function listFolder(path: string): string[] {
  try {
    return readdirSync(path)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
}
