/** Whether the texts hold each word that a person looks for. */
export function matchesSearch(search: string, ...texts: readonly (string | undefined)[]): boolean {
  const text = simplifyText(texts.join(' '))
  return simplifyText(search)
    .split(/\s+/)
    .every((word) => text.includes(word))
}

/** Accents and capitals do not matter to who searches. */
export function simplifyText(text: string): string {
  return text.normalize('NFD').replaceAll(/\p{M}/gu, '').toLowerCase()
}
