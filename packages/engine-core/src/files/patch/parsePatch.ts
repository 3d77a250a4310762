/*
 * Turns the text of a patch into one action per file, with every change placed at a line of that
 * file's present contents. The lines from `normalizePatchInput` go to `listUpdatedFiles`, which
 * tells whose contents must be at hand, and then with those contents to `parsePatch`. One `Patch`
 * object is handed down through the sections and gathers actions, warnings and fuzz on the way.
 * Malformed text throws a `PatchError`, while a hunk that fits nowhere only becomes a warning, so
 * the hunks after it are still placed.
 */
import type { Chunk } from './applyChunks.ts'
import { markBlankContext, peek } from './hunk.ts'
import { PatchError } from './patchError.ts'
import { BEGIN_PATCH, END_PATCH, fileMarkers } from './patchMarkers.ts'
import { placeHunk } from './placeHunk.ts'

export interface Patch {
  /** By the path as the patch writes it, in its order. */
  actions: Map<string, PatchAction>
  /** The hunks that fit nowhere. */
  warnings: PatchWarning[]
  /** 0 when every hunk matched exactly. */
  fuzz: number
}

/**
 * A new file carries its whole text. An update carries chunks whose `origIndex` counts from the
 * start of the file, no longer from the start of their hunk.
 */
type PatchAction =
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
    // This covers a missing end marker too, since its -1 is less than any begin.
    if (begin === -1 || end < begin) {
      throw new PatchError('Invalid patch text - incomplete sentinels. Try breaking it into smaller patches.')
    }
    return lines.slice(begin, end + 1)
  }
  // Wrapper lines are cut from both ends only; one between two sections stays. When no line
  // counts, this is `slice(-1, 0)`, which is empty, and `parsePatch` then complains that no files
  // are named.
  const sections = lines.slice(lines.findIndex(isPartOfPatch), lines.findLastIndex(isPartOfPatch) + 1)
  return [BEGIN_PATCH, ...sections, END_PATCH]
}

function isPartOfPatch(line: string): boolean {
  return line.trim() !== '' && !WRAPPER_LINE.test(line)
}

/** The files whose present contents `parsePatch` needs. */
export function listUpdatedFiles(lines: readonly string[]): string[] {
  return lines.flatMap((line) => {
    // Read the same way as in `parsePatch`, so these paths are the very keys it looks up in
    // `contents`.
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
    // Every section is placed against the same present contents and the map holds one action per
    // path, so a second section would replace the first.
    if (patch.actions.has(path)) throw new PatchError(`The patch has more than one section for ${path}`)

    const isSectionEnd = (other: string) => other.startsWith(END_PATCH) || parseSectionStart(other) !== undefined
    const length = lines.slice(index).findIndex(isSectionEnd)
    // Without a further marker the body runs to the last line. Otherwise `index` lands on that
    // marker, which the next round reads.
    const body = lines.slice(index, length === -1 ? undefined : index + length)
    index += body.length
    patch.actions.set(path, parseSection(type, path, body, contents.get(path) ?? '', patch))
  }
  if (patch.actions.size === 0) throw new PatchError('The patch names no files')
  return patch
}

/**
 * Markers count only at the very start of a line, so an added line such as `+*** Add File: x`
 * remains content. The move marker is not among them and stays in the body for `parseUpdate`.
 */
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
  // Blank lines before the next section are dropped. Inside an added file a blank line is kept and
  // becomes an empty line, even without its plus sign.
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
    // `peek` does not advance when it starts on a line that ends a hunk, such as a blank one. The
    // extra step keeps the loop from standing still.
    index = Math.max(index + 1, hunk.nextIndex)
    // The headers are kept here, so a blank line between "@@" and its hunk does not part them.
    if (hunk.oldLines.length === 0 && hunk.chunks.length === 0) continue

    const place = placeHunk(lines, hunk, headers, previousEnd)
    if (typeof place === 'string') {
      patch.warnings.push({ path, chunkIndex, message: place, context: [...headers, ...hunk.oldLines].join('\n') })
    } else {
      const placed = hunk.chunks.map((chunk) => ({ ...chunk, origIndex: chunk.origIndex + place.index }))
      const last = placed.at(-1)
      // The end of the last change, not of the hunk: placed at 10, a chunk at 2 that removes two
      // lines gives 14. Context after it may thus serve the next hunk as well.
      previousEnd = last ? last.origIndex + last.delLines.length : place.index
      chunks.push(...placed)
      patch.fuzz += place.fuzz
    }
    headers = []
    chunkIndex++
  }
  // Moving a file without changing its lines is a valid update.
  if (chunks.length === 0 && movePath === undefined && patch.warnings.length === 0) {
    throw new PatchError(`The patch changes nothing in ${path}`)
  }
  return { type: 'update', chunks, movePath }
}

/** Says which hunks fit nowhere, so that the model can write them anew. */
export function formatSkippedHunkFailure(warnings: readonly PatchWarning[]): string {
  const hunks = warnings.length === 1 ? 'hunk' : 'hunks'
  return [
    `Patch could not be applied because ${warnings.length} ${hunks} did not match the current file content.`,
    ...warnings.map(({ path, chunkIndex, message, context }) => {
      // Hunks are counted from 1 for the reader, though `chunkIndex` starts at 0.
      const line = `${path}: hunk ${chunkIndex === undefined ? 'unknown' : chunkIndex + 1}: ${message}`
      return !context ? line : `${line}\nContext:\n${context}`
    }),
  ].join('\n')
}
