import { ARTIFACT_HTML_CSP } from '../../shared/documents/artifactHtml.ts'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'

interface LayoutParts {
  title: string
  /** HTML with the slots "{{titulo}}" and "{{contenido}}". */
  template: string
  /** HTML. */
  content: string
  /** CSS. */
  styles: string
  /** Files that the others name as "assets/<name>". */
  assets?: ReadonlyMap<string, Uint8Array>
}

/** Makes one page that loads nothing: its styles stand in it, and so do its pictures and fonts. */
export function composeLayoutHtml({ title, template, content, styles, assets = new Map() }: LayoutParts): string {
  const showsTitle = /<h1(?:\s[^<>]*)?>\s*\{\{titulo\}\}\s*<\/h1\s*>/i.test(template)
  const slots = { titulo: escapeHtml(title), contenido: showsTitle ? withoutOwnTitle(content, title) : content }
  // All at once, so that neither slot is looked for in what the other one got.
  const filled = template.replaceAll(/\{\{(titulo|contenido)\}\}/g, (_, slot: keyof typeof slots) => slots[slot])
  const block = `<style>${styles.replaceAll(/<\/style/gi, String.raw`<\/style`)}</style>`
  return insertPolicy(embedAssets(insertStyles(filled, block), assets), block)
}

/** Removes the title with which many begin a text, as it would stand there twice. */
function withoutOwnTitle(content: string, title: string): string {
  const [heading = '', text = ''] = /^\s*<h1(?:\s[^<>]*)?>([^]*?)<\/h1\s*>/i.exec(content) ?? []
  const words = text.replaceAll(/<[^<>]*>/g, '')
  return [title, escapeHtml(title)].some((own) => isSameTitle(words, own)) ? content.slice(heading.length) : content
}

export function isSameTitle(one: string, other: string): boolean {
  const [first, second] = [one, other].map((text) => text.trim().replaceAll(/\s+/g, ' ').toLocaleLowerCase())
  return first === second
}

/** Escapes a text for an element or an attribute. */
export function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&#39;')
}

function insertStyles(html: string, block: string): string {
  const headEnd = findTag(html, /<\/head\s*>/i)
  if (headEnd) return insert(html, headEnd.start, block)
  const head = `<head>${block}</head>`
  const body = findTag(html, /<body(?=[\s>])/i)
  if (body) return insert(html, body.start, head)
  const [doctype = ''] = /^\s*<!doctype[^>]*>/i.exec(html) ?? []
  return insert(html, doctype.length, head)
}

/** The policy comes before all that it is to hold for. */
function insertPolicy(html: string, block: string): string {
  const policy = `<meta http-equiv="Content-Security-Policy" content="${ARTIFACT_HTML_CSP}">`
  const head = findTag(html, /<head(?:\s[^<>]*)?>/i)
  // A document may close its head without having opened it.
  return insert(html, head?.end ?? Math.max(0, html.indexOf(block.slice(0, '<style>'.length))), policy)
}

function embedAssets(html: string, assets: ReadonlyMap<string, Uint8Array>): string {
  // Made once for each, since a large picture can stand in a thousand places.
  const addresses = new Map(
    Array.from(pickAssets(html, assets), ([name, bytes]) => {
      return [name, `data:${documentMimeFor(name)};base64,${Buffer.from(bytes).toString('base64')}`]
    }),
  )
  return html.replace(referenceTo(assets), (_, name: string) => addresses.get(name)!)
}

/** Picks the assets that a text names. */
export function pickAssets(text: string, assets: ReadonlyMap<string, Uint8Array>): Map<string, Uint8Array> {
  const named = new Set([...text.matchAll(referenceTo(assets))].map(([, name]) => name!))
  return new Map([...assets].filter(([name]) => named.has(name)))
}

function referenceTo(assets: ReadonlyMap<string, Uint8Array>): RegExp {
  // "photo.png" is also the beginning of "photo.png.bak".
  const names = [...assets.keys()].toSorted((a, b) => b.length - a.length)
  const anyName = names.map((name) => name.replaceAll(/\W/g, String.raw`\$&`)).join('|')
  return names.length === 0
    ? /(?!)/g
    : new RegExp(String.raw`(?<![\w/.-])(?:\./)?assets/(${anyName})(?![\w-]|\.\w)`, 'g')
}

/** Finds the first tag that stands in no comment. */
function findTag(html: string, tag: RegExp): { start: number; end: number } | undefined {
  // One that nobody ends goes on to the end of the page, or it would be looked for again from each beginning.
  const withoutComments = html.replaceAll(/<!--[^]*?(?:-->|$)/g, (comment) => ' '.repeat(comment.length))
  const found = tag.exec(withoutComments)
  return found ? { start: found.index, end: found.index + found[0].length } : undefined
}

function insert(html: string, at: number, text: string): string {
  return html.slice(0, at) + text + html.slice(at)
}
