import { existsSync } from 'node:fs'
import type { AgentToolContext } from '@loomdesk/engine-shared'
import { announceChanges } from './announceChanges.ts'
import { resolveConfinedPath, type FileWriteOptions } from './confinePath.ts'
import { createLineDiff } from './lineDiff.ts'
import { applyChunks } from './patch/applyChunks.ts'
import { detectEncoding, readTextFile, writeTextFile } from './textFile.ts'

export interface EditorInput {
  path: string
  /** What to replace. It must stand in the file exactly once. */
  old_text?: string | null
  new_text?: string | null
  /** Puts the new text before this line, counted from 1. */
  insert_line?: number | null
}

export interface EditorOptions extends FileWriteOptions {
  /** How many changed lines the report shows. */
  maxDiffLines?: number
}

export type EditorExecutor = (input: EditorInput, cwd: string, context: AgentToolContext) => Promise<string>

/** Changes one text file, or creates it. Each change is made in one go, so that calls at the same time lose nothing. */
export function createEditorExecutor(options: EditorOptions = {}): EditorExecutor {
  const { encoding = 'utf-8', restrictToCwd = true, maxDiffLines = 200, onFilesChanged, ...access } = options
  return async (input, cwd, context) => {
    context.signal?.throwIfAborted()
    const { approvalGranted } = context
    const path = resolveConfinedPath(cwd, input.path, { ...access, restrictToCwd, kind: 'write', approvalGranted })
    const report = editFile(path, input, encoding, maxDiffLines)
    await announceChanges(onFilesChanged, [path], cwd, context)
    return report
  }
}

function editFile(path: string, input: EditorInput, encoding: BufferEncoding, maxDiffLines: number): string {
  const newText = input.new_text ?? ''
  if (typeof input.insert_line === 'number') return insertInFile(path, input.insert_line, newText, encoding)
  if (!existsSync(path)) {
    writeTextFile(path, { text: newText, bom: false }, encoding)
    return `Created ${path}`
  }
  if (!input.old_text) {
    throw new Error('Parameter `old_text` is required when editing an existing file without `insert_line`')
  }
  return replaceInFile(path, input.old_text, newText, encoding, maxDiffLines)
}

function replaceInFile(
  path: string,
  oldText: string,
  newText: string,
  encoding: BufferEncoding,
  maxDiffLines: number,
): string {
  const { text, bom } = readTextFile(path, encoding)
  const spellings = [oldText, withLineEnds(oldText, '\r\n'), withLineEnds(oldText, '\n')]
  const found = spellings.find((spelling) => text.includes(spelling))
  if (found === undefined) throw new Error(`No replacement performed: text not found in ${path}.`)
  const start = text.indexOf(found)
  if (text.includes(found, start + 1)) {
    throw new Error(`No replacement performed: multiple occurrences of text found in ${path}.`)
  }
  const before = text.slice(0, start)
  const edited = before + withLineEndsOf(text, newText, before) + text.slice(start + found.length)
  writeTextFile(path, { text: edited, bom }, encoding)
  return `Edited ${path}\n${createLineDiff(...withoutSharedEnd(text, edited), maxDiffLines)}`
}

function insertInFile(path: string, line: number, newText: string, encoding: BufferEncoding): string {
  const { text, bom } = readTextFile(path, encoding)
  const lastBoundary = text.split('\n').length + 1
  if (!Number.isInteger(line) || line < 1 || line > lastBoundary) {
    throw new Error(
      `Invalid insert_line: ${line}. insert_line must be a positive one-based boundary line in the range 1-${lastBoundary}. Use ${lastBoundary} to append at EOF.`,
    )
  }
  const insLines = newText.split(detectEncoding(text).eol === '\n' ? '\n' : /\r?\n/)
  const edited = applyChunks(text, [{ origIndex: line - 1, delLines: [], insLines }], path)
  writeTextFile(path, { text: edited, bom }, encoding)
  return `Inserted content at line ${line} in ${path}.`
}

/** Models write bare line feeds, also into files whose lines end otherwise. */
function withLineEndsOf(text: string, newText: string, before: string): string {
  if (detectEncoding(text).eol === '\n') return newText
  // The replaced text may have begun between the two characters of a line end.
  const isSplitEnd = before.endsWith('\r') && newText.startsWith('\n')
  return isSplitEnd ? `\n${withLineEndsOf(text, newText.slice(1), '')}` : withLineEnds(newText, '\r\n')
}

function withLineEnds(text: string, eol: string): string {
  return text.replaceAll(/\r?\n/g, eol)
}

/** Leaves out the last lines that are the same in both texts, but never all lines of one of them. */
function withoutSharedEnd(oldText: string, newText: string): [oldText: string, newText: string] {
  const oldLines = oldText.split('\n')
  const newLines = newText.split('\n')
  while (oldLines.length > 1 && newLines.length > 1 && oldLines.at(-1) === newLines.at(-1)) {
    oldLines.pop()
    newLines.pop()
  }
  return [oldLines.join('\n'), newLines.join('\n')]
}
