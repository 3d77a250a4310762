/*
 * Puts an agent's question before a person and turns the reply, or the lack of one, into a settled
 * promise. A question is registered with `OpenRequests`, which may also answer or refuse it on the
 * spot, and is otherwise kept here under the same id until it ends. An answer, a timeout, a
 * withdrawal or the failure of a question asked beside it can end it: the promise is settled, then
 * one shared step removes the entry, the timer and the registration. Open questions live in
 * memory, under the root session of the agent that asked.
 */
import { randomUUID } from 'node:crypto'
import type { Question } from '@loomdesk/engine-core/tools'
import { findRootSession } from '@loomdesk/engine-shared'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { AgentQuestion, QuestionAnswer } from '@loomdesk/ipc/areas/question'
import type { OpenRequests, RequestEvent } from './openRequests.ts'

interface Needs {
  broadcast: (event: EventEnvelope) => void
  requests: OpenRequests
}

interface OpenQuestion {
  /** The chat that shows the question. */
  sessionId: string
  question: AgentQuestion
  answer: PromiseWithResolvers<string>
  timer?: NodeJS.Timeout
}

/** The longest time that timers can hold, almost 25 days. For a longer one they fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1

/** Holds the questions of agents until a person answers them. */
export class QuestionService {
  readonly #needs: Needs
  /**
   * By question id. An entry exists from the successful registration until `#close`, so a missing
   * id means that the question has ended or never opened.
   */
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
    // `#ask` turns its failures into rejected promises instead of throwing, so a refusal of the
    // second question cannot break off the loop and leave the first one open without an owner.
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
    // The comparison is exact: with the options `a` and `b`, neither `A` nor `a ` passes.
    if (!allowFreeText && !options.includes(answer)) {
      throw new Error(`answer "${answer}" is not one of the offered options`)
    }
    open.answer.resolve(answer)
    this.#close(questionId, open, 'question-resolved')
  }

  #ask(
    askedBy: string,
    { question, options, allowFreeText = false, notes, timeoutMs }: Question,
    signal?: AbortSignal,
  ): { questionId: string; answer: Promise<string> } {
    const questionId = randomUUID()
    // A helper such as `s1__helper` has no chat of its own, so its question goes to `s1` and names
    // the helper in `agentSessionId`.
    const sessionId = findRootSession(askedBy)
    const open: OpenQuestion = {
      sessionId,
      question: {
        questionId,
        ...(askedBy !== sessionId && { agentSessionId: askedBy }),
        question,
        options,
        allowFreeText,
        ...(notes && { notes }),
        ...(timeoutMs !== undefined && { timeoutMs }),
      },
      answer: Promise.withResolvers(),
    }
    const { answer } = open
    const event = questionEnvelope(open)
    try {
      // Checked before registering, so that a turn that has already stopped shows no question.
      if (signal?.aborted) throw cancellationError()
      // A question settled here is never registered or stored, needs no timer and causes no
      // closing event.
      const given = this.#needs.requests.answerInstead(event)
      if (given && 'refusal' in given) throw new Error(given.refusal)
      if (given && 'answer' in given) {
        answer.resolve(given.answer)
        return { questionId, answer: answer.promise }
      }
      this.#needs.requests.open({
        id: questionId,
        askedBy,
        event,
        signal,
        withdraw: (end) => this.#withdraw(questionId, open, end),
      })
    } catch (error) {
      // The caller gets the failure through the promise, as it would a later one. Nothing has been
      // stored at this point.
      answer.reject(error)
      return { questionId, answer: answer.promise }
    }
    this.#open.set(questionId, open)
    if (timeoutMs !== undefined) {
      // A timeout of 1e12 is cut to 2147483647 ms.
      open.timer = setTimeout(() => this.#expire(questionId), Math.min(timeoutMs, MAX_TIMER_MS))
    }
    return { questionId, answer: answer.promise }
  }

  /**
   * A stopped call tells the interfaces through `question-resolved`, although nobody answered. For
   * an ended session no event is sent.
   */
  #withdraw(questionId: string, open: OpenQuestion, end: 'call' | 'session'): void {
    open.answer.reject(end === 'call' ? cancellationError() : new Error('la sesión ya no está activa'))
    this.#close(questionId, open, end === 'call' ? 'question-resolved' : undefined)
  }

  /**
   * Does nothing for a question that has already ended. `askMany` relies on this, as it expires
   * its whole group, including the one whose timer has just fired.
   */
  #expire(questionId: string): void {
    const open = this.#open.get(questionId)
    if (!open) return
    open.answer.reject(new Error('La pregunta expiró sin respuesta'))
    this.#close(questionId, open, 'question-expired')
  }

  /** The end of a session takes its questions with it. Any other end has to be told. */
  #close(
    questionId: string,
    { sessionId, timer }: OpenQuestion,
    kind?: 'question-resolved' | 'question-expired',
  ): void {
    this.#open.delete(questionId)
    clearTimeout(timer)
    this.#needs.requests.close(questionId)
    if (kind) this.#needs.broadcast({ kind, sessionId, payload: { questionId, sessionId } })
  }
}

function questionEnvelope({ sessionId, question }: OpenQuestion): RequestEvent {
  // The spread comes first, and `sessionId` is the root session, the same one that `resolve`
  // demands with the answer.
  return { kind: 'question-asked', sessionId, payload: { ...question, sessionId } }
}

function cancellationError(): Error {
  return new Error('La pregunta se canceló porque el turno se detuvo')
}
