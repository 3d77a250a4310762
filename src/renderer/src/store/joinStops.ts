/** Joins subscriptions into one: the answer ends them all. */
export function joinStops(stops: readonly ((() => void) | undefined)[]): () => void {
  return () => {
    for (const stop of stops) stop?.()
  }
}
