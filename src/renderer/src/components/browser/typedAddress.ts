/** Reads an address as people type it. Servers of this machine rarely have a certificate. */
export function readTypedAddress(text: string): string {
  const typed = text.trim()
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed)) return typed
  const isLocal = /^(localhost|127(\.\d+){3}|\[::1\]|[^/:]+\.localhost)([:/?#]|$)/i.test(typed)
  return `${isLocal ? 'http' : 'https'}://${typed}`
}
