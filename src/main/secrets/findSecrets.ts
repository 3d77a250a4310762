import { rules } from '@secretlint/secretlint-rule-preset-recommend'

export const SECRET_KINDS = [
  'credential-assignment',
  'private-key',
  'bearer-token',
  'provider-token',
  'jwt-like-token',
] as const
export type SecretKind = (typeof SECRET_KINDS)[number]

interface FoundSecret {
  kind: SecretKind
  start: number
  end: number
}

const MARKER = '[REDACTED]'

/** What the names of secrets are given in explanations: a variable, a gap to fill, or stars. */
const PLACEHOLDER = String.raw`[<$*…[({]|x{3,}|your|example|change|redacted|process\.env|env\b|none\b|null\b|undefined\b`

/**
 * A sentence about a secret: a word behind a colon and a blank, and more words behind it. What is written as in code counts
 * whatever follows, or `password=letmein npm start` would pass.
 */
const SENTENCE = String.raw`:[^\S\n]+\p{L}+,?[^\S\n]+\S`

/** Each finds its secret as the group "value". */
const patterns: readonly { kind: SecretKind; pattern: RegExp }[] = [
  {
    kind: 'credential-assignment',
    pattern: new RegExp(
      String.raw`(?:api[ _-]?key|(?:access|private|signing|encryption)[ _-]?key|secret|passw(?:or)?d|passphrase|contraseña|token|credential)["']?\s*(?!${SENTENCE})[:=]\s*["'\x60]?(?!["'\x60]|${PLACEHOLDER})(?<value>\S{3}[^\s"'\x60,;]*)`,
      'dgiu',
    ),
  },
  // In the address of a service, such as a database.
  {
    kind: 'credential-assignment',
    pattern: new RegExp(String.raw`\b[a-z][a-z\d+.-]{0,30}://[^\s/:@]+:(?!${PLACEHOLDER})(?<value>[^\s/@]+)@`, 'dgi'),
  },
  {
    kind: 'private-key',
    pattern: /(?<value>-----BEGIN [A-Z ]*PRIVATE KEY-----(?:[\s\S]*?-----END [A-Z ]*PRIVATE KEY-----|[\s\S]*))/dg,
  },
  { kind: 'bearer-token', pattern: /\bbearer\s+(?=\S*\d)(?<value>[\w.~+/-]{16,}=*)/dgi },
  {
    kind: 'provider-token',
    pattern: /(?<value>\b(?:sk-|xai-|nvapi-|pplx-|AIza)[\w-]{16,}|\bhf_[A-Za-z\d]{30,}|\b(?:AKIA|ASIA)[A-Z\d]{16}\b)/dg,
  },
  { kind: 'jwt-like-token', pattern: /(?<value>\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,})/dg },
]

interface SecretRule {
  meta: { id: string }
  create(
    context: { createTranslator(): () => string; report(found: { range: [number, number] }): void; ignore(): void },
    options: object,
  ): { file?(source: { filePath: string; ext: string; contentType: 'text'; content: string }): unknown }
}

/** Finds what looks like a secret. Some are found twice. */
export function findSecrets(text: string): FoundSecret[] {
  const own = patterns.flatMap(({ kind, pattern }) =>
    Array.from(text.matchAll(pattern), ({ indices }) => {
      const [start, end] = indices!.groups!.value!
      return { kind, start, end }
    }),
  )
  return [...findKnownTokens(text), ...own]
}

/** Replaces each secret by a marker. */
export function strikeOutSecrets(text: string, marker = MARKER): string {
  let struck = ''
  let position = 0
  for (const { start, end } of findSecrets(text).toSorted((one, other) => one.start - other.start)) {
    if (end <= position) continue
    if (start >= position) struck += text.slice(position, start) + marker
    position = end
  }
  return struck + text.slice(position)
}

/** Finds the tokens of known services. */
function findKnownTokens(content: string): FoundSecret[] {
  return (rules as unknown as readonly SecretRule[]).flatMap(({ meta, create }) => {
    const kind = meta.id.endsWith('privatekey')
      ? 'private-key'
      : meta.id.endsWith('connection-string')
        ? 'credential-assignment'
        : 'provider-token'
    const found: FoundSecret[] = []
    const context = {
      createTranslator: () => () => '',
      report: ({ range: [start, end] }: { range: [number, number] }) => void found.push({ kind, start, end }),
      ignore() {},
    }
    create(context, {}).file?.({ filePath: 'text.md', ext: '.md', contentType: 'text', content })
    return found
  })
}
