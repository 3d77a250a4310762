const MARKER = '[REDACTED]'

/** Shorter ones would take half of an ordinary text with them. */
const SHORTEST_SECRET = 4

/** What stands before a secret is the first group, and stays. */
const patterns: readonly RegExp[] = [
  /(\bauthorization["']?\s*[:=]\s*["']?(?:basic|bearer)\s+)[\w.~+/=-]{8,}/gi,
  // The password in an address, such as that of a database.
  /(:\/\/[^\s:/@]*:)[^\s/@]+(?=@)/g,
]

/** Puts a marker in place of known secrets, and of what stands where secrets do. */
export function redactText(value: string, secrets: readonly string[]): { text: string; isRedacted: boolean } {
  const withoutKnown = secrets
    .filter((secret) => secret.length >= SHORTEST_SECRET)
    .reduce((text, secret) => text.replaceAll(secret, MARKER), value)
  const text = patterns.reduce((rest, pattern) => rest.replaceAll(pattern, `$1${MARKER}`), withoutKnown)
  return { text, isRedacted: text !== value }
}
