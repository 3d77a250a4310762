import { localizedText } from '@loomdesk/ipc'
import { rules } from '@secretlint/secretlint-rule-preset-recommend'

const SECRET_KINDS = [
  'credential-assignment',
  'private-key',
  'bearer-token',
  'provider-token',
  'jwt-like-token',
] as const
type SecretKind = (typeof SECRET_KINDS)[number]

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
  const kinds = new Set<SecretKind>([
    ...listKnownSecrets(text),
    ...patterns.filter(({ pattern }) => pattern.test(text)).map(({ kind }) => kind),
  ])
  return SECRET_KINDS.filter((kind) => kinds.has(kind)).map((kind) => ({ kind, severity: 'blocked' }))
}

/** For memories that go to others, with the repository and its history. */
export function assertNoSharedMemorySecrets(text: string): void {
  const findings = scanMemorySecrets(text)
  if (findings.length > 0) throw new SharedMemorySecretError(findings)
}

/** What the names of secrets are given in explanations: a variable, a gap to fill, or stars. */
const PLACEHOLDER = String.raw`[<$*…[({]|x{3,}|your|example|change|redacted|process\.env|env\b|none\b|null\b|undefined\b`

/**
 * A sentence about a secret: a word behind a colon and a blank, and more words behind it. What is written as in code counts
 * whatever follows, or `password=letmein npm start` would pass.
 */
const SENTENCE = String.raw`:[^\S\n]+\p{L}+,?[^\S\n]+\S`

const patterns: readonly { kind: SecretKind; pattern: RegExp }[] = [
  {
    kind: 'credential-assignment',
    pattern: new RegExp(
      String.raw`(?:api[ _-]?key|(?:access|private|signing|encryption)[ _-]?key|secret|passw(?:or)?d|passphrase|contraseña|token|credential)["']?\s*(?!${SENTENCE})[:=]\s*["'\x60]?(?!["'\x60]|${PLACEHOLDER})\S{3}`,
      'iu',
    ),
  },
  // In the address of a service, such as a database.
  {
    kind: 'credential-assignment',
    pattern: new RegExp(String.raw`\b[a-z][a-z\d+.-]{0,30}://[^\s/:@]+:(?!${PLACEHOLDER})[^\s/@]+@`, 'i'),
  },
  { kind: 'private-key', pattern: /-----BEGIN [A-Z ]*PRIVATE KEY-----/ },
  { kind: 'bearer-token', pattern: /\bbearer\s+(?=\S*\d)[\w.~+/-]{16,}/i },
  {
    kind: 'provider-token',
    pattern: /\b(?:sk-|xai-|nvapi-|pplx-|AIza)[\w-]{16,}|\bhf_[A-Za-z\d]{30}|\b(?:AKIA|ASIA)[A-Z\d]{16}\b/,
  },
  { kind: 'jwt-like-token', pattern: /\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/ },
]

interface SecretRule {
  meta: { id: string }
  create(
    context: { createTranslator(): () => string; report(): void; ignore(): void },
    options: object,
  ): { file?(source: { filePath: string; ext: string; contentType: 'text'; content: string }): unknown }
}

/** What the rules for the tokens of known services find. */
function listKnownSecrets(content: string): SecretKind[] {
  return (rules as unknown as readonly SecretRule[]).flatMap(({ meta, create }) => {
    let isFound = false
    const context = { createTranslator: () => () => '', report: () => void (isFound = true), ignore() {} }
    create(context, {}).file?.({ filePath: 'memory.md', ext: '.md', contentType: 'text', content })
    if (!isFound) return []
    if (meta.id.endsWith('privatekey')) return ['private-key']
    return [meta.id.endsWith('connection-string') ? 'credential-assignment' : 'provider-token']
  })
}
