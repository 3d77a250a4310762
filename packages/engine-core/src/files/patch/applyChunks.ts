import { detectEncoding } from '../textFile.ts'
import { PatchError } from './patchError.ts'

/** Lines that take the place of others. */
export interface Chunk {
  /** Zero-based, in the lines of the whole file. */
  origIndex: number
  delLines: string[]
  insLines: string[]
}

interface Line {
  text: string
  /** Empty behind the last line. */
  end: string
}

/** Exchanges lines of a text. Those that stay keep their line ends, and new ones get the ends that most lines have. */
export function applyChunks(content: string, chunks: readonly Chunk[], path: string): string {
  if (chunks.length === 0) return content
  const lines = splitLines(content)
  const { eol } = detectEncoding(content)
  const pieces: Line[][] = []
  let currentIndex = 0
  for (const { origIndex, delLines, insLines } of chunks) {
    if (origIndex > lines.length) {
      throw new PatchError(`${path}: chunk.origIndex ${origIndex} > lines.length ${lines.length}`)
    }
    if (currentIndex > origIndex) {
      throw new PatchError(`${path}: currentIndex ${currentIndex} > chunk.origIndex ${origIndex}`)
    }
    pieces.push(lines.slice(currentIndex, origIndex))
    pieces.push(insLines.map((text) => ({ text, end: eol })))
    currentIndex = origIndex + delLines.length
  }
  pieces.push(lines.slice(currentIndex))
  return pieces
    .flat()
    .map(({ text, end }, index, all) => (index === all.length - 1 ? text : text + (end || eol)))
    .join('')
}

function splitLines(content: string): Line[] {
  return content.split('\n').map((line, index, all) => {
    if (index === all.length - 1) return { text: line, end: '' }
    return line.endsWith('\r') ? { text: line.slice(0, -1), end: '\r\n' } : { text: line, end: '\n' }
  })
}
