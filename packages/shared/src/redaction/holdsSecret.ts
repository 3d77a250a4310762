import { listSecretForms } from './secretForms.ts'

/** An address inside the query of another one is encoded twice. */
const MOST_ENCODINGS = 3

/** Whether a secret stands in what a program sends, also where it was encoded once more. */
export function holdsSecret(sent: Buffer, secret: string): boolean {
  // A character for each byte: files are sent as well, and searching them as text takes ten times as long.
  const forms = [...listSecretForms(secret), secret.replaceAll(' ', '+')].map((form) => toLine(Buffer.from(form)))
  let text = toLine(sent)
  for (let encodings = 0; encodings < MOST_ENCODINGS; encodings++) {
    if (forms.some((form) => text.includes(form))) return true
    const decoded = text.replaceAll(/%([\da-f]{2})/gi, (_, code: string) =>
      String.fromCharCode(Number.parseInt(code, 16)),
    )
    if (decoded === text) return false
    text = decoded
  }
  return false
}

function toLine(bytes: Buffer): string {
  return bytes.toString('latin1').replaceAll(/[\r\n]+/g, '')
}
