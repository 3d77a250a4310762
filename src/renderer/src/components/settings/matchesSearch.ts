/** Whether one of the texts contains what the person looks for. Case and accents make no difference. */
export function matchesSearch(search: string, ...texts: readonly (string | undefined)[]): boolean {
  const wanted = simplify(search.trim())
  return texts.some((text) => text !== undefined && simplify(text).includes(wanted))
}

function simplify(text: string): string {
  return text.normalize('NFD').replaceAll(/\p{M}/gu, '').toLowerCase()
}
