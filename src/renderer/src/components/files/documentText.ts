import { Text } from '@codemirror/state'

/** How the lines of a file end. "mixed" keeps each as it is. */
export type LineBreaks = '\n' | '\r\n' | 'mixed'

export function findLineBreaks(content: string): LineBreaks {
  if (!content.includes('\r')) return '\n'
  return /\r(?!\n)|(?<!\r)\n/.test(content) ? 'mixed' : '\r\n'
}

export function splitLines(content: string, breaks: LineBreaks): Text {
  return Text.of(content.split(breaks === 'mixed' ? '\n' : breaks))
}

/** What is to be written, so that only the lines that were changed are others. */
export function joinLines(text: Text, breaks: LineBreaks): string {
  return text.sliceString(0, text.length, breaks === 'mixed' ? '\n' : breaks)
}

/** What a step of indentation is in a text, judged by its first indented line. */
export function findIndent(text: Text): string {
  const beginning = text.sliceString(0, 20_000)
  return /^(\t| {2,8})\S/m.exec(beginning)?.[1] ?? '  '
}
