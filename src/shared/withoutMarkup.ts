const LINK = /!?\[([^\]\n]*)\]\([^()\n]*\)/g
const EMPHASIS = /\*+|`+|~~|(?<!\w)_+|_+(?!\w)/g

/** The words of a text in Markdown, as people read them: "**Two** words" is "Two words". */
export function withoutMarkup(markdown: string): string {
  return markdown.replace(LINK, '$1').replace(EMPHASIS, '')
}
