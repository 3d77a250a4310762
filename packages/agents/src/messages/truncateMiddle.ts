/** Writes what stands in the place of so many removed characters. */
type MarkerMaker = (removedChars: number) => string

export const TRUNCATE_MARKER_DEFAULT: MarkerMaker = (removedChars) =>
  `\n[... ${removedChars} characters left out ...]\n`
export const TRUNCATE_MARKER_BUDGET: MarkerMaker = (removedChars) =>
  `\n[... ${removedChars} characters left out, since the conversation is very long ...]\n`

/** Keeps the beginning and the end of a text. What comes out is no longer than asked, unless the marker alone is. */
export function truncateMiddleByChars(text: string, maxChars: number, makeMarker: MarkerMaker): string {
  if (text.length <= maxChars) return text
  const halfBeside = (marker: string) => Math.max(0, Math.floor((maxChars - marker.length) / 2))
  const firstHalf = halfBeside(makeMarker(text.length - maxChars))
  const marker = makeMarker(text.length - 2 * firstHalf)
  const half = halfBeside(marker)
  const end = text.length - half
  return (
    text.slice(0, splitsPair(text, half) ? half - 1 : half) + marker + text.slice(splitsPair(text, end) ? end + 1 : end)
  )
}

/** The same for a size in bytes. */
export function truncateMiddleToBytes(text: string, maxBytes: number, makeMarker: MarkerMaker): string {
  if (Buffer.byteLength(text) <= maxBytes) return text
  let best = truncateMiddleByChars(text, 0, makeMarker)
  let low = 0
  let high = text.length
  while (low <= high) {
    const maxChars = Math.floor((low + high) / 2)
    const cut = truncateMiddleByChars(text, maxChars, makeMarker)
    if (Buffer.byteLength(cut) <= maxBytes) {
      best = cut
      low = maxChars + 1
    } else {
      high = maxChars - 1
    }
  }
  return best
}

/** Half an emoji makes some APIs refuse the whole request. */
function splitsPair(text: string, index: number): boolean {
  return index > 0 && (text.codePointAt(index - 1) ?? 0) > 0xffff
}
