import { stripVTControlCharacters } from 'node:util'
import { createWholeSecretsMask, SECRET_KEY } from '@loomdesk/engine-shared'

const MARKER = '[REDACTED]'

/**
 * Puts a marker in place of secrets: those that are known, and what stands behind names such as "password". Colours go:
 * nobody can read their codes, and one within a secret would hide it.
 */
export function redactBackgroundText(text: string, secrets: readonly string[] = []): string {
  return createTextRedactor(secrets)(text)
}

/** `redactBackgroundText` for many texts, with the secrets prepared once. */
export function createTextRedactor(secrets: readonly string[]): (text: string) => string {
  const mask = createWholeSecretsMask(secrets, MARKER)
  return (text) =>
    redactJsonValues(mask(stripVTControlCharacters(text)))
      .replaceAll(/(authorization\s*[:=]\s*bearer\s+)\S+/gi, `$1${MARKER}`)
      .replaceAll(/(password|passwd|token|secret|api[_-]?key)\s*[:=]\s*[^\s,;]+/gi, `$1=${MARKER}`)
}

/** A value that does not end, since the text was cut, goes up to the text's end. */
function redactJsonValues(text: string): string {
  return text.replaceAll(jsonMember, (member, key: string, separator: string) =>
    SECRET_KEY.test(key) ? `"${key}"${separator}${MARKER}` : member,
  )
}

/** With a text as its value, whose closing quote is left out. */
const jsonMember = /"([^"\\\n]+)"(\s*:\s*")[^"\\]*(?:\\.[^"\\]*)*\\?/gs
