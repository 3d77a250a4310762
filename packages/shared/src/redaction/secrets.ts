/** Names under which secrets are kept. Counts of tokens, such as `maxTokens` and `tokenCount`, are none. */
export const SECRET_KEY =
  /api[_-]?key|(?:access|private|signing|encryption)[_-]?key|authori[sz]ation|bearer|cookie|credential|passphrase|passwd|password|secret|(?:access|refresh|auth|api|bearer)[_-]?tokens|token(?!s|i[sz]|[_-]?(?:budget|count|estimate|limit|total|usage))/i

/** The user name, and with it the password or token, inside the address of a URL. */
const URL_CREDENTIALS = /(?<=[a-z\d]:\/\/)[^\s/?#"<>\\]+(?=@)/gi

/** What follows the name of a scheme, as in an "Authorization" header. */
const BEARER_TOKEN = /\b(bearer|basic|negotiate|token)(\s+)([\w.~+/-]+=*)/gi

/** Puts a marker in place of the credentials that URLs and headers carry inside a text. */
export function maskCredentials(text: string, marker: string): string {
  return text
    .replaceAll(URL_CREDENTIALS, marker)
    .replaceAll(BEARER_TOKEN, (found: string, scheme: string, gap: string, token: string) =>
      scheme.toLowerCase() === 'bearer' || looksGenerated(token) ? scheme + gap + marker : found,
    )
}

/** "Authorization: Digest a=1, b=2": the word names the scheme, the credentials follow, perhaps as a list. */
const SCHEME_CREDENTIALS = /(authorization\s*[:=]\s*[a-z][\w-]*\s+)[^&\s]+(?:(?<=,)\s+[\w-]+=[^&\s]+)*/gi

/** Makes a function that masks credentials, and the values of all that is named like a secret. `names` is a pattern. */
export function createSecretMask(names: string, marker: string): (text: string) => string {
  // Name and value, each with or without quotes, also as they stand in JSON inside JSON.
  const assignment = new RegExp(
    String.raw`((?:${names})(?:\\*["'])?)\s*[:=]\s*` +
      String.raw`(?:\\+"(?:(?!\\+")[^\n])*(?:\\+")?|"(?:[^"\\\n]|\\.)*"?|'(?:[^'\\\n]|\\.)*'?|[^&\s]+)`,
    'gi',
  )
  return (text) =>
    maskCredentials(text.replaceAll(SCHEME_CREDENTIALS, `$1${marker}`), marker).replaceAll(assignment, `$1=${marker}`)
}

/** Tells a token from a word, as in "Basic authentication". */
function looksGenerated(token: string): boolean {
  return token.length >= 8 && /[\d=]|[a-z][A-Z]/.test(token)
}
