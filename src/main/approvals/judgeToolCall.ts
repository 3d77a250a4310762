import { dirname } from 'node:path'
import type { PathScope } from '@loomdesk/engine-core'
import { isRecord } from '@loomdesk/engine-shared'
import type { SessionMode } from '@loomdesk/ipc'
import type { ApprovalExplanation } from '@loomdesk/ipc/areas/approval'
import { classifyShellCommands, type CommandRules } from './commandRules.ts'
import { listSubjects, type CommandCandidate } from './toolCommands.ts'
import {
  classifyToolPaths,
  isBlockedByPlan,
  isMemoryToolCall,
  isToolAutoApproved,
  type PathVerdict,
} from './toolPolicy.ts'
import { explainApproval } from './toolRisk.ts'

/** What holds for a session at this moment. */
export interface ApprovalPolicy {
  mode: SessionMode
  commandRules: CommandRules
  /** Where the agent works. Relative paths begin there. */
  cwd: string
  memoryDir: string | undefined
  /** A call must stay within all of them. They cost the most to find out, so they are made when they are needed. */
  buildScopes: () => readonly PathScope[]
  /** Whether the person lets the tool, or this very command, run in the project. */
  isAlwaysAllowed: (toolName: string, command?: string) => boolean
  /** Whether the person allowed the call, or one of its commands, for the rest of the session. */
  isGranted: (command?: string) => boolean
}

export interface JudgedCall {
  toolName: string
  input: unknown
  /** What it would run, for tools that run commands. */
  commands: readonly CommandCandidate[]
  /** The tool wants a person to confirm the call, whatever the mode. */
  requireConfirmation?: boolean | undefined
}

/** Besides what is open to the session, the call may touch only the `approvedPaths`, where there is such a list. */
export type CallVerdict = { explanation: ApprovalExplanation } & (
  | { action: 'allow' | 'ask'; approvedPaths?: readonly string[] }
  | { action: 'deny'; reason: string }
)

/** Decides about a tool call, or that a person has to. */
export function judgeToolCall(call: JudgedCall, policy: ApprovalPolicy): CallVerdict {
  const { toolName, input, commands } = call
  const { mode, commandRules } = policy
  const explanation = explainApproval(toolName, commands[0]?.command, input)

  // To refuse is not to ask, so this holds in every mode.
  const commandVerdict = classifyShellCommands(
    commands.map(({ command }) => command),
    commandRules,
  )
  if (commandVerdict === 'deny') {
    const reasons = { reason: 'denylist', reasonCode: 'denylist_rule' } as const
    return { action: 'deny', reason: 'denied by denylist', explanation: { ...explanation, ...reasons } }
  }
  if (isBlockedByPlan(mode, toolName, input, policy.cwd)) {
    const reason = `Plan mode only allows reading and writing Markdown files, so "${toolName}" was not run.`
    return { action: 'deny', reason, explanation }
  }
  if (mode === 'yolo' || harmlessTools.has(toolName)) return { action: 'allow', explanation }

  const { objection, closedPaths, isGranted } = judgePaths(call, policy)
  if (objection?.action === 'deny') {
    return { action: 'deny', reason: objection.text, explanation: { ...explanation, ...objection.explanation } }
  }

  const isStanding = (command?: string) =>
    (command !== undefined && classifyShellCommands([command], commandRules) === 'allow') ||
    policy.isAlwaysAllowed(toolName, command)
  const opening = closedPaths && { approvedPaths: closedPaths }
  const allow: CallVerdict = { action: 'allow', explanation, ...opening }
  const ask: CallVerdict = {
    action: 'ask',
    ...opening,
    explanation: {
      ...explanation,
      ...(commands.length > 1 && {
        commands: commands.map((candidate) => ({ ...candidate, allowed: isStanding(candidate.command) })),
      }),
      ...(objection ? objection.explanation : describeChoices(toolName, input)),
    },
  }
  if (objection || isAlwaysAsked(toolName)) return ask

  const subjects = listSubjects(commands)
  if (subjects.every(policy.isGranted)) return allow
  // What is allowed to the tool as a whole does not confirm a single step of it.
  if (call.requireConfirmation) return ask
  const isAllowed =
    subjects.every(isStanding) ||
    isGranted ||
    isMemoryToolCall(toolName, input, policy.memoryDir) ||
    isToolAutoApproved(mode, toolName, input, policy.cwd)
  return isAllowed ? allow : ask
}

/** They load descriptions of tools, or ask the person themselves. */
const harmlessTools: ReadonlySet<string> = new Set(['tool_search', 'ask_question', 'ask_questions'])

/**
 * Each call of these is for the person to decide: it uses secrets, or ends the mode in which nothing changes. An answer
 * counts once.
 */
export function isAlwaysAsked(toolName: string): boolean {
  return alwaysAskedTools.has(toolName)
}

const alwaysAskedTools: ReadonlySet<string> = new Set([
  'exit_plan_mode',
  'secrets_run',
  'secrets_generate',
  'secrets_save',
  'secrets_set_website',
  'browser_type_secret',
])

interface PathObjection {
  action: 'ask' | 'deny'
  /** For the person, or for the agent that is refused. */
  text: string
  explanation: Partial<ApprovalExplanation>
}

interface PathOpinion {
  objection: PathObjection | undefined
  /** The real paths that are not open to the session yet. Missing when nobody can tell what the call touches. */
  closedPaths: string[] | undefined
  /** The person opened all of them to the session, which no command profits from. */
  isGranted: boolean
}

function judgePaths({ toolName, input, commands }: JudgedCall, { buildScopes, cwd }: ApprovalPolicy): PathOpinion {
  const verdicts = buildScopes().map((scope) => classifyToolPaths(toolName, input, scope, cwd))
  const objections = verdicts.flatMap(toObjection)
  return {
    objection: objections.find(({ action }) => action === 'deny') ?? objections[0],
    closedPaths: verdicts.every((verdict) => verdict.closedPaths)
      ? verdicts.flatMap((verdict) => verdict.closedPaths ?? [])
      : undefined,
    isGranted: commands.length === 0 && verdicts.some((verdict) => verdict.isGranted),
  }
}

function toObjection({ verdict, decision, explanation: text = '' }: PathVerdict): PathObjection[] {
  if (verdict === 'allow' || verdict === 'unscoped') return []
  if (!decision) return [{ action: verdict, text, explanation: {} }]
  const { path, kind, reason } = decision
  const outside = reason === 'outside_scope' && ({ reason, reasonCode: 'scope_outside' } as const)
  const explanation = { ...outside, path, access: kind, directory: dirname(path), detail: text }
  return [{ action: verdict, text, explanation }]
}

/** Whoever ends plan mode sees the plan, and chooses how the agent goes on. */
function describeChoices(toolName: string, input: unknown): Partial<ApprovalExplanation> {
  if (toolName !== 'exit_plan_mode' || !isRecord(input)) return {}
  const { plan, diff } = input
  return {
    choices: ['ask', 'auto'],
    ...(typeof plan === 'string' && { plan }),
    ...(typeof diff === 'string' && { diff }),
  }
}
