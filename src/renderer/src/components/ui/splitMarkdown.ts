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
    const isCut = !fence && isAfterBlank && offset - start >= MIN_PIECE && beginsBlock.test(line)
    if (isCut) {
      pieces.push(text.slice(start, offset))
      start = offset
    }
    fence = followFence(fence, line)
    isAfterBlank = line.trim() === ''
    offset += line.length + 1
  }
  pieces.push(text.slice(start))
  return pieces
}

/** Answers the fence that is open behind the line. */
function followFence(open: string | undefined, line: string): string | undefined {
  const [, fence, rest = ''] = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})(.*)$/.exec(line) ?? []
  if (open === undefined) return fence
  return fence?.startsWith(open) && rest.trim() === '' ? undefined : open
}

/** Shorter pieces are not worth a parser of their own. */
const MIN_PIECE = 400

// Behind a blank line, text at the margin ends every list and quote, unless it is the next entry.
const beginsBlock = /^(?!\d+[.)]|[-+*]\s)[^\s>|]/

// Definitions of links and footnotes count for the whole text, some markup goes on over blank lines, and fences that begin
// behind the mark of a list or a quote are not told apart here.
const reachesBeyondItsBlock =
  /^\s*(?:\[[^\]]+\]:|<(?:script|pre|style|textarea|[!?])|(?:(?:[-+*>]|\d+[.)])\s*)+(?:`{3}|~{3}))/im

interface GrowingCode {
  /** What stands before it. */
  before: string
  language: string | undefined
  code: string
}

/** Finds code that the text ends in, so that no parser has to go through all of it again for each new word. */
export function findGrowingCode(text: string): GrowingCode | undefined {
  let fence: string | undefined
  let start = 0
  let offset = 0
  for (const line of text.split('\n')) {
    const next = followFence(fence, line)
    if (next && !fence) start = offset
    fence = next
    offset += line.length + 1
  }
  // An indented one belongs to a list.
  if (!fence || !text.startsWith(fence, start)) return undefined
  const [opening = '', ...lines] = text.slice(start).split('\n')
  const language = opening.slice(fence.length).trim().split(/\s/, 1)[0]
  return { before: text.slice(0, start), language: language || undefined, code: lines.join('\n').replace(/\n?$/, '\n') }
}
