/*
 * Exercises the file-backed secret store on a real disk: values go in through a store, and the
 * tests then look at `secrets.json`, the key file and the logged errors themselves. One kind of
 * store gets a pretend encryption service, the other none, so that it needs a passphrase or a key
 * file. `folder`, `file` and the `log` mock are set up again before each test, so stores have to
 * be created inside a test.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createSecretStore, provisionFileKey } from './index.ts'

let folder: string
let file: string
const log = { error: vi.fn<(context: object, message: string) => void>() }

beforeEach(() => {
  // Nothing here creates `data`, so the first write has to.
  folder = join(useFolder(), 'data')
  file = join(folder, 'secrets.json')
  // Shadows a passphrase from the environment of whoever runs the tests; `afterEach` brings it
  // back.
  vi.stubEnv('LOOMDESK_SECRET_PASSPHRASE', '')
  log.error.mockClear()
})

afterEach(() => vi.unstubAllEnvs())

/** Writes the text in another way, and refuses what it has not written. */
const encryption = {
  isAvailable: () => true,
  // Hex keeps the clear text out of the file: "x" becomes "sealed:78".
  encrypt: (text: string) => Buffer.from(`sealed:${Buffer.from(text).toString('hex')}`),
  decrypt(data: Buffer) {
    const text = data.toString()
    if (!text.startsWith('sealed:')) throw new Error('This is no encrypted text.')
    return Buffer.from(text.slice('sealed:'.length), 'hex').toString()
  },
}
const desktopStore = () => createSecretStore({ dataDir: folder, encryption, log })
const serverStore = () => createSecretStore({ dataDir: folder, log })

test('a secret comes back, also an empty one, and its value stands nowhere in the clear', async () => {
  const secrets = desktopStore()
  // Deleting an unknown id must not create the file.
  await secrets.delete('key')
  expect([secrets.get('key'), secrets.has('key'), existsSync(file)]).toEqual([null, false, false])

  await secrets.set('key', 'sk-ñ-123')
  // Assigned to a plain object, this id would be lost as a prototype; `toString` below is
  // inherited and must not count as stored.
  await secrets.set('__proto__', '')
  expect([secrets.get('key'), secrets.get('__proto__'), secrets.get('toString')]).toEqual(['sk-ñ-123', '', null])
  expect(readFileSync(file, 'utf8')).not.toContain('sk-')
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('what is stored and deleted at the same moment all lands', async () => {
  const stores = [desktopStore(), desktopStore()]
  await stores[0]?.set('old', 'x')
  const ids = Array.from({ length: 15 }, (_, index) => `id${index}`)
  // Even ids go through one store and odd ones through the other, so both write the same file in
  // turns. A write based on stale contents would lose an id or bring `old` back.
  await Promise.all([...ids.map((id, index) => stores[index % 2]?.set(id, id)), stores[1]?.delete('old')])
  expect(ids.map((id) => stores[0]?.get(id))).toEqual(ids)
  expect(stores[0]?.has('old')).toBe(false)
})

test.each(['[]', 'null', 'not JSON'])(
  'a damaged file (%s) is kept aside, and secrets can be stored again',
  async (text) => {
    const running = desktopStore()
    await running.set('key', 'lost')
    writeFileSync(file, text)
    // A store that has read the file before goes on with those contents, while a new one starts
    // empty.
    expect(running.get('key')).toBe('lost')
    const secrets = desktopStore()
    expect(secrets.get('key')).toBeNull()
    expect(readFileSync(`${file}.corrupt-0`, 'utf8')).toBe(text)
    expect(log.error).toHaveBeenCalledOnce()
    await secrets.set('key', 'new')
    expect(secrets.get('key')).toBe('new')
  },
)

test('a file that cannot be read now is not taken for an empty one', async () => {
  const secrets = desktopStore()
  await secrets.set('key', 'kept')
  // Reading a folder fails for every user, the administrator too.
  const text = readFileSync(file)
  rmSync(file)
  mkdirSync(file)
  // Were the failed read taken for an empty file, this write would leave `other` as the only
  // secret.
  await expect(secrets.set('other', 'x')).rejects.toThrow('EISDIR')
  rmSync(file, { recursive: true })
  writeFileSync(file, text)
  expect([secrets.get('key'), secrets.has('other')]).toEqual(['kept', false])
})

test('one value that cannot be decrypted fails alone, until it is entered again', async () => {
  const secrets = desktopStore()
  await secrets.set('good', 'value')
  // Neither entry makes the whole file invalid, because only the outer object is checked. The
  // number fails later, when it is turned into bytes.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), bad: 'Zm9yZWlnbg==', worse: 5 }))
  expect(() => secrets.get('bad')).toThrow('Stored secret "bad" cannot be decrypted with this machine')
  expect(() => secrets.get('worse')).toThrow('Stored secret "worse" cannot be decrypted')
  expect([secrets.has('bad'), secrets.get('good')]).toEqual([true, 'value'])
  await secrets.set('bad', 'entered again')
  expect(secrets.get('bad')).toBe('entered again')
})

test('without a desktop nothing is stored before there is a key, and its file must be private', async () => {
  const secrets = createSecretStore({ dataDir: folder, encryption: { ...encryption, isAvailable: () => false }, log })
  // A missing id is answered before any key is looked for, so this does not throw.
  expect(secrets.get('key')).toBeNull()
  await expect(secrets.set('key', 'x')).rejects.toThrow('unlock the keychain and start LoomDesk again')
  await expect(serverStore().set('key', 'x')).rejects.toThrow(/^No secret .* 0600 key file at .*secret\.key/)
  expect(existsSync(file)).toBe(false)

  const keyFile = provisionFileKey(folder)
  const key = readFileSync(keyFile)
  // A second call must leave the key as it is, or what was encrypted with it could not be read
  // again.
  expect([provisionFileKey(folder), readFileSync(keyFile), statSync(keyFile).mode & 0o777]).toEqual([
    keyFile,
    key,
    0o600,
  ])
  // The same store that was refused above works now, so a failed unlock is not remembered.
  await secrets.set('key', 'from the server')
  expect(serverStore().get('key')).toBe('from the server')

  // The key was already used by this store, so the permissions have to be looked at again on a
  // later read.
  chmodSync(keyFile, 0o644)
  expect(() => secrets.get('key')).toThrow('has insecure permissions 644; expected 0600')
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([])
})

test('a passphrase counts before the key file, and only the same one opens a secret', async () => {
  provisionFileKey(folder)
  vi.stubEnv('LOOMDESK_SECRET_PASSPHRASE', 'first')
  const secrets = serverStore()
  await secrets.set('key', 'value')
  await secrets.set('empty', '')
  expect([secrets.get('key'), secrets.get('empty')]).toEqual(['value', ''])

  // The running store takes up the new passphrase. Had the key file counted first, this read would
  // succeed.
  vi.stubEnv('LOOMDESK_SECRET_PASSPHRASE', 'second')
  expect(() => secrets.get('key')).toThrow('Stored secret "key" cannot be decrypted with the current key material')
  writeFileSync(file, JSON.stringify({ short: 'AAAA' }))
  expect(() => secrets.get('short')).toThrow(
    expect.objectContaining({ cause: new Error('Encrypted secret blob is too short or corrupt.') }),
  )
})
