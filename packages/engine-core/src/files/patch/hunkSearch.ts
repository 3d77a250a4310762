/** A line that a hunk expects in the file. */
export interface ExpectedLine {
  text: string
  /** The hunk takes it away. Such a line must be there as written; those around it may differ a little. */
  isRemoved: boolean
}

export interface HunkPlace {
  index: number
  /** 0 when every line is exactly the same. */
  fuzz: number
}

const NEAR_MATCH = 0.9
/** Longer lines are only compared whole: the distance of two texts takes as many steps as their lengths multiplied. */
const MAX_COMPARED_LENGTH = 500

/** Finds the first place from `start` on where a hunk fits, or the only place where it nearly does. */
export function findHunk(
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

  // Removed lines first: one that differs rules a place out at once.
  wanted.sort((a, b) => Number(b.isRemoved) - Number(a.isRemoved))
  const near = places.filter((place) =>
    wanted.every(({ text, isRemoved, offset }) => {
      const line = simpleLines[place + offset] ?? ''
      return line === text || (!isRemoved && isNearMatch(line, text))
    }),
  )
  return near.length === 1 && near[0] !== undefined ? { index: near[0], fuzz: 100 } : undefined
}

/** Where a line is appended: before the empty line that a final line feed leaves. */
export function endOfText(lines: readonly string[]): number {
  return lines.at(-1) === '' ? lines.length - 1 : lines.length
}

function simplify(line: string): string {
  return canonicalize(line).trimEnd()
}

const plainCharacters: [RegExp, string][] = [
  [/[\u2010-\u2014\u2212]/g, '-'],
  [/[\u201C-\u201E\u00AB\u00BB]/g, '"'],
  [/[\u2018\u2019\u201B]/g, "'"],
  [/[\u00A0\u202F]/g, ' '],
]

/** Writes characters plainly that models mix up with typographic ones. */
export function canonicalize(text: string): string {
  return plainCharacters
    .reduce((plain, [characters, replacement]) => plain.replaceAll(characters, replacement), text.normalize('NFC'))
    .replaceAll(/\\([`'"])/g, '$1')
}

function isNearMatch(a: string, b: string): boolean {
  const longer = Math.max(a.length, b.length)
  if (longer > MAX_COMPARED_LENGTH || Math.min(a.length, b.length) < longer * NEAR_MATCH) return false
  return calculateSimilarity(a, b) >= NEAR_MATCH
}

/** From 0 for texts without anything in common to 1 for the same text. */
export function calculateSimilarity(a: string, b: string): number {
  const longer = Math.max(a.length, b.length)
  return longer === 0 ? 1 : (longer - levenshteinDistance(a, b)) / longer
}

/** How many characters have to be inserted, removed or replaced to turn one text into the other. */
export function levenshteinDistance(a: string, b: string): number {
  let previous = Array.from({ length: b.length + 1 }, (_, column) => column)
  for (let row = 1; row <= a.length; row++) {
    const current = [row]
    for (let column = 1; column <= b.length; column++) {
      const replaced = previous[column - 1]! + (a[row - 1] === b[column - 1] ? 0 : 1)
      current.push(Math.min(replaced, previous[column]! + 1, current[column - 1]! + 1))
    }
    previous = current
  }
  return previous[b.length]!
}
