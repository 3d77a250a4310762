import type { AskQuestionExecutor, AskQuestionsExecutor, PathScope } from '@loomdesk/engine-core'
import type { RequestToolApproval } from '@loomdesk/engine-shared'
import type { EventEnvelope, SessionMode } from '@loomdesk/ipc'
import { allowedCommands, deniedCommands, type ScopeSnapshot } from '@loomdesk/ipc/areas/permission'
import type { AgentQuestion } from '@loomdesk/ipc/areas/question'
import type { ServiceBase } from '../service/index.ts'
import { addAlwaysAllow, isAlwaysAllowed } from './alwaysAllow.ts'
import { ApprovalService, type ApprovalAudit, type ToolCallAnswer, type ToolCallRequest } from './approvalService.ts'
import { findRootSession } from './findRootSession.ts'
import type { ApprovalPolicy } from './judgeToolCall.ts'
import { PermissionAudit } from './permissionAudit.ts'
import { QuestionService } from './questionService.ts'
import { AccessScopes, type MemoryFolders } from './accessScopes.ts'
import { guardRules, type SessionFolders } from './guardRules.ts'
import { WaitingSessions } from './waitingSessions.ts'

/** What the gate needs to know of a chat session. */
export interface GatedSession extends SessionFolders {
  mode: SessionMode
}

export interface ApprovalNeeds extends ServiceBase {
  /** Where the desktop keeps the key that protects the stored ones. */
  appDataDir?: string | undefined
  sessions: {
    getSession: (sessionId: string) => GatedSession | undefined
    /** Shows, before it returns, whether the session waits for a person. When it throws, nobody is asked. */
    setPendingApproval: (sessionId: string, pending: boolean) => void
  }
  memory?: MemoryFolders
}

/** Stands between agents and the person: decides about tool calls, asks the person, and hands the answers back. */
export class ApprovalGate {
  readonly approvals: ApprovalService
  readonly questions: QuestionService
  readonly audit: PermissionAudit
  readonly #needs: ApprovalNeeds
  readonly #scopes: AccessScopes
  readonly #ownFolders: readonly string[]

  constructor(needs: ApprovalNeeds) {
    const { dataDir, appDataDir, config, broadcast, sessions, log } = needs
    this.#needs = needs
    this.#scopes = new AccessScopes(needs)
    this.#ownFolders = appDataDir === undefined ? [dataDir] : [dataDir, appDataDir]
    this.audit = new PermissionAudit(needs)
    const waiting = new WaitingSessions((sessionId, pending) => sessions.setPendingApproval(sessionId, pending), log)
    this.questions = new QuestionService({ broadcast, waiting })
    this.approvals = new ApprovalService({
      broadcast,
      waiting,
      getPolicy: (sessionId) => this.#getPolicy(sessionId),
      grantScope: (sessionId, grant) => this.#scopes.addSessionGrant(sessionId, grant),
      persistAlwaysAllow: (sessionId, entry) => addAlwaysAllow(config, this.#getSession(sessionId).projectPath, entry),
      auditDecision: (decision) => this.#record(decision),
    })
  }

  /** For the engine, which asks about each call. */
  readonly requestToolApproval: RequestToolApproval = (request) => this.approvals.handleApprovalRequest(request)

  /** For tools that ask while they run. What the engine let through for that reason is up to the person now. */
  readonly approve = ({ facts, ...call }: ToolCallRequest): Promise<ToolCallAnswer> =>
    this.approvals.handleApprovalRequest({ ...call, facts: { ...facts, asks: facts.asks && 'always' } })

  readonly askQuestion: AskQuestionExecutor = (question, options, { sessionId, signal }, extras) =>
    this.questions.ask(sessionId, { question, options, ...extras }, signal)

  readonly askQuestions: AskQuestionsExecutor = (questions, { sessionId, signal }) =>
    this.questions.askMany(sessionId, questions, signal)

  /**
   * For sessions that are stopped, archived or deleted: refuses what they wait for and forgets what they were granted.
   * Answers how many approvals were open.
   */
  invalidatePendingApprovals(sessionIds: readonly string[]): number {
    for (const sessionId of sessionIds) this.#scopes.clearSessionGrants(sessionId)
    this.questions.invalidateSessions(sessionIds)
    return this.approvals.invalidateSessions(sessionIds)
  }

  listPendingEnvelopes(sessionIds?: readonly string[]): EventEnvelope<'approval-requested'>[] {
    return this.approvals.listPendingEnvelopes(sessionIds)
  }

  /** The session's open questions. */
  listPending(sessionId: string): AgentQuestion[] {
    return this.questions.listPending(sessionId)
  }

  /** What the session's agents may touch at this moment. `writeFolders` are worktrees of tasks that it handed out. */
  buildSessionScope(sessionId: string, writeFolders?: readonly string[]): PathScope {
    const rootSessionId = findRootSession(sessionId)
    const session = this.#getSession(rootSessionId)
    const scope = this.#scopes.buildSessionScope(rootSessionId, session, writeFolders)
    return this.#withGuards(scope, session)
  }

  /** The same for agents that work on a project outside of any session. Nothing for a blank path. */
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
    const { config, memory } = this.#needs
    const session = this.#getSession(sessionId)
    const { mode, projectPath } = session
    return {
      mode,
      commandRules: {
        allow: config.get(allowedCommands),
        deny: config.get(deniedCommands),
      },
      memoryDir: memory?.resolveSessionMemoryDir(projectPath),
      buildScopes: () => {
        const scope = this.#scopes.buildSessionScope(sessionId, session)
        return [scope, guardRules(session, this.#ownFolders, scope)]
      },
      isAlwaysAllowed: (entry) => isAlwaysAllowed(config, projectPath, entry),
    }
  }

  /** For the tools themselves: a path may have become a link to a guarded file since its call was allowed. */
  #withGuards(scope: PathScope, folders: SessionFolders): PathScope {
    return { ...scope, rules: [...scope.rules, ...guardRules(folders, this.#ownFolders, scope).rules] }
  }

  #getSession(sessionId: string): GatedSession {
    const session = this.#needs.sessions.getSession(sessionId)
    if (!session) throw new Error(`Unknown session: ${sessionId}`)
    return session
  }

  #record({ sessionId, toolName, decision, explanation }: ApprovalAudit): void {
    const { riskCategory = 'unknown', reasonCode = 'unknown_tool', reason, scope } = explanation
    this.audit.record({
      at: new Date(this.#needs.now()).toISOString(),
      sessionId,
      toolName,
      decision,
      result: decision,
      actor: 'agent',
      category: riskCategory,
      reasonCode,
      reason,
      scope,
    })
  }
}
