/** The first line of a Markdown text, without the marks of a heading or a list. */
export const summarize = (text: string): string =>
  text
    .trimStart()
    .replace(/^[#>*\-\s]+/, '')
    .split('\n', 1)[0]!
