import { createCipheriv, createDecipheriv, randomBytes, randomUUID, scrypt } from 'node:crypto'
import { localizedError, localizedText } from '@loomdesk/ipc'
import { z } from 'zod'

/** The size limit of a whole vault, also on its way to other machines. */
export const VAULT_MAX_ENVELOPE_BYTES = 16 * 1024 * 1024

// What is sealed with these texts can be opened with no others, so they stay as they are for ever.
const LABEL = 'loomdesk-vault-1:'
const ROLES = { passwordKey: 'password', recoveryKey: 'recovery', data: 'document' }
type Role = keyof typeof ROLES

const KEY_BYTES = 32
const SCRYPT = { N: 2 ** 17, r: 8, p: 1, maxmem: 2 ** 28 }

const SealedBox = z.strictObject({ iv: z.string(), ciphertext: z.string(), tag: z.string() })
type SealedBox = z.output<typeof SealedBox>

/**
 * What is stored of a vault. Its document is encrypted under the vault key, and that under the master password's key and under
 * the recovery key. Texts are base64.
 */
const VaultEnvelope = z.strictObject({
  version: z.literal(1),
  id: z.string().min(1),
  salt: z.string(),
  passwordKey: SealedBox,
  recoveryKey: SealedBox,
  data: SealedBox,
})
export type VaultEnvelope = z.output<typeof VaultEnvelope>

export function parseVaultEnvelope(text: string): VaultEnvelope {
  requireSize(text)
  let stored: unknown
  try {
    stored = JSON.parse(text)
  } catch (error) {
    throw invalidVault(error)
  }
  const { success, data, error } = VaultEnvelope.safeParse(stored)
  if (!success) throw invalidVault(error)
  return data
}

/** Always writes the same text for the same envelope. */
export function formatVaultEnvelope({ version, id, salt, passwordKey, recoveryKey, data }: VaultEnvelope): string {
  const text = JSON.stringify({ version, id, salt, passwordKey, recoveryKey, data })
  requireSize(text)
  return text
}

function requireSize(text: string): void {
  if (text.length <= VAULT_MAX_ENVELOPE_BYTES && Buffer.byteLength(text) <= VAULT_MAX_ENVELOPE_BYTES) return
  throw localizedError('Vault exceeds size limit.', 'vault.errors.limit')
}

function invalidVault(cause: unknown): Error {
  return localizedError('Invalid encrypted vault.', 'vault.errors.corrupt', undefined, cause)
}

/** Makes the keys of a new vault, and its envelope around a first document. */
export async function createEnvelope(password: string, document: Buffer) {
  const id = randomUUID()
  const salt = randomBytes(KEY_BYTES).toString('base64')
  const vaultKey = randomBytes(KEY_BYTES)
  const passwordKey = await derivePasswordKey(password, salt)
  try {
    const envelope = {
      version: 1 as const,
      id,
      salt,
      passwordKey: seal(passwordKey, vaultKey, id, 'passwordKey'),
      data: seal(vaultKey, document, id, 'data'),
    }
    return { ...withNewRecoveryKey(envelope, vaultKey), vaultKey }
  } finally {
    passwordKey.fill(0)
  }
}

/** The recovery key before it, if there was one, opens the answered envelope no more. */
export function withNewRecoveryKey(envelope: Omit<VaultEnvelope, 'recoveryKey'>, vaultKey: Buffer) {
  const key = randomBytes(KEY_BYTES)
  const recoveryKey = seal(key, vaultKey, envelope.id, 'recoveryKey')
  const text = key.toString('hex')
  key.fill(0)
  return { envelope: { ...envelope, recoveryKey }, recoveryKey: text }
}

/** How the owner of a vault shows that it is theirs. */
export interface VaultProof {
  password: string
  /** The password is the recovery key. */
  recovery: boolean
}

/** Answers the vault key, which the caller overwrites with zeros once it is of no more use. */
export async function unwrapVaultKey(envelope: VaultEnvelope, { password, recovery }: VaultProof): Promise<Buffer> {
  if (recovery && !/^[\da-f]{64}$/.test(password)) {
    throw localizedError('Invalid recovery key.', 'vault.errors.recoveryKey')
  }
  const key = recovery ? Buffer.from(password, 'hex') : await derivePasswordKey(password, envelope.salt)
  try {
    const vaultKey = openBox(key, envelope, recovery ? 'recoveryKey' : 'passwordKey')
    if (vaultKey.length === KEY_BYTES) return vaultKey
    vaultKey.fill(0)
    throw localizedError('Invalid vault key.', 'vault.errors.key')
  } finally {
    key.fill(0)
  }
}

/** Slow on purpose, and done in another thread. */
function derivePasswordKey(password: string, salt: string): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    scrypt(password, Buffer.from(salt, 'base64'), KEY_BYTES, SCRYPT, (error, key) => {
      if (error) reject(localizedError('Unable to derive vault key.', 'vault.errors.derivation', undefined, error))
      else resolve(key)
    })
  })
}

export function sealDocument(envelope: VaultEnvelope, vaultKey: Buffer, document: Buffer): VaultEnvelope {
  return { ...envelope, data: seal(vaultKey, document, envelope.id, 'data') }
}

function seal(key: Buffer, plaintext: Buffer, vaultId: string, role: Role): SealedBox {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(describeContext(vaultId, role))
  const ciphertext = Buffer.concat([cipher.update(plaintext), cipher.final()])
  return {
    iv: iv.toString('base64'),
    ciphertext: ciphertext.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
  }
}

/** Fails in one way, whatever is wrong: the key, the data, or the place of the box. */
export function openBox(key: Buffer, envelope: VaultEnvelope, role: Role): Buffer {
  const { iv, ciphertext, tag } = envelope[role]
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(iv, 'base64'), { authTagLength: 16 })
    decipher.setAAD(describeContext(envelope.id, role)).setAuthTag(Buffer.from(tag, 'base64'))
    const start = decipher.update(Buffer.from(ciphertext, 'base64'))
    try {
      // Nothing comes with the end of this cipher but the check of the tag.
      decipher.final()
      return start
    } catch (error) {
      start.fill(0)
      throw error
    }
  } catch (error) {
    throw new WrongKeyError(error)
  }
}

/** A box doesn't open in another vault, nor in another role. */
function describeContext(vaultId: string, role: Role): Buffer {
  return Buffer.from(`${LABEL}${vaultId}:${ROLES[role]}`)
}

/** The key does not fit, or the data is damaged. */
export class WrongKeyError extends Error {
  override readonly name = 'WrongKeyError'

  constructor(cause: unknown) {
    super(localizedText('Unable to unlock vault: invalid key or damaged data.', 'vault.errors.key'), { cause })
  }
}
