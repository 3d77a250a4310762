import type { EncryptionService, ShellLog } from './shell.ts'

export function createEncryptionService(_folder: string, _log: ShellLog): EncryptionService {
  const fail = () => {
    throw new Error('There is no key to encrypt with.')
  }
  return { isAvailable: () => false, encrypt: fail, decrypt: fail }
}
