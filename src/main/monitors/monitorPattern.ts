import { setImmediate } from 'node:timers/promises'
import { withinTime } from '@loomdesk/engine-core/search'
import { formatError } from '@loomdesk/engine-shared'

const MAX_PATTERN_CHARS = 1_000

/** The time limit for matching one piece of a text, which blocks the process. */
const MATCHING_MS = 50
const PIECE_CHARS = 64 * 1024

/** What is told of a line that has no end. */
const LONGEST_LINE = 500

export function compilePattern(text: string): RegExp {
  const pattern = text.trim()
  if (pattern === '' || pattern.length > MAX_PATTERN_CHARS) {
    throw new Error(`Monitor pattern must contain 1-${MAX_PATTERN_CHARS} characters`)
  }
  try {
    return new RegExp(pattern, 'gm')
  } catch (error) {
    throw new Error(`Invalid monitor pattern: ${formatError(error)}`, { cause: error })
  }
}

/** The lines that match: how many, and the first of them word for word. */
export interface Matches {
  count: number
  lines: string[]
}

/** Fails when the pattern takes too long. */
export async function findMatches(pattern: string, text: string, maxLines: number): Promise<Matches> {
  const expression = compilePattern(pattern)
  const matches: Matches = { count: 0, lines: [] }
  for (let begin = 0, end = 0; begin < text.length; begin = end) {
    if (begin > 0) await setImmediate()
    const next = text.slice(begin, begin + PIECE_CHARS)
    const isLast = begin + next.length === text.length
    end = begin + ((!isLast && next.lastIndexOf('\n') + 1) || next.length)
    const piece = text.slice(begin, end)
    const places = withinTime(() => Array.from(piece.matchAll(expression), ({ index }) => index), MATCHING_MS)
    const lineStarts = new Map(places.map((place) => [place && piece.lastIndexOf('\n', place - 1) + 1, place]))
    matches.count += lineStarts.size
    const first = [...lineStarts].slice(0, maxLines - matches.lines.length)
    matches.lines.push(...first.map(([start, place]) => readLine(piece, start, place)))
  }
  return matches
}

/** The line with the match, or a part of a very long one. */
function readLine(text: string, start: number, place: number): string {
  const end = text.indexOf('\n', place)
  const line = text.slice(start, end === -1 ? undefined : end)
  const from = Math.max(0, Math.min(place - start, line.length - LONGEST_LINE))
  return line.slice(from, from + LONGEST_LINE)
}
