/*
 * Checks the encryption service against real files, real processes and a fake `secret-tool`. Each
 * `start()` creates a service that has not looked for its key yet, so a second call stands for a
 * restart of the application and shares nothing with the first but the folder and the keychain.
 * The tests write, damage or withdraw the key in between, and then look at what can still be
 * decrypted.
 */
import { execFile } from 'node:child_process'
import { chmodSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createEncryptionService, type EncryptionOptions } from './encryption.ts'

let folder: string
const log = { warn: vi.fn<() => void>(), error: vi.fn<() => void>() }
// Some tests count calls of the shared `log`, so the counts have to begin at zero each time.
beforeEach(() => {
  folder = useFolder()
  vi.clearAllMocks()
})
afterEach(() => vi.unstubAllEnvs())

/** Opens the encryption as the application has it after a start. */
const start = (options: Partial<EncryptionOptions> = {}) =>
  createEncryptionService({ folder, systemHolder: undefined, log, ...options })
const keyFile = () => join(folder, 'encryption-key.json')

/** A `secret-tool` that keeps its secret in a file, or has lost its service. */
function installKeychain(state: 'answers' | 'is gone'): void {
  const store = join(folder, 'keychain')
  const program = join(folder, 'secret-tool')
  // `store` saves its standard input, and `lookup` prints it, or fails silently when nothing is
  // stored.
  const answers = `case "$1" in store) cat > ${store} ;; lookup) cat ${store} 2>/dev/null ;; esac`
  writeFileSync(program, `#!/bin/sh\n${state === 'answers' ? answers : 'echo no service >&2; exit 1'}\n`)
  chmodSync(program, 0o755)
  // The folder comes first, so that this program is found before an installed one.
  vi.stubEnv('PATH', [folder, process.env['PATH']].join(delimiter))
}

test('what was encrypted can be read after a restart, and not by who has only the text', () => {
  const secret = start().encrypt('pässword')
  expect(start().decrypt(secret)).toBe('pässword')
  expect(start().decrypt(start().encrypt(''))).toBe('')
  expect(secret.includes('ssword')).toBe(false)
  // A random nonce goes into each result, so equal texts differ.
  expect(start().encrypt('pässword')).not.toEqual(secret)

  const changed = Buffer.from(secret)
  changed[changed.length - 1]! ^= 1
  // The flipped bit fails authentication. The other two are shorter than the 29 bytes of version,
  // nonce and tag, and are refused before that.
  for (const damaged of [changed, secret.subarray(0, 20), Buffer.alloc(0)]) {
    expect(() => start().decrypt(damaged)).toThrow(/unable to authenticate|no encrypted text/)
  }
})

test('processes that need the first key together get the same', async () => {
  const script = `
    const { createEncryptionService } = await import(${JSON.stringify(new URL('encryption.ts', import.meta.url).href)})
    const service = createEncryptionService({ folder: ${JSON.stringify(folder)}, log: console })
    console.log(service.encrypt('x').toString('base64'))`
  // Real processes are needed, because the key is guarded by a lock file. Had any of them made its
  // own key, decrypting its text here would throw.
  const processes = Array.from({ length: 5 }, () =>
    promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script]),
  )
  const secrets = (await Promise.all(processes)).map(({ stdout }) => start().decrypt(Buffer.from(stdout, 'base64')))
  expect(secrets).toEqual(['x', 'x', 'x', 'x', 'x'])
})

// The first two do not parse, the third holds no valid key, and `null` parses but has no version.
test.each(['', '{"version":1', '{"version":1,"holder":"file","kept":"c2hvcnQ="}', 'null'])(
  'a damaged key (%s) is kept aside, and secrets can be entered again',
  (content) => {
    // Number 0 is taken, so the damaged file has to become number 1 without overwriting the older
    // one.
    writeFileSync(`${keyFile()}.corrupt-0`, 'older')
    writeFileSync(keyFile(), content)
    const onKeyLost = vi.fn<(keptPath: string) => void>()
    const secret = start({ onKeyLost }).encrypt('x')
    expect(start().decrypt(secret)).toBe('x')
    expect(onKeyLost).toHaveBeenCalledExactlyOnceWith(`${keyFile()}.corrupt-1`)
    expect(readFileSync(`${keyFile()}.corrupt-1`, 'utf8')).toBe(content)
    expect(log.error).toHaveBeenCalledOnce()
  },
)

test('the key of a newer version is never replaced', () => {
  const content = '{"version":2}'
  writeFileSync(keyFile(), content)
  const service = start()
  expect(service.isAvailable()).toBe(false)
  expect(() => service.encrypt('x')).toThrow('The key that protects secrets cannot be reached.')
  expect(readFileSync(keyFile(), 'utf8')).toBe(content)
  // Both calls above share one failed attempt, which is remembered and logged once.
  expect(log.error).toHaveBeenCalledOnce()
})

test.skipIf(process.platform === 'win32')('nobody else can read the key', () => {
  start().encrypt('x')
  // The mask leaves only the permission bits, without the file type.
  expect(statSync(keyFile()).mode & 0o777).toBe(0o600)
})

describe.skipIf(process.platform === 'win32')('with a keychain', () => {
  test('the key stays in there, and a keychain that does not answer costs no secret', () => {
    installKeychain('answers')
    const secret = start({ systemHolder: 'secret-service' }).encrypt('token')
    expect(readFileSync(keyFile(), 'utf8')).toBe('{"version":1,"holder":"secret-service","kept":""}')

    installKeychain('is gone')
    expect(start({ systemHolder: 'secret-service' }).isAvailable()).toBe(false)
    // The record names the holder, so the key is sought in the keychain even without a
    // `systemHolder`.
    expect(start().isAvailable()).toBe(false)
    installKeychain('answers')
    expect(start().decrypt(secret)).toBe('token')

    // The record now points to a key that is gone. This counts as out of reach, not as damaged, so
    // no new key is made.
    rmSync(join(folder, 'keychain'))
    expect(start({ systemHolder: 'secret-service' }).isAvailable()).toBe(false)
  })

  test('without one at the first start, the key is in the file for good', () => {
    installKeychain('is gone')
    const secret = start({ systemHolder: 'secret-service' }).encrypt('token')
    installKeychain('answers')
    // `systemHolder` matters only while a key is made. The existing record says `file`, and the
    // keychain that answers by now is not asked.
    expect(start({ systemHolder: 'secret-service' }).decrypt(secret)).toBe('token')
  })
})
