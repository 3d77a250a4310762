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

/** Tells a token from a word, as in "Basic authentication". */
function looksGenerated(token: string): boolean {
  return token.length >= 8 && /[\d=]|[a-z][A-Z]/.test(token)
}
