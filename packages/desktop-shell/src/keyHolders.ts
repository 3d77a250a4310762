import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** A place that keeps the key. Both operations throw when it cannot be reached. */
export interface KeyHolder {
  /** Makes a key, unless the holder has one, and answers what it takes to get it back. */
  create(): { key: Buffer; kept: string }
  fetch(kept: string): Buffer
}

export type KeyHolderName = 'file' | 'macos' | 'secret-service' | 'windows'

const keyBytes = 32
// A keychain may ask the person to unlock it.
const answersWithinMs = 60_000

const label = 'LoomDesk'
const identity = { service: 'loomdesk', account: 'encryption-key' }

export const keyHolders: Record<KeyHolderName, KeyHolder> = {
  /** The key stands in the clear in a file that only the person can read. */
  file: {
    create() {
      const key = randomBytes(keyBytes)
      return { key, kept: key.toString('base64') }
    },
    fetch: parseKey,
  },

  macos: inKeychain({
    find() {
      const { service, account } = identity
      const { status, output } = run('/usr/bin/security', ['find-generic-password', '-s', service, '-a', account, '-w'])
      if (status === 0) return output
      const isMissing = status === 44
      if (isMissing) return undefined
      throw new Error(`The keychain does not answer (code ${status}).`)
    },
    store(secret) {
      const { service, account } = identity
      const command = `add-generic-password -s ${service} -a ${account} -l ${label} -w ${secret}\n`
      run('/usr/bin/security', ['-i'], command)
    },
  }),

  'secret-service': inKeychain({
    find() {
      const { status, output, complaint } = run('secret-tool', ['lookup', ...Object.entries(identity).flat()])
      if (status === 0) return output
      const isMissing = status === 1 && complaint === ''
      if (isMissing) return undefined
      throw new Error(`The secret service does not answer: ${complaint}`)
    },
    store(secret) {
      run('secret-tool', ['store', `--label=${label}`, ...Object.entries(identity).flat()], secret)
    },
  }),

  /** Windows encrypts the key for the person's account. */
  windows: {
    create() {
      const key = randomBytes(keyBytes)
      return { key, kept: protectedData('Protect', key.toString('base64')) }
    },
    fetch: (kept) => parseKey(protectedData('Unprotect', kept)),
  },
}

/** The operating system's own holder, when there seems to be one. */
export function systemKeyHolder(env: NodeJS.ProcessEnv = process.env): KeyHolderName | undefined {
  if (process.platform === 'darwin') return 'macos'
  if (process.platform === 'win32') return 'windows'
  // Without a session bus the tool would start one of its own.
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = env
  const hasBus = Boolean(DBUS_SESSION_BUS_ADDRESS) || (XDG_RUNTIME_DIR && existsSync(join(XDG_RUNTIME_DIR, 'bus')))
  return hasBus ? 'secret-service' : undefined
}

function inKeychain(keychain: { find(): string | undefined; store(secret: string): void }): KeyHolder {
  const fetch = () => {
    const found = keychain.find()
    if (found === undefined) throw new Error('The key is no longer in the keychain.')
    return parseKey(found)
  }
  return {
    create() {
      if (keychain.find() === undefined) keychain.store(randomBytes(keyBytes).toString('base64'))
      return { key: fetch(), kept: '' }
    },
    fetch,
  }
}

function protectedData(operation: 'Protect' | 'Unprotect', data: string): string {
  const script = `Add-Type -AssemblyName System.Security
    $data = [Convert]::FromBase64String([Console]::In.ReadLine())
    [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($data, $null, 'CurrentUser'))`
  const { status, output, complaint } = run(
    'powershell.exe',
    ['-NoProfile', '-NonInteractive', '-Command', script],
    `${data}\n`,
  )
  if (status !== 0) throw new Error(`Windows does not give out the key: ${complaint}`)
  return output
}

/** Secrets go through `input`: everybody on the machine can read the arguments of a command. */
function run(program: string, parameters: readonly string[], input = '') {
  const { error, status, stdout, stderr } = spawnSync(program, parameters, {
    input,
    encoding: 'utf8',
    timeout: answersWithinMs,
    windowsHide: true,
  })
  if (error) throw error
  return { status, output: stdout.trim(), complaint: stderr.trim() }
}

function parseKey(text: string): Buffer {
  if (!isKey(text)) throw new Error('The key is damaged.')
  return Buffer.from(text, 'base64')
}

export function isKey(text: unknown): text is string {
  return typeof text === 'string' && Buffer.from(text, 'base64').length === keyBytes
}
