import {
  closeSync,
  copyFileSync,
  existsSync,
  fstatSync,
  linkSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { permissionBits, removeQuietly, replaceFile, sleepSync, temporaryPath } from './durable.ts'
import { hasErrorCode } from './errorCode.ts'

/** A file that does not parse. Its bytes are kept: moved aside, or where they were when that failed. */
export class CorruptFileError extends Error {
  override readonly name = 'CorruptFileError'
  readonly filePath: string
  readonly preservedPath: string | null

  constructor(filePath: string, preservedPath: string | null, cause: unknown) {
    const whereabouts =
      preservedPath === null
        ? 'it could not be moved aside and still holds the original bytes'
        : `its original contents were preserved at "${preservedPath}"`
    super(`Failed to read JSON file "${filePath}": ${whereabouts}.`, { cause })
    this.filePath = filePath
    this.preservedPath = preservedPath
  }
}

/**
 * Moves a file to the first free "<name>.corrupt-<n>" beside it, and puts the replacement in its place if there is one. Null:
 * there was none, or it could not be moved.
 */
export function preserveCorruptFile(path: string, replacement?: string): string | null {
  if (!existsSync(path)) return null
  let preservedPath: string | undefined
  try {
    preservedPath = reserveGeneration(path)
    if (replacement === undefined) {
      renameSync(path, preservedPath)
    } else {
      // Copied, so that there is no moment without the file, in which this process could be killed.
      copyFileSync(path, preservedPath)
      replaceFile(path, temporaryPath(path), replacement, permissionBits(path))
    }
    return preservedPath
  } catch {
    if (preservedPath !== undefined) removeQuietly(preservedPath)
    return null
  }
}

/** Creates the name, so that two processes never move different files to the same one. */
function reserveGeneration(path: string): string {
  for (let generation = 0; ; generation++) {
    const name = `${path}.corrupt-${generation}`
    try {
      closeSync(openSync(name, 'wx'))
      return name
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error
    }
  }
}

/** The last copy that was preserved of a damaged file. People may have removed earlier ones. */
export function findPreservedFile(path: string): string | undefined {
  const [folder, prefix] = [dirname(path), `${basename(path)}.corrupt-`]
  if (!existsSync(folder)) return undefined
  const generations = readdirSync(folder)
    .filter((name) => name.startsWith(prefix) && /^\d+$/.test(name.slice(prefix.length)))
    .map((name) => Number(name.slice(prefix.length)))
  return generations.length > 0 ? join(folder, `${prefix}${Math.max(...generations)}`) : undefined
}

const keptPaths: string[] = []
const listeners = new Set<(keptPath: string) => void>()

/** Reports to `onDamagedFile` where a damaged file is kept that a person may miss. */
export function tellDamagedFile(keptPath: string): void {
  keptPaths.push(keptPath)
  for (const listener of listeners) listener(keptPath)
}

/** Hears of every damaged file that this process has found and will find. Answers a function that ends it. */
export function onDamagedFile(listener: (keptPath: string) => void): () => void {
  for (const path of keptPaths) listener(path)
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export type JsonReading =
  | { state: 'missing' }
  | { state: 'read'; value: unknown; text: string }
  | { state: 'corrupt'; error: Error; preservedPath: string | null }

/** Reads a JSON file as it is in this moment, and leaves it alone. */
export function readJsonInPlace(path: string, validate?: (value: unknown) => boolean): JsonReading {
  const fd = openIfPresent(path)
  if (fd === undefined) return { state: 'missing' }
  try {
    return checkContents(path, readFileSync(fd, 'utf8'), validate)
  } finally {
    closeSync(fd)
  }
}

/**
 * Reads a JSON file and moves it aside when it does not parse or has the wrong shape; a replacement takes its place. Only the
 * very file that was read is moved: when another process has replaced it meanwhile, the new one is read. While another program
 * writes it, the thread waits.
 */
export function readJsonPreservingCorrupt(
  path: string,
  validate?: (value: unknown) => boolean,
  replacement?: string,
): JsonReading {
  let pauses = 0
  for (let attempt = 1; ;) {
    const fd = openIfPresent(path)
    if (fd === undefined) return { state: 'missing' }
    try {
      const checked = checkContents(path, readFileSync(fd, 'utf8'), validate)
      if (checked.state === 'read') return checked
      if (checked.error instanceof SyntaxError && isBeingWritten(fd) && pauses++ < MAX_PAUSES) {
        sleepSync(PAUSE_MS)
        continue
      }

      // While the file is open, its inode number cannot pass to a newer one.
      const { ino } = fstatSync(fd, { bigint: true })
      const preservedPath = isInode(path, ino) ? preserveCorruptFile(path, replacement) : null
      if (replacement !== undefined || isInode(preservedPath ?? path, ino)) {
        if (preservedPath !== null) tellDamagedFile(preservedPath)
        return { ...checked, preservedPath }
      }
      if (preservedPath !== null) putBack(preservedPath, path)
      if (attempt++ === MAX_ATTEMPTS) return checked
    } finally {
      closeSync(fd)
    }
  }
}

// Some network file systems give a file another inode number each time it is asked for.
const MAX_ATTEMPTS = 10

const PAUSE_MS = 20
const MAX_PAUSES = 50
/** A file that was written this recently may still be being written. */
const QUIET_MS = 200

/** Many editors, and a shell's ">", empty a file before they write it. */
function isBeingWritten(fd: number): boolean {
  return Math.abs(Date.now() - fstatSync(fd).mtimeMs) < QUIET_MS
}

export function openIfPresent(path: string): number | undefined {
  let fd: number
  try {
    fd = openSync(path, 'r')
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  }
  if (!fstatSync(fd).isDirectory()) return fd
  closeSync(fd)
  // Reading it would fail as well, with an error that does not say where the directory is.
  throw Object.assign(new Error(`EISDIR: illegal operation on a directory, open '${path}'`), { code: 'EISDIR', path })
}

function checkContents(
  path: string,
  text: string,
  validate?: (value: unknown) => boolean,
): Exclude<JsonReading, { state: 'missing' }> {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error
    return { state: 'corrupt', error, preservedPath: null }
  }
  if (validate === undefined || validate(value)) return { state: 'read', value, text }
  const error = new Error(`${path} is valid JSON but failed shape validation`)
  return { state: 'corrupt', error, preservedPath: null }
}

function isInode(path: string, ino: bigint): boolean {
  return statSync(path, { bigint: true, throwIfNoEntry: false })?.ino === ino
}

/** Returns a file that was moved by mistake to its name, unless an even newer one stands there. */
function putBack(movedPath: string, path: string): void {
  try {
    linkSync(movedPath, path)
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error
  }
  rmSync(movedPath)
}
