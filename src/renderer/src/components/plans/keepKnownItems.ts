import { isEqual } from '../../store/index.ts'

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
