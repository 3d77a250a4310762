// Every small secret of the main process: `secrets.json` holds the ids in the clear and the values encrypted.

import { join } from 'node:path'
import type { EncryptionService } from '@loomdesk/desktop-shell'
import { isRecord } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import { z } from 'zod'
import type { Logger } from '../platform/index.ts'
import { fileKeyProtection } from './fileKey.ts'

/** What a service needs that keeps secrets. `createMemorySecretStore` is the same without a file. */
export interface SecretStore {
  /** Answers null when there is no such secret, and throws when there is one but no way to read it. */
  get(id: string): string | null
  /** Resolves when the value is stored for good. */
  set(id: string, value: string): Promise<void>
  delete(id: string): Promise<void>
}

interface Needs {
  dataDir: string
  /** The shell's. Without it, and when it has no key, the values are encrypted with a passphrase or a key file. */
  encryption?: EncryptionService
  log: Pick<Logger, 'error'>
}

/** Turns values into bytes that only this person can read. */
export interface Protection {
  /** Answers what encrypts and decrypts. Slow the first time, so it is called outside the file's lock. */
  unlock(): Pick<EncryptionService, 'encrypt' | 'decrypt'>
  explainUnreadable(id: string): string
}

export interface SecretFile extends SecretStore {
  /** Whether there is a value, also one that cannot be decrypted. */
  has(id: string): boolean
}

/** Each operation reads the file anew, because other processes write it too. */
export function createSecretStore({ dataDir, encryption, log }: Needs): SecretFile {
  const file = openSecrets(dataDir, log)
  let chosen: Protection | undefined
  // Asking for the key may open a question of the operating system, so nobody asks before there is a secret.
  const protection = () => (chosen ??= chooseProtection(dataDir, encryption))

  return {
    get(id) {
      const secrets = file.read()
      if (!Object.hasOwn(secrets, id)) return null
      const cipher = protection().unlock()
      try {
        return cipher.decrypt(Buffer.from(secrets[id] as string, 'base64'))
      } catch (error) {
        throw localizedError(protection().explainUnreadable(id), 'secret.unreadable', { id }, error)
      }
    },

    has: (id) => Object.hasOwn(file.read(), id),

    async set(id, value) {
      const cipher = protection().unlock()
      await file.change((secrets) => edit(secrets, (all) => all.set(id, cipher.encrypt(value).toString('base64'))))
    },

    async delete(id) {
      await file.change((secrets) => edit(secrets, (all) => all.delete(id)))
    },
  }
}

function chooseProtection(dataDir: string, encryption: EncryptionService | undefined): Protection {
  if (!encryption) return fileKeyProtection(dataDir)
  if (isUsable(encryption)) return keychainProtection(encryption)
  return fileKeyProtection(
    dataDir,
    'The key that protects secrets cannot be reached; the log says why. If a keychain holds it, unlock the keychain and start LoomDesk again. ',
  )
}

function isUsable(encryption: EncryptionService): boolean {
  try {
    return encryption.isAvailable()
  } catch {
    return false
  }
}

function keychainProtection(encryption: EncryptionService): Protection {
  return {
    unlock: () => encryption,
    explainUnreadable: (id) =>
      `Stored secret "${id}" cannot be decrypted with this machine's OS keychain key. This happens when the app was ` +
      'renamed, or when the data directory was copied from another machine or OS user. Re-enter the value to store it again.',
  }
}

type Secrets = Record<string, unknown>

function openSecrets(dataDir: string, log: Needs['log']): StoredFile<Secrets> {
  const file = join(dataDir, 'secrets.json')
  return new StoredFile(file, {
    schema: z.custom<Secrets>(isRecord),
    empty: {},
    mode: 0o600,
    onDamage({ error, preservedPath, startsAnew }) {
      // A file that could not be kept makes the reading itself fail.
      if (preservedPath === null) return
      const err =
        error instanceof SyntaxError ? error : new Error('secrets.json is valid JSON but not an object of secrets')
      const outcome = startsAnew ? 'starting empty' : 'going on with its last contents'
      log.error({ err, file, preservedPath }, `secrets.json unreadable; preserved corrupt file and ${outcome}`)
    },
  })
}

/** Edits the secrets as a map, which also takes an id like "__proto__". */
function edit(secrets: Secrets, change: (all: Map<string, unknown>) => void): Secrets {
  const all = new Map(Object.entries(secrets))
  change(all)
  return Object.fromEntries(all)
}
