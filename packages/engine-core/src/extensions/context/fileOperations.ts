import { relative, resolve } from 'node:path'
import { isPathInside, isRecord, parseJson, type ProviderMessage, type ToolUseBlock } from '@loomdesk/engine-shared'
import { isCompactionSummary } from '../../sessions/index.ts'
import { declareBuiltinTool } from '../../tools/index.ts'
import { readSummarizedFiles } from './summaryMessage.ts'

/** What was read and changed in a part of a conversation, each file once. */
export interface FileOperations {
  readFiles: string[]
  modifiedFiles: string[]
}

interface TouchedFile {
  path: string
  kind: 'read' | 'write'
}

const FILE_TOOLS: ReadonlySet<string> = new Set(['read_files', 'editor', 'apply_patch'])

/** The record of an earlier summary counts for all that it stands for. */
export function extractFileOps(messages: readonly ProviderMessage[], cwd: string): FileOperations {
  const summary = messages.findLast(isCompactionSummary)
  const earlier = summary && readSummarizedFiles(summary)
  const readFiles = new Set(earlier?.readFiles.map((path) => spellPath(path, cwd)))
  const modifiedFiles = new Set(earlier?.modifiedFiles.map((path) => spellPath(path, cwd)))
  for (const { path, kind } of listTouchedFiles(messages, cwd)) (kind === 'read' ? readFiles : modifiedFiles).add(path)
  return { readFiles: [...readFiles], modifiedFiles: [...modifiedFiles] }
}

/** The one that was touched last comes first. */
export function extractRecentFilePaths(messages: readonly ProviderMessage[], cwd: string): string[] {
  const paths = listTouchedFiles(messages, cwd).map(({ path }) => path)
  return [...new Set(paths.toReversed())]
}

export function renderFilesSection({ readFiles, modifiedFiles }: FileOperations): string {
  return ['## Files', 'Read:', ...listPaths(readFiles), 'Modified:', ...listPaths(modifiedFiles)].join('\n')
}

function listPaths(paths: readonly string[]): string[] {
  return paths.length > 0 ? paths.map((path) => `- ${path}`) : ['- none']
}

/** What people attached, and what tools have really read or written. A call that was refused has touched nothing. */
function listTouchedFiles(messages: readonly ProviderMessage[], cwd: string): TouchedFile[] {
  const blocks = messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))
  const succeeded = new Map<string, ReadonlySet<string> | 'all'>()
  for (const block of blocks) {
    if (block.type === 'tool_result' && !block.is_error) succeeded.set(block.tool_use_id, readSuccesses(block.content))
  }
  const touched = blocks.flatMap((block): TouchedFile[] => {
    if (block.type === 'file') return [{ path: block.path, kind: 'read' }]
    if (block.type !== 'tool_use' || !FILE_TOOLS.has(block.name)) return []
    const paths = succeeded.get(block.id)
    return paths ? findTargets(block, cwd).filter(({ path }) => paths === 'all' || paths.has(path)) : []
  })
  return touched.map(({ path, kind }) => ({ path: spellPath(path, cwd), kind }))
}

/** One spelling for each file, however a call has named it: relative inside of the session's folder, else absolute. */
function spellPath(path: string, cwd: string): string {
  const absolute = resolve(cwd, path)
  return isPathInside(cwd, absolute) ? relative(cwd, absolute) : absolute
}

function findTargets({ name, input }: ToolUseBlock, cwd: string): readonly TouchedFile[] {
  const targets = declareBuiltinTool(name, cwd)?.targets?.(input) ?? 'unknown'
  return targets === 'unknown' ? [] : targets
}

/** Of several files, each has a result of its own that names it. An edit has one for all. */
function readSuccesses(content: string | readonly unknown[]): ReadonlySet<string> | 'all' {
  const entries = typeof content === 'string' ? [parseJson(content)] : content
  const successes = entries.filter((entry) => isRecord(entry) && entry.success === true)
  if (typeof content === 'string') return successes.length > 0 ? 'all' : new Set()
  return new Set(successes.map((entry) => (isRecord(entry) ? String(entry.query) : '')))
}
