import { StringDecoder } from 'node:string_decoder'

const FULL_CAPTURE_LIMIT = 10 * 1024 * 1024

/** So many small pieces are joined at once; each by itself would take more memory than its text. */
const PIECES_PER_BLOCK = 1_024

export interface CollectedOutput {
  /** The beginning and the end. */
  text: string
  totalChars: number
  /** Whether something between the beginning and the end is missing from the text. */
  dropped: boolean
  /** Everything, as far as it is kept. */
  full: string
  fullCapped: boolean
}

export interface RollingCollector {
  append(output: Uint8Array | string): void
  snapshot(): CollectedOutput
}

/** Gathers the output of a process in a limited space, however much there is. */
export function createRollingCollector(maxChars: number, fullLimit = FULL_CAPTURE_LIMIT): RollingCollector {
  const headLimit = Math.ceil(maxChars / 2)
  const tailLimit = Math.max(1, maxChars - headLimit)
  const decoder = new StringDecoder('utf8')
  const blocks: string[] = []
  const pieces: string[] = []
  let head = ''
  let tail = ''
  let totalChars = 0
  let fullCapped = false

  function add(text: string): void {
    if (!fullCapped) {
      const room = fullLimit - totalChars
      fullCapped = text.length > room
      if (pieces.push(text.slice(0, room)) === PIECES_PER_BLOCK) blocks.push(pieces.splice(0).join(''))
    }
    totalChars += text.length

    const headRoom = headLimit - head.length
    if (headRoom > 0) head += text.slice(0, headRoom)
    const rest = headRoom > 0 ? text.slice(headRoom) : text
    tail = rest.length < tailLimit ? tail + rest : rest
    // Cut at every piece, a tail would be copied for each line of a program that prints millions.
    if (tail.length > 2 * tailLimit) tail = tail.slice(-tailLimit)
  }

  return {
    append(output) {
      add(typeof output === 'string' ? output : decoder.write(output))
    },
    snapshot() {
      add(decoder.end())
      const text = head + tail.slice(-tailLimit)
      const full = blocks.concat(pieces).join('')
      return { text, totalChars, dropped: totalChars > text.length, full, fullCapped }
    },
  }
}
