import type { PathScope } from '@loomdesk/engine-core/access'
import type { AskQuestionExecutor, AskQuestionsExecutor } from '@loomdesk/engine-core/tools'
import { describeToolCall, findRootSession, type RequestToolApproval } from '@loomdesk/engine-shared'
import type { SessionMode } from '@loomdesk/ipc'
import {
  allowedCommands,
  deniedCommands,
  type ScopeSnapshot,
  type SessionAllowance,
} from '@loomdesk/ipc/areas/permission'
import type { ApprovalPage } from '@loomdesk/ipc/areas/approval'
import type { SessionMarks, SessionOrigin } from '@loomdesk/ipc/areas/session'
import type { Confirmations } from '../confirmations/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { addAlwaysAllow, isAlwaysAllowed } from './alwaysAllow.ts'
import { ApprovalService, type ApprovalAudit, type ToolCallAnswer, type ToolCallRequest } from './approvalService.ts'
import { classifyShellCommands } from './commandRules.ts'
import type { ApprovalPolicy } from './judgeToolCall.ts'
import { OpenRequests, type RequestEvent, type StandInAnswer } from './openRequests.ts'
import type { OwnFiles } from './ownFiles.ts'
import { PermissionAudit } from './permissionAudit.ts'
import { QuestionService } from './questionService.ts'
import { AccessScopes } from './accessScopes.ts'
import { RiskReviews, type ReviewNeeds } from './riskReviews.ts'
import { guardRules, type SessionFolders } from './guardRules.ts'
import { listOriginals } from './holdInCopy.ts'

/** What the gate needs to know of a chat session. */
export interface GatedSession extends SessionFolders {
  mode: SessionMode
  origin?: SessionOrigin
  metadata?: Readonly<Record<string, unknown>>
  marks?: SessionMarks
  providerId?: string | undefined
  modelId?: string | undefined
}

export interface ApprovalNeeds extends ServiceBase, OwnFiles {
  /** What the person has confirmed of all that their projects bring. */
  confirmations: Confirmations
  /** Where the desktop keeps the key that protects the stored ones. */
  appDataDir?: string | undefined
  /** Says where a call of the built-in browser's tools acts. */
  describePage?: (call: Pick<ToolCallRequest, 'sessionId' | 'toolName' | 'input'>) => ApprovalPage | undefined
  /** Who looks at what a session's mode lets run, if the person wants that. */
  reviewers?: Pick<ReviewNeeds, 'models' | 'listSecrets' | 'charge'>
  sessions: {
    getSession: (sessionId: string) => GatedSession | undefined
    /** Shows, before it returns, whether the session waits for a person. When it throws, nobody is asked. */
    setPendingApproval: (sessionId: string, pending: boolean) => void
    /** Answers in the person's place, where nobody is there to ask. */
    answerInstead?: (request: RequestEvent, call?: ToolCallRequest) => StandInAnswer | undefined
  }
}

/** How an agent that another one has started differs from its chat. */
export interface AgentLimits {
  /** The folders of the copy in which it works. */
  folders?: Pick<SessionFolders, 'workspaceRoot' | 'worktreePath'> | undefined
  /** What it may touch of all that is open to its chat. */
  narrow?: ((scope: PathScope) => PathScope) | undefined
}

/** Stands between agents and the person: decides about tool calls, asks the person, and hands the answers back. */
export class ApprovalGate {
  /** The open approvals and questions of all agents. */
  readonly requests: OpenRequests
  readonly approvals: ApprovalService
  readonly questions: QuestionService
  readonly audit: PermissionAudit
  readonly #needs: ApprovalNeeds
  readonly #scopes: AccessScopes
  readonly #ownFolders: readonly string[]
  readonly #agents = new Map<string, AgentLimits>()

  constructor(needs: ApprovalNeeds) {
    const { dataDir, appDataDir, config, broadcast, sessions, log } = needs
    this.#needs = needs
    this.#scopes = new AccessScopes(needs)
    this.#ownFolders = appDataDir === undefined ? [dataDir] : [dataDir, appDataDir]
    this.audit = new PermissionAudit(needs)
    const requests = new OpenRequests({
      broadcast,
      setPendingApproval: (sessionId, pending) => sessions.setPendingApproval(sessionId, pending),
      answerInstead: (...request) => sessions.answerInstead?.(...request),
      log,
    })
    this.requests = requests
    this.questions = new QuestionService({ broadcast, requests })
    const getSession = (sessionId: string) => this.#getSession(sessionId)
    this.approvals = new ApprovalService({
      broadcast,
      requests,
      getPolicy: (sessionId) => this.#getPolicy(sessionId),
      getOrigin: (sessionId) => this.#getSession(sessionId).origin,
      describePage: (call) => needs.describePage?.(call),
      grantScope: (sessionId, grant) => this.#scopes.addSessionGrant(sessionId, grant),
      persistAlwaysAllow: (sessionId, entry) => addAlwaysAllow(config, this.#getSession(sessionId).projectPath, entry),
      auditDecision: (decision) => this.#record(decision),
      reviews: needs.reviewers && new RiskReviews({ config, log, getSession, ...needs.reviewers }),
    })
  }

  /** Decides about a tool call for the engine, which asks about each. */
  readonly requestToolApproval: RequestToolApproval = (request) => this.approvals.handleApprovalRequest(request)

  /** Whether a call would run without anybody being asked. Nobody hears of the question. */
  readonly isToolCallAllowed = (call: ToolCallRequest): boolean => this.approvals.isAllowed(call)

  /** Whether a rule keeps a command from running that the application runs for an agent, in whatever mode. */
  readonly isCommandForbidden = (command: string): boolean =>
    classifyShellCommands([command], { allow: [], deny: this.#needs.config.get(deniedCommands) }) === 'deny'

  /**
   * Decides for tools that ask while they run. What the engine let through for that reason is up to the person now.
   * Where the tool wants one step confirmed, their answer can hold for the same step in the whole session.
   */
  readonly approve = ({ facts, ...call }: ToolCallRequest): Promise<ToolCallAnswer> => {
    const asks = call.requireConfirmation ? undefined : facts.asks && 'always'
    return this.approvals.handleApprovalRequest({ ...call, facts: { ...facts, asks } })
  }

  /**
   * Asks about what the person themselves begins, also while no turn runs, and about what goes beyond an agent's own
   * limits. They are asked in every mode, and for this once.
   */
  readonly confirm = ({
    sessionId,
    toolName,
    input,
    signal,
  }: Omit<ToolCallRequest, 'facts'>): Promise<ToolCallAnswer> => {
    const facts = describeToolCall({ owner: 'application', effects: [], asks: 'always' }, input)
    return this.approvals.confirm({ sessionId, toolName, input, facts, signal })
  }

  readonly askQuestion: AskQuestionExecutor = (question, options, { sessionId, signal }, extras) =>
    this.questions.ask(sessionId, { question, options, ...extras }, signal)

  readonly askQuestions: AskQuestionsExecutor = (questions, { sessionId, signal }) =>
    this.questions.askMany(sessionId, questions, signal)

  /** Holds until the answered function is called. An agent never gets beyond the limits of the one that has started it. */
  limitAgent(sessionId: string, parentSessionId: string, limits: AgentLimits): () => void {
    const { folders, narrow: narrowParent } = this.#agents.get(parentSessionId) ?? {}
    const narrowed = [narrowParent, limits.narrow].filter((narrow) => narrow !== undefined)
    this.#agents.set(sessionId, {
      folders: limits.folders ?? folders,
      narrow: (scope) => narrowed.reduce((left, narrow) => narrow(left), scope),
    })
    return () => void this.#agents.delete(sessionId)
  }

  /** Finds where an agent works that has a copy of its chat's folder, or shares one. */
  findCopy(sessionId: string): string | undefined {
    return this.#agents.get(sessionId)?.folders?.workspaceRoot
  }

  /** The folders of which an agent has a copy, the nearest first. It may read them. */
  listOriginals(sessionId: string): string[] {
    return listOriginals(this.#getSession(sessionId))
  }

  /** Decides what is open in a session whose mode was changed, as that mode does. */
  followMode(sessionId: string): void {
    this.approvals.followMode(sessionId)
  }

  /** What the person has allowed for the rest of the session. */
  listSessionAllowed(sessionId: string): SessionAllowance[] {
    return [...this.#scopes.listSessionGrants(sessionId), ...this.approvals.listGrants(sessionId)]
  }

  revokeSessionAllowed(sessionId: string, allowance: SessionAllowance): void {
    if ('path' in allowance) this.#scopes.revokeSessionGrant(sessionId, allowance)
    else this.approvals.revokeGrant(sessionId, allowance)
    this.#needs.broadcast({ kind: 'session-allowance-revoked', sessionId, payload: allowance })
  }

  /**
   * Refuses what sessions wait for that are stopped, archived or deleted, and forgets what they were granted. Answers
   * how many approvals were open.
   */
  invalidatePendingApprovals(sessionIds: readonly string[]): number {
    for (const sessionId of sessionIds) this.#scopes.clearSessionGrants(sessionId)
    this.approvals.forgetGrants(sessionIds)
    return this.requests.withdraw(sessionIds).filter(({ kind }) => kind === 'approval-requested').length
  }

  /** What a chat's agent, or one that works for it, may touch at this moment. */
  buildSessionScope(sessionId: string): PathScope {
    return this.#withGuards(this.#buildScope(sessionId), this.#getSession(sessionId))
  }

  /** What agents may touch that work on a project outside of any session. Nothing for a blank path. */
  buildProjectScope(project: { projectPath: string }): PathScope | undefined {
    const scope = this.#scopes.buildProjectScope(project)
    return scope && this.#withGuards(scope, { ...project, workspaceRoot: project.projectPath })
  }

  scopeSnapshotFor(sessionId: string): ScopeSnapshot {
    return this.#scopes.scopeSnapshotFor(sessionId, this.#getSession(sessionId))
  }

  /** Writes the decisions that are not on the disk yet. */
  async dispose(): Promise<void> {
    await this.audit.flush()
  }

  #getPolicy(sessionId: string): Omit<ApprovalPolicy, 'isGranted'> {
    const { config, listOpenFolders } = this.#needs
    const session = this.#getSession(sessionId)
    const { mode, metadata, projectPath, workspaceRoot } = session
    return {
      mode,
      onlyReviews: metadata?.doverOvoderSourceSessionId !== undefined,
      commandRules: {
        allow: config.get(allowedCommands),
        deny: config.get(deniedCommands),
      },
      openFolders: listOpenFolders?.(projectPath, workspaceRoot) ?? [],
      buildScopes: () => {
        const scope = this.#buildScope(sessionId)
        return [scope, this.#guard(session, scope)]
      },
      isAlwaysAllowed: (entry) => isAlwaysAllowed(config, projectPath, entry),
    }
  }

  #buildScope(sessionId: string): PathScope {
    const scope = this.#scopes.buildSessionScope(findRootSession(sessionId), this.#getSession(sessionId))
    return this.#agents.get(sessionId)?.narrow?.(scope) ?? scope
  }

  /**
   * Adds the guards to a scope for the tools themselves: a path may have become a link to a guarded file since its call
   * was allowed.
   */
  #withGuards(scope: PathScope, folders: SessionFolders): PathScope {
    return { ...scope, rules: [...scope.rules, ...this.#guard(folders, scope).rules] }
  }

  #guard(folders: SessionFolders, scope: PathScope): PathScope {
    const guarded = this.#needs.listGuardedPaths?.(folders.workspaceRoot) ?? []
    return guardRules(folders, { folders: this.#ownFolders, guarded }, scope)
  }

  #getSession(sessionId: string): GatedSession {
    const session = this.#needs.sessions.getSession(findRootSession(sessionId))
    if (!session) throw new Error(`Unknown session: ${sessionId}`)
    const copy = this.#agents.get(sessionId)?.folders
    return copy ? { ...session, ...copy, copiedFrom: session } : session
  }

  #record({ sessionId, toolName, decision, explanation }: ApprovalAudit): void {
    const { riskCategory = 'unknown', reasonCode = 'unknown_tool', reason, scope } = explanation
    const { automationRun } = this.#needs.sessions.getSession(sessionId)?.marks ?? {}
    this.audit.record({
      at: new Date(this.#needs.now()).toISOString(),
      sessionId,
      toolName,
      decision,
      result: decision,
      category: riskCategory,
      reasonCode,
      ...(automationRun
        ? { actor: 'automation', reason: reasonCode, scope: `automation:${automationRun.scheduleId}` }
        : { actor: 'agent', reason, scope }),
    })
  }
}
