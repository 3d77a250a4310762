import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { CorruptFileError, readJsonPreservingCorrupt } from './corruptFile.ts'
import { replaceFile, syncDirectory } from './durable.ts'

export interface WriteFileOptions {
  /** Permission bits of the file, from the moment it is created: 0o600 for credentials. */
  mode?: number
}

/** Replaces a file in one step and returns when the new contents are in place and on the disk. */
export function writeFileAtomic(path: string, contents: string | Uint8Array, options: WriteFileOptions = {}): void {
  const directory = dirname(path)
  mkdirSync(directory, { recursive: true })
  const random = Math.random().toString(36).slice(2)
  replaceFile(path, `${path}.tmp.${process.pid}.${Date.now()}.${random}`, contents, options.mode)
  syncDirectory(directory)
}

export function writeJsonAtomic(
  path: string,
  value: unknown,
  { space, ...options }: WriteFileOptions & { space?: number } = {},
): void {
  writeFileAtomic(path, JSON.stringify(value, null, space), options)
}

/** Undefined when there is no such file. One that does not parse is moved aside and raises `CorruptFileError`. */
export function readJsonFile(path: string): unknown {
  const reading = readJsonPreservingCorrupt(path)
  if (reading.state === 'missing') return undefined
  if (reading.state === 'read') return reading.value
  throw new CorruptFileError(path, reading.preservedPath, reading.error)
}
