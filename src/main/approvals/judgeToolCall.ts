import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { PathScope } from '@loomdesk/engine-core/access'
import { isRecord, type ToolCallFacts } from '@loomdesk/engine-shared'
import type { SessionMode } from '@loomdesk/ipc'
import type { ApprovalExplanation, ClosedPath } from '@loomdesk/ipc/areas/approval'
import type { AlwaysAllowEntry } from '@loomdesk/ipc/areas/permission'
import { findHazards } from './commandHazards.ts'
import { classifyShellCommands, type CommandRules } from './commandRules.ts'
import type { OpenFolder } from './ownFiles.ts'
import { findPossibleCommands, listSubjects } from './toolCommands.ts'
import {
  classifyToolPaths,
  isBlockedByPlan,
  isToolAutoApproved,
  type PathVerdict,
  refuseInReview,
  staysInOpenFolders,
} from './toolPolicy.ts'
import { explainApproval } from './toolRisk.ts'

/** What holds for a session at this moment. */
export interface ApprovalPolicy {
  mode: SessionMode
  /** The session reviews another one, and changes nothing in whatever mode. */
  onlyReviews: boolean
  commandRules: CommandRules
  openFolders: readonly OpenFolder[]
  /** A call must stay within all of them. They cost the most to find out, so they are made when they are needed. */
  buildScopes: () => readonly PathScope[]
  /** Whether the person lets the tool, or this very command of it, run in the project. */
  isAlwaysAllowed: (entry: AlwaysAllowEntry) => boolean
  /** Whether the person allowed the call, or one of its commands, for the rest of the session. */
  isGranted: (command?: string) => boolean
}

export interface JudgedCall {
  toolName: string
  input: unknown
  facts: ToolCallFacts
  /** The tool wants a person to confirm the call, whatever the mode. */
  requireConfirmation?: boolean | undefined
}

/** Besides what is open to the session, the call may touch only the `approvedPaths`, where there is such a list. */
export type CallVerdict = {
  explanation: ApprovalExplanation
  /** Nothing but the session's mode allows the call. The explanation is that for a person who is asked after all. */
  isUpToMode?: true
} & ({ action: 'allow' | 'ask'; approvedPaths?: readonly string[] } | { action: 'deny'; reason: string })

/** Decides about a tool call, or that a person has to. */
export function judgeToolCall(call: JudgedCall, policy: ApprovalPolicy): CallVerdict {
  const { toolName, input, facts } = call
  const { owner, commands } = facts
  const { mode, commandRules } = policy
  const explanation = explainApproval(toolName, facts)

  // To refuse is not to ask, so this holds in every mode.
  if (classifyShellCommands(findPossibleCommands(facts, input), commandRules) === 'deny') {
    const reasons = { reason: 'denylist', reasonCode: 'denylist_rule' } as const
    return { action: 'deny', reason: 'denied by denylist', explanation: { ...explanation, ...reasons } }
  }
  const refusal = policy.onlyReviews ? refuseInReview(toolName, input, facts) : undefined
  if (refusal !== undefined) return { action: 'deny', reason: refusal, explanation }
  if (isBlockedByPlan(mode, facts)) {
    const reason = `Plan mode only allows reading and writing Markdown files, so "${toolName}" was not run.`
    return { action: 'deny', reason, explanation }
  }
  if (mode === 'yolo' || facts.asks === 'itself') return { action: 'allow', explanation }

  const { objection, closedPaths, isGranted } = judgePaths(call, policy)
  if (objection?.action === 'deny') {
    return { action: 'deny', reason: objection.text, explanation: { ...explanation, ...objection.explanation } }
  }

  const isAllowedByRules = (command?: string) =>
    owner === 'application' && command !== undefined && classifyShellCommands([command], commandRules) === 'allow'
  const isAlwaysAllowed = (subject?: string) => policy.isAlwaysAllowed(toAlwaysAllowEntry(call, subject))
  // Rules such as "git*" are about commands. All sites are allowed where "Always" was once answered for the tool.
  const isStanding = (subject?: string) =>
    isAlwaysAllowed(subject) || (facts.sites ? isAlwaysAllowed() : isAllowedByRules(subject))
  const opening = closedPaths && { approvedPaths: closedPaths.map(({ path }) => path) }
  const allow: CallVerdict = { action: 'allow', explanation, ...opening }
  const ask = (): CallVerdict => {
    const hazards = findHazards(commands.map(({ command }) => command))
    const covers = describeCover(call, objection)
    return {
      action: 'ask',
      ...opening,
      explanation: {
        ...explanation,
        ...(commands.length > 1 && {
          commands: commands.map((candidate) => ({ ...candidate, allowed: isStanding(candidate.command) })),
        }),
        ...(hazards.length > 0 && { hazards }),
        ...(covers && { covers }),
        ...(objection ? objection.explanation : describeChoices(call)),
        ...(closedPaths?.length && { closedPaths }),
      },
    }
  }
  if (objection || facts.asks === 'always') return ask()

  const subjects = listSubjects(facts)
  if (subjects.every(policy.isGranted)) return allow
  // What is allowed to the tool as a whole does not confirm a single step of it.
  if (call.requireConfirmation) return ask()
  const isAllowed = subjects.every(isStanding) || isGranted || staysInOpenFolders(facts, policy.openFolders)
  if (isAllowed) return allow
  return isToolAutoApproved(mode, facts) ? { ...ask(), action: 'allow', isUpToMode: true } : ask()
}

/**
 * Makes the entry that allows a tool, or one command or site of it. It names the owner, as another server or plugin may
 * bring a tool of the same name.
 */
export function toAlwaysAllowEntry({ toolName, facts: { owner } }: JudgedCall, subject?: string): AlwaysAllowEntry {
  return {
    toolName,
    ...(owner !== 'application' && { owner }),
    ...(subject !== undefined && { commandPattern: subject }),
  }
}

interface PathObjection {
  action: 'ask' | 'deny'
  /** The reason for the agent that is refused. */
  text: string
  explanation: Partial<ApprovalExplanation>
}

interface PathOpinion {
  objection: PathObjection | undefined
  /** What is not open to the session yet. Missing when nobody can tell what the call touches. */
  closedPaths: ClosedPath[] | undefined
  /** The person opened all of them to the session, which no command profits from. */
  isGranted: boolean
}

function judgePaths({ facts }: JudgedCall, { buildScopes }: ApprovalPolicy): PathOpinion {
  const verdicts = buildScopes().map((scope) => classifyToolPaths(facts, scope))
  const objections = verdicts.flatMap(toObjection)
  return {
    objection: objections.find(({ action }) => action === 'deny') ?? objections[0],
    closedPaths: verdicts.every((verdict) => verdict.closedPaths)
      ? verdicts.flatMap((verdict) => verdict.closedPaths ?? [])
      : undefined,
    isGranted: facts.commands.length === 0 && verdicts.some((verdict) => verdict.isGranted),
  }
}

function toObjection({ verdict, decision, explanation: text = '' }: PathVerdict): PathObjection[] {
  if (verdict === 'allow' || verdict === 'unscoped') return []
  if (!decision) return [{ action: verdict, text, explanation: {} }]
  const { path, kind, reason } = decision
  const outside = reason === 'outside_scope' && ({ reason, reasonCode: 'scope_outside' } as const)
  // A search or a command is about a folder, and a yes to it must not offer to open the one around it.
  const directory = isFolder(path) ? path : dirname(path)
  const explanation = { ...outside, path, access: kind, directory, detail: text }
  return [{ action: verdict, text, explanation }]
}

/** Whether a path is a folder. False also for what cannot be looked at. */
function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/**
 * Says what "Always" would allow. A person who opens a path has not seen what else the tool would do, so it is not
 * allowed with it.
 */
function describeCover(
  { facts, requireConfirmation }: JudgedCall,
  objection: PathObjection | undefined,
): ApprovalExplanation['covers'] {
  if (facts.asks === 'always') return undefined
  if (objection) return objection.explanation.reason === 'outside_scope' ? 'path' : undefined
  if (requireConfirmation) return 'input'
  if (facts.commands.length > 0) return 'commands'
  if (facts.sites) return 'sites'
  // Whoever lets a tool read has not seen what it would write.
  return facts.isReadingOfMore ? 'reading' : 'tool'
}

/** Shows the plan to the person who ends plan mode, and the choices for how the agent goes on. */
function describeChoices({ toolName, input, facts }: JudgedCall): Partial<ApprovalExplanation> {
  if (toolName !== 'exit_plan_mode' || facts.owner !== 'application' || !isRecord(input)) return {}
  const { plan, diff } = input
  return {
    choices: ['ask', 'auto'],
    ...(typeof plan === 'string' && { plan }),
    ...(typeof diff === 'string' && { diff }),
  }
}
