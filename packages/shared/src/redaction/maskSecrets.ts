import { listSecretForms } from './secretForms.ts'
import { SecretMask } from './secretMask.ts'

/** A part of a secret of this length tells too much of it. What a text has in common with it by chance is shorter. */
const TELLING_LENGTH = 12

/**
 * Puts a marker in place of known secrets, for a text that somebody else has written: it may hold only a part of one, or
 * spell it as in an address, in JSON or in base64.
 */
export function maskSecrets(text: string, secrets: readonly string[], marker: string): string {
  return secrets.reduce((masked, secret) => maskSecret(masked, secret, marker), text)
}

function maskSecret(text: string, secret: string, marker: string): string {
  const length = Math.min(TELLING_LENGTH, secret.length)
  const parts = new Set(
    [...listSecretForms(secret), secret.replaceAll('/', '\\/')].flatMap((spelling) => listParts(spelling, length)),
  )
  let masked = ''
  let end = 0
  for (let at = 0; at + length <= text.length; at++) {
    if (!parts.has(text.slice(at, at + length))) continue
    // Parts that overlap are one.
    if (masked === '' || at > end) masked += text.slice(end, at) + marker
    end = at + length
  }
  return masked + text.slice(end)
}

function listParts(text: string, length: number): string[] {
  return Array.from({ length: text.length - length + 1 }, (_, at) => text.slice(at, at + length))
}

/** Shorter ones would take half of an ordinary text with them. */
const SHORTEST_SECRET = 4

/** Masks secrets only where they stand as a whole. That is fast enough for the output of programs. */
export function maskWholeSecrets(text: string, secrets: readonly string[], marker: string): string {
  return createWholeSecretsMask(secrets, marker)(text)
}

/** `maskWholeSecrets` for many texts: listing the forms of all secrets takes longer than searching a short text. */
export function createWholeSecretsMask(secrets: readonly string[], marker: string): (text: string) => string {
  const mask = new SecretMask(
    secrets.filter((secret) => secret.length >= SHORTEST_SECRET),
    marker,
  )
  return (text) => mask.append(text) + mask.end()
}
