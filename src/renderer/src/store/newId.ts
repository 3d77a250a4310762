/** A random id. Unlike `crypto.randomUUID` it also works on a page without encryption, as a phone may open it. */
export function newId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
