import { createHash } from 'node:crypto'
import { closeSync, existsSync, fstatSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { createFlushedFile, openIfPresent, withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { SecretStore } from '../secrets/index.ts'
import type { ServiceBase } from '../service/index.ts'
import {
  createEnvelope,
  formatVaultEnvelope,
  parseVaultEnvelope,
  sealDocument,
  unwrapVaultKey,
  type VaultEnvelope,
  type VaultProof,
  withNewRecoveryKey,
  WrongKeyError,
} from './envelope.ts'
import { formatDocument, readDocument, type VaultDocument } from './vaultDocument.ts'

/** How long the person counts as the owner after they have shown who they are. */
const IDENTITY_MS = 5 * 60 * 1000

export interface VaultFileNeeds extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  /** Keeps the vault key, so that the vault is open after a restart. */
  secrets: SecretStore
}

interface OpenVault {
  path: string
  vaultId: string
  key: Buffer
  /** Until when the person counts as the vault's owner. */
  identifiedUntil: number
  /** A new one, until the person has kept it. The window may forget it, and no file holds it. */
  recoveryKey?: string
}

/** What the file held last. */
interface Reading {
  signature: string
  envelope: VaultEnvelope
  /** The contents. Present only while the vault is open. */
  document?: VaultDocument
}

/** What the log tells of an operation. Never anything secret. */
interface VaultEvent {
  action: string
  /** The id of the entry, the group or the vault. */
  id?: string
  [detail: string]: unknown
}

export interface Edit<T> {
  document?: Partial<VaultDocument>
  events?: readonly VaultEvent[]
  result: T
}

/**
 * The encrypted file of whoever is signed in, and the key that opens it. Other processes may use the same one.
 *
 * What has begun before the vault is locked, or another account signs in, fails instead of acting on the wrong vault.
 */
export class VaultFile {
  readonly #needs: VaultFileNeeds
  #account: string | undefined
  #generation = 0
  #open: OpenVault | undefined
  #reading: Reading | undefined
  /** The remembered key could not be read. It may be possible later. */
  #isKeyPending = false
  readonly #changeListeners = new Set<() => void>()
  readonly #lockListeners = new Set<() => void>()

  constructor(needs: VaultFileNeeds) {
    this.#needs = needs
  }

  /** Changes to the vault of an account. Without an account there is none. */
  selectAccount(account: string | undefined): void {
    const isOther = account !== this.#account
    if (isOther) {
      this.#account = account
      this.lock()
    }
    if (isOther || this.#isKeyPending) this.#openWithRememberedKey()
  }

  /** Rises when the vault is locked, so that operations from before can tell and give up. */
  get generation(): number {
    return this.#generation
  }

  /** Changes with the file. Missing when there is none. */
  get signature(): string | undefined {
    return this.#account === undefined ? undefined : readSignature(this.#path)
  }

  get isOpen(): boolean {
    return this.#account !== undefined && this.#open?.path === this.#path && this.signature !== undefined
  }

  /** Called after the vault was written or opened. Answers a function that ends it, as the next one does. */
  onChange(listener: () => void): () => void {
    this.#changeListeners.add(listener)
    return () => void this.#changeListeners.delete(listener)
  }

  onLock(listener: () => void): () => void {
    this.#lockListeners.add(listener)
    return () => void this.#lockListeners.delete(listener)
  }

  /**
   * Makes a new vault, and answers its recovery key. With `replaces`, a locked vault that is there is kept beside it.
   */
  async create({ password, replaces = false }: { password: string; replaces?: boolean }): Promise<string> {
    return this.#exclusively(async (path, requireSame) => {
      const isThere = existsSync(path)
      if (isThere && (!replaces || this.#open)) {
        throw localizedError('Vault already exists.', 'vault.errors.exists')
      }
      const { envelope, vaultKey, recoveryKey } = await createEnvelope(
        password,
        formatDocument({ entries: [], groups: [] }),
      )
      try {
        requireSame()
        if (isThere) createFlushedFile(this.#findPathAside(path), readFileSync(path), 0o600)
        this.#write(path, formatVaultEnvelope(envelope))
        await this.#activate({ path, vaultId: envelope.id, key: vaultKey, recoveryKey })
      } catch (error) {
        vaultKey.fill(0)
        throw error
      }
      this.record({ action: 'create', id: envelope.id })
      return recoveryKey
    })
  }

  async unlock(proof: VaultProof): Promise<void> {
    await this.#exclusively(async (path, requireSame) => {
      const reading = this.#readEnvelope(path)
      const vaultKey = await unwrapVaultKey(reading.envelope, proof)
      try {
        requireSame()
        reading.document = readDocument(reading.envelope, vaultKey)
      } catch (error) {
        vaultKey.fill(0)
        throw error
      }
      this.record({ action: 'unlock' })
      await this.#activate({ path, vaultId: reading.envelope.id, key: vaultKey })
    })
  }

  /** Locks the vault until the application starts again. */
  lock(): void {
    this.#generation++
    this.#isKeyPending = false
    delete this.#reading?.document
    if (!this.#open) return
    this.#open.key.fill(0)
    this.#open = undefined
    for (const listener of this.#lockListeners) listener()
  }

  async lockAndForget(): Promise<void> {
    const path = this.#requirePath()
    const vaultId = this.#open?.vaultId ?? this.#readEnvelope(path).envelope.id
    this.lock()
    await this.#needs.secrets.delete(this.#nameKey(vaultId))
  }

  /** The new recovery key, until the person has saved it. */
  get newRecoveryKey(): string | undefined {
    return this.#open?.recoveryKey
  }

  keepRecoveryKey(): void {
    delete this.#open?.recoveryKey
  }

  /** Makes a new recovery key for a person who has not kept the last one. That one no longer opens the vault. */
  async renewRecoveryKey(): Promise<string> {
    return this.#exclusively(async (path) => {
      const { envelope: before } = this.#read()
      const open = this.#requireOpen()
      const { envelope, recoveryKey } = withNewRecoveryKey(before, open.key)
      this.#write(path, formatVaultEnvelope(envelope))
      open.recoveryKey = recoveryKey
      this.record({ action: 'renew-recovery-key', id: envelope.id })
      this.#announce()
      return recoveryKey
    })
  }

  /** Takes the proof that whoever is at the screen owns the vault. */
  async identify(proof: VaultProof): Promise<void> {
    const generation = this.#generation
    const { envelope } = this.#read()
    const vaultKey = await unwrapVaultKey(envelope, proof)
    vaultKey.fill(0)
    this.confirmIdentity(generation)
  }

  /** Takes the word of the caller, who has asked in another way since that generation. */
  confirmIdentity(generation: number): void {
    this.#requireGeneration(generation)
    this.#requireOpen().identifiedUntil = this.#needs.now() + IDENTITY_MS
  }

  isIdentified(): boolean {
    return this.#requireOpen().identifiedUntil > this.#needs.now()
  }

  /** The file's text. */
  export(): string {
    const text = readIfPresent(this.#requirePath())
    if (text === null) throw noVault()
    return text
  }

  /**
   * Puts another vault in the place of this one, and opens it. `expected` is the envelope that the caller means to replace, or
   * null for none.
   */
  async importEnvelope(text: string, proof: VaultProof, expected: string | null): Promise<void> {
    await this.#exclusively(async (path, requireSame) => {
      if (readIfPresent(path) !== expected) {
        throw localizedError('Local vault changed during download. Retry synchronization.', 'vault.errors.conflict')
      }
      const envelope = parseVaultEnvelope(text)
      const vaultKey = await unwrapVaultKey(envelope, proof)
      try {
        readDocument(envelope, vaultKey)
        requireSame()
        this.#write(path, text)
      } catch (error) {
        vaultKey.fill(0)
        throw error
      }
      await this.#activate({ path, vaultId: envelope.id, key: vaultKey })
      this.record({ action: 'import', id: envelope.id })
    })
  }

  /** Takes a newer state of the same vault from another machine. The vault stays open or locked. */
  async applyRemote(text: string, expected: string | null): Promise<void> {
    const generation = this.#generation
    const path = this.#requirePath()
    const envelope = parseVaultEnvelope(text)
    await withFileLock(path, () => {
      if (generation !== this.#generation) {
        throw localizedError('VAULT_SYNC_ACCOUNT_CHANGED', 'vault.errors.locked')
      }
      const present = readIfPresent(path)
      if (present !== expected) throw localizedError('VAULT_SYNC_LOCAL_CHANGED', 'vault.errors.conflict')
      if (present !== null) {
        if (!hasSameKeys(parseVaultEnvelope(present), envelope)) {
          throw localizedError('VAULT_SYNC_CONFLICT', 'vault.errors.conflict')
        }
        readDocument(envelope, this.#requireOpen().key)
      }
      this.#write(path, text)
      this.#generation++
      this.record({ action: 'sync-download', id: envelope.id })
      this.#announce()
    })
  }

  get #path(): string {
    return join(this.#needs.dataDir, `vault-${hash(this.#account!)}.json`)
  }

  #requirePath(): string {
    if (this.#account === undefined) throw localizedError('Sign in to use the vault.', 'vault.errors.signIn')
    return this.#path
  }

  #requireOpen(): OpenVault {
    const path = this.#requirePath()
    if (this.#open?.path !== path) {
      throw localizedError('Vault is locked. Unlock it in the settings, under "Vault".', 'vault.errors.locked')
    }
    return this.#open
  }

  #requireGeneration(generation: number): void {
    if (generation !== this.#generation) throw localizedError('Vault operation canceled.', 'vault.errors.canceled')
  }

  /** No other process writes the file meanwhile. After waiting for something, the section calls `requireSame`. */
  #exclusively<T>(section: (path: string, requireSame: () => void) => Promise<T>): Promise<T> {
    const path = this.#requirePath()
    const generation = this.#generation
    const requireSame = () => this.#requireGeneration(generation)
    return withFileLock(path, () => {
      requireSame()
      return section(path, requireSame)
    })
  }

  /** What the open vault holds, secrets included. */
  readDocument(): VaultDocument {
    return this.#read().document
  }

  /** Writes what the edit answers. Without a document there is nothing to write. */
  change<T>(edit: (document: VaultDocument, now: string) => Edit<T>): Promise<T> {
    return this.#exclusively(async (path) => {
      const { envelope, document } = this.#read()
      const edited = edit(document, this.#now())
      if (!edited.document) return edited.result
      const next = { ...document, ...edited.document }
      const plaintext = formatDocument(next)
      const sealed = sealDocument(envelope, this.#requireOpen().key, plaintext)
      plaintext.fill(0)
      this.#write(path, formatVaultEnvelope(sealed))
      this.#reading = { signature: readSignature(path)!, envelope: sealed, document: next }
      for (const event of edited.events ?? []) this.record(event)
      this.#announce()
      return edited.result
    })
  }

  #write(path: string, text: string): void {
    this.#reading = undefined
    writeFileAtomic(path, text, { mode: 0o600 })
  }

  /** Decrypts the file only when it has changed. */
  #read(): Required<Reading> {
    const { path, key, vaultId } = this.#requireOpen()
    const reading = this.#readEnvelope(path)
    // Another process has begun a new vault.
    if (reading.envelope.id !== vaultId) this.lock()
    this.#requireOpen()
    const document = (reading.document ??= readDocument(reading.envelope, key))
    return { ...reading, document }
  }

  /** Reads the file only when it has changed. */
  #readEnvelope(path: string): Reading {
    const file = openIfPresent(path)
    if (file === undefined) throw noVault()
    try {
      const signature = describeFile(fstatSync(file, { bigint: true }))
      if (this.#reading?.signature !== signature) {
        this.#reading = { signature, envelope: parseVaultEnvelope(readFileSync(file, 'utf8')) }
      }
      return this.#reading
    } finally {
      closeSync(file)
    }
  }

  async #activate(opened: Omit<OpenVault, 'identifiedUntil'>): Promise<void> {
    const { vaultId, key } = opened
    this.#open?.key.fill(0)
    this.#open = { ...opened, identifiedUntil: this.#needs.now() + IDENTITY_MS }
    this.#isKeyPending = false
    const name = this.#nameKey(vaultId)
    this.#announce()
    try {
      await this.#needs.secrets.set(name, key.toString('base64'))
    } catch (error) {
      this.#needs.log.warn({ err: error }, 'The vault key cannot be remembered; the next start asks for the password')
    }
  }

  #openWithRememberedKey(): void {
    const { secrets, log } = this.#needs
    const isFirstAttempt = !this.#isKeyPending
    this.#isKeyPending = false
    if (this.#account === undefined) return
    const path = this.#path
    let name: string | undefined
    let key: Buffer | undefined
    try {
      if (!existsSync(path)) return
      const reading = this.#readEnvelope(path)
      const { envelope } = reading
      name = this.#nameKey(envelope.id)
      const remembered = secrets.get(name)
      if (remembered === null) return
      key = Buffer.from(remembered, 'base64')
      reading.document = readDocument(envelope, key)
      this.#open = { path, vaultId: envelope.id, key, identifiedUntil: 0 }
      this.record({ action: 'autounlock' })
      this.#announce()
    } catch (error) {
      key?.fill(0)
      if (error instanceof WrongKeyError && name !== undefined) {
        void secrets.delete(name).catch((err: unknown) => log.warn({ err }, 'An old vault key could not be removed'))
        return
      }
      // The keychain may still be locked, or a sync client may be writing the file.
      this.#isKeyPending = true
      if (isFirstAttempt) log.warn({ err: error }, 'The vault cannot be opened with its remembered key now')
    }
  }

  /** A vault that is put aside keeps its key. */
  #nameKey(vaultId: string): string {
    return `vault-key:${hash(this.#account!)}:${vaultId}`
  }

  #findPathAside(path: string): string {
    const time = this.#now().replaceAll(':', '-')
    return path.replace(/\.json$/, `.until-${time}.json`)
  }

  #announce(): void {
    for (const listener of this.#changeListeners) listener()
  }

  #now(): string {
    return new Date(this.#needs.now()).toISOString()
  }

  record(event: VaultEvent): void {
    this.#needs.log.info(event, 'Vault')
  }
}

function noVault(): Error {
  return localizedError('There is no vault yet.', 'vault.errors.missing')
}

function hasSameKeys(one: VaultEnvelope, other: VaultEnvelope): boolean {
  return describeKeys(one) === describeKeys(other)
}

function describeKeys({ id, salt, passwordKey, recoveryKey }: VaultEnvelope): string {
  const boxes = [passwordKey, recoveryKey].flatMap(({ iv, ciphertext, tag }) => [iv, ciphertext, tag])
  return JSON.stringify([id, salt, ...boxes])
}

function readIfPresent(path: string): string | null {
  const file = openIfPresent(path)
  if (file === undefined) return null
  try {
    return readFileSync(file, 'utf8')
  } finally {
    closeSync(file)
  }
}

function readSignature(path: string): string | undefined {
  const stats = statSync(path, { bigint: true, throwIfNoEntry: false })
  return stats && describeFile(stats)
}

/** Every write gives the file another one. */
function describeFile({
  ino,
  size,
  mtimeNs,
  ctimeNs,
}: {
  ino: bigint
  size: bigint
  mtimeNs: bigint
  ctimeNs: bigint
}) {
  return [ino, size, mtimeNs, ctimeNs].join('-')
}

function hash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32)
}
