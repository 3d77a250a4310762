import { maskWholeSecrets } from '@loomdesk/engine-shared'

const MARKER = '[REDACTED]'

/** What stands before a secret is the first group, and stays. */
const patterns: readonly RegExp[] = [
  /(\bauthorization["']?\s*[:=]\s*["']?(?:basic|bearer)\s+)[\w.~+/=-]{8,}/gi,
  // The password in an address, such as that of a database.
  /(:\/\/[^ \t\r\n:/@]*:)[^ \t\r\n/@]+(?=@)/g,
]

/** Puts a marker in place of known secrets, and of what stands where secrets do. */
export function redactText(value: string, secrets: readonly string[]): { text: string; isRedacted: boolean } {
  const withoutKnown = maskWholeSecrets(value, secrets, MARKER)
  const text = patterns.reduce((rest, pattern) => rest.replaceAll(pattern, `$1${MARKER}`), withoutKnown)
  return { text, isRedacted: text !== value }
}

/** `redactText` for UTF-8 bytes. They are never decoded, which would take most of the time. */
export function redactBytes(bytes: Uint8Array, secrets: readonly string[]): { bytes: Uint8Array; isRedacted: boolean } {
  const encoded = secrets.map((secret) => Buffer.from(secret).toString('latin1'))
  const given = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1')
  const { text, isRedacted } = redactText(given, encoded)
  return { bytes: isRedacted ? Buffer.from(text, 'latin1') : bytes, isRedacted }
}
