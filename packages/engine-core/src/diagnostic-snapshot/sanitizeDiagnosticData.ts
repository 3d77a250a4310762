import { hash } from 'node:crypto'
import { isRecord } from '@loomdesk/engine-shared'

const SECRET_KEY =
  /passw(?:or)?d|passphrase|secret|credential|authorization|bearer|cookie|(?:api|private|access)[_-]?key|(?:access|refresh|auth|id|session)[_-]?token$/i
const PATH_KEY = /(?:^|[_-])(?:path|cwd|root|worktree|dir|directory|folder)s?$|(?:Path|Root|Dir|Directory|Folder)s?$/
const CONTENT_KEY =
  /^(?:text|content|contents|prompt|systemPrompt|input|output|arguments|message|messages|body|diff|stdout|stderr|reasoning)$/
const SECRET_VALUE =
  /\b(?:sk-|xai-|nvapi-|pplx-|AIza)[\w-]{16,}|\b(?:gh[opsur]_|github_pat_|hf_|glpat-|xox[abp]-)[\w-]{16,}|\b(?:AKIA|ASIA)[A-Z\d]{16}\b|\beyJ[\w-]{8,}\.[\w-]{8,}\.|\bbearer\s+(?=\S*\d)\S{16,}|-----BEGIN [A-Z ]*PRIVATE KEY-----|:\/\/[^\s/:@]+:[^\s/@]+@|(?:passw(?:or)?d|secret|api[_ -]?key|token)["']?\s*[:=]\s*["']?[^\s"']{6,}/i
const MAX_TEXT = 512
const PREVIEW = 128

/**
 * Copies a value without secrets, places and private content, so that it can leave the machine. `key` is the name under which
 * the value stands.
 */
export function sanitizeDiagnosticData(value: unknown, key?: string): unknown {
  return sanitize(value, key, new Set())
}

/** The sanitized value as JSON. The same facts give the same text, in whichever order they were found. */
export function stableDiagnosticJson(value: unknown): string {
  return JSON.stringify(sanitizeDiagnosticData(value), (_, member: unknown) =>
    isRecord(member) ? Object.fromEntries(Object.entries(member).toSorted(([a], [b]) => a.localeCompare(b))) : member,
  )
}

/** Only the folder's own name is left. */
export function sanitizePath(path: string): string {
  const name = path.split(/[\\/]+/).findLast((part) => part !== '') ?? ''
  // The name of a drive, or of the root folder, says nothing.
  return name === '' || /^[A-Za-z]:$/.test(name) ? '…' : `…/${name}`
}

function sanitize(value: unknown, key: string | undefined, seen: Set<object>): unknown {
  if (key !== undefined && (SECRET_KEY.test(key) || key.toLowerCase() === 'token')) {
    return { redacted: true, reason: 'sensitive-key' }
  }
  if (typeof value === 'string') return sanitizeText(value, key ?? '')
  if (typeof value === 'bigint') return value.toString()
  if (typeof value !== 'object' || value === null) return value
  if (seen.has(value)) return { redacted: true, reason: 'circular' }
  seen.add(value)
  if (Array.isArray(value)) return value.map((element: unknown) => sanitize(element, key, seen))
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, sanitize(member, name, seen)]))
}

function sanitizeText(text: string, key: string): unknown {
  if (PATH_KEY.test(key)) return sanitizePath(text)
  if (SECRET_VALUE.test(text)) return { redacted: true, reason: 'sensitive-value' }
  const size = () => ({ bytes: Buffer.byteLength(text), sha256: hash('sha256', text) })
  if (CONTENT_KEY.test(key)) return { redacted: true, ...size() }
  return text.length > MAX_TEXT ? { truncated: true, ...size(), preview: text.slice(0, PREVIEW) } : text
}
