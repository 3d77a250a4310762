/**
 * Cuts a text where a new block begins for certain, so that of a growing reply only the last piece is parsed again. The
 * pieces show the same as the whole text would.
 */
export function splitMarkdown(text: string): string[] {
  if (reachesBeyondItsBlock.test(text)) return [text]
  const pieces: string[] = []
  let start = 0
  let offset = 0
  let fence: string | undefined
  let isAfterBlank = false
  for (const line of text.split('\n')) {
    const marker = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})(.*)$/.exec(line)
    const isCut = !fence && isAfterBlank && offset - start >= MIN_PIECE && beginsBlock.test(line)
    if (isCut) {
      pieces.push(text.slice(start, offset))
      start = offset
    }
    if (fence && marker?.[1]?.startsWith(fence) && marker[2]?.trim() === '') fence = undefined
    else if (!fence && marker) fence = marker[1]
    isAfterBlank = line.trim() === ''
    offset += line.length + 1
  }
  pieces.push(text.slice(start))
  return pieces
}

/** Shorter pieces are not worth a parser of their own. */
const MIN_PIECE = 400

// Behind a blank line, text at the margin ends every list and quote, unless it is the next entry.
const beginsBlock = /^(?!\d+[.)]|[-+*]\s)[^\s>|]/

// Definitions of links and footnotes count for the whole text, some markup goes on over blank lines, and fences that begin
// behind the mark of a list or a quote are not told apart here.
const reachesBeyondItsBlock =
  /^\s*(?:\[[^\]]+\]:|<(?:script|pre|style|textarea|[!?])|(?:(?:[-+*>]|\d+[.)])\s*)+(?:`{3}|~{3}))/im
