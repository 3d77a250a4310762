import type { EventEnvelope } from '@loomdesk/ipc'
import type { QuestionAnswer } from '@loomdesk/ipc/areas/question'
import type { Logger } from '../platform/index.ts'
import type { ToolCallRequest } from './approvalService.ts'

/** How interfaces hear of a request, whether they were there at the time or come back later. */
export type RequestEvent = EventEnvelope<'approval-requested' | 'question-asked'>

/** What is said in the person's place, where nobody is there to ask. It counts like an answer of theirs, for this once. */
export type StandInAnswer =
  | Pick<QuestionAnswer, 'answer'>
  | StandInDecision
  /** Why a question gets no answer. */
  | { refusal: string }

export interface StandInDecision {
  decision: 'allow' | 'deny'
  selection?: string
  /** Rules decide, and not the person's word: an agent that is refused again and again is stopped. */
  ruling?: {
    /** The reason for the record of decisions. */
    reason: string
    /** The reason for the agent. */
    detail: string
  }
}

/** Something that an agent waits for until a person answers. */
export interface OpenRequest {
  id: string
  /** The session that asked: that of the chat which shows the request, or a delegated agent's. */
  askedBy: string
  event: RequestEvent
  /** The signal of the call that waits for the answer. The request ends with the call. */
  signal?: AbortSignal | undefined
  /** Lets the agent hear that there will be no answer. Has to close the request. */
  withdraw(end: 'call' | 'session'): void
}

interface Needs {
  broadcast: (event: EventEnvelope) => void
  /** Shows, before it returns, whether the session waits for a person. When it throws, nobody is asked. */
  setPendingApproval: (sessionId: string, pending: boolean) => void
  /** Answers for the person, or `undefined` to ask them. Questions have no `call`. */
  answerInstead?: (request: RequestEvent, call?: ToolCallRequest) => StandInAnswer | undefined
  log: Pick<Logger, 'warn'>
}

/** All that agents wait for. A session waits for a person as long as anything of it is open, whatever kind it is. */
export class OpenRequests {
  readonly #needs: Needs
  readonly #requests = new Map<string, OpenRequest>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Call it before you open a request. */
  answerInstead(event: RequestEvent, call?: ToolCallRequest): StandInAnswer | undefined {
    return this.#needs.answerInstead?.(event, call)
  }

  /** Nothing in here waits, so that nobody ever sees a request half open. When it throws, nothing is open. */
  open(request: OpenRequest): void {
    const { id, event, signal } = request
    signal?.throwIfAborted()
    this.#needs.setPendingApproval(event.sessionId, true)
    this.#requests.set(id, request)
    this.#needs.broadcast(event)
    signal?.addEventListener('abort', () => this.#requests.has(id) && request.withdraw('call'), { once: true })
  }

  /** Call it when the agent has its answer. It never throws. */
  close(id: string): void {
    const request = this.#requests.get(id)
    if (!request) return
    this.#requests.delete(id)
    const { sessionId } = request.event
    if (this.list(sessionId).length > 0) return
    try {
      this.#needs.setPendingApproval(sessionId, false)
    } catch (error) {
      // The agent goes on all the same.
      this.#needs.log.warn({ err: error, sessionId }, 'The end of a wait could not be shown')
    }
  }

  /** The open requests of a chat, or of all. */
  list(sessionId?: string): RequestEvent[] {
    const events = Array.from(this.#requests.values(), ({ event }) => event)
    return sessionId === undefined ? events : events.filter((event) => event.sessionId === sessionId)
  }

  /** Withdraws what sessions wait for that can no longer run, and answers what it was. */
  withdraw(sessionIds: readonly string[]): RequestEvent[] {
    const withdrawn = [...this.#requests.values()].filter(
      ({ event, askedBy }) => sessionIds.includes(event.sessionId) || sessionIds.includes(askedBy),
    )
    for (const request of withdrawn) request.withdraw('session')
    return withdrawn.map(({ event }) => event)
  }
}
