/** Reads an address as people type it. */
export function readTypedAddress(text: string): string {
  const typed = text.trim()
  if (/^(\/|[a-z]:\\)/i.test(typed)) return toFileAddress(typed)
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed)) return typed
  // Servers of this machine, and others without a name, rarely have a certificate.
  const isPlain = /^(localhost|\d+(\.\d+){3}|\[[\da-f:]+\]|[^/:]+\.localhost)([:/?#]|$)/i.test(typed)
  return `${isPlain ? 'http' : 'https'}://${typed}`
}

function toFileAddress(path: string): string {
  const parts = path.replaceAll('\\', '/').replace(/^\//, '').split('/')
  return `file:///${parts.map((part, index) => (index === 0 && part.endsWith(':') ? part : encodeURIComponent(part))).join('/')}`
}
