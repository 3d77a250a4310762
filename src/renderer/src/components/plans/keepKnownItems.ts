/** Answers the new items, each as the object that was known before where nothing in it has changed: its row is then not drawn again. */
export function keepKnownItems<Item extends { id: string }>(
  known: readonly Item[],
  items: readonly Item[],
): readonly Item[] {
  const byId = new Map(known.map((item) => [item.id, item]))
  const kept = items.map((item) => {
    const before = byId.get(item.id)
    return before && isEqual(before, item) ? before : item
  })
  return kept.length === known.length && kept.every((item, index) => item === known[index]) ? known : kept
}

/** Of what came as JSON. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  const [entries, others] = [Object.entries(a), b as Record<string, unknown>]
  return (
    Array.isArray(a) === Array.isArray(b) &&
    entries.length === Object.keys(b).length &&
    entries.every(([key, value]) => Object.hasOwn(others, key) && isEqual(value, others[key]))
  )
}
