import type { Hunk } from './hunk.ts'
import { canonicalize, isNearMatch } from './similarity.ts'

interface HunkPlace {
  index: number
  /** 0 when every line is exactly the same. */
  fuzz: number
}

/** Answers where a hunk belongs, or the reason why nobody can tell. */
export function placeHunk(
  lines: readonly string[],
  { oldLines, chunks, isAtEnd }: Hunk,
  headers: readonly string[],
  previousEnd: number,
): HunkPlace | string {
  const header = findHeaders(lines, headers)
  if (oldLines.length === 0) {
    const end = endOfText(lines)
    if (isAtEnd || end === 0) return { index: end, fuzz: 0 }
    if (header === undefined || header === -1) return 'it has no context lines that tell where it belongs'
    return { index: header + 1, fuzz: 0 }
  }
  const removed = new Set(chunks.flatMap(({ origIndex, delLines }) => delLines.map((_, offset) => origIndex + offset)))
  const expected: ExpectedLine[] = oldLines.map((text, index) => ({ text, isRemoved: removed.has(index) }))
  const start = Math.max(0, header ?? 0)
  const next = findHunk(lines, expected, Math.max(start, previousEnd), isAtEnd)
  // A hunk that is out of order is found too. Applying it then says what is wrong.
  const place = next ?? (previousEnd > start ? findHunk(lines, expected, start, isAtEnd) : undefined)
  if (!place) return 'its lines were not found'
  if (header === undefined && findHunk(lines, expected, place.index + 1, isAtEnd)) {
    return 'its "@@" line was not found, and its other lines stand in several places'
  }
  return place
}

/**
 * Finds the lines that the "@@" lines before a hunk name, such as a class and then its method. Answers the last one, -1
 * when they name none, and nothing when one of them is missing.
 */
function findHeaders(lines: readonly string[], headers: readonly string[]): number | undefined {
  let found = -1
  for (const header of headers) {
    // Other tools write line numbers there, and models guess them.
    const text = canonicalize(
      header.replace(/^@@(\s*-\d+(,\d+)?\s+\+\d+(,\d+)?\s+@@.*)?/, '').replace(/@@$/, ''),
    ).trim()
    if (text === '') continue
    const rest = lines.slice(found + 1).map((line) => canonicalize(line).trim())
    const same = rest.indexOf(text)
    const offset = same === -1 ? rest.findIndex((line) => line.includes(text)) : same
    if (offset === -1) return undefined
    found += offset + 1
  }
  return found
}

/** A line that a hunk expects in the file. */
interface ExpectedLine {
  text: string
  /** The hunk takes it away. Such a line must be there as written; those around it may differ a little. */
  isRemoved: boolean
}

/** Finds the first place from `start` on where a hunk fits, or the only place where it nearly does. */
function findHunk(
  lines: readonly string[],
  expected: readonly ExpectedLine[],
  start: number,
  atEnd = false,
): HunkPlace | undefined {
  const places: number[] = []
  const first = atEnd ? Math.max(start, endOfText(lines) - expected.length) : start
  for (let index = first; index + expected.length <= lines.length; index++) places.push(index)

  const exact = places.find((place) => expected.every(({ text }, offset) => lines[place + offset] === text))
  if (exact !== undefined) return { index: exact, fuzz: 0 }

  const simpleLines = lines.map(simplify)
  const wanted = expected.map(({ text, isRemoved }, offset) => ({ text: simplify(text), isRemoved, offset }))
  const plain = places.find((place) => wanted.every(({ text, offset }) => simpleLines[place + offset] === text))
  if (plain !== undefined) return { index: plain, fuzz: 1 }

  const near = places.filter((place) => {
    const different = wanted.filter(({ text, offset }) => simpleLines[place + offset] !== text)
    // Comparing letter by letter is slow, so at least one line has to be there as written.
    return (
      different.length < wanted.length &&
      !different.some(({ isRemoved }) => isRemoved) &&
      different.every(({ text, offset }) => isNearMatch(simpleLines[place + offset] ?? '', text))
    )
  })
  return near.length === 1 && near[0] !== undefined ? { index: near[0], fuzz: 100 } : undefined
}

/** Where a line is appended: before the empty line that a final line feed leaves. */
function endOfText(lines: readonly string[]): number {
  return lines.at(-1) === '' ? lines.length - 1 : lines.length
}

function simplify(line: string): string {
  return canonicalize(line).trimEnd()
}
