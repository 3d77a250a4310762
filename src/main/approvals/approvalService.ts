import { randomUUID } from 'node:crypto'
import type { ToolApprovalDecision, ToolCallFacts } from '@loomdesk/engine-shared'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { ApprovalAnswer, ApprovalExplanation, ApprovalRequest, PathGrant } from '@loomdesk/ipc/areas/approval'
import type { AlwaysAllowEntry } from '@loomdesk/ipc/areas/permission'
import { findRootSession } from './findRootSession.ts'
import { judgeToolCall, toAlwaysAllowEntry, type ApprovalPolicy } from './judgeToolCall.ts'
import { listSubjects } from './toolCommands.ts'
import type { WaitingSessions } from './waitingSessions.ts'

export interface ToolCallRequest {
  sessionId: string
  toolName: string
  /** As the model sent it. */
  input: unknown
  facts: ToolCallFacts
  /** The tool wants a person to confirm this call, whatever the mode. */
  requireConfirmation?: boolean
}

export interface ToolCallAnswer extends ToolApprovalDecision {
  /** Which of the offered choices the person picked. */
  selection?: string
}

export interface ApprovalAudit {
  sessionId: string
  toolName: string
  decision: 'allow' | 'deny'
  explanation: Pick<ApprovalExplanation, 'riskCategory' | 'reasonCode' | 'reason' | 'scope'>
}

interface Needs {
  broadcast: (event: EventEnvelope) => void
  waiting: WaitingSessions
  getPolicy: (sessionId: string) => Omit<ApprovalPolicy, 'isGranted'>
  /** Opens a path to the session. */
  grantScope: (sessionId: string, grant: PathGrant) => void
  /** Lets a tool, or one command, run unasked in the session's project from now on. */
  persistAlwaysAllow: (sessionId: string, entry: AlwaysAllowEntry) => Promise<void>
  auditDecision: (audit: ApprovalAudit) => void
}

interface ParkedCall {
  /** The chat that shows the request. The call's own session is the same, or that of a delegated agent. */
  sessionId: string
  call: ToolCallRequest
  request: ApprovalRequest
  /** What is allowed together with the call. */
  subjects: readonly (string | undefined)[]
  /** What the tool is told when a person allows the call. */
  approval: ToolCallAnswer
  answer: PromiseWithResolvers<ToolCallAnswer>
  /** A person has answered, and the rule that they wished for is being stored. */
  isAnswered: boolean
}

/** The gate that every tool call passes before it runs. It decides by the rules, or lets a person decide. */
export class ApprovalService {
  readonly #needs: Needs
  readonly #parked = new Map<string, ParkedCall>()
  /** What a person allowed for the rest of a session. */
  readonly #grants = new Map<string, Set<string>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers once the call is decided, for which a person may take any time. */
  async handleApprovalRequest(call: ToolCallRequest): Promise<ToolCallAnswer> {
    const { toolName, input, facts } = call
    const { owner, commands } = facts
    const sessionId = findRootSession(call.sessionId)
    const verdict = judgeToolCall(call, {
      ...this.#needs.getPolicy(sessionId),
      isGranted: (command) => this.#grants.get(sessionId)?.has(grantKey(call, command)) === true,
    })
    const { action, explanation } = verdict
    if (action !== 'ask') this.#needs.auditDecision({ sessionId, toolName, decision: action, explanation })
    if (action === 'deny') return { approved: false, reason: verdict.reason }
    const { approvedPaths } = verdict
    const approval = { approved: true, ...(approvedPaths && { approvedPaths }) }
    if (action === 'allow') return approval
    return this.#park({
      sessionId,
      call,
      request: {
        approvalId: randomUUID(),
        toolName,
        ...(owner !== 'application' && { owner }),
        ...(commands[0] && { command: commands[0].command }),
        input,
        explanation,
        ...(explanation.choices && { choices: explanation.choices }),
      },
      subjects: listSubjects(commands),
      approval,
      answer: Promise.withResolvers(),
      isAnswered: false,
    })
  }

  /** Takes a person's answer. When it fails, the request stays open. */
  async resolve({ approvalId, decision, sessionId, grant, selection }: ApprovalAnswer): Promise<void> {
    const parked = this.#parked.get(approvalId)
    if (!parked || parked.isAnswered) throw alreadyResolvedError(approvalId)
    if (sessionId !== parked.sessionId) {
      throw new Error(`approvalId ${approvalId} does not belong to session ${sessionId}`)
    }
    if (selection !== undefined && !parked.request.choices?.includes(selection)) {
      throw new Error(`"${selection}" is not one of the offered choices`)
    }
    if (decision === 'deny') {
      this.#answer(parked, { approved: false, reason: 'denied by user', refusedByPerson: true })
      return
    }
    // No rule is as narrow as a path or a single step of a tool, so there "always" holds for the session.
    const isNarrow = isAboutPath(parked) || parked.call.requireConfirmation
    if (decision === 'allow_always' && !isNarrow) await this.#allowAlways(parked)
    else if (decision !== 'allow') this.#allowForSession(parked)
    if (decision !== 'allow' && grant) this.#needs.grantScope(parked.sessionId, grant)
    this.#answer(parked, { ...parked.approval, ...(selection !== undefined && { selection }) })
  }

  /** The open requests as they were first sent, of some sessions or of all. */
  listPendingEnvelopes(sessionIds?: readonly string[]): EventEnvelope<'approval-requested'>[] {
    return [...this.#parked.values()]
      .filter(({ sessionId }) => !sessionIds || sessionIds.includes(sessionId))
      .map(approvalEnvelope)
  }

  /** Refuses the open requests of sessions that can no longer run, and answers how many there were. */
  invalidateSessions(sessionIds: readonly string[], reason = 'session is no longer active'): number {
    for (const sessionId of sessionIds) this.#grants.delete(sessionId)
    const cancelled = [...this.#parked.values()].filter(
      ({ sessionId, call }) => sessionIds.includes(sessionId) || sessionIds.includes(call.sessionId),
    )
    const explanation = { reason: 'unknown_tool', scope: 'session-invalidated' } as const
    for (const parked of cancelled) this.#settle(parked, { approved: false, reason }, explanation)
    return cancelled.length
  }

  /** Nothing in here waits, so that nobody ever sees a request half open. */
  #park(parked: ParkedCall): Promise<ToolCallAnswer> {
    const { sessionId, request, answer } = parked
    this.#parked.set(request.approvalId, parked)
    try {
      this.#needs.waiting.begin(sessionId)
    } catch (error) {
      this.#parked.delete(request.approvalId)
      throw error
    }
    this.#needs.broadcast(approvalEnvelope(parked))
    return answer.promise
  }

  /** The end of a session takes its requests with it. An answer has to be told. */
  #answer(parked: ParkedCall, given: ToolCallAnswer): void {
    this.#settle(parked, given)
    const { sessionId, request } = parked
    const { approvalId } = request
    this.#needs.broadcast({ kind: 'approval-resolved', sessionId, payload: { approvalId } })
  }

  #settle(
    { sessionId, request, answer }: ParkedCall,
    given: ToolCallAnswer,
    explanation: ApprovalAudit['explanation'] = request.explanation,
  ): void {
    const { approvalId, toolName } = request
    this.#parked.delete(approvalId)
    answer.resolve(given)
    this.#needs.waiting.end(sessionId)
    this.#needs.auditDecision({ sessionId, toolName, decision: given.approved ? 'allow' : 'deny', explanation })
  }

  #allowForSession(parked: ParkedCall): void {
    const { sessionId, call, subjects } = parked
    if (call.facts.asks === 'always' || isAboutPath(parked)) return
    const grants = this.#grants.get(sessionId) ?? new Set()
    this.#grants.set(sessionId, grants)
    for (const command of subjects) grants.add(grantKey(call, command))
  }

  /** The rules are stored before the tool may run, so that the next call already finds them. */
  async #allowAlways(parked: ParkedCall): Promise<void> {
    const { sessionId, call, request, subjects } = parked
    if (call.facts.asks === 'always') return
    parked.isAnswered = true
    try {
      for (const command of subjects) {
        await this.#needs.persistAlwaysAllow(sessionId, toAlwaysAllowEntry(call, command))
      }
    } finally {
      parked.isAnswered = false
    }
    // The session was stopped meanwhile.
    if (!this.#parked.has(request.approvalId)) throw alreadyResolvedError(request.approvalId)
  }
}

/** Every interface gets the same, whether it was there at the time or comes back later. */
function approvalEnvelope({ sessionId, request }: ParkedCall): EventEnvelope<'approval-requested'> {
  return { kind: 'approval-requested', sessionId, payload: request }
}

function alreadyResolvedError(approvalId: string): Error {
  return new Error(`Unknown or already-resolved approvalId: ${approvalId}`)
}

/** Whoever answers opens the path, and not the tool: they have not seen what else it would do. */
function isAboutPath({ request: { command, explanation } }: ParkedCall): boolean {
  return command === undefined && explanation.path !== undefined
}

/** Allows a tool or one command of it, or, where the tool wanted a confirmation, the very same input. */
function grantKey({ toolName, input, facts, requireConfirmation }: ToolCallRequest, command?: string): string {
  return JSON.stringify([facts.owner, toolName, command, requireConfirmation && input])
}
