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

/** Whether two lines are the same but for one character in ten. */
export function isNearMatch(a: string, b: string): boolean {
  const longer = Math.max(a.length, b.length)
  const limit = Math.floor(longer / 10)
  return longer <= MAX_COMPARED_LENGTH && longer - Math.min(a.length, b.length) <= limit && isWithin(a, b, limit)
}

/**
 * Whether so many insertions, removals and replacements of characters turn one text into the other. Of the whole table of
 * distances, only the cells beside its diagonal can be that small, and once none of a row is, none below it will be.
 */
function isWithin(a: string, b: string, limit: number): boolean {
  let previous = Array.from({ length: b.length + 1 }, (_, column) => column)
  let current = [...previous]
  for (let row = 1; row <= a.length; row++) {
    const first = Math.max(1, row - limit)
    const last = Math.min(b.length, row + limit)
    current[first - 1] = first === 1 ? row : Infinity
    let least = current[first - 1]!
    for (let column = first; column <= last; column++) {
      const replaced = previous[column - 1]! + (a[row - 1] === b[column - 1] ? 0 : 1)
      const distance = Math.min(replaced, previous[column]! + 1, current[column - 1]! + 1)
      current[column] = distance
      least = Math.min(least, distance)
    }
    if (least > limit) return false
    // The next row reads one cell further.
    if (last < b.length) current[last + 1] = Infinity
    ;[previous, current] = [current, previous]
  }
  return previous[b.length]! <= limit
}
