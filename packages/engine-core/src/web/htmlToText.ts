import { compile, type DomNode, type FormatCallback, type SelectorDefinition } from 'html-to-text'

/** The text of a page as people read it: code keeps its lines, a paragraph is one line, and links say where they lead. */
export function htmlToText(html: string, address: string): string {
  return convert(html, { address })
}

function select(names: string, look: Omit<SelectorDefinition, 'selector'>): SelectorDefinition[] {
  return names.split(', ').map((selector) => ({ selector, ...look }))
}

const formatLink: FormatCallback = (link, walk, builder) => {
  walk(link.children, builder)
  const { address } = (builder as typeof builder & { metadata: PageMetadata }).metadata
  const target = isInCode(link) ? undefined : shortenLink(link.attribs.href, address)
  if (target) builder.addInline(` [${target}]`, { noWordTransform: true })
}

interface PageMetadata {
  address: string
}

// The library's types leave out what formatters are told of a page.
const convert = compile({
  wordwrap: false,
  baseElements: { selectors: [] },
  // Pages nested more deeply are made to overflow the stack.
  limits: { maxDepth: 500 },
  formatters: { link: formatLink },
  selectors: [
    ...select('title, section, figure, figcaption, details, summary, fieldset, dl, dt, dd, caption, tr', {
      format: 'block',
      options: { leadingLineBreaks: 1, trailingLineBreaks: 1 },
    }),
    ...select('img, svg, template, button, select', { format: 'skip' }),
    ...select('h1, h2, h3, h4, h5, h6', { options: { uppercase: false } }),
    ...select('td + td, td + th, th + td, th + th', { format: 'inlineSurround', options: { prefix: ' | ' } }),
    ...select('td > p, th > p', { format: 'inline' }),
    ...select('td > p + p', { format: 'inlineSurround', options: { prefix: ' ' } }),
    { selector: 'a', format: 'link' },
  ],
}) as (html: string, metadata: PageMetadata) => string

/** Code in a documentation links to every type that it names. */
function isInCode({ parent }: DomNode): boolean {
  return !!parent && (parent.name === 'code' || parent.name === 'pre' || isInCode(parent))
}

/** Pages have hundreds of links, so those that stay on the site are told by their path. */
function shortenLink(href: string | undefined, address: string): string | undefined {
  const target = href && !href.startsWith('#') ? URL.parse(href, address) : null
  if (!target || !/^https?:$/.test(target.protocol)) return undefined
  return target.origin === new URL(address).origin ? target.pathname + target.search : target.href
}
