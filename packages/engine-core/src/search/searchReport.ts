export interface SearchMatch {
  /** Relative to the searched folder, with "/". */
  path: string
  /** Counted from 1. */
  line: number
  text: string
}

const MAX_LINE_CHARS = 500
const CHARS_BEFORE_MATCH = 100

/** Lists the matching lines below the name of their file, numbered as the file reader does it. */
export function formatMatches(query: string, matches: readonly SearchMatch[], hasMore: boolean): string {
  if (matches.length === 0) return `No matches found for pattern: ${query}`
  const files = [...Map.groupBy(matches, ({ path }) => path)].toSorted(([a], [b]) => a.localeCompare(b))
  const sections = files.map(([path, lines]) =>
    [path, ...lines.map(({ line, text }) => `${line} | ${text}`)].join('\n'),
  )
  const count = `${matches.length} ${matches.length === 1 ? 'match' : 'matches'}`
  const summary = hasMore
    ? `Showing ${count} for pattern: ${query}\nThere are more. Narrow the pattern to view them.`
    : `Found ${count} for pattern: ${query}`
  return [summary, ...sections].join('\n\n')
}

/** The part of a line that shows the match. A line of a bundled program can be longer than all the rest together. */
export function excerptLine(line: string, matchStart: number): string {
  const text = line.replace(/\r$/, '')
  if (text.length <= MAX_LINE_CHARS) return text
  const start = Math.max(0, Math.min(matchStart - CHARS_BEFORE_MATCH, text.length - MAX_LINE_CHARS))
  const end = start + MAX_LINE_CHARS
  return `${start > 0 ? '…' : ''}${text.slice(start, end).toWellFormed()}${end < text.length ? '…' : ''}`
}
