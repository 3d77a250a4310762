import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode, withFileLockSync, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { Protection } from './secretStore.ts'

const nonceBytes = 12
const tagBytes = 16
const keyFileBytes = 32

/**
 * Protects secrets where no desktop does: with the passphrase of the environment, else with the key file. The advice is for
 * a person who has neither.
 */
export function fileKeyProtection(dataDir: string, advice = ''): Protection {
  const file = getKeyFilePath(dataDir)
  // A passphrase or key file that appears while the process runs counts at once.
  let derived: { material: Buffer; key: Buffer } | undefined
  return {
    unlock() {
      const material = readKeyMaterial(file, advice)
      if (!derived?.material.equals(material)) derived = { material, key: deriveFileKey(material) }
      const { key } = derived
      return { encrypt: (text) => encrypt(text, key), decrypt: (blob) => decrypt(blob, key) }
    },
    explainUnreadable: (id) =>
      `Stored secret "${id}" cannot be decrypted with the current key material (LOOMDESK_SECRET_PASSPHRASE or ` +
      `${file}). Restore the original key, or re-enter the value to store it again.`,
  }
}

/** Makes the key file of a machine without a desktop, unless there is one, and answers its path. For its operator. */
export function provisionFileKey(dataDir: string): string {
  const file = getKeyFilePath(dataDir)
  if (existsSync(file)) return file
  return withFileLockSync(file, () => {
    // A second key would make unreadable what the first has encrypted.
    if (!existsSync(file)) writeFileAtomic(file, randomBytes(keyFileBytes), { mode: 0o600 })
    return file
  })
}

function getKeyFilePath(dataDir: string): string {
  return join(dataDir, 'secret.key')
}

function readKeyMaterial(file: string, advice: string): Buffer {
  const passphrase = process.env.LOOMDESK_SECRET_PASSPHRASE
  if (passphrase) return Buffer.from(passphrase)
  try {
    requirePrivate(file)
    return readFileSync(file)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    const message =
      `${advice}No secret encryption key available: set LOOMDESK_SECRET_PASSPHRASE or provision a 0600 key file at ${file} ` +
      '(run provisionFileKey()). Refusing to store secrets in plaintext.'
    throw advice
      ? localizedError(message, 'secret.keychainLocked', {}, error)
      : localizedError(message, 'secret.noKey', { file }, error)
  }
}

function requirePrivate(file: string): void {
  // Windows has no such bits.
  if (process.platform === 'win32') return
  const mode = statSync(file).mode & 0o777
  if ((mode & 0o077) === 0) return
  throw localizedError(
    `Secret key file ${file} has insecure permissions ${mode.toString(8)}; expected 0600. ` +
      'Fix with `chmod 600` or set LOOMDESK_SECRET_PASSPHRASE.',
    'secret.keyIsOpen',
    { file },
  )
}

/** Salt and cost stay as they are: any other value makes all stored secrets unreadable. */
function deriveFileKey(material: Buffer): Buffer {
  return scryptSync(material, 'loomdesk.secrets', 32, { N: 2 ** 15, r: 8, p: 3, maxmem: 64 * 1024 * 1024 })
}

/** Answers nonce, tag and ciphertext in this order. */
function encrypt(text: string, key: Buffer): Buffer {
  const nonce = randomBytes(nonceBytes)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([nonce, cipher.getAuthTag(), content])
}

function decrypt(blob: Buffer, key: Buffer): string {
  const contentStart = nonceBytes + tagBytes
  if (blob.length < contentStart) throw new Error('Encrypted secret blob is too short or corrupt.')
  const decipher = createDecipheriv('aes-256-gcm', key, blob.subarray(0, nonceBytes), { authTagLength: tagBytes })
  decipher.setAuthTag(blob.subarray(nonceBytes, contentStart))
  return Buffer.concat([decipher.update(blob.subarray(contentStart)), decipher.final()]).toString()
}
