import type { Nodes, Root, RootContent } from 'mdast'
import type { Processor } from 'unified'

/** One tag at the very start of a piece of markup, with the rest of its line when nothing else stands there. */
const ETIQUETA_DETALLE_RE = /^<\/?detalle(?:\s[^>]*)?>(?:[ \t]*(?:\r?\n|$))?/i

/** Takes the `detalle` tags out of a parsed text, and reads what stands between them as markdown. */
export function omitirEtiquetasDetalle(this: Processor): (tree: Root) => void {
  const clean = (node: Nodes): void => {
    if ('children' in node) Object.assign(node, { children: node.children.flatMap(replace) })
  }
  const replace = (node: RootContent): RootContent[] => {
    const rest = node.type === 'html' ? node.value.replace(ETIQUETA_DETALLE_RE, '') : undefined
    if (rest === undefined || (node.type === 'html' && rest === node.value)) {
      clean(node)
      return [node]
    }
    // oxlint-disable-next-line oxc/no-this-in-exported-function -- a plugin is bound to the parser that it extends
    return rest.trim() === '' ? [] : (this.parse(rest) as Root).children.flatMap(replace)
  }
  return clean
}
