import { isRecord } from '@loomdesk/engine-shared'
import { localizedError, SESSION_MODES, type SessionMode } from '@loomdesk/ipc'
import { PlanAutoSchema } from '@loomdesk/ipc/areas/plan'
import type { SessionState, SessionSummary } from '@loomdesk/ipc/areas/session'

/**
 * A session in `sessions.json`. Records are never changed in place: the store replaces them, so whoever keeps one keeps
 * a picture of the past.
 *
 * A record may have more fields than stand here, from later versions. They stay in it.
 */
export interface SessionRecord extends Readonly<
  Omit<
    SessionSummary,
    'fastMode' | 'lifecycleRevision' | 'parentSessionId' | 'planEscalation' | 'raridAzevu' | 'ultraMode'
  >
> {
  readonly fastMode?: boolean | undefined
  readonly lifecycleRevision?: number
  /** Absent until a person has chosen. */
  readonly planEscalation?: boolean
  /** Nobody has given it a title yet. */
  readonly titleIsDefault: boolean
  readonly workspaceRoots: readonly { rootId: string; path: string; owner: string }[]
  readonly workspaceIsolation: 'shared' | 'worktree'
  /** The last delivered client message ids, oldest first, each with the hash of its message. */
  readonly clientMessageLedger?: Readonly<Record<string, string>>
  readonly metadata?: Readonly<Record<string, unknown>>
  /** The process of its last turn has died, and nobody has written down yet what that turn has used. */
  readonly hasUnrecordedTurn?: boolean | undefined
  /** What has ended outside of any turn, and what the agent has not heard of yet. */
  readonly pendingBackgroundCompletions?: readonly BackgroundNotice[]
  /** The ids of the latest notices that the agent has got, so that none is repeated. */
  readonly deliveredBackgroundJobEvents?: readonly string[]
  /** A person has stopped the agent, so that it does not go on by itself before they write again. */
  readonly backgroundCompletionsPaused?: boolean
  /** Several agents do the tasks of its plan. */
  readonly ultraMode?: boolean
  /** The `ultraMode` that a person has chosen while the engine was busy. */
  readonly ultraModePendiente?: boolean | undefined
  /** The agents for the plan are chosen by speed instead of price. */
  readonly raridAzevu?: boolean
  /** Who works on which task, and how far it is. */
  readonly ultraAssignments?: readonly unknown[]
  /** What the models have written so far, by account and model. */
  readonly ultraPerformance?: Readonly<Record<string, { tokens: number; durationMs: number }>>
  /** Nobody knows the price of some of the tokens. */
  readonly ultraUnpricedUsage?: boolean
  /** How the plan stood when its agent heard of it last. */
  readonly ultraReportedRevision?: string | undefined
}

export interface BackgroundNotice {
  readonly eventId: string
  /** The text for the agent. */
  readonly payload: string
  /** With "auto" the agent goes on by itself, otherwise it hears of it with the next message. */
  readonly deliveryMode: 'auto' | 'pending'
  /** The conversation holds it, but the turn that has brought it has not come to its end. */
  readonly isSent?: boolean
}

/** Whether a turn runs, or waits for a person. */
export function isActive(state: SessionState): boolean {
  return state === 'running' || state === 'waiting_approval'
}

/** Whether a turn runs or waits for a person, or agents work for the session in the background. */
export function isAtWork({ state, agentsAtWork = false }: SessionRecord): boolean {
  return isActive(state) || agentsAtWork
}

/** No message goes to its model before a person raises the limit. */
export function hasReachedSpendLimit({ spendLimitUsd, spentUsd }: SessionRecord): boolean {
  return spendLimitUsd !== undefined && spentUsd >= spendLimitUsd
}

/** Throws when the session has reached its spend limit. */
export function refuseBeyondSpendLimit(record: SessionRecord): void {
  if (!hasReachedSpendLimit(record)) return
  throw localizedError(describeSpendLimit(record), 'sessionRefusal.spendLimit', { limit: record.spendLimitUsd })
}

export function describeSpendLimit({ spendLimitUsd }: SessionRecord): string {
  return `The session has reached its spend limit of $${spendLimitUsd}. Raise the limit to go on.`
}

export function toSummary(record: SessionRecord): SessionSummary {
  return {
    id: record.id,
    kind: record.kind,
    title: record.title,
    role: record.role,
    projectPath: record.projectPath,
    projectId: record.projectId,
    planId: record.planId,
    environmentId: record.environmentId,
    workspaceRoot: record.workspaceRoot,
    worktreePath: record.worktreePath,
    branch: record.branch,
    baseBranch: record.baseBranch,
    mode: record.mode,
    providerId: record.providerId,
    modelId: record.modelId,
    reasoningEffort: record.reasoningEffort,
    thinking: record.thinking,
    fastMode: record.fastMode ?? false,
    contextWindow: record.contextWindow,
    spendLimitUsd: record.spendLimitUsd,
    spentUsd: record.spentUsd,
    ultraMode: record.ultraModePendiente ?? record.ultraMode ?? false,
    raridAzevu: record.raridAzevu ?? false,
    state: record.state,
    pendingApproval: record.pendingApproval,
    pendingReview: record.pendingReview,
    agentsAtWork: record.agentsAtWork,
    archived: record.archived,
    origin: record.origin,
    parentSessionId: readParent(record),
    marks: record.marks,
    handoff: record.handoff,
    planEscalation: record.planEscalation ?? true,
    recovery: record.recovery,
    lifecycleRevision: record.lifecycleRevision ?? 0,
    updatedAt: record.updatedAt,
  }
}

function readParent({ metadata }: SessionRecord): string | undefined {
  const parent = metadata?.parentSessionId
  return typeof parent === 'string' ? parent : undefined
}

/** Brings an entry of the file to today's form. Whether an engine runs is a matter of each process, never of the file. */
export function normalizeRecord(entry: Readonly<Record<string, unknown>>): SessionRecord {
  const { engineStarted: _, planAuto, ...fields } = entry
  const normalized = { ...fields, archived: entry.archived ?? false, mode: readStoredMode(entry) }
  return (isRecord(planAuto) ? withPlanAuto(normalized, planAuto) : normalized) as unknown as SessionRecord
}

/**
 * Older builds kept beside the metadata how an agent goes on with its plan. What cannot be read of it is left out, or the session
 * would take no message. The agent waits for the person: it must not begin to spend because its folder was opened.
 */
function withPlanAuto(entry: Readonly<Record<string, unknown>>, planAuto: Readonly<Record<string, unknown>>) {
  const fields = Object.entries(PlanAutoSchema.shape).flatMap(([name, schema]) => {
    const value = name === 'mode' && planAuto[name] === 'auto' ? 'semi' : planAuto[name]
    return schema.safeParse(value).success ? [[name, value]] : []
  })
  return { ...entry, metadata: { planAuto: Object.fromEntries(fields), ...(entry.metadata as object | undefined) } }
}

/** Older builds kept how often the agent asks in a field of its own. */
function readStoredMode({ mode, permissionMode }: Readonly<Record<string, unknown>>): SessionMode {
  const known = SESSION_MODES.find((one) => one === mode)
  if (known) return known
  if (permissionMode === 'bypass') return 'yolo'
  return permissionMode === 'auto_edit' ? 'auto' : 'ask'
}

/** Decides about the agent's tools. The approvals apply the other modes, at each call. */
export function toEngineMode(mode: SessionMode): 'plan' | 'act' {
  return mode === 'plan' ? 'plan' : 'act'
}
