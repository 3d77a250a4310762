/*
 * Runs the question service against an `OpenRequests` under fake timers, so an expiry takes no
 * real time. Both objects share one broadcast function, so `events` keeps the order in which
 * questions are asked and ended, while `waiting` collects the pending flags that `OpenRequests`
 * reports. The tests find a question's random id through the list of open requests, which is why
 * the indexes move up once an earlier question has gone.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OpenRequests } from './openRequests.ts'
import { QuestionService } from './questionService.ts'

let events: EventEnvelope[]
let waiting: boolean[]
let questions: QuestionService
let requests: OpenRequests

beforeEach(() => {
  vi.useFakeTimers()
  events = []
  waiting = []
  const broadcast = (event: EventEnvelope) => void events.push(event)
  requests = new OpenRequests({
    broadcast,
    setPendingApproval: (_sessionId, pending) => void waiting.push(pending),
    log: { warn() {} },
  })
  questions = new QuestionService({ broadcast, requests })
})

afterEach(() => void vi.useRealTimers())

const which = { question: 'Which?', options: ['a', 'b'] }
const listQuestions = () =>
  requests.list('s1').flatMap((open) => (open.kind === 'question-asked' ? [open.payload] : []))
const idOf = (index: number) => listQuestions()[index]?.questionId ?? ''
const resolve = (questionId: string, answer: string, sessionId = 's1') =>
  questions.resolve({ questionId, answer, sessionId })

test('a question takes one of its options, from the first who answers', async () => {
  const answer = questions.ask('s1', which)
  const questionId = idOf(0)
  const payload = { questionId, sessionId: 's1', ...which, allowFreeText: false }
  expect(events).toEqual([{ kind: 'question-asked', sessionId: 's1', payload }])

  // The checks go by session, then blank text, then options. A failed one leaves the question
  // open, so `b` is still accepted afterwards.
  expect(() => resolve(questionId, 'a', 's2')).toThrow('does not belong to session s2')
  expect(() => resolve(questionId, ' ')).toThrow('must not be empty')
  expect(() => resolve(questionId, 'c')).toThrow('is not one of the offered options')
  resolve(questionId, 'b')
  expect(() => resolve(questionId, 'a')).toThrow('Unknown or already-resolved questionId')
  expect(await answer).toBe('b')
  expect(waiting).toEqual([true, false])
})

test('a free answer arrives as it was written', async () => {
  // The helper's question is listed under its root session `s1` and answered from there. Trimming
  // serves only the check for blank text, so the spaces reach the agent.
  const answer = questions.ask('s1__helper', { ...which, allowFreeText: true, notes: 'context' })
  expect(listQuestions()).toMatchObject([{ ...which, allowFreeText: true, notes: 'context' }])
  resolve(idOf(0), ' neither ')
  expect(await answer).toBe(' neither ')
})

test('several questions are answered in any order, and each leaves every interface at once', async () => {
  const answers = questions.askMany('s1', [which, which])
  const questionId = idOf(1)
  resolve(questionId, 'b')
  expect(events.slice(2)).toEqual([
    { kind: 'question-resolved', sessionId: 's1', payload: { questionId, sessionId: 's1' } },
  ])
  resolve(idOf(0), 'a')
  expect(await answers).toEqual(['a', 'b'])
  expect(waiting).toEqual([true, true, false])

  // Both counts are refused before a question is opened, so the four events remain two asked and
  // two resolved.
  await expect(questions.askMany('s1', [])).rejects.toThrow('al menos una')
  await expect(questions.askMany('s1', [which, which, which, which])).rejects.toThrow('como máximo tres')
  expect(events).toHaveLength(4)
})

test('a question that nobody answers in time is withdrawn, together with those asked beside it', async () => {
  const asking = questions.askMany('s1', [{ ...which, timeoutMs: 25 }, which])
  const ids = [idOf(0), idOf(1)]
  // Longer than a timer can hold. Without the cap it would fire at once, and this question would
  // expire within the 25 ms below.
  const patient = questions.ask('s1', { ...which, timeoutMs: 1e12 })
  // The rejection is awaited before the clock moves, so it is handled when it comes. The timer
  // ends the first question, and the failure of `askMany` then ends the second, which has no
  // timeout.
  await Promise.all([expect(asking).rejects.toThrow('expiró'), vi.advanceTimersByTimeAsync(25)])
  expect(events.slice(3)).toEqual(
    ids.map((questionId) => ({ kind: 'question-expired', sessionId: 's1', payload: { questionId, sessionId: 's1' } })),
  )
  expect(() => resolve(ids[0] ?? '', 'a')).toThrow('Unknown or already-resolved')
  // The expired questions have left the list, so index 0 is now the patient one.
  resolve(idOf(0), 'a')
  expect(await patient).toBe('a')
  expect(waiting.at(-1)).toBe(false)
})

test('stopping the turn or the session withdraws its questions', async () => {
  const turn = new AbortController()
  const asking = questions.ask('s1', which, turn.signal)
  turn.abort()
  await expect(asking).rejects.toThrow('se canceló')
  // With a signal that has already aborted nothing is opened, so `waiting` gets no new entry.
  await expect(questions.ask('s1', which, turn.signal)).rejects.toThrow('se canceló')
  expect(waiting).toEqual([true, false])

  const answers = Promise.allSettled(['s1', 's1__helper'].map((sessionId) => questions.ask(sessionId, which)))
  // Naming the root session also reaches the question of its helper.
  expect(requests.withdraw(['s1'])).toHaveLength(2)
  const ended = { status: 'rejected', reason: new Error('la sesión ya no está activa') }
  expect(await answers).toEqual([ended, ended])
  expect(waiting.slice(2)).toEqual([true, true, false])
})
