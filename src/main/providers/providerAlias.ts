import { refuse } from './refuse.ts'

const MAX_ALIAS_LENGTH = 8

/** Makes a short tag from a name: the first Claude gets "clau1", the second "clau2". */
export function suggestProviderAlias(name: string, taken: readonly string[]): string {
  const others = new Set(taken.map(normalize))
  const stem =
    name
      .toLowerCase()
      .replaceAll(/[^a-z\d]/g, '')
      .slice(0, 4) || 'ai'
  for (let counter = 1; ; counter++) {
    const suffix = String(counter)
    const alias = stem.slice(0, Math.max(1, MAX_ALIAS_LENGTH - suffix.length)) + suffix
    if (!others.has(alias)) return alias
  }
}

/** Checks the alias that a person asks for, against those of the other providers. */
export function checkAlias(requested: string, others: readonly string[]): string {
  const problem = validateProviderAlias(requested, others)
  if (problem === 'duplicate') {
    throw refuse('alias-taken', `Alias "${requested}" is already used by another provider`, { alias: requested })
  }
  if (problem) throw refuse('alias-malformed', `Invalid alias "${requested}" (${problem})`)
  return normalize(requested)
}

function validateProviderAlias(alias: string, takenByOthers: readonly string[]) {
  const text = normalize(alias)
  if (text.length > MAX_ALIAS_LENGTH) return 'too-long'
  if (/[^a-z\d]/.test(text)) return 'invalid-chars'
  return takenByOthers.map(normalize).includes(text) ? 'duplicate' : undefined
}

function normalize(alias: string): string {
  return alias.trim().toLowerCase()
}
