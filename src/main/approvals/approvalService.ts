import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { findRootSession, replaceFields, type ToolApprovalDecision, type ToolCallFacts } from '@loomdesk/engine-shared'
import type { EventEnvelope } from '@loomdesk/ipc'
import type {
  ApprovalAnswer,
  ApprovalExplanation,
  ApprovalPage,
  ApprovalRequest,
  PathGrant,
} from '@loomdesk/ipc/areas/approval'
import type { AlwaysAllowEntry, SessionAllowance } from '@loomdesk/ipc/areas/permission'
import type { SessionOrigin } from '@loomdesk/ipc/areas/session'
import {
  judgeToolCall,
  toAlwaysAllowEntry,
  type ApprovalPolicy,
  type CallVerdict,
  type JudgedCall,
} from './judgeToolCall.ts'
import type { OpenRequests, RequestEvent, StandInDecision } from './openRequests.ts'
import { listSubjects } from './toolCommands.ts'
import type { RiskReviews } from './riskReviews.ts'
import { explainApproval } from './toolRisk.ts'

export interface ToolCallRequest {
  sessionId: string
  toolName: string
  /** The arguments as the model sent them. */
  input: unknown
  facts: ToolCallFacts
  /** The tool wants a person to confirm this call, whatever the mode. */
  requireConfirmation?: boolean
  /** A hook wants a person to decide this once, whatever the mode and the rules. This is why; it may be empty. */
  review?: string
  /** Ends the wait for an answer together with the call. */
  signal?: AbortSignal
  /** The calls of the same answer that come after it. */
  following?: readonly Pick<ToolCallRequest, 'toolName' | 'input' | 'facts'>[]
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
  requests: OpenRequests
  /** Reads what holds for a chat, or for an agent that works for it. */
  getPolicy: (sessionId: string) => Omit<ApprovalPolicy, 'isGranted'>
  /** What has started the session, unless it was a person. */
  getOrigin: (sessionId: string) => SessionOrigin | undefined
  /** Says where a call of the built-in browser's tools acts. */
  describePage: (call: ToolCallRequest) => ApprovalPage | undefined
  /** Opens a path to the session. */
  grantScope: (sessionId: string, grant: PathGrant) => void
  /** Lets a tool, or one command, run unasked in the session's project from now on. */
  persistAlwaysAllow: (sessionId: string, entry: AlwaysAllowEntry) => Promise<void>
  auditDecision: (audit: ApprovalAudit) => void
  /** Looks at what only a session's mode allows. */
  reviews?: RiskReviews | undefined
}

type CallAllowance = Exclude<SessionAllowance, PathGrant>

interface ParkedCall {
  /** The chat that shows the request. The call's own session is the same, or that of a delegated agent. */
  sessionId: string
  call: ToolCallRequest
  request: ApprovalRequest
  /** The commands and sites that an answer beyond this call allows. `undefined` stands for the whole tool. */
  subjects: readonly (string | undefined)[]
  /** What the tool is told when a person allows the call. */
  approval: ToolCallAnswer
  answer: PromiseWithResolvers<ToolCallAnswer>
  /** The person is asked in every mode. */
  isUpToPerson: boolean
  /** A person has answered, and the rule that they wished for is being stored. */
  isAnswered: boolean
}

/** The gate that every tool call passes before it runs. It decides by the rules, or lets a person decide. */
export class ApprovalService {
  readonly #needs: Needs
  readonly #parked = new Map<string, ParkedCall>()
  /** What a person allowed for the rest of a session, by `grantKey`. */
  readonly #grants = new Map<string, Map<string, CallAllowance>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers once the call is decided, for which a person may take any time. */
  async handleApprovalRequest(call: ToolCallRequest): Promise<ToolCallAnswer> {
    const { toolName, facts, review } = call
    const sessionId = findRootSession(call.sessionId)
    const isUpToPerson = review !== undefined
    let verdict = this.#judge(call.sessionId, isUpToPerson ? { ...call, facts: { ...facts, asks: 'always' } } : call)
    if (this.#needsReview(verdict)) verdict = await this.#review(call, verdict)
    const { action, explanation } = verdict
    if (isUpToPerson && action !== 'deny') return this.#ask(call, { ...explanation, review }, toAnswer(verdict), true)
    if (action === 'ask') return this.#ask(call, explanation, toAnswer(verdict))
    this.#needs.auditDecision({ sessionId, toolName, decision: action, explanation })
    return toAnswer(verdict)
  }

  #needsReview({ isUpToMode }: CallVerdict): boolean {
    return isUpToMode === true && this.#needs.reviews?.isOn === true
  }

  async #review(call: ToolCallRequest, { explanation }: CallVerdict): Promise<CallVerdict> {
    const { sessionId, signal, following = [] } = call
    const listFollowing = () =>
      following.flatMap((next) => {
        const verdict = this.#judge(sessionId, next)
        return verdict.isUpToMode ? { ...next, explanation: verdict.explanation } : []
      })
    const status = await this.#needs.reviews?.review(sessionId, { ...call, explanation }, { signal, listFollowing })
    // The person may have chosen another mode meanwhile, or allowed the tool.
    const verdict = this.#judge(sessionId, call)
    if (status === undefined || !verdict.isUpToMode) return verdict
    return { ...verdict, action: 'ask', explanation: { ...verdict.explanation, classifier: { status } } }
  }

  /** Decides what is open as the session's mode does now. */
  followMode(sessionId: string): void {
    for (const parked of this.#parked.values()) {
      const { call, request, isUpToPerson, isAnswered } = parked
      if (parked.sessionId !== sessionId || isUpToPerson || isAnswered || request.choices) continue
      const verdict = this.#judge(call.sessionId, call)
      // A call that a model would have to review stays with the person, who has been asked already.
      if (verdict.action !== 'ask' && !this.#needsReview(verdict)) this.#answer(parked, toAnswer(verdict))
    }
  }

  isAllowed(call: ToolCallRequest): boolean {
    return this.#judge(call.sessionId, call).action === 'allow'
  }

  /** Asks a person whatever the mode, and whatever they have answered before. */
  confirm(call: ToolCallRequest): Promise<ToolCallAnswer> {
    return this.#ask(call, explainApproval(call.toolName, call.facts), { approved: true }, true)
  }

  async #ask(
    call: ToolCallRequest,
    explanation: ApprovalExplanation,
    approval: ToolCallAnswer,
    isUpToPerson = false,
  ): Promise<ToolCallAnswer> {
    const { toolName, input, facts, following = [] } = call
    const { owner, commands, secretFields = [] } = facts
    const sessionId = findRootSession(call.sessionId)
    const origin = this.#needs.getOrigin(sessionId)
    const page = owner === 'application' ? this.#needs.describePage(call) : undefined
    const isResting = explanation.classifier?.status === 'paused'
    const toBeAsked = following.filter((next) => {
      const { action, isUpToMode } = this.#judge(call.sessionId, next)
      return action === 'ask' || (isUpToMode && isResting)
    }).length
    const parked: ParkedCall = {
      sessionId,
      call,
      request: {
        approvalId: randomUUID(),
        ...(call.sessionId !== sessionId && { agentSessionId: call.sessionId }),
        toolName,
        ...(owner !== 'application' && { owner }),
        ...(commands[0] && { command: commands[0].command }),
        input: replaceFields(input, secretFields, () => '[secret]'),
        ...(page && { page }),
        explanation,
        ...(explanation.choices && { choices: explanation.choices }),
        ...(origin && { origin }),
        ...(toBeAsked > 0 && { following: toBeAsked }),
      },
      subjects: listSubjects(facts),
      approval,
      answer: Promise.withResolvers(),
      isUpToPerson,
      isAnswered: false,
    }
    const given = this.#needs.requests.answerInstead(approvalEnvelope(parked), call)
    if (given && 'decision' in given) {
      if (given.ruling) this.#follow(parked, given.decision, given.ruling)
      else await this.#take(parked, given)
      return parked.answer.promise
    }
    return this.#park(parked)
  }

  /** Takes a person's answer. When it fails, the request stays open. */
  async resolve({ approvalId, decision, sessionId, grant, selection }: ApprovalAnswer): Promise<void> {
    const parked = this.#parked.get(approvalId)
    if (!parked || parked.isAnswered) throw alreadyResolvedError(approvalId)
    if (sessionId !== parked.sessionId) {
      throw new Error(`approvalId ${approvalId} does not belong to session ${sessionId}`)
    }
    await this.#take(parked, { decision, grant, selection })
  }

  async #take(
    parked: ParkedCall,
    { decision, grant, selection }: Pick<ApprovalAnswer, 'decision' | 'grant' | 'selection'>,
  ): Promise<void> {
    const { choices, explanation } = parked.request
    if (selection !== undefined && !choices?.includes(selection)) {
      throw new Error(`"${selection}" is not one of the offered choices`)
    }
    if (grant && !isOfferedGrant(grant, explanation)) {
      throw new Error(`The request is not about ${grant.kind} access to ${grant.path}`)
    }
    if (decision === 'deny') {
      this.#answer(parked, { approved: false, reason: 'denied by user', refusedByPerson: true })
      return
    }
    const { covers } = explanation
    // No rule is as narrow as a path or a single step of a tool, so there "always" holds for the session.
    const canBeRule = covers === 'commands' || covers === 'sites' || covers === 'tool'
    if (decision === 'allow_always' && canBeRule) await this.#allowAlways(parked)
    else if (decision !== 'allow') this.#allowForSession(parked)
    if (decision !== 'allow' && grant) this.#needs.grantScope(parked.sessionId, grant)
    this.#answer(parked, { ...parked.approval, ...(selection !== undefined && { selection }) })
  }

  /** Answers by a ruling. Nobody has seen the request, and nobody is told of its end. */
  #follow(
    parked: ParkedCall,
    decision: StandInDecision['decision'],
    { reason, detail }: NonNullable<StandInDecision['ruling']>,
  ): void {
    const answer = decision === 'allow' ? parked.approval : { approved: false, reason: detail }
    this.#settle(parked, answer, { ...parked.request.explanation, reasonCode: reason })
  }

  listGrants(sessionId: string): CallAllowance[] {
    const allowances = [...(this.#grants.get(sessionId)?.values() ?? [])]
    // Nothing tells the single steps of a tool apart without their input.
    return allowances.filter((one, index) => allowances.findIndex((other) => isDeepStrictEqual(one, other)) === index)
  }

  revokeGrant(sessionId: string, revoked: CallAllowance): void {
    const grants = this.#grants.get(sessionId)
    for (const [key, allowance] of grants ?? []) if (isDeepStrictEqual(allowance, revoked)) grants?.delete(key)
  }

  /** Forgets what was allowed in sessions that can no longer run. */
  forgetGrants(sessionIds: readonly string[]): void {
    for (const sessionId of sessionIds) this.#grants.delete(sessionId)
  }

  /**
   * Judges a call by the rules of this moment. What a person allows in a chat holds for all agents that work for it.
   */
  #judge(askedBy: string, call: JudgedCall): CallVerdict {
    const grants = this.#grants.get(findRootSession(askedBy))
    return judgeToolCall(call, {
      ...this.#needs.getPolicy(askedBy),
      isGranted: (command) =>
        grants?.has(grantKey(call, command)) === true ||
        (call.facts.isReadingOfMore === true && grants?.has(grantKey(call, command, true)) === true),
    })
  }

  #park(parked: ParkedCall): Promise<ToolCallAnswer> {
    const { call, request, answer } = parked
    this.#needs.requests.open({
      id: request.approvalId,
      askedBy: call.sessionId,
      event: approvalEnvelope(parked),
      signal: call.signal,
      withdraw: (end) => this.#withdraw(parked, end),
    })
    this.#parked.set(request.approvalId, parked)
    return answer.promise
  }

  #withdraw(parked: ParkedCall, end: 'call' | 'session'): void {
    const reason = end === 'call' ? 'the call was stopped' : 'session is no longer active'
    this.#settle(parked, { approved: false, reason }, { reason: 'unknown_tool', scope: `${end}-invalidated` })
    if (end === 'call') this.#announce(parked)
  }

  /** The end of a session takes its requests with it. Any other end has to be told. */
  #answer(parked: ParkedCall, given: ToolCallAnswer): void {
    const wasOpen = this.#parked.has(parked.request.approvalId)
    this.#settle(parked, given)
    if (wasOpen) this.#announce(parked)
  }

  #announce({ sessionId, request: { approvalId } }: ParkedCall): void {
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
    this.#needs.requests.close(approvalId)
    this.#needs.auditDecision({ sessionId, toolName, decision: given.approved ? 'allow' : 'deny', explanation })
  }

  #allowForSession({ sessionId, call, request, subjects }: ParkedCall): void {
    const { covers } = request.explanation
    if (!covers || covers === 'path') return
    const onlyReads = covers === 'reading'
    const grants = this.#grants.get(sessionId) ?? new Map<string, CallAllowance>()
    this.#grants.set(sessionId, grants)
    for (const command of subjects) {
      const allowance = {
        ...toAlwaysAllowEntry(call, command),
        ...(call.requireConfirmation && { isStep: true as const }),
        ...(onlyReads && { onlyReads }),
      }
      grants.set(grantKey(call, command, onlyReads), allowance)
    }
  }

  /** The rules are stored before the tool may run, so that the next call already finds them. */
  async #allowAlways(parked: ParkedCall): Promise<void> {
    const { sessionId, call, request, subjects } = parked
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

/** What a verdict means for the call, or what the person's yes would. */
function toAnswer(verdict: CallVerdict): ToolCallAnswer {
  if (verdict.action === 'deny') return { approved: false, reason: verdict.reason }
  const { approvedPaths } = verdict
  return { approved: true, ...(approvedPaths && { approvedPaths }) }
}

/** Every interface gets the same, whether it was there at the time or comes back later. */
function approvalEnvelope({ sessionId, request }: ParkedCall): RequestEvent {
  return { kind: 'approval-requested', sessionId, payload: request }
}

function alreadyResolvedError(approvalId: string): Error {
  return new Error(`Unknown or already-resolved approvalId: ${approvalId}`)
}

/** A person opens what the card shows: its path, or the folder that holds it. */
function isOfferedGrant({ path, kind }: PathGrant, { covers, access, ...shown }: ApprovalExplanation): boolean {
  return covers === 'path' && kind === access && (path === shown.path || path === shown.directory)
}

/** Allows a tool, what it reads or one command of it, or, where the tool wanted a confirmation, the very same input. */
function grantKey(
  { toolName, input, facts, requireConfirmation }: JudgedCall,
  command?: string,
  onlyReads = false,
): string {
  return JSON.stringify([facts.owner, toolName, command, requireConfirmation && input, onlyReads])
}
