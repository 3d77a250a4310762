/*
 * Plays whole turns against a real store in a temporary folder, with a mock in place of the model.
 * The store, the folder and the mock are shared by the tests and renewed before each. A turn ends
 * through the afterRun hook, which leaves the account to be written in the background, so the
 * tests await load before they look at the mock or the store; called without ids, load serves only
 * as that wait.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { AfterRunContext } from '@loomdesk/engine-agents'
import type { AgentMessage, ProviderMessage } from '@loomdesk/engine-shared'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../../test/support/folder.ts'
import { applyContinuityBudgets, trimToTokens } from './continuityBudgets.ts'
import { attachContinuity } from './continuityMessage.ts'
import { SessionContinuityOrchestrator } from './sessionContinuity.ts'
import { SessionContinuityStore } from './sessionContinuityStore.ts'

/**
 * Leaves out four of the seven sections and gives one as a list, so that the tests also cover how
 * a loose answer is filled in and joined.
 */
const ACCOUNT = {
  objectiveDecisions: 'Open the shop.',
  currentState: 'The door is painted.',
  nextSteps: ['Dry', 'Open'],
}

let store: SessionContinuityStore
let folder: string
const ask = vi.fn<(question: { userPrompt: string; signal: AbortSignal }) => Promise<string>>()

// The session's folder has to exist beforehand, since the store refuses to create an account for a
// session without one. The fixed clock lets timestamps be compared exactly.
beforeEach(() => {
  const sessionsDir = useFolder()
  folder = join(sessionsDir, 's')
  mkdirSync(folder)
  store = new SessionContinuityStore({ sessionsDir, now: () => '2027-01-01T00:00:00.000Z' })
  // The reset also clears the calls, so each test counts from zero. The fence around the JSON is
  // there for parseContinuityAnswer to cut away.
  ask.mockReset().mockResolvedValue(`\`\`\`json\n${JSON.stringify(ACCOUNT)}\n\`\`\``)
})

/**
 * Repeats the id to reach a length in characters: say('a', 100_000) is a long user message. A
 * nonzero inputTokens makes it an assistant message that reports this usage, however short its
 * text.
 */
const say = (id: string, length = 10, inputTokens = 0): AgentMessage => ({
  id,
  role: inputTokens ? 'assistant' : 'user',
  content: [{ type: 'text', text: id.repeat(length) }],
  createdAt: 0,
  ...(inputTokens && { metrics: { inputTokens } }),
})

const summary = (id: string): ProviderMessage => ({
  id,
  role: 'user',
  content: '',
  metadata: { kind: 'compaction_summary' },
})

/**
 * Each call makes a new orchestrator over the same store, which is how the tests play an engine
 * that was started again.
 */
function open(contextWindow?: number) {
  const readContextWindow = () => contextWindow
  const continuity = new SessionContinuityOrchestrator({ sessionId: 's', store, ask, readContextWindow })
  // The fields come after the defaults, so a test can replace the status "completed" with another.
  const endTurn = (messages: AgentMessage[], fields: object = {}, snapshot: object = {}) =>
    continuity.hooks.afterRun({
      snapshot,
      result: { status: 'completed', runId: 'r', messages, ...fields },
    } as AfterRunContext)
  // The ids stand for the messages still in the conversation; an account is handed out only if the
  // message it covers is among them.
  const load = (...ids: string[]) =>
    continuity.loadFresh(
      ids.map((id) => ({ id, role: 'user', content: '' })),
      new AbortController().signal,
    )
  return { continuity, endTurn, load }
}

test('an account is written behind a long turn, and a compaction that comes first waits for it', async () => {
  const { endTurn, load } = open()
  const answer = Promise.withResolvers<string>()
  ask.mockReturnValueOnce(answer.promise)
  await endTurn([say('a'), say('b', 1, 40_000)])
  // Not awaited here: load waits for the answer that the next line gives, so awaiting it first
  // would hold that line back.
  const loading = load('a', 'b')
  answer.resolve(JSON.stringify(ACCOUNT))
  const record = await loading
  expect(record).toMatchObject({
    coveredMessageId: 'b',
    revision: 1,
    sections: { ...ACCOUNT, fileChanges: '', nextSteps: 'Dry\nOpen' },
    extractionStatus: 'complete',
  })
  // The account covers "b", which this conversation does not contain.
  expect(await load('c')).toBeUndefined()

  await endTurn([say('a'), say('b'), say('c', 100_000)])
  await load()
  const { previous, segment } = JSON.parse(ask.mock.lastCall?.[0].userPrompt ?? '') as Record<string, object | string>
  expect(previous).toMatchObject({ currentState: 'The door is painted.' })
  // The new segment starts at "c", because "a" and "b" are already covered by the previous
  // account.
  expect(segment).toMatch(/^\[User\]: ccc/)
})

test('neither short chats nor agents that were delegated or stopped cost an account', async () => {
  const { endTurn, load } = open()
  // 20,000 input tokens are too few here, where the test before had 40,000. The two turns that
  // follow are long enough and fail only for their status and their parent.
  await endTurn([say('a'), say('b', 1, 20_000)])
  await endTurn([say('a', 100_000)], { status: 'aborted' })
  await endTurn([say('a', 100_000)], {}, { parentAgentId: 'p' })
  await load()
  expect(ask).not.toHaveBeenCalled()
})

// With a window of 32,000 tokens the first account falls due somewhere between 7,000 and 9,000
// input tokens. The 17,000 further down are characters of text, not reported tokens.
test('a small window is summed up early, and so is the account of it', async () => {
  const { endTurn, load } = open(32_000)
  await endTurn([say('a'), say('b', 1, 7_000)])
  await load()
  expect(ask).not.toHaveBeenCalled()
  await endTurn([say('a'), say('b', 1, 9_000)])
  await load()
  await endTurn([say('a'), say('b'), say('c', 17_000)])
  await load()
  expect(ask).toHaveBeenCalledTimes(2)
})

test('after a long pause the account is brought up to date, also by an engine that has just begun', async () => {
  const begun = open()
  await begun.endTurn([say('a', 100_000)])
  await begun.load()
  const turn = (id: string, minutesAgo: number): AgentMessage[] => {
    const createdAt = Date.now() - minutesAgo * 60_000
    return [
      { ...say(id), createdAt },
      { ...say(`${id}-answer`), role: 'assistant', createdAt },
    ]
  }
  // The mock keeps counting across the loop: one call from the first engine, none added after a
  // pause of 10 minutes, one more after 20. Only the gap before the latest turn matters, as the 50
  // minutes between "a" and "b" in the first round bring no request.
  for (const [pause, count] of [
    [10, 1],
    [20, 2],
  ] as const) {
    const { endTurn, load } = open()
    await endTurn([...turn('a', 60), ...turn('b', pause), ...turn('c', 0)])
    await load()
    expect(ask).toHaveBeenCalledTimes(count)
  }
})

test('a model that writes no account is not asked again before there is more to tell', async () => {
  const { endTurn, load } = open()
  // Without braces the slice in parseContinuityAnswer is empty, so no account can come of it.
  ask.mockResolvedValue('I would rather not.')
  const long = say('a', 100_000)
  await endTurn([long])
  expect(await load('a')).toBeUndefined()
  expect(store.get('s')).toMatchObject({ extractionStatus: 'failed', coveredMessageId: null })
  // "a" is still not covered, yet one short message more is not enough for a second try.
  await endTurn([long, say('b')])
  await load()
  expect(ask).toHaveBeenCalledTimes(1)
})

test('an account holds although it could not be brought up to date', async () => {
  const { endTurn, load } = open()
  const [first, second] = [say('a', 100_000), say('b', 100_000)]
  await endTurn([first])
  await load()
  // Set only after the first account is written, so that the failure meets an existing one.
  ask.mockRejectedValue(new Error('The model is busy.'))
  await endTurn([first, second])
  expect(await load('a', 'b')).toMatchObject({
    coveredMessageId: 'a',
    sections: { currentState: 'The door is painted.' },
  })
  expect(ask).toHaveBeenCalledTimes(2)
})

test('an account that a dead process was writing keeps nobody waiting, and the one before it holds', async () => {
  // Marked in the store alone: no orchestrator is at work that could ever finish it.
  await store.markExtraction('s', 'pending')
  const startedAt = performance.now()
  const { endTurn, load } = open()
  expect(await load('a')).toBeUndefined()
  expect(performance.now() - startedAt).toBeLessThan(4_000)
  await endTurn([say('a', 100_000)])
  await load()
  await store.markExtraction('s', 'pending')
  // "pending" does not hide the finished account, which still covers "a".
  expect(await open().load('a')).toMatchObject({ coveredMessageId: 'a' })
})

test('a session that is closed ends the request, and nothing is written for one that is deleted', async () => {
  const { continuity, endTurn } = open()
  // Resolves once the model has been asked, so that dispose meets a request under way and not one
  // yet to begin.
  const asked = Promise.withResolvers<void>()
  ask.mockImplementationOnce(({ signal }) => {
    asked.resolve()
    return new Promise((_, reject) => signal.addEventListener('abort', reject))
  })
  await endTurn([say('a', 100_000)])
  await asked.promise
  await continuity.dispose()
  // Already stored when dispose returns, so dispose waits for the aborted extraction to be
  // recorded.
  expect(store.get('s')?.extractionStatus).toBe('failed')

  rmSync(folder, { recursive: true })
  const next = open()
  await next.endTurn([say('a', 100_000)])
  await next.load()
  // The count of 1 is the aborted request from before; the deleted session adds none, and its
  // folder is not made again.
  expect([existsSync(folder), ask.mock.calls.length]).toEqual([false, 1])
})

test('the account goes right before the latest summary, in the place of the one before it', async () => {
  const { endTurn, load } = open()
  await endTurn([say('a', 100_000)])
  const record = (await load('a'))!
  const last: ProviderMessage = { id: 'z', role: 'user', content: 'Go on' }
  const once = attachContinuity([summary('s1'), summary('s2'), last], record)
  expect(once.map(({ id }) => id)).toEqual(['s1', 'continuity:s:1', 's2', 'z'])
  expect(once[1]?.content).toMatch(/\(revision 1, covered through message a\)[^]*## fileChanges\n\(none\)\n\n/)
  // The older account is taken out from before "s2" and put in before "s3", so there is still just
  // one.
  expect(attachContinuity([...once, summary('s3')], record).map(({ id }) => id)).toEqual([
    's1',
    's2',
    'z',
    'continuity:s:1',
    's3',
  ])
})

test('where there is little room, the account is cut and not left out', async () => {
  const { endTurn, load } = open()
  const text = 'The door is painted. '.repeat(200)
  ask.mockResolvedValue(JSON.stringify({ currentState: text, errorsCorrections: text, planTasks: text }))
  await endTurn([say('a', 100_000)])
  const record = (await load('a'))!
  const measure = (room?: number) => JSON.stringify(attachContinuity([], record, room)).length
  // Each text has 4,200 characters and is cut to about 2,370 by the limit of 600 tokens per
  // section, so three come to more than 7,000. With 700 tokens in all, currentState may take 600
  // and the others share the rest.
  expect(measure()).toBeGreaterThan(7_000)
  expect(measure(700)).toBeLessThan(4_000)
})

test('the state of the work is served first, and a section that is too long keeps both ends', () => {
  const text = `begin ${'x'.repeat(4000)} end`
  const sections = Object.fromEntries(Object.keys(ACCOUNT).map((name) => [name, text]))
  const all = { fileChanges: text, errorsCorrections: text, restrictions: text, planTasks: text, ...sections }
  const fitted = applyContinuityBudgets(all as Parameters<typeof applyContinuityBudgets>[0])
  expect(fitted.currentState).toMatch(/^begin x+ … x+ end$/)
  // nextSteps is served last, when the budget is spent. Its limit of one token is raised to 8
  // characters, of which the head takes 5, "begin", and the tail 4, " end".
  expect(fitted.nextSteps).toBe('begin … end')
  // Uncut, the seven sections would come to 28,070 characters.
  expect(Object.values(fitted).join('').length).toBeLessThan(10_000)
  expect(trimToTokens(' short ', 10)).toBe('short')
})

test('a program keeps an account of its own, up to the archive', async () => {
  await expect(store.update('s', {})).rejects.toThrow('Continuity does not exist for "s".')
  // No folder was made for this session.
  await expect(store.create('unknown')).rejects.toThrow('unknown')
  await store.create('s', { coveredMessageId: 'b', sections: { currentState: 'Open.' }, extractionStatus: 'complete' })
  await expect(store.create('s')).rejects.toThrow('Continuity already exists for "s".')
  expect(await open().load('b')).toMatchObject({ sections: { currentState: 'Open.' } })

  expect(await store.markStale('s')).toMatchObject({
    revision: 1,
    coveredMessageId: 'b',
    timestamps: { staleAt: '2027-01-01T00:00:00.000Z' },
  })
  // "b" is in the conversation, but a stale account is not handed out.
  expect(await open().load('b')).toBeUndefined()
  expect(await store.archive('s')).toMatchObject({ revision: 2, state: 'archived' })
  await expect(store.update('s', {})).rejects.toThrow('archived')
  // An archived account refuses an update with an error, but passes over a change of extraction
  // status quietly.
  expect(await store.markExtraction('s', 'pending')).toBeUndefined()

  // The second call finds nothing left to delete. The first takes the whole session folder with
  // it, as the next line shows.
  expect([await store.delete('s'), await store.delete('s')]).toEqual([true, false])
  expect(existsSync(folder)).toBe(false)
})
