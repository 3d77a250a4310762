/**
 * Answers a function that takes what is wanted now, by its key: `start` begins to follow what is new there, and what it answers
 * ends that once it is no longer wanted. All else goes on.
 */
export function followEach<Item>(
  start: (key: string, item: Item) => () => void,
): (wanted: ReadonlyMap<string, Item>) => void {
  const stops = new Map<string, () => void>()
  return (wanted) => {
    for (const [key, stop] of stops) {
      if (wanted.has(key)) continue
      stops.delete(key)
      stop()
    }
    for (const [key, item] of wanted) if (!stops.has(key)) stops.set(key, start(key, item))
  }
}
