/**
 * Whether somebody who writes the query can mean the path. Blanks separate what has to occur in any place; each piece between
 * slashes is part of a name, in the same order. Capitals make no difference.
 */
export function matchesPath(path: string, query: string): boolean {
  const names = path.toLowerCase().split('/')
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((words) => hasInOrder(names, words.split('/')))
}

function hasInOrder(names: readonly string[], pieces: readonly string[]): boolean {
  let rest = names
  return pieces.every((piece) => {
    const index = rest.findIndex((name) => name.includes(piece))
    rest = rest.slice(index + 1)
    return index !== -1
  })
}
