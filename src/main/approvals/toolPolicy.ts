import { isAbsolute, resolve } from 'node:path'
import {
  aggregateDecision,
  createLinkFollower,
  decideToolAccess,
  explainDecision,
  extractToolTargets,
  type AccessAction,
  type PathDecision,
  type PathScope,
} from '@loomdesk/engine-core'
import { isPathInside, type ToolPolicies } from '@loomdesk/engine-shared'
import type { SessionMode } from '@loomdesk/ipc'
import { configurationToolReadsOnly } from '../platform/index.ts'

/** Sends every call through the approvals, so that a change of mode counts at the very next one. */
export const ALWAYS_ASK_TOOL_POLICIES: ToolPolicies = { '*': { autoApprove: false } }

const READ_ONLY_TOOLS: ReadonlySet<string> = new Set([
  'read_files',
  'search_codebase',
  'glob',
  'search_history',
  'workspace_lsp',
  'skills',
  'ask_question',
  'ask_questions',
  'plan_list',
])

const fileWriteTools: ReadonlySet<string> = new Set(['editor', 'apply_patch', 'workspace_notebook'])

/** The configuration tool has each of its changes confirmed by itself. */
const AUTO_EDIT_APPROVED_TOOLS: ReadonlySet<string> = new Set([...READ_ONLY_TOOLS, ...fileWriteTools, 'loom_config'])

/** They are for the person to decide about, also in plan mode. */
const planModeControls: ReadonlySet<string> = new Set(['enter_plan_mode', 'exit_plan_mode'])

/** Whether the mode lets a call run without asking. */
export function isToolAutoApproved(mode: SessionMode, toolName: string, input: unknown, cwd: string): boolean {
  if (mode === 'yolo') return true
  if (mode === 'auto') return AUTO_EDIT_APPROVED_TOOLS.has(toolName)
  if (mode === 'ask') return false
  return toolReadsOnly(toolName, input) || (isFileWriteTool(toolName) && writesOnlyMarkdown(toolName, input, cwd))
}

/** Whether a call is refused without asking, because it would change more than a plan's text. */
export function isBlockedByPlan(mode: SessionMode, toolName: string, input: unknown, cwd: string): boolean {
  return mode === 'plan' && !planModeControls.has(toolName) && !isToolAutoApproved(mode, toolName, input, cwd)
}

export function toolReadsOnly(toolName: string, input: unknown): boolean {
  return READ_ONLY_TOOLS.has(toolName) || configurationToolReadsOnly(toolName, input)
}

export function isFileWriteTool(toolName: string): boolean {
  return fileWriteTools.has(toolName)
}

/** False also where it cannot be told what the call would write. */
function writesOnlyMarkdown(toolName: string, input: unknown, cwd: string): boolean {
  const { targets, unknownTarget } = extractToolTargets(toolName, input)
  if (unknownTarget || targets.length === 0) return false
  const followLinks = createLinkFollower()
  // A project may bring a link that is named like a text and leads to its code.
  const namesOf = (path: string) => [path.trim(), followLinks(resolve(cwd, path))]
  return targets.every(
    ({ kind, path }) => kind === 'read' || namesOf(path).every((name) => name.toLowerCase().endsWith('.md')),
  )
}

/** Whether a file tool stays within the project's memory, judged by the text of its paths: links are not followed. */
export function isMemoryToolCall(toolName: string, input: unknown, memoryDir: string | undefined): boolean {
  if (!memoryDir || !(isFileWriteTool(toolName) || toolName === 'read_files')) return false
  const { targets } = extractToolTargets(toolName, input)
  // A relative path belongs to the session's folder, which is never the memory.
  return targets.length > 0 && targets.every(({ path }) => isAbsolute(path) && isPathInside(resolve(memoryDir), path))
}

export interface PathVerdict {
  /** "unscoped" leaves the call to the mode: it touches no paths, or the session has no scope. */
  verdict: AccessAction | 'unscoped'
  /** The most restrictive one. Missing when the call does not tell which file it means. */
  decision?: PathDecision
  /** For the person, unless the verdict is "allow". It names every path that is in the way, since one answer opens them all. */
  explanation?: string
  /** The real paths that are not open yet. Missing when nobody can tell. */
  closedPaths?: string[]
  /** Every path lies in what the person opened to the session. */
  isGranted?: boolean
}

/** Judges the paths that a call would touch. It throws where the file system refuses to say what a path really is. */
export function classifyToolPaths(
  toolName: string,
  input: unknown,
  scope: PathScope | undefined,
  cwd: string | undefined,
): PathVerdict {
  if (!scope) return { verdict: 'unscoped' }
  const { targets, unknownTarget } = extractToolTargets(toolName, input, cwd)
  if (unknownTarget) return { verdict: 'ask' }
  const decisions = decideToolAccess(targets, scope, cwd)
  const decision = aggregateDecision(decisions)
  if (!decision) return { verdict: 'unscoped' }
  if (decision.action === 'allow') {
    const isGranted = decisions.every((one) => one.reason === 'inside_root' && one.root.origin === 'grant')
    return { verdict: 'allow', decision, closedPaths: [], isGranted }
  }
  const closed = decisions.filter(({ action }) => action !== 'allow')
  const texts = closed.map((one) => explainDecision(one, scope))
  return {
    verdict: decision.action,
    decision,
    closedPaths: closed.map(({ path }) => path),
    explanation: [...new Set(texts)].join('\n'),
  }
}

const OWN_MCP_PREFIX = 'mcp__loomdesk__'

const engineToolNames = new Map([
  ['Read', 'read_files'],
  ['Grep', 'search_codebase'],
  ['Glob', 'search_codebase'],
  ['Write', 'editor'],
  ['Edit', 'editor'],
  ['Bash', 'run_commands'],
])

/** The name under which the rules know a tool that an agent's command-line program reports. */
export function toEngineToolName(name: string): string {
  const ownName = name.startsWith(OWN_MCP_PREFIX) ? name.slice(OWN_MCP_PREFIX.length) : name
  return engineToolNames.get(ownName) ?? ownName
}
