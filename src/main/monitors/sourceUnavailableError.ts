/** A source cannot be read now, but may come back by itself: a server starts, a network fails for a while. */
export class SourceUnavailableError extends Error {
  override name = 'SourceUnavailableError'
}
