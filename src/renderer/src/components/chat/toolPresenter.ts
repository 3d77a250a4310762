/*
 * Sorts tools by name into categories, each with the key of a label, and describes the running
 * call from that. getToolPresenter takes the first pattern that fits and falls back to a generic
 * presenter, so every name gets one. describeProviderTool asks it with the last part of the name
 * only, after its own cases for pages and questions. Texts are returned as keys with values, not
 * as translated words.
 */
import type { ToolState } from './chatEvent.ts'

export type ToolCategory = 'read' | 'search' | 'command' | 'edit' | 'browser' | 'mcp' | 'subagent' | 'generic'

export interface ToolPresenter {
  category: ToolCategory
  labelKey: ActionKey
  /** A short preview of what the call was given. */
  summarize(input: unknown): string | undefined
}

type ActionKey =
  | 'chat.actionReadFiles'
  | 'chat.actionSearchFiles'
  | 'chat.actionRunCommand'
  | 'chat.actionEditFiles'
  | 'chat.actionBrowse'
  | 'chat.actionMcp'
  | 'chat.actionSubagent'
  | 'chat.actionUnknownTool'

/** What the agent does right now, as a text of the interface. */
export interface LiveAction {
  key: ActionKey | 'chat.actionAsk' | 'chat.actionOpenPage' | 'chat.actionOpening'
  values?: Record<string, string>
}

const PREVIEW_LENGTH = 160

/** The first pattern that fits a tool's name counts. */
const presenters: [pattern: RegExp, presenter: ToolPresenter][] = [
  [/^(?:read|read_files|view_file)$/i, present('read', 'chat.actionReadFiles')],
  [/^(?:search|search_codebase|glob)$/i, present('search', 'chat.actionSearchFiles')],
  [/^(?:run_commands|bash|execute_command)$/i, present('command', 'chat.actionRunCommand')],
  [/^(?:editor|apply_patch|edit_file)$/i, present('edit', 'chat.actionEditFiles')],
  [/^(?:browser_|WebFetch)/i, present('browser', 'chat.actionBrowse')],
  [/^mcp__/i, present('mcp', 'chat.actionMcp')],
  [/^(?:spawn_agent|subagent_|task_)/i, present('subagent', 'chat.actionSubagent')],
]

const genericPresenter: ToolPresenter = {
  category: 'generic',
  labelKey: 'chat.actionUnknownTool',
  summarize: () => undefined,
}

/**
 * The whole name is matched here: 'mcp__files__glob' gives 'mcp', while describeProviderTool
 * passes on only 'glob' and gets 'search'.
 */
export function getToolPresenter(toolName: string): ToolPresenter {
  return presenters.find(([pattern]) => pattern.test(toolName))?.[1] ?? genericPresenter
}

/** The state that a row shows for any status that a tool reports. */
export function normalizeToolStatus(status: string, orphaned = false): ToolState {
  // The flag overrules any status, even 'ok'. A status that is not known counts as still running.
  if (orphaned) return 'orphaned'
  return isToolState(status) ? status : 'running'
}

/** Names the running call. The detail is what the tool works on, where that is known. */
export function describeProviderTool(toolName: string, detail?: string): LiveAction {
  // A name that ends in '__' has an empty last part, so the whole name is used instead.
  const name = toolName.split('__').at(-1) || toolName
  if (name === 'browser_navigate') {
    if (!detail) return { key: 'chat.actionOpenPage' }
    // URL.parse gives null for text that is no URL, and some URLs, such as about:blank, have an
    // empty host. Both show the detail as it is.
    return { key: 'chat.actionOpening', values: { target: URL.parse(detail)?.host || detail } }
  }
  if (name === 'ask_question' || name === 'ask_questions') return { key: 'chat.actionAsk' }
  const { category, labelKey } = getToolPresenter(name)
  return category === 'generic' ? { key: labelKey, values: { tool: name } } : { key: labelKey }
}

function present(category: ToolCategory, labelKey: ActionKey): ToolPresenter {
  return { category, labelKey, summarize: previewInput }
}

function previewInput(input: unknown): string | undefined {
  if (typeof input === 'string') return input.slice(0, PREVIEW_LENGTH)
  if (typeof input !== 'object' || input === null) return undefined
  // JSON.stringify throws on cycles and on bigints; such input has no preview.
  try {
    return JSON.stringify(input).slice(0, PREVIEW_LENGTH)
  } catch {
    return undefined
  }
}

/**
 * 'orphaned' is not listed, as it comes from the flag of normalizeToolStatus and not from a
 * reported status.
 */
function isToolState(status: string): status is ToolState {
  return ['queued', 'running', 'ok', 'error', 'rejected', 'cancelled'].includes(status)
}
