import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { findTextEnd, findTextStart } from '@loomdesk/engine-shared'
import { COMMAND_OUTPUT_LIMIT } from '../shell/index.ts'

/** A part of a text. Offsets count its bytes. */
export interface TextSlice {
  text: string
  offset: number
  /** Where to read on. */
  nextOffset: number
  totalBytes: number
}

/** Reads as much as a model is shown at once, in whole lines where there are any. A negative offset counts from the end. */
export async function readTextSlice(path: string, offset: number, limit = COMMAND_OUTPUT_LIMIT): Promise<TextSlice> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const from = Math.min(Math.max(offset < 0 ? size + offset : offset, 0), size)
    const buffer = Buffer.alloc(Math.min(limit, size - from))
    const { bytesRead } = await file.read(buffer, 0, buffer.length, from)
    const bytes = buffer.subarray(0, bytesRead)
    // A place that was asked for by its number is one that an earlier answer has named.
    const begin = offset < 0 && from > 0 ? findTextStart(bytes) : 0
    const end = from + bytesRead === size ? bytesRead : findTextEnd(bytes, begin)
    const text = bytes.toString('utf8', begin, end)
    return { text, offset: from + begin, nextOffset: from + end, totalBytes: size }
  } finally {
    await file.close()
  }
}

export interface TextMatch {
  /** Where the text of the match begins. */
  offset: number
  text: string
}

const MAX_MATCHES = 50
/** So much of a very long line is shown before a match, and from there on. */
const CHARACTERS_BEFORE = 100
const CHARACTERS_FROM = 300

/** Finds the lines of a text that have some words in them, in any letter case. */
export async function searchText(
  path: string,
  words: string,
  signal?: AbortSignal,
): Promise<{ matches: TextMatch[]; hasMore: boolean }> {
  const pattern = new RegExp(words.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`), 'gi')
  const matches: TextMatch[] = []
  let offset = 0
  for await (const piece of readPieces(path, signal)) {
    matches.push(...listMatches(piece.toString(), pattern, offset))
    if (matches.length > MAX_MATCHES) return { matches: matches.slice(0, MAX_MATCHES), hasMore: true }
    offset += piece.length
  }
  return { matches, hasMore: false }
}

/** Reads a file of any size without holding it whole. A text is parted between its lines, where there are any. */
export async function* readPieces(path: string, signal?: AbortSignal): AsyncGenerator<Buffer, void, void> {
  let rest: Buffer = Buffer.alloc(0)
  for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024, signal })) {
    const bytes: Buffer = rest.length > 0 ? Buffer.concat([rest, chunk]) : chunk
    const end = findTextEnd(bytes, 0)
    yield bytes.subarray(0, end)
    rest = bytes.subarray(end)
  }
  if (rest.length > 0) yield rest
}

function listMatches(text: string, pattern: RegExp, offset: number): TextMatch[] {
  const matches: TextMatch[] = []
  let end = 0
  for (const { index } of text.matchAll(pattern)) {
    // The excerpt of the match before contains this one.
    if (index < end) continue
    if (matches.length > MAX_MATCHES) break
    const start = Math.max(text.lastIndexOf('\n', index) + 1, index - CHARACTERS_BEFORE)
    const lineEnd = text.indexOf('\n', index)
    end = Math.min(lineEnd < 0 ? text.length : lineEnd, index + CHARACTERS_FROM)
    const excerpt = text.slice(start, end).toWellFormed()
    matches.push({ offset: offset + Buffer.byteLength(text.slice(0, start)), text: excerpt })
  }
  return matches
}
