import type { ToolIndexDescriptor } from '../tools/index.ts'

/** Shorter words stand inside of too many others. */
const SHORTEST_STEM = 3

/** How well tools fit a search in lower case: 0 is best, nothing means not at all. */
export function scoreToolDiscovery(entry: ToolIndexDescriptor, query: string): 0 | 1 | 2 | 3 | 4 | undefined {
  const { id, headlessToolNames, aliases = [], keywords = [], category, description } = entry
  const [family = '', ...names] = [id, ...headlessToolNames, ...aliases].map((name) => name.toLowerCase())
  if (query === '' || family === query || names.includes(query)) return 0
  if (family.startsWith(query)) return 1
  if (family.includes(query)) return 2
  if (names.some((name) => name.startsWith(query))) return 1
  if (names.some((name) => name.includes(query))) return 2
  // The name of a tool, and not of one of these.
  if (query.includes('_') && !query.includes(' ')) return undefined

  const words = query.split(' ').filter((word) => word !== '')
  const terms = [category, ...keywords].map((term) => term.toLowerCase())
  const isNamed = (word: string) =>
    terms.some((term) => term.includes(word) || word.includes(term)) ||
    [family, ...names].some((name) => fits(word, name))
  if (words.every(isNamed)) return 3
  const text = description.toLowerCase()
  return words.every((word) => isNamed(word) || fits(word, text)) ? 4 : undefined
}

/** Whether a text has the word, or its stem: people look for "issues" where a tool says "issue". */
function fits(word: string, text: string): boolean {
  if (text.includes(word)) return true
  return text.split(/[^\p{L}\p{N}]+/u).some((term) => term.length >= SHORTEST_STEM && word.startsWith(term))
}
