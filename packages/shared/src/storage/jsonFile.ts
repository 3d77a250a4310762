import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { CorruptFileError, readJsonPreservingCorrupt } from './corruptFile.ts'
import { permissionBits, replaceFile, syncDirectory, temporaryPath } from './durable.ts'
import { hasErrorCode } from './errorCode.ts'

/** The new contents are in place, but a power failure may still bring back the old ones. Repeating the write mends it. */
export class AtomicWriteDurabilityError extends Error {
  readonly path: string
  readonly committed = true
  override readonly name = 'AtomicWriteDurabilityError'

  constructor(path: string, cause: unknown) {
    super(`Atomic write for ${path} was renamed but its directory could not be synced.`, { cause })
    this.path = path
  }
}

export interface WriteFileOptions {
  /** Permission bits of the file, from the moment it is created: 0o600 for credentials. */
  mode?: number
  /** Keep the permission bits of the file that is replaced. */
  preserveMode?: boolean
  /** Remove what crashed writers of the same file left beside it. */
  sweepStaleTemporaries?: boolean
}

/**
 * Replaces a file in one step and returns when the new contents are in place and on the disk. Readers
 * and crashes meet the old or the new contents, whole.
 */
export function writeFileAtomic(
  path: string,
  contents: string | Uint8Array,
  { mode, preserveMode = false, sweepStaleTemporaries = true }: WriteFileOptions = {},
): void {
  const directory = dirname(path)
  createDurableDirectory(directory)
  if (sweepStaleTemporaries) sweepOldTemporaryFiles(path)
  replaceFile(path, temporaryPath(path), contents, mode ?? (preserveMode ? permissionBits(path) : undefined))
  try {
    syncDirectory(directory)
  } catch (error) {
    throw new AtomicWriteDurabilityError(path, error)
  }
}

export function writeJsonAtomic(path: string, value: unknown, indentation?: number, options?: WriteFileOptions): void {
  writeFileAtomic(path, JSON.stringify(value, null, indentation), options)
}

export interface JsonCorruption {
  /** A `SyntaxError` when the text is not JSON, a plain error when `validate` refused the value. */
  error: Error
  preservedPath: string | null
}

interface ReadJsonOptions {
  /** The answer for a file that does not exist or was moved aside. */
  fallback?: unknown
  validate?: (value: unknown) => boolean
  /** Told of a damaged file. What it throws reaches the caller in place of the fallback. */
  onCorrupt?: (corruption: JsonCorruption) => void
}

interface ReadJsonOptionsOf<T> extends ReadJsonOptions {
  fallback?: T
  validate: (value: unknown) => value is T
}

/**
 * Reads a JSON file. A damaged one is moved aside first, so that the next write destroys nothing; one
 * that cannot be moved raises `CorruptFileError`. A file that cannot be read raises the reason.
 */
export function readJsonFile<T>(path: string, options: ReadJsonOptionsOf<T> & { fallback: T }): T
export function readJsonFile<T>(path: string, options: ReadJsonOptionsOf<T>): T | undefined
export function readJsonFile(path: string, options?: ReadJsonOptions): unknown
export function readJsonFile(path: string, { fallback, validate, onCorrupt }: ReadJsonOptions = {}): unknown {
  const reading = readJsonPreservingCorrupt(path, validate)
  if (reading.state === 'missing') return fallback
  if (reading.state === 'read') return reading.value
  const { error, preservedPath } = reading
  onCorrupt?.({ error, preservedPath })
  if (preservedPath === null) throw new CorruptFileError(path, null, error)
  return fallback
}

/** Creates the missing levels one by one, each of them durable before the next. */
export function createDurableDirectory(path: string): void {
  const missing: string[] = []
  for (let level = resolve(path); !existsSync(level) && dirname(level) !== level; level = dirname(level)) {
    missing.push(level)
  }
  for (const level of missing.toReversed()) {
    try {
      mkdirSync(level)
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error
    }
    syncDirectory(dirname(level))
  }
}

const OLD_TEMPORARY_FILE_MS = 60 * 60 * 1000

/** Removes what crashed writers of this file left beside it. A recent temporary may belong to a writer at work. */
function sweepOldTemporaryFiles(path: string): void {
  const directory = dirname(path)
  const prefix = `${basename(path)}.`
  const oldest = Date.now() - OLD_TEMPORARY_FILE_MS
  try {
    for (const name of readdirSync(directory)) {
      if (!name.startsWith(prefix) || !name.endsWith('.tmp')) continue
      const temporary = join(directory, name)
      const entry = lstatSync(temporary, { throwIfNoEntry: false })
      if (entry?.isFile() && entry.mtimeMs < oldest) rmSync(temporary, { force: true })
    }
  } catch {
    // Rubbish that stays is no reason to refuse a write.
  }
}
