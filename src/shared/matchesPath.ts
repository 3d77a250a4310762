/**
 * Whether somebody who writes the query can mean the path: each piece between the query's slashes is part of a name in it,
 * in the same order. Capitals make no difference.
 */
export function matchesPath(path: string, query: string): boolean {
  let names = path.toLowerCase().split('/')
  return query
    .toLowerCase()
    .split('/')
    .every((piece) => {
      const index = names.findIndex((name) => name.includes(piece))
      names = names.slice(index + 1)
      return index !== -1
    })
}
