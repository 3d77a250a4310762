/** As much of a parsed text as this needs to know. */
interface MarkdownNode {
  type: string
  value?: string
  children?: MarkdownNode[]
}

/** One tag at the very start of a piece of markup, with the rest of its line when nothing else stands there. */
const DETAIL_TAG = /^<\/?detalle(?:\s[^>]*)?>(?:[ \t]*(?:\r?\n|$))?/i

/** Takes the `detalle` tags out of a parsed text, and reads what stands between them as markdown. */
export function omitDetailTags(this: { parse(text: string): MarkdownNode }): (tree: MarkdownNode) => void {
  const clean = (node: MarkdownNode): void => {
    if (node.children) node.children = node.children.flatMap(replace)
  }
  const replace = (node: MarkdownNode): MarkdownNode[] => {
    const { type, value = '' } = node
    const rest = type === 'html' ? value.replace(DETAIL_TAG, '') : value
    if (rest === value) {
      clean(node)
      return [node]
    }
    // oxlint-disable-next-line oxc/no-this-in-exported-function -- a plugin is bound to the parser that it extends
    return rest.trim() === '' ? [] : (this.parse(rest).children ?? []).flatMap(replace)
  }
  return clean
}
