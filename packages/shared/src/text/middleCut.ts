/** Writes what stands in place of the removed characters. */
export type MarkerMaker = (removedChars: number) => string

export const TRUNCATE_MARKER_DEFAULT: MarkerMaker = (count) => `\n[... ${count} characters left out ...]\n`

export function utf8ByteLength(text: string): number {
  return Buffer.byteLength(text)
}

/**
 * Takes out the middle of a text that has more than `maxChars` characters. The marker counts, so only one that is longer
 * by itself can exceed the limit: then it is all that is left.
 */
export function truncateMiddleByChars(text: string, maxChars: number, makeMarker: MarkerMaker): string {
  if (text.length <= maxChars) return text
  const keepAround = (marker: string) => endsOf(text, Math.max(0, Math.floor((maxChars - marker.length) / 2)))

  // The number in the marker depends on the room that the marker itself takes.
  const estimate = keepAround(makeMarker(text.length - maxChars))
  const marker = makeMarker(text.length - estimate.head.length - estimate.tail.length)
  const { head, tail } = keepAround(marker)
  return head + marker + tail
}

/** The longest such cut that has at most `maxBytes` bytes as UTF-8, or the marker alone. */
export function truncateMiddleToBytes(text: string, maxBytes: number, makeMarker: MarkerMaker): string {
  if (utf8ByteLength(text) <= maxBytes) return text
  let best = truncateMiddleByChars(text, 0, makeMarker)
  let low = 0
  let high = text.length
  while (low <= high) {
    const maxChars = Math.floor((low + high) / 2)
    const cut = truncateMiddleByChars(text, maxChars, makeMarker)
    if (utf8ByteLength(cut) <= maxBytes) {
      best = cut
      low = maxChars + 1
    } else {
      high = maxChars - 1
    }
  }
  return best
}

/** As many characters from either end, less the half of a surrogate pair: some model APIs refuse it. */
function endsOf(text: string, length: number): { head: string; tail: string } {
  const headEnd = isInsidePair(text, length) ? length - 1 : length
  const tailStart = text.length - length
  return { head: text.slice(0, headEnd), tail: text.slice(isInsidePair(text, tailStart) ? tailStart + 1 : tailStart) }
}

function isInsidePair(text: string, index: number): boolean {
  return /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(Math.max(0, index - 1), index + 1))
}
