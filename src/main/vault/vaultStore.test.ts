/*
 * Runs whole vaults through VaultStore in a folder of their own, with a secret store in memory and
 * a clock that the tests move by hand. Each test gets a new folder, store and time, and every
 * `start()` within it stands for another process that shares all three. That is how the tests play
 * restarts, two processes at once and a change of account. Most of them begin with `openSample()`,
 * whose text is known, so comparing the file with SAMPLE proves that a refused operation has
 * written nothing.
 */
import crypto from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { killAfter } from '../../../test/support/killAfter.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { parseVaultEnvelope, sealDocument, unwrapVaultKey, VAULT_MAX_ENVELOPE_BYTES } from './envelope.ts'
import { PASSWORD, RECOVERY_KEY, SAMPLE } from './sampleVault.fixture.ts'
import { SecretUsage } from './secretUsage.ts'
import { type VaultEntryInput, VaultStore } from './vaultStore.ts'

const proof = { password: RECOVERY_KEY, recovery: true }

let dataDir: string
let secrets: ReturnType<typeof createMemorySecretStore>
/**
 * Every store reads this through a closure, so moving it moves the clock of those already started.
 * It stands still otherwise, which makes several changes in one test fall on the same millisecond.
 */
let time: number
const log = { debug() {}, info: vi.fn<(event: object) => void>(), warn() {}, error() {}, isLevelEnabled: () => true }

beforeEach(() => {
  dataDir = useFolder()
  secrets = createMemorySecretStore()
  time = Date.parse('2027-02-01T00:00:00Z')
  // The log is shared by all tests of the module, so its recorded calls have to be dropped here.
  log.info.mockClear()
})

/** The vault in one process, of the account "ada". */
function start(account = 'ada') {
  const needs = { dataDir, log, now: () => time }
  const usage = new SecretUsage(needs)
  const vault = new VaultStore({ ...needs, secrets, usage })
  // Opens the vault at once when the folder holds one for the account and `secrets` still has its
  // key. Otherwise the store starts locked.
  vault.selectAccount(account)
  return Object.assign(vault, { usage })
}

/** Puts the sample where the account has its vault, and opens it without the slow password. */
async function openSample(text = SAMPLE) {
  const vault = start()
  // `null` means that no file is expected. With none there, `applyRemote` has no keys to compare
  // and needs no open vault, so it works before the unlock.
  await vault.applyRemote(text, null)
  // Unlocking also puts the key into `secrets`, so a later `start()` in the same test opens this
  // vault without a proof.
  await vault.unlock(proof)
  return vault
}

/**
 * Only hex digits may stand before `.json`, so vaults put aside as `.until-…json` and
 * `vault-usage.json` are passed over. It takes the first match, so the folder should hold the
 * vault of one account, and `join` throws when there is none.
 */
const findFile = () =>
  join(
    dataDir,
    readdirSync(dataDir).find((name) => /^vault-[\da-f]+\.json$/.test(name))!,
  )
/**
 * Fields given as undefined win over the defaults too: `{ value: undefined }` describes an entry
 * without a value, not one with "old password".
 */
const describeEntry = (fields: Partial<VaultEntryInput> = {}): VaultEntryInput => ({
  name: 'Mail',
  value: 'old password',
  environments: [],
  tags: [],
  agentAllowed: true,
  ...fields,
})

test('a new vault is open after a restart, until the person locks it', async () => {
  const vault = start()
  expect(vault.status()).toMatchObject({ exists: false, locked: true })
  const recoveryKey = await vault.create({ password: PASSWORD })
  expect([vault.list(), recoveryKey]).toEqual([[], expect.stringMatching(/^[\da-f]{64}$/)])
  // `replaces` is of no use while the vault is open. Only a locked one may be put aside.
  await expect(vault.create({ password: PASSWORD, replaces: true })).rejects.toThrow('Vault already exists.')

  const restarted = start()
  expect(restarted.status()).toMatchObject({ exists: true, locked: false })
  // A remembered key opens the vault but proves nothing about who is at the screen, so
  // `identifiedUntil` starts at 0.
  expect(restarted.isIdentified()).toBe(false)
  await restarted.lockAndForget()
  expect(() => restarted.list()).toThrow('Vault is locked')
  const locked = start()
  expect(locked.status()).toMatchObject({ exists: true, locked: true })

  await expect(locked.unlock({ password: 'wrong', recovery: false })).rejects.toThrow('invalid key or damaged data')
  await expect(locked.unlock({ password: recoveryKey.toUpperCase(), recovery: true })).rejects.toThrow(
    'Invalid recovery key.',
  )
  await locked.unlock({ password: recoveryKey, recovery: true })
  expect(locked.list()).toEqual([])
})

test('a recovery key can be read until it is kept, and a renewed one takes its place', async () => {
  const vault = await openSample()
  const { revision } = vault.status()
  const recoveryKey = await vault.renewRecoveryKey()
  expect(vault.newRecoveryKey).toBe(recoveryKey)
  expect(vault.status().revision).not.toBe(revision)
  expect(readFileSync(findFile(), 'utf8')).not.toContain(recoveryKey)
  vault.keepRecoveryKey()
  expect(vault.newRecoveryKey).toBeUndefined()

  vault.lock()
  // The earlier recovery key is refused, yet the entries stay readable with the new one, since
  // renewing wraps the same vault key again.
  await expect(vault.unlock(proof)).rejects.toThrow('invalid key')
  await vault.unlock({ password: recoveryKey, recovery: true })
  expect(vault.list()).toMatchObject([{ name: 'Deploy key' }])
})

test('vaults of earlier versions open, and the same text comes out', async () => {
  const vault = await openSample()
  expect(vault.export()).toBe(SAMPLE)
  const [entry] = vault.list()
  expect(entry).toMatchObject({ name: 'Deploy key', environments: ['prod'] })
  expect(vault.reveal(entry!.id)).toBe('línea 1\nline 2\n')
  await vault.identify({ password: PASSWORD, recovery: false })

  const [envelope, key] = [parseVaultEnvelope(SAMPLE), await unwrapVaultKey(parseVaultEnvelope(SAMPLE), proof)]
  const { environments: _, ...old } = JSON.parse(JSON.stringify({ ...entry, value: 'x' }))
  // The old form is a bare array of entries, each with a single `environment` text. Reading it
  // must give a list with the trimmed name: " dev " becomes ["dev"].
  const sealed = sealDocument(envelope, key, Buffer.from(JSON.stringify([{ ...old, environment: ' dev ' }])))
  // Sealing changes only the contents, so id, salt and both key boxes still equal those of SAMPLE
  // and the state counts as the same vault.
  await vault.applyRemote(JSON.stringify(sealed), SAMPLE)
  expect(vault.list()).toMatchObject([{ environments: ['dev'] }])

  // A box opens only in its own place.
  const moved = JSON.stringify({ ...envelope, passwordKey: envelope.recoveryKey })
  // This account has no file, so the expected `null` holds and the refusal comes from the
  // exchanged box, not from a conflict.
  await expect(start('eve').importEnvelope(moved, { password: PASSWORD, recovery: false }, null)).rejects.toThrow(
    'invalid key',
  )
})

test('a remembered key is forgotten only when it does not fit', async () => {
  await openSample()
  const text = readFileSync(findFile(), 'utf8')
  writeFileSync(findFile(), text.slice(0, 100))
  const vault = start()
  expect(vault.status().locked).toBe(true)
  writeFileSync(findFile(), text)
  // Only the first call throws; the next one reaches the real store again.
  const get = vi.spyOn(secrets, 'get').mockImplementationOnce(() => {
    throw new Error('The keychain is locked')
  })
  // Selecting the same account does nothing as a rule. It tries again here because the cut file
  // left the key pending, and the failing keychain leaves it pending once more.
  vault.selectAccount('ada')
  expect([vault.status().locked, get.mock.calls.length]).toEqual([true, 1])
  vault.selectAccount('ada')
  expect(vault.status().locked).toBe(false)

  const [[name]] = get.mock.calls as [[string]]
  // A key that does not fit is the one failure after which it is deleted. The deletion is not
  // awaited, so the next line needs the memory store to drop the key at once.
  await secrets.set(name, Buffer.alloc(32).toString('base64'))
  expect([start().status().locked, secrets.get(name)]).toEqual([true, null])
})

test('whoever can no longer open their vault begins anew, and the old one is kept with its key', async () => {
  const old = await openSample()
  old.lock()
  await old.create({ password: 'another one', replaces: true })
  expect(old.list()).toEqual([])
  const [aside] = readdirSync(dataDir).filter((name) => name.includes('.until-'))
  const kept = readFileSync(join(dataDir, aside!), 'utf8')
  expect(kept).toBe(SAMPLE)
  // The key's name contains the vault's id, so the new vault did not overwrite the old key, and
  // the file opens again once it is back in place.
  writeFileSync(findFile(), kept)
  expect(start().list()).toMatchObject([{ name: 'Deploy key' }])
})

test('an entry keeps what an edit leaves out of its secret, and newer edits are not overwritten', async () => {
  const vault = await openSample()
  const added = await vault.upsert(
    describeEntry({ origin: 'https://mail.example', username: 'ada', tags: ['Private'] }),
  )
  const { value: _, ...edit } = describeEntry({ id: added.id, expectedUpdatedAt: added.updatedAt })
  const edited = await vault.upsert(edit)
  expect(edited).not.toHaveProperty('origin')
  // The clock has not moved, so the time must be pushed on as in `moveOn`: after 00:00:00.000Z
  // comes 00:00:00.001Z. ISO times of this form can be compared as text.
  expect(edited.updatedAt > added.updatedAt).toBe(true)
  expect(vault.reveal(added.id)).toBe('old password')

  await expect(vault.upsert({ ...edit, value: 'x' })).rejects.toThrow('VAULT_ENTRY_CHANGED')
  await expect(vault.delete(added.id, added.updatedAt)).rejects.toThrow('VAULT_ENTRY_CHANGED')
  const [other] = vault.list().filter(({ id }) => id !== added.id)
  // The first entry is up to date and the second is not. One outdated entry must stop the whole
  // deletion.
  await expect(vault.deleteAll([other!, added])).rejects.toThrow('VAULT_ENTRY_CHANGED')
  expect(vault.list()).toHaveLength(2)
  await vault.delete(added.id, edited.updatedAt)
  expect(() => vault.reveal(added.id)).toThrow('not found')
})

test('the last values of an entry come back, and no list shows them', async () => {
  const vault = await openSample()
  const { id } = await vault.upsert(describeEntry())
  // Ten changes leave "attempt 10" as the value and ten earlier ones, from "attempt 9" down to
  // "old password", which is just as many as are kept. Their times differ although the clock
  // stands still, and `restore` finds a value by that time.
  for (let attempt = 1; attempt <= 10; attempt++) await vault.upsert(describeEntry({ id, value: `attempt ${attempt}` }))
  await vault.upsert(describeEntry({ id, name: 'Renamed', value: undefined }))
  const [, entry] = vault.list()
  expect(entry!.replacedAt).toHaveLength(10)
  expect(JSON.stringify(vault.list())).not.toContain('attempt')
  await vault.restore(id, entry!.replacedAt.at(-1)!)
  expect(vault.reveal(id)).toBe('old password')
  // Restoring is a change like any other: the value it replaced, "attempt 10", is now the newest
  // of the earlier ones.
  await vault.restore(id, vault.list()[1]!.replacedAt[0]!)
  expect(vault.reveal(id)).toBe('attempt 10')
})

// The origins fail because each must equal its own parsed origin: a trailing slash, a user name or
// a capital letter makes the two differ, and "a.example" does not parse at all.
test.each<[string, Partial<VaultEntryInput>, string]>([
  ['without a value', { value: undefined }, 'Secret value is required.'],
  ['an empty value', { value: '' }, 'Invalid vault contents.'],
  ['an overlong value', { value: 'x'.repeat(65_537) }, 'Invalid vault contents.'],
  ['of nobody', { id: '00000000-0000-4000-8000-000000000000' }, 'Secret does not exist.'],
  ['in a group that is gone', { groupId: '00000000-0000-4000-8000-000000000000' }, 'Group does not exist.'],
  ...['http://a.example', 'https://a.example/', 'https://u@a.example', 'https://A.example', 'a.example'].map(
    (origin): [string, Partial<VaultEntryInput>, string] => [
      origin,
      { origin },
      'Origin must be an exact HTTPS origin',
    ],
  ),
])('what could not be used or read again is refused: %s', async (_, fields, reason) => {
  const vault = await openSample()
  await expect(vault.upsert(describeEntry(fields))).rejects.toThrow(reason)
  expect(readFileSync(findFile(), 'utf8')).toBe(SAMPLE)
})

test('entries are imported all or not at all, up to the limits', async () => {
  const vault = await openSample()
  await expect(vault.importEntries([describeEntry(), describeEntry({ value: undefined })])).rejects.toThrow(
    'new entries',
  )
  await expect(vault.importEntries([])).rejects.toThrow('count')
  // 250 values of 65,536 characters make 16,384,000. The number of entries is far below its limit,
  // so only the size can be the reason for the refusal.
  const large = Array.from({ length: 250 }, (_, index) => describeEntry({ value: String(index).padEnd(65_536, '.') }))
  await expect(vault.importEntries(large)).rejects.toThrow('size limit')
  expect(VAULT_MAX_ENVELOPE_BYTES).toBe(2 ** 24)
  expect(readFileSync(findFile(), 'utf8')).toBe(SAMPLE)

  // The sample already holds one entry, so 4999 more fill the vault to exactly 5000 and the next
  // single one is refused.
  const many = Array.from({ length: 4999 }, (_, index) => describeEntry({ name: `Entry ${index}` }))
  expect(await vault.importEntries(many)).toHaveLength(4999)
  await expect(vault.upsert(describeEntry())).rejects.toThrow('entry limit')
  expect(start().list('ENTRY 4998')).toMatchObject([{ name: 'Entry 4998' }])
})

test('a vault opens wherever the process was killed while it wrote', async () => {
  const vault = await openSample()
  const names = new Set<string>()
  let wasKilled = true
  // Each round lets the write get one step further before the kill, and the loop ends with the
  // first write that runs to its end.
  for (let steps = 0; wasKilled; steps++) {
    wasKilled = await killAfter(steps, dataDir, () => vault.upsert(describeEntry({ name: `Entry ${steps}` })))
    const restarted = start()
    names.add(
      restarted
        .list()
        .map(({ name }) => name)
        .join(),
    )
    // Locking drops the decrypted contents, so the next round begins with what the file really
    // holds.
    vault.lock()
    await vault.unlock(proof)
  }
  // More than one list must have been seen, or no write would ever have reached the file.
  expect(names.size).toBeGreaterThan(1)
})

test('groups are unique, and a deleted one leaves its entries behind', async () => {
  const vault = await openSample()
  const group = await vault.createGroup('Work')
  await expect(vault.createGroup('WORK')).rejects.toThrow('already exists')
  const before = [
    await vault.upsert(describeEntry({ groupId: group.id })),
    await vault.upsert(describeEntry({ groupId: group.id })),
  ]
  expect(await vault.deleteGroup(group.id)).toBe(2)
  expect(vault.listGroups()).toEqual([])
  for (const { id, updatedAt } of before) {
    const entry = vault.list().find((other) => other.id === id)!
    expect(entry).not.toHaveProperty('groupId')
    // Leaving the group counts as a change of the entry, so an edit based on the earlier state is
    // refused.
    expect(entry.updatedAt > updatedAt).toBe(true)
  }
})

test('agents are let in and shut out together', async () => {
  const vault = await openSample()
  const ids = vault.list().map(({ id }) => id)
  // The entry already has access and the unknown id is passed over, so nothing changes and the
  // file is not written.
  expect(await vault.setAgentAccess([...ids, 'gone'], true)).toBe(0)
  expect(readFileSync(findFile(), 'utf8')).toBe(SAMPLE)
  expect(await vault.setAgentAccess(ids, false)).toBe(1)
  expect(vault.list('PROD')).toMatchObject([{ agentAllowed: false }])
})

test('two processes share one vault', async () => {
  const vaults = [await openSample(), start()] as const
  // Even numbers go to one process and odd ones to the other. Each change reads the file again
  // under its lock; without that, one process would write over the other's entries.
  await Promise.all([0, 1, 2, 3].map((index) => vaults[index % 2]!.upsert(describeEntry({ name: `Entry ${index}` }))))
  const revision = vaults[0].status().revision
  await vaults[1].upsert(describeEntry({ name: 'Entry 4' }))
  expect(vaults[0].status().revision).not.toBe(revision)
  for (const vault of vaults) expect(vault.list('entry')).toHaveLength(5)

  vaults[1].lock()
  await vaults[1].create({ password: 'another one', replaces: true })
  // The file now has another vault id, which the first process notices on its next read, and it
  // locks itself.
  expect(() => vaults[0].list()).toThrow('Vault is locked')
})

test('another account signs in while a password is checked: both vaults stay locked', async () => {
  const vault = await openSample()
  // The key must be forgotten, or coming back to "ada" below would open the vault without a
  // password.
  await vault.lockAndForget()
  const { scrypt } = crypto
  // Switches the account at the moment the derivation starts, so the change falls within the
  // unlock every time.
  const derivation = vi.spyOn(crypto, 'scrypt').mockImplementation((...parameters) => {
    vault.selectAccount('bob')
    scrypt(...parameters)
  })
  // Named imports of `node:crypto` see the replaced function only after this call, and the real
  // one again only after the second.
  syncBuiltinESMExports()
  await expect(vault.unlock({ password: PASSWORD, recovery: false })).rejects.toThrow('Vault operation canceled.')
  derivation.mockRestore()
  syncBuiltinESMExports()
  expect(vault.status()).toMatchObject({ exists: false, locked: true })
  vault.selectAccount('ada')
  expect(vault.status()).toMatchObject({ exists: true, locked: true })

  vault.selectAccount(undefined)
  expect(vault.status()).toMatchObject({ exists: false, locked: true })
  expect(() => vault.export()).toThrow('Sign in to')
})

test('a state from another machine replaces only the one that it comes from', async () => {
  const vault = await openSample()
  await vault.setAgentAccess([vault.list()[0]!.id], false)
  const newer = vault.export()
  await expect(vault.applyRemote(SAMPLE, SAMPLE)).rejects.toThrow('VAULT_SYNC_LOCAL_CHANGED')
  // The salt is among the compared key fields, so this counts as another vault even though its id
  // is the same.
  const other = JSON.stringify({ ...parseVaultEnvelope(SAMPLE), salt: 'AAAA' })
  await expect(vault.applyRemote(other, newer)).rejects.toThrow('VAULT_SYNC_CONFLICT')
  await vault.applyRemote(SAMPLE, newer)
  expect(vault.list()).toMatchObject([{ agentAllowed: true }])
  vault.lock()
  // Replacing a present file needs the open key to check the new contents. `importEnvelope` below
  // brings its own proof and therefore works while locked.
  await expect(vault.applyRemote(newer, SAMPLE)).rejects.toThrow('Vault is locked')
  await expect(vault.importEnvelope(newer, proof, newer)).rejects.toThrow('Local vault changed')
  await vault.importEnvelope(newer, proof, SAMPLE)
  expect(vault.list()).toMatchObject([{ agentAllowed: false }])
})

test('uses by agents are known for a day, whichever process tells of them', async () => {
  const vault = await openSample()
  const { id } = vault.list()[0]!
  const { revision } = vault.status()
  await Promise.all([vault.usage.record([id], 's1'), start().usage.record([id])])
  expect(vault.list()).toMatchObject([{ usesLast24h: 2, lastUsedAt: new Date(time).toISOString() }])
  expect(vault.status().revision).not.toBe(revision)
  time += 24 * 60 * 60 * 1000
  // A use exactly 24 hours old still counts; one millisecond later it is gone.
  expect(vault.list()).toMatchObject([{ usesLast24h: 2 }])
  time++
  expect(vault.list()[0]).not.toHaveProperty('usesLast24h')

  writeFileSync(join(dataDir, 'vault-usage.json'), '{"version":99}')
  expect(vault.list()).toHaveLength(1)
})

test('the owner has shown who they are for five minutes, or until the vault is locked', async () => {
  const vault = await openSample()
  expect(vault.isIdentified()).toBe(true)
  time += 5 * 60 * 1000
  // The end itself is outside: `identifiedUntil` equals the time now, and it would have to be
  // greater.
  expect(vault.isIdentified()).toBe(false)
  await expect(vault.identify({ ...proof, password: '0'.repeat(64) })).rejects.toThrow('invalid key')
  expect(vault.isIdentified()).toBe(false)
  await vault.identify(proof)
  expect(vault.isIdentified()).toBe(true)
  vault.lock()
  expect(() => vault.isIdentified()).toThrow('Vault is locked')
  // `lock` leaves the key in `secrets`, so this process opens the vault and answers false instead
  // of throwing.
  expect(start().isIdentified()).toBe(false)
  expect(existsSync(findFile())).toBe(true)
})
