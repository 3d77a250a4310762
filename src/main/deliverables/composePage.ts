/*
 * Builds the HTML of a document from its title and text blocks, as one string with its styles
 * inside. Each block passes through `writeBlock`, and texts reach the page through `escapeHtml`,
 * so markup in them shows as text.
 */
import type { TextBlock } from '../documents/index.ts'
import { escapeHtml } from '../layouts/index.ts'

/**
 * `pre-wrap` keeps the line breaks and blanks of the texts. `table-header-group` repeats the head
 * of a table on each printed page it spans.
 */
const STYLES = `@page { size: A4; margin: 18mm }
body { font: 11pt Arial, sans-serif; color: #202b33; margin: 0 }
h1, h2, h3, h4, h5, h6 { color: #245a81; break-after: avoid }
h1, h2, h3, h4, h5, h6, p, li, th, td { white-space: pre-wrap; overflow-wrap: anywhere }
p { line-height: 1.5 }
table { width: 100%; border-collapse: collapse; table-layout: fixed }
thead { display: table-header-group }
tr { break-inside: avoid }
th, td { border: 1px solid #cbd5e1; padding: 7px; text-align: left; vertical-align: top }
th { background: #e8f0f7 }
.page-break { break-before: page }`

/** Writes a page that loads nothing and runs nothing. */
export function composePage(title: string, blocks: readonly TextBlock[]): string {
  // The policy has to allow inline styles, because both the style element and the `style`
  // attributes of paragraphs depend on them.
  return `<!doctype html>
<html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
<title>${escapeHtml(title)}</title><style>${STYLES}</style></head>
<body><h1>${escapeHtml(title)}</h1>
${blocks.map(writeBlock).join('\n')}
</body></html>`
}

function writeBlock(block: TextBlock): string {
  // The title holds `h1`, so headings move down by one: level 1 becomes `h2`.
  if (block.type === 'heading') return element(`h${block.level + 1}`, block.text)
  if (block.type === 'paragraph') {
    const [weight, style] = [block.bold ? 'bold' : 'normal', block.italic ? 'italic' : 'normal']
    return `<p style="font-weight: ${weight}; font-style: ${style}">${escapeHtml(block.text)}</p>`
  }
  if (block.type === 'list') {
    const name = block.ordered ? 'ol' : 'ul'
    return `<${name}>${block.items.map((item) => element('li', item)).join('')}</${name}>`
  }
  if (block.type === 'table') {
    const rows = block.rows.map((texts) => writeRow('td', texts)).join('')
    return `<table><thead>${writeRow('th', block.headers)}</thead><tbody>${rows}</tbody></table>`
  }
  // What is left is a page break, an empty element that starts a new page through its class.
  return '<div class="page-break"></div>'
}

function writeRow(name: 'td' | 'th', texts: readonly string[]): string {
  return `<tr>${texts.map((text) => element(name, text)).join('')}</tr>`
}

/**
 * Escapes the text but not the name, which therefore has to come from the code and not from a
 * document.
 */
function element(name: string, text: string): string {
  return `<${name}>${escapeHtml(text)}</${name}>`
}
