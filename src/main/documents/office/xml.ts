const entities: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

export function escapeXml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll(/[\t\n\r]/g, (sign) => `&#${sign.charCodeAt(0)};`)
}

/** What looks like an escape would be read as the sign that it stands for, and some signs cannot stand in XML at all. */
export function escapeCellText(text: string): string {
  const escaped = text
    .replaceAll(/_x[\da-f]{4}_/gi, (found) => `_x005F${found}`)
    // oxlint-disable-next-line no-control-regex -- control characters are what it looks for
    .replaceAll(/[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/g, (sign) => {
      return `_x${sign.charCodeAt(0).toString(16).padStart(4, '0')}_`
    })
  return escapeXml(escaped)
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
