import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { closeSync, existsSync, fsyncSync, openSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { lockFile } from './fileLock.ts'
import { isKey, keyHolders, type KeyHolder, type KeyHolderName } from './keyHolders.ts'
import type { EncryptionService, ShellLog, ShellOptions } from './shell.ts'

export interface EncryptionOptions {
  /** The folder in which it is written down who holds the key. */
  folder: string
  /** The operating system's own key holder, when it may be used. */
  systemHolder: KeyHolderName | undefined
  log: ShellLog
  onKeyLost?: ShellOptions['onKeyLost']
}

/** Stands in the folder from the moment the key exists, and is replaced only when it is damaged. */
interface KeyRecord {
  version: number
  holder: KeyHolderName
  /** What the holder needs to give the key back. */
  kept: string
}

const recordVersion = 1
const formatVersion = 1
const nonceBytes = 12
const tagBytes = 16

/** AES-256-GCM with the person's key, which is found, or made, when it is first needed. */
export function createEncryptionService(options: EncryptionOptions): EncryptionService {
  let found: { key: Buffer } | { error: unknown } | undefined

  function requireKey(): Buffer {
    found ??= tryToFindKey(options)
    if ('key' in found) return found.key
    throw new Error('The key that protects secrets cannot be reached.', { cause: found.error })
  }

  return {
    isAvailable() {
      found ??= tryToFindKey(options)
      return 'key' in found
    },

    encrypt(text) {
      const nonce = randomBytes(nonceBytes)
      const cipher = createCipheriv('aes-256-gcm', requireKey(), nonce)
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(formatVersion), nonce, cipher.getAuthTag(), content])
    },

    decrypt(data) {
      const contentStart = 1 + nonceBytes + tagBytes
      if (data[0] !== formatVersion || data.length < contentStart) throw new Error('This is no encrypted text.')
      const nonce = data.subarray(1, 1 + nonceBytes)
      const decipher = createDecipheriv('aes-256-gcm', requireKey(), nonce, { authTagLength: tagBytes })
      decipher.setAuthTag(data.subarray(1 + nonceBytes, contentStart))
      return Buffer.concat([decipher.update(data.subarray(contentStart)), decipher.final()]).toString()
    },
  }
}

/** Asks once: a keychain that the person keeps locked would ask them again for every secret. */
function tryToFindKey(options: EncryptionOptions): { key: Buffer } | { error: unknown } {
  try {
    return { key: findKey(options) }
  } catch (error) {
    options.log.error({ err: error }, 'The key that protects secrets cannot be reached')
    return { error }
  }
}

function findKey({ folder, systemHolder, log, onKeyLost }: EncryptionOptions): Buffer {
  const file = join(folder, 'encryption-key.json')
  const key = readKey(file)
  if (key) return key
  // Two processes may need the key for the first time together.
  const lock = lockFile(join(folder, 'encryption-key.lock'), { waitMs: 60_000 })
  if (!lock) throw new Error('Another process is still making the key.')
  try {
    const madeMeanwhile = readKey(file)
    if (madeMeanwhile) return madeMeanwhile
    if (existsSync(file)) {
      const keptPath = moveAside(file, log)
      onKeyLost?.(keptPath)
    }
    return makeKey(file, systemHolder, log)
  } finally {
    lock.close()
  }
}

/**
 * Answers nothing when there is no record, or a damaged one, with which no secret can be read any more. Throws when the key
 * is only out of reach: a new one would make every secret unreadable.
 */
function readKey(file: string): Buffer | undefined {
  const record = readRecord(file)
  if (!record) return undefined
  if (record.version > recordVersion) throw new Error(`${file} was written by a newer version.`)
  if (!Object.hasOwn(keyHolders, record.holder)) return undefined
  if (record.holder === 'file' && !isKey(record.kept)) return undefined
  return keyHolders[record.holder].fetch(record.kept)
}

function readRecord(file: string): KeyRecord | undefined {
  try {
    const record = JSON.parse(readFileSync(file, 'utf8')) as KeyRecord | null
    return typeof record?.version === 'number' ? record : undefined
  } catch (error) {
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function moveAside(file: string, log: ShellLog): string {
  let generation = 0
  while (existsSync(`${file}.corrupt-${generation}`)) generation++
  const preservedPath = `${file}.corrupt-${generation}`
  renameSync(file, preservedPath)
  log.error({ preservedPath }, 'The key that protects secrets was damaged. What it protected has to be entered again')
  return preservedPath
}

function makeKey(file: string, systemHolder: KeyHolderName | undefined, log: ShellLog): Buffer {
  let holder = systemHolder ?? 'file'
  let made: ReturnType<KeyHolder['create']>
  try {
    made = keyHolders[holder].create()
  } catch (error) {
    log.warn({ err: error }, 'The key that protects secrets is kept in a file, because no keychain takes it')
    holder = 'file'
    made = keyHolders[holder].create()
  }
  writeDurably(file, JSON.stringify({ version: recordVersion, holder, kept: made.kept } satisfies KeyRecord))
  return made.key
}

/** After this the file is there with all its content, even if the machine loses its power. */
function writeDurably(file: string, text: string): void {
  const temporary = `${file}.new`
  writeFileSync(temporary, text, { mode: 0o600, flush: true })
  renameSync(temporary, file)
  // Windows has no such thing as saving a folder.
  if (process.platform === 'win32') return
  const folder = openSync(dirname(file), 'r')
  try {
    fsyncSync(folder)
  } finally {
    closeSync(folder)
  }
}
