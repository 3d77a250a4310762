const entities: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

export function escapeXml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll(/[\t\n\r]/g, (sign) => `&#${sign.charCodeAt(0)};`)
}

export function unescapeXml(text: string): string {
  return text.replaceAll(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (found, hex, decimal, name) => {
    if (name) return entities[name] ?? found
    return String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal))
  })
}

/** The value of an attribute in a tag. */
export function readAttribute(tag: string, name: string): string | undefined {
  const [, , value] = new RegExp(String.raw`\s${name}\s*=\s*(["'])(.*?)\1`, 's').exec(tag) ?? []
  return value === undefined ? undefined : unescapeXml(value)
}

/** Sets an attribute in a tag, or takes it away. */
export function setAttribute(tag: string, name: string, value: string | undefined): string {
  const without = tag.replace(new RegExp(String.raw`\s${name}\s*=\s*(["']).*?\1`, 's'), '')
  return value === undefined
    ? without
    : without.replace(/\s*\/?>$/, (end) => ` ${name}="${escapeXml(value)}"${end.trim()}`)
}
