import { isAbsolute, resolve } from 'node:path'
import {
  aggregateDecision,
  decideToolAccess,
  explainDecision,
  type AccessAction,
  type PathDecision,
  type PathScope,
} from '@loomdesk/engine-core/access'
import { isPathInside, isRecord, type ToolCallFacts, type ToolEffect, type ToolPolicies } from '@loomdesk/engine-shared'
import type { SessionMode } from '@loomdesk/ipc'
import type { ClosedPath } from '@loomdesk/ipc/areas/approval'
import type { OpenFolder } from './ownFiles.ts'

/** Sends every call through the approvals, so that a change of mode counts at the very next one. */
export const ALWAYS_ASK_TOOL_POLICIES: ToolPolicies = { '*': { autoApprove: false } }

/** Whether the mode lets a call run without asking. */
export function isToolAutoApproved(mode: SessionMode, facts: ToolCallFacts): boolean {
  if (mode === 'yolo') return true
  if (mode === 'ask' || facts.asks === 'always') return false
  return mode === 'auto' ? onlyDoes(facts, 'read', 'write') : !isBlockedByPlan(mode, facts)
}

/** Whether a call is refused without asking, because it would change more than a plan's text. */
export function isBlockedByPlan(mode: SessionMode, facts: ToolCallFacts): boolean {
  return mode === 'plan' && !onlyDoes(facts, 'read') && !writesOnlyMarkdown(facts)
}

/**
 * Why a call is refused where agents only review. They may look at things, ask, and have others look at things for them.
 */
export function refuseInReview(toolName: string, input: unknown, facts: ToolCallFacts): string | undefined {
  if (onlyDoes(facts, 'read')) return undefined
  const isDelegation = facts.owner === 'application' && /^(spawn_agent$|subagent_)/.test(toolName)
  if (!isDelegation) {
    return 'Doverovoder is read-only: do not edit files, update plans, execute commands or start implementation work.'
  }
  if (isRecord(input) && input.readOnly === true && !input.isolatedWorktree) return undefined
  return 'Doverovoder only delegates read-only reviews; pass readOnly:true without an isolated worktree.'
}

/** Whether a call has no effects but the allowed ones. False also for a call that may do anything. */
export function onlyDoes({ effects }: ToolCallFacts, ...allowed: readonly ToolEffect[]): boolean {
  return effects?.every((effect) => allowed.includes(effect)) === true
}

/** Whether a call would write only Markdown. False also where nobody can tell what it would write. */
function writesOnlyMarkdown(facts: ToolCallFacts): boolean {
  const { targets } = facts
  if (!onlyDoes(facts, 'read', 'write') || targets === 'unknown' || targets.length === 0) return false
  // A project may bring a link that is named like a text and leads to its code.
  return targets.every(
    ({ kind, path, realPath }) =>
      kind === 'read' || [path.trim(), realPath].every((name) => name.toLowerCase().endsWith('.md')),
  )
}

/** Whether a file tool stays within these folders, judged by the text of its paths: links are not followed. */
export function staysInOpenFolders(facts: ToolCallFacts, openFolders: readonly OpenFolder[]): boolean {
  const { targets } = facts
  if (!onlyDoes(facts, 'read', 'write') || targets === 'unknown') return false
  const usable = onlyDoes(facts, 'read') ? openFolders : openFolders.filter(({ isWritable }) => isWritable)
  // A relative path belongs to the session's folder, which is none of them.
  const isOpen = (path: string) => isAbsolute(path) && usable.some((folder) => isPathInside(resolve(folder.path), path))
  return targets.length > 0 && targets.every(({ path }) => isOpen(path))
}

export interface PathVerdict {
  /** "unscoped" leaves the call to the mode: it touches no paths, or the session has no scope. */
  verdict: AccessAction | 'unscoped'
  /** The most restrictive one. Missing when the call does not tell which file it means. */
  decision?: PathDecision
  /** For the agent, unless the verdict is "allow": why each of the paths is closed. */
  explanation?: string
  /** The closed paths for the person, whose one answer opens them all. Missing when nobody can tell. */
  closedPaths?: ClosedPath[]
  /** Every path lies in what the person opened to the session. */
  isGranted?: boolean
}

/** Judges the paths that a call would touch. */
export function classifyToolPaths({ targets }: ToolCallFacts, scope: PathScope | undefined): PathVerdict {
  if (!scope) return { verdict: 'unscoped' }
  if (targets === 'unknown') return { verdict: 'ask' }
  const decisions = decideToolAccess(targets, scope)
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
    closedPaths: closed.map((one) => describeClosedPath(one, scope)),
    explanation: [...new Set(texts)].join('\n'),
  }
}

function describeClosedPath(decision: PathDecision, scope: PathScope): ClosedPath {
  const { path, kind: access } = decision
  if ('rule' in decision) {
    const { origin, pattern } = decision.rule
    return { path, access, reason: origin === 'system' ? 'guarded' : 'rule', pattern }
  }
  if (decision.reason === 'narrower_read') return { path, access, reason: 'unreadable' }
  const roots = access === 'read' ? scope.readRoots : scope.writeRoots
  // Those that the application opens for itself would tell the person nothing.
  const openFolders = roots.filter(({ origin }) => origin !== 'system').map((root) => root.path)
  return { path, access, reason: 'outside', openFolders }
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
