import type { Text } from '@codemirror/state'

/** How the lines of a text end. "mixed" keeps each as it is. */
export type LineBreaks = '\n' | '\r\n' | 'mixed'

export function findLineBreaks(text: string): LineBreaks {
  const pairs = text.split('\r\n').length - 1
  const feeds = text.split('\n').length - 1
  const returns = text.split('\r').length - 1
  if (returns === 0) return '\n'
  return pairs === feeds && pairs === returns ? '\r\n' : 'mixed'
}

/** What is to be written, so that only the lines that were changed are others. */
export function joinLines(text: Text, breaks: LineBreaks): string {
  return text.sliceString(0, text.length, breaks === 'mixed' ? '\n' : breaks)
}

/** What a step of indentation is in a text, judged by its first indented line. */
export function findIndent(text: string): string {
  const [, indent = '  '] = /^(\t| {2,8})\S/m.exec(text.slice(0, 20_000)) ?? []
  return indent
}
