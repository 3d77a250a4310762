/*
 * Turns a tool call, given as its name, raw input and optional result, into the row that the chat
 * shows. describeToolCall first settles the output text and the state, then tries the special
 * forms one after the other, and falls back to a command row whose text comes from describeCall.
 * nameCall later joins that text with a name for the tool when the row is drawn. Inputs and
 * results are of unknown shape, so members are checked before use and those of a wrong type count
 * as absent. The module keeps no state of its own.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import type { TFunction } from 'i18next'
import { listPatchedFiles } from '../../../../shared/patchedFiles.ts'
import {
  describeProviderTool,
  getToolPresenter,
  normalizeToolStatus,
  presenterOfKind,
  readableToolSource,
} from '../../contributions/toolPresenter.ts'
import type {
  BashEvent,
  CatalogEntry,
  ChatEvent,
  DiffLine,
  EditEvent,
  FileEdit,
  ToolEvent,
  ToolState,
  WebSearchResult,
} from './chatEvent.ts'
import {
  formatToolOperationResults,
  getToolCompletionState,
  parseOutput,
  readRefusal,
  readToolOperations,
} from './toolResults.ts'

export interface ToolCallFacts {
  /** The id of the row. */
  id: string
  toolCallId: string
  name: string
  input: unknown
  /** Absent while the tool works. */
  result?: { content: unknown; isError: boolean }
}

/** The row of a tool call, in the form that its tool has. */
export function describeToolCall({ id, toolCallId, name, input: given, result }: ToolCallFacts): ToolEvent {
  // Input of another shape is read as an empty record, but the delegation and command forms below
  // still get the given value itself.
  const input = isRecord(given) ? given : {}
  const output = result ? toolResultText(result.content, name) : ''
  // Refusals are looked for in failed results only, so a successful output with the same words
  // stays 'ok'. A refusal goes before the general ending: a failed 'denied by user' gives
  // 'rejected', not 'error'.
  const refusal = result?.isError ? readRefusal(output) : undefined
  const ending = result && (refusal ?? getToolCompletionState(name, result.content, result.isError))
  const state: ToolState = ending ?? 'running'
  // The toolCallId is on the row of every form, and endCall recognises tool rows by it.
  const call = { id, toolCallId, state }

  if (name === 'tool_search') {
    const operation = input.load === true ? 'load' : 'search'
    return {
      kind: 'tool-catalog',
      ...call,
      operation,
      query: textOf(operation === 'load' ? input.name : input.query) ?? '',
      results: parseToolSearchResults(output),
      ...(state === 'error' && { error: catalogFailureText(output) }),
    }
  }
  // Without a path in the input there is no edit, and the call goes on to the command row at the
  // end.
  const edit = name === 'editor' ? editorEdit(input) : undefined
  if (edit) {
    // The error of the first operation is preferred to the whole output, which would be JSON here.
    // It reaches the row only after a failure or a refusal.
    const error = readToolOperations(result?.content)?.[0]?.error ?? output
    return { kind: 'tool-edit', ...call, ...edit, ...((state === 'error' || refusal) && { error }) } satisfies EditEvent
  }
  if (isDelegation(name)) {
    const task = textOf(input.description) ?? textOf(input.task) ?? name
    return {
      kind: 'subagent',
      ...call,
      title: firstLine(task),
      input: JSON.stringify(given, null, 2) ?? '',
      ...(result && { output }),
    }
  }
  if (name === 'web_search') {
    return { kind: 'tool-search', ...call, query: textOf(input.query) ?? '', results: parseWebSearchResults(output) }
  }
  // An edit tool that got no row of its own above may still name its files within the text of its
  // input.
  const { category } = getToolPresenter(name)
  const patchedFiles = category === 'edit' ? listPatchedFiles(input.input) : []
  return {
    kind: 'tool-bash',
    ...call,
    ...describeCall(name, given),
    output,
    category,
    ...(patchedFiles.length > 0 && { patchedFiles }),
  }
}

/** A call that its turn has left behind is over. Other rows stay as they are. */
export function endCall(row: ChatEvent): ChatEvent {
  // Rows are copied, not changed, because projectTurn hands out the same row again for the same
  // block.
  return 'toolCallId' in row && row.state === 'running' ? { ...row, state: normalizeToolStatus(row.state, true) } : row
}

/** One line that says what a call does, in the language that is shown. */
export function nameCall(t: TFunction, { command, toolName }: Pick<BashEvent, 'command' | 'toolName'>): string {
  if (toolName === undefined) return command
  // The presenters are compared by identity, so this relies on both functions handing out the same
  // object for a tool that is not known.
  const isOwn = !toolName.includes('__') && getToolPresenter(toolName) !== presenterOfKind('')
  const { key, values } = describeProviderTool(toolName)
  const work = isOwn ? t(key, values) : readableToolSource(toolName)
  return command ? `${work}: ${command}` : work
}

/**
 * The order goes from the most telling member to the least. A target or a command speaks for
 * itself and comes back without toolName, so nameCall shows it alone; the later forms keep
 * toolName, so that the name of the tool is put before them.
 */
export function describeCall(toolName: string, given: unknown): Pick<BashEvent, 'command' | 'toolName'> {
  const target = getToolPresenter(toolName).target?.(given)
  if (target !== undefined) return { command: target }

  const input = isRecord(given) ? given : {}
  const command = textOf(input.command) ?? textOf(input.cmd)
  if (command !== undefined) return { command }
  if (Array.isArray(input.commands) && input.commands.length > 0)
    return { command: input.commands.map(formatCommand).join(' ; ') }

  // The first string wins, even an empty one; members of another type are passed over.
  const path = [input.path, input.file, input.file_path, input.filePath].find((value) => typeof value === 'string')
  if (typeof path === 'string') return { toolName, command: path }
  const files: unknown[] = Array.isArray(input.files) ? input.files : []
  const paths = files.flatMap((file) => (isRecord(file) && typeof file.path === 'string' ? [file.path] : []))
  if (paths.length > 0) return { toolName, command: paths.join(', ') }

  // One level of lists is opened, while nested records are passed over: { tab: 'tab_3', texts:
  // ['hello'] } gives 'hello'.
  const value = Object.values(input)
    .flat()
    // An id tells people nothing, nor does a reference to an element or a tab.
    .find((member) => typeof member === 'string' && !/^(?:[\da-f-]{36}|(?:ref|pick|tab)_[\d_]+)$/.test(member))
  return { toolName, command: typeof value === 'string' ? value : '' }
}

/**
 * A record with a command and text arguments becomes one line: 'git' with ['commit', '-m', 'first
 * try'] gives git commit -m "first try". Any other shape is shown as JSON.
 */
function formatCommand(command: unknown): string {
  if (typeof command === 'string') return command
  if (isRecord(command) && typeof command.command === 'string' && Array.isArray(command.args)) {
    const { args } = command
    if (args.every((argument) => typeof argument === 'string')) return [command.command, ...args.map(quote)].join(' ')
  }
  return JSON.stringify(command)
}

/**
 * An empty argument would vanish between the spaces, so it is quoted too. The line is for reading;
 * other signs of a shell stay bare.
 */
function quote(argument: string): string {
  return argument === '' || /[\s"]/.test(argument) ? JSON.stringify(argument) : argument
}

/** What a call of the editor changes. */
export function editorEdit(input: Record<string, unknown>): FileEdit | undefined {
  const file = textOf(input.path)
  if (file === undefined) return undefined
  // An insertion replaces nothing, so old_text is not read and each line of new_text counts as
  // added, numbered from insertLine on.
  const insertLine = typeof input.insert_line === 'number' ? input.insert_line : undefined
  const before = insertLine === undefined ? linesOf(input.old_text) : []
  const after = linesOf(input.new_text)
  // Models repeat the lines around a change, so that its place is clear.
  const start = countShared(before, after)
  // Only what the shared beginning left over is compared, so no line counts twice. When 'a'
  // becomes 'a', 'a', start is 1 and end is 0, which leaves one added line; over the whole texts
  // end would be 1 and the addition would be lost.
  const end = countShared(before.slice(start).toReversed(), after.slice(start).toReversed())
  // The end is counted from the length, since slice(start, -end) would give nothing when end is 0.
  // From a, b, c to a, x, c this leaves b as removed and x as added.
  const removed = before.slice(start, before.length - end)
  const added = after.slice(start, after.length - end)
  return {
    file,
    additions: added.length,
    deletions: removed.length,
    diff: [
      ...toDiff('context', after.slice(0, start)),
      ...toDiff('del', removed),
      ...added.map((text, index): DiffLine => ({
        type: 'add',
        text,
        ...(insertLine !== undefined && { newLine: insertLine + index }),
      })),
      ...toDiff('context', after.slice(after.length - end)),
    ],
  }
}

function toDiff(type: DiffLine['type'], lines: readonly string[]): DiffLine[] {
  return lines.map((text) => ({ type, text }))
}

/** How many lines are the same from the beginning. */
function countShared(before: readonly string[], after: readonly string[]): number {
  // Where `after` is shorter, its missing line is undefined and counts as the first difference.
  const first = before.findIndex((line, index) => line !== after[index])
  return first === -1 ? before.length : first
}

/** The lines of a text. The break at its end begins no further one. */
function linesOf(value: unknown): string[] {
  // Splitting an empty text would give one empty line and count as a change, so it gives none. A
  // lone line break does stand for one empty line.
  const text = textOf(value) ?? ''
  return text === '' ? [] : text.replace(/\n$/, '').split('\n')
}

/** A tool's answer as text. */
function toolResultText(content: unknown, name: string): string {
  const operations = formatToolOperationResults(name, content)
  if (operations !== undefined) return operations
  if (typeof content === 'string') return content
  // Null and undefined both end as an empty text, not as the word null.
  if (!Array.isArray(content)) return JSON.stringify(content ?? undefined) ?? ''
  return content.flatMap((part) => (isRecord(part) && textOf(part.text)) || []).join('\n')
}

/** Only results that can be opened in a browser. */
function parseWebSearchResults(output: string): WebSearchResult[] {
  // Text that is not JSON parses to undefined and so gives no results. The list may stand alone or
  // under `result`.
  const parsed = parseOutput(output)
  const entries = isRecord(parsed) ? parsed.result : parsed
  if (!Array.isArray(entries)) return []
  return entries.flatMap((entry) => {
    if (!isRecord(entry) || typeof entry.title !== 'string' || typeof entry.url !== 'string') return []
    if (!/^https?:\/\//i.test(entry.url)) return []
    const { title, url, snippet, publishedAt, source } = entry
    return {
      title,
      url,
      ...(typeof snippet === 'string' && { snippet }),
      ...(typeof publishedAt === 'string' && { publishedAt }),
      ...(typeof source === 'string' && { source }),
    }
  })
}

function parseToolSearchResults(output: string): CatalogEntry[] {
  const parsed = parseOutput(output)
  if (!isRecord(parsed) || !Array.isArray(parsed.tools)) return []
  // Entries that do not fit are dropped one by one, and only these four members are taken over.
  return parsed.tools.filter(isCatalogEntry).map(({ name, description, source, loaded }) => ({
    name,
    description,
    source,
    loaded,
  }))
}

function isCatalogEntry(entry: unknown): entry is CatalogEntry {
  return (
    isRecord(entry) &&
    typeof entry.name === 'string' &&
    typeof entry.description === 'string' &&
    typeof entry.source === 'string' &&
    typeof entry.loaded === 'boolean'
  )
}

/** Why a call to the catalogue failed, in the words of the tool. */
function catalogFailureText(output: string): string {
  const parsed = parseOutput(output)
  return isRecord(parsed) && typeof parsed.error === 'string' ? parsed.error : output
}

function isDelegation(name: string): boolean {
  return name === 'spawn_agent' || name === 'team_run_task' || name.startsWith('subagent_')
}

export function firstLine(text: string): string {
  // The limit keeps a long text from being split into all its lines.
  return text.split('\n', 1)[0] ?? ''
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}
