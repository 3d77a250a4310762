import { localizedText } from '@loomdesk/ipc'
import { findSecrets, SECRET_KINDS, type SecretKind } from '../secrets/index.ts'

/** What looks like a secret, by kind. It never says what it was, or where. */
interface SecretFinding {
  kind: SecretKind
  severity: 'blocked'
}

/** Keeps secrets out of what others read: the error says what kind was found, and nothing of it. */
class SharedMemorySecretError extends Error {
  override readonly name = 'SharedMemorySecretError'
  readonly code = 'shared-memory-secret'
  readonly findings: readonly SecretFinding[]

  constructor(findings: readonly SecretFinding[]) {
    const message =
      'No se puede escribir memoria compartida: se detectaron datos sensibles. El valor, el fragmento y la ruta no se registran.'
    super(localizedText(message, 'memoryRefusal.shared'))
    this.findings = findings
  }
}

/** One finding for each kind of secret that the text seems to hold. */
export function scanMemorySecrets(text: string): SecretFinding[] {
  const kinds = new Set(findSecrets(text).map(({ kind }) => kind))
  return SECRET_KINDS.filter((kind) => kinds.has(kind)).map((kind) => ({ kind, severity: 'blocked' }))
}

/** Fails where a memory holds a secret that would go to others, with the repository and its history. */
export function assertNoSharedMemorySecrets(text: string): void {
  const findings = scanMemorySecrets(text)
  if (findings.length > 0) throw new SharedMemorySecretError(findings)
}
