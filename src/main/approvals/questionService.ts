import { randomUUID } from 'node:crypto'
import type { Question } from '@loomdesk/engine-core'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { AgentQuestion, QuestionAnswer } from '@loomdesk/ipc/areas/question'
import { findRootSession } from './findRootSession.ts'
import type { WaitingSessions } from './waitingSessions.ts'

interface Needs {
  broadcast: (event: EventEnvelope) => void
  waiting: WaitingSessions
}

interface OpenQuestion {
  /** The chat that shows the question. */
  sessionId: string
  /** The session that asked: the same, or that of a delegated agent. */
  askedBy: string
  question: AgentQuestion
  answer: PromiseWithResolvers<string>
  /** Ends the timer and the watch on the asker's signal. */
  release: AbortController
}

/** What timers can hold, almost 25 days. They fire at once for a longer time. */
const MAX_TIMER_MS = 2 ** 31 - 1

/** Holds the questions of agents until a person answers them. */
export class QuestionService {
  readonly #needs: Needs
  readonly #open = new Map<string, OpenQuestion>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Fails when nobody answers in time, the signal aborts or the session ends. */
  ask(sessionId: string, question: Question, signal?: AbortSignal): Promise<string> {
    return this.#ask(sessionId, question, signal).answer
  }

  /** Asks one to three questions at once and answers in their order. */
  async askMany(sessionId: string, questions: readonly Question[], signal?: AbortSignal): Promise<string[]> {
    if (questions.length === 0) throw new Error('ask_questions requiere al menos una pregunta')
    if (questions.length > 3) throw new Error('ask_questions admite como máximo tres preguntas')
    const asked = questions.map((question) => this.#ask(sessionId, question, signal))
    try {
      return await Promise.all(asked.map(({ answer }) => answer))
    } catch (error) {
      // The agent goes on without them: an answer would reach nobody.
      for (const { questionId } of asked) this.#expire(questionId)
      throw error
    }
  }

  /** Takes a person's answer. When it fails, the question stays open. */
  resolve({ questionId, answer, sessionId }: QuestionAnswer): void {
    const open = this.#open.get(questionId)
    if (!open) throw new Error(`Unknown or already-resolved questionId: ${questionId}`)
    if (sessionId !== open.sessionId) {
      throw new Error(`questionId ${questionId} does not belong to session ${sessionId}`)
    }
    if (answer.trim() === '') throw new Error('answer must not be empty')
    const { allowFreeText, options } = open.question
    if (!allowFreeText && !options.includes(answer)) {
      throw new Error(`answer "${answer}" is not one of the offered options`)
    }
    open.answer.resolve(answer)
    this.#close(questionId, open, 'question-resolved')
  }

  /** Withdraws the questions of sessions that can no longer run, and answers how many there were. */
  invalidateSessions(sessionIds: readonly string[]): number {
    const withdrawn = [...this.#open].filter(
      ([, { sessionId, askedBy }]) => sessionIds.includes(sessionId) || sessionIds.includes(askedBy),
    )
    for (const [questionId, open] of withdrawn) {
      open.answer.reject(new Error('la sesión ya no está activa'))
      this.#close(questionId, open)
    }
    return withdrawn.length
  }

  listPending(sessionId: string): AgentQuestion[] {
    return [...this.#open.values()].filter((open) => open.sessionId === sessionId).map(({ question }) => question)
  }

  #ask(
    askedBy: string,
    { question, options, allowFreeText = false, notes, timeoutMs }: Question,
    signal?: AbortSignal,
  ): { questionId: string; answer: Promise<string> } {
    const questionId = randomUUID()
    const open: OpenQuestion = {
      sessionId: findRootSession(askedBy),
      askedBy,
      question: {
        questionId,
        question,
        options,
        allowFreeText,
        ...(notes && { notes }),
        ...(timeoutMs !== undefined && { timeoutMs }),
      },
      answer: Promise.withResolvers(),
      release: new AbortController(),
    }
    try {
      if (signal?.aborted) throw cancellationError()
      this.#needs.waiting.begin(open.sessionId)
    } catch (error) {
      open.answer.reject(error)
      return { questionId, answer: open.answer.promise }
    }
    this.#open.set(questionId, open)
    this.#needs.broadcast(questionEnvelope(open))
    this.#watch(questionId, open, signal)
    return { questionId, answer: open.answer.promise }
  }

  /** Ends the question when its time is up or its turn is stopped. */
  #watch(questionId: string, open: OpenQuestion, signal: AbortSignal | undefined): void {
    const released = open.release.signal
    const { timeoutMs } = open.question
    if (timeoutMs !== undefined) {
      const timer = setTimeout(() => this.#expire(questionId), Math.min(timeoutMs, MAX_TIMER_MS))
      released.addEventListener('abort', () => clearTimeout(timer))
    }
    const cancel = () => {
      open.answer.reject(cancellationError())
      this.#close(questionId, open, 'question-resolved')
    }
    signal?.addEventListener('abort', cancel, { signal: released })
  }

  #expire(questionId: string): void {
    const open = this.#open.get(questionId)
    if (!open) return
    open.answer.reject(new Error('La pregunta expiró sin respuesta'))
    this.#close(questionId, open, 'question-expired')
  }

  /** The end of a session takes its questions with it. Any other end has to be told. */
  #close(
    questionId: string,
    { sessionId, release }: OpenQuestion,
    kind?: 'question-resolved' | 'question-expired',
  ): void {
    this.#open.delete(questionId)
    release.abort()
    this.#needs.waiting.end(sessionId)
    if (kind) this.#needs.broadcast({ kind, sessionId, payload: { questionId, sessionId } })
  }
}

function questionEnvelope({ sessionId, question }: OpenQuestion): EventEnvelope<'question-asked'> {
  return { kind: 'question-asked', sessionId, payload: { ...question, sessionId } }
}

function cancellationError(): Error {
  return new Error('La pregunta se canceló porque el turno se detuvo')
}
