import type { Chunk } from './applyChunks.ts'
import { PatchError } from './patchError.ts'
import { END_OF_FILE, END_PATCH, fileMarkers } from './patchMarkers.ts'

/** The lines of one hunk. The places of its chunks are counted from the first of its old lines. */
export interface Hunk {
  /** Context and removed lines. */
  oldLines: string[]
  chunks: Chunk[]
  nextIndex: number
  /** The old lines are the last ones of the file. */
  isAtEnd: boolean
}

/** Reads a hunk up to the line that does not belong to it. */
export function peek(lines: readonly string[], index: number): Hunk {
  const oldLines: string[] = []
  const chunks: Chunk[] = []
  let pending: Chunk | undefined
  let nextIndex = index
  for (; nextIndex < lines.length; nextIndex++) {
    const line = lines[nextIndex] ?? ''
    if (endsHunk(line)) break
    if (line.startsWith('***')) throw new PatchError(`Invalid line: ${line}`)
    const isMarked = /^[-+ ]/.test(line)
    const text = isMarked ? line.slice(1) : line
    if (!isMarked || line.startsWith(' ')) {
      pending = undefined
      oldLines.push(text)
      continue
    }
    if (!pending) {
      pending = { origIndex: oldLines.length, delLines: [], insLines: [] }
      chunks.push(pending)
    }
    if (line.startsWith('+')) pending.insLines.push(text)
    else {
      pending.delLines.push(text)
      oldLines.push(text)
    }
  }
  const isAtEnd = lines[nextIndex] === END_OF_FILE
  return { oldLines, chunks, nextIndex: isAtEnd ? nextIndex + 1 : nextIndex, isAtEnd }
}

function endsHunk(line: string): boolean {
  const { update, delete: deleted, add } = fileMarkers
  return (
    line === '' ||
    line === '***' ||
    ['@@', END_PATCH, update, deleted, add, END_OF_FILE].some((marker) => line.startsWith(marker))
  )
}

/** Models leave out the blank that marks an empty line as context. Between other lines of a hunk it is meant. */
export function markBlankContext(section: readonly string[]): string[] {
  const result = [...section]
  let start = 0
  for (const [index, line] of section.entries()) {
    if (line === '') continue
    if (isHunkText(line) && isHunkText(section[start - 1])) result.fill(' ', start, index)
    start = index + 1
  }
  return result
}

function isHunkText(line: string | undefined): boolean {
  return line !== undefined && line !== '' && !line.startsWith('@@') && !line.startsWith('***')
}
