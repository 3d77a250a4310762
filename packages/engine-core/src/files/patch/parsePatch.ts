import type { Chunk } from './applyChunks.ts'
import { canonicalize, endOfText, findHunk, type ExpectedLine, type HunkPlace } from './hunkSearch.ts'
import { PatchError } from './patchError.ts'
import { BEGIN_PATCH, END_OF_FILE, END_PATCH, fileMarkers } from './patchMarkers.ts'

export interface Patch {
  /** By the path as the patch writes it, in its order. */
  actions: Map<string, PatchAction>
  /** The hunks that fit nowhere. */
  warnings: PatchWarning[]
  /** 0 when every hunk matched exactly. */
  fuzz: number
}

export type PatchAction =
  | { type: 'add'; newFile: string }
  | { type: 'delete' }
  | { type: 'update'; chunks: Chunk[]; movePath?: string }

export interface PatchWarning {
  path: string
  /** Zero-based, among the hunks of one file. */
  chunkIndex?: number
  message: string
  context?: string
}

/** What may stand around a patch that comes without its markers. */
const WRAPPER_LINE = /^\s*(```.*|%%bash|EOF|(bash -lc )?["']?apply_patch\b.*)$/

/** Splits a patch into lines and frames it by its markers. Some models send the file sections alone. */
export function normalizePatchInput(text: string): string[] {
  const lines = text.split(/\r?\n/)
  const begin = lines.findIndex((line) => line.startsWith(BEGIN_PATCH))
  const end = lines.findLastIndex((line) => line.startsWith(END_PATCH))
  if (begin !== -1 || end !== -1) {
    if (begin === -1 || end < begin) {
      throw new PatchError('Invalid patch text - incomplete sentinels. Try breaking it into smaller patches.')
    }
    return lines.slice(begin, end + 1)
  }
  const sections = lines.slice(lines.findIndex(isPartOfPatch), lines.findLastIndex(isPartOfPatch) + 1)
  return [BEGIN_PATCH, ...sections, END_PATCH]
}

function isPartOfPatch(line: string): boolean {
  return line.trim() !== '' && !WRAPPER_LINE.test(line)
}

/** The files whose present contents `parsePatch` needs. */
export function listUpdatedFiles(lines: readonly string[]): string[] {
  return lines.flatMap((line) => {
    const section = parseSectionStart(line)
    return section?.type === 'update' ? [section.path] : []
  })
}

/** Finds the place of every change in the present contents of the files. */
export function parsePatch(lines: readonly string[], contents: ReadonlyMap<string, string>): Patch {
  const patch: Patch = { actions: new Map(), warnings: [], fuzz: 0 }
  let index = 0
  while (index < lines.length) {
    const line = lines[index] ?? ''
    index++
    const section = parseSectionStart(line)
    if (!section) {
      // Several patches may come in one text.
      if (line.trim() === '' || line.startsWith(BEGIN_PATCH) || line.startsWith(END_PATCH)) continue
      throw new PatchError(`Invalid line: ${line}`)
    }
    const { type, path } = section
    if (path === '') throw new PatchError(`Missing path: ${line}`)
    if (patch.actions.has(path)) throw new PatchError(`The patch has more than one section for ${path}`)

    const isSectionEnd = (other: string) => other.startsWith(END_PATCH) || parseSectionStart(other) !== undefined
    const length = lines.slice(index).findIndex(isSectionEnd)
    const body = lines.slice(index, length === -1 ? undefined : index + length)
    index += body.length
    patch.actions.set(path, parseSection(type, path, body, contents.get(path) ?? '', patch))
  }
  if (patch.actions.size === 0) throw new PatchError('The patch names no files')
  return patch
}

function parseSectionStart(line: string): { type: PatchAction['type']; path: string } | undefined {
  const type = (['add', 'update', 'delete'] as const).find((name) => line.startsWith(fileMarkers[name]))
  return type && { type, path: line.slice(fileMarkers[type].length).trim() }
}

function parseSection(
  type: PatchAction['type'],
  path: string,
  body: readonly string[],
  content: string,
  patch: Patch,
): PatchAction {
  if (type === 'update') return parseUpdate(path, body, content, patch)
  const written = body.slice(0, body.findLastIndex((line) => line !== '') + 1)
  const invalid = written.find((line) => type === 'delete' || !(line === '' || line.startsWith('+')))
  if (invalid !== undefined) throw new PatchError(`Invalid line: ${invalid}`)
  return type === 'delete' ? { type } : { type, newFile: written.map((line) => `${line.slice(1)}\n`).join('') }
}

function parseUpdate(path: string, section: readonly string[], content: string, patch: Patch): PatchAction {
  const lines = content.split(/\r?\n/)
  const body = markBlankContext(section)
  const chunks: Chunk[] = []
  let index = 0
  let movePath: string | undefined
  if (body[0]?.startsWith(fileMarkers.moveTo)) {
    movePath = body[0].slice(fileMarkers.moveTo.length).trim()
    if (movePath === '') throw new PatchError(`Missing path: ${body[0]}`)
    index++
  }

  let headers: string[] = []
  let chunkIndex = 0
  let previousEnd = 0
  while (index < body.length) {
    const line = body[index] ?? ''
    if (line.startsWith('@@')) {
      headers.push(line)
      index++
      continue
    }
    const hunk = peek(body, index)
    index = Math.max(index + 1, hunk.nextIndex)
    if (hunk.oldLines.length === 0 && hunk.chunks.length === 0) continue

    const place = placeHunk(lines, hunk, headers, previousEnd)
    if (typeof place === 'string') {
      patch.warnings.push({ path, chunkIndex, message: place, context: [...headers, ...hunk.oldLines].join('\n') })
    } else {
      const placed = hunk.chunks.map((chunk) => ({ ...chunk, origIndex: chunk.origIndex + place.index }))
      const last = placed.at(-1)
      previousEnd = last ? last.origIndex + last.delLines.length : place.index
      chunks.push(...placed)
      patch.fuzz += place.fuzz
    }
    headers = []
    chunkIndex++
  }
  if (chunks.length === 0 && movePath === undefined && patch.warnings.length === 0) {
    throw new PatchError(`The patch changes nothing in ${path}`)
  }
  return { type: 'update', chunks, movePath }
}

/** Models leave out the blank that marks an empty line as context. Between other lines of a hunk it is meant. */
function markBlankContext(section: readonly string[]): string[] {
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

/** Answers where a hunk belongs, or the reason why nobody can tell. */
function placeHunk(
  lines: readonly string[],
  { oldLines, chunks, isAtEnd }: Hunk,
  headers: readonly string[],
  previousEnd: number,
): HunkPlace | string {
  const header = findHeaders(lines, headers)
  if (oldLines.length === 0) {
    const end = endOfText(lines)
    if (isAtEnd || end === 0) return { index: end, fuzz: 0 }
    if (header === undefined || header === -1) return 'it has no context lines that tell where it belongs'
    return { index: header + 1, fuzz: 0 }
  }
  const removed = new Set(chunks.flatMap(({ origIndex, delLines }) => delLines.map((_, offset) => origIndex + offset)))
  const expected: ExpectedLine[] = oldLines.map((text, index) => ({ text, isRemoved: removed.has(index) }))
  const start = Math.max(0, header ?? 0)
  // A hunk that is out of order is found too. Applying it then says what is wrong.
  const place =
    findHunk(lines, expected, Math.max(start, previousEnd), isAtEnd) ?? findHunk(lines, expected, start, isAtEnd)
  if (!place) return 'its lines were not found'
  if (header === undefined && findHunk(lines, expected, place.index + 1, isAtEnd)) {
    return 'its "@@" line was not found, and its other lines stand in several places'
  }
  return place
}

/**
 * Finds the lines that the "@@" lines before a hunk name, such as a class and then its method. Answers the last one, -1
 * when they name none, and nothing when one of them is missing.
 */
function findHeaders(lines: readonly string[], headers: readonly string[]): number | undefined {
  let found = -1
  for (const header of headers) {
    // Other tools write line numbers there, and models guess them.
    const text = canonicalize(
      header.replace(/^@@(\s*-\d+(,\d+)?\s+\+\d+(,\d+)?\s+@@.*)?/, '').replace(/@@$/, ''),
    ).trim()
    if (text === '') continue
    const rest = lines.slice(found + 1).map((line) => canonicalize(line).trim())
    const same = rest.indexOf(text)
    const offset = same === -1 ? rest.findIndex((line) => line.includes(text)) : same
    if (offset === -1) return undefined
    found += offset + 1
  }
  return found
}

/** Says which hunks fit nowhere, so that the model can write them anew. */
export function formatSkippedHunkFailure(warnings: readonly PatchWarning[]): string {
  const hunks = warnings.length === 1 ? 'hunk' : 'hunks'
  return [
    `Patch could not be applied because ${warnings.length} ${hunks} did not match the current file content.`,
    ...warnings.map(({ path, chunkIndex, message, context }) => {
      const line = `${path}: hunk ${chunkIndex === undefined ? 'unknown' : chunkIndex + 1}: ${message}`
      return !context ? line : `${line}\nContext:\n${context}`
    }),
  ].join('\n')
}
