const NEAR_MATCH = 0.9
/** Longer lines are only compared whole: the distance of two texts takes as many steps as their lengths multiplied. */
const MAX_COMPARED_LENGTH = 500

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

/** Whether two lines are the same but for a few characters. */
export function isNearMatch(a: string, b: string): boolean {
  const longer = Math.max(a.length, b.length)
  if (longer > MAX_COMPARED_LENGTH || Math.min(a.length, b.length) < longer * NEAR_MATCH) return false
  return calculateSimilarity(a, b) >= NEAR_MATCH
}

/** From 0 for texts without anything in common to 1 for the same text. */
function calculateSimilarity(a: string, b: string): number {
  const longer = Math.max(a.length, b.length)
  return longer === 0 ? 1 : (longer - levenshteinDistance(a, b)) / longer
}

/** How many characters have to be inserted, removed or replaced to turn one text into the other. */
function levenshteinDistance(a: string, b: string): number {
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
