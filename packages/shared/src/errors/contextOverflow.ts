/**
 * Whether a failure says that a conversation is too long for its model. Providers have no common code for that, only
 * similar sentences.
 */
export function isContextOverflow(message: string): boolean {
  return /context[ _-](?:window|length|limit|size)|(?:prompt|input) is too long|token count .*exceeds/i.test(message)
}
