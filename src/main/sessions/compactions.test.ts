/*
 * Plays whole conversations against a pretend model server and compares the requests that reached
 * it with what people can still read and with the notes kept on turns and compactions. Requests
 * without tools count as summaries and are answered apart, so a scripted turn runs the same
 * however often it is summed up. Small windows and long texts bring conversations to their limit,
 * while stops, failing summaries and restarts disturb them. Turn ends are awaited by their running
 * number within a run, so a test has to count the turns of its preparation too.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { EventEnvelope } from '@loomdesk/ipc'
import { expect, test, vi } from 'vitest'
import type { Answer, ModelRequest } from '../../../test/support/modelServer/index.ts'
import { isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

const SUMMARY = `## 1. Primary Request and Intent
Read all the files.
## 7. Pending Tasks
None that anybody knows of.
## 8. Current Work
Reading one file after the other.

## Keep Open
- notes.txt`

/** The agent's own requests carry tools. */
const isSummaryRequest = ({ body }: ModelRequest) => body.tools === undefined

/**
 * The whole list is serialised, so a search also finds text inside tool results and summaries.
 */
const textOf = ({ body }: ModelRequest) => JSON.stringify(body.messages)

/** Plays the answers one after the other, whatever the conversation holds, and one of its own for each summary. */
function inOrder(answers: readonly Answer[], summary: Answer = SUMMARY): Answer[] {
  // Copied, because answers are taken off the front and the caller's list must stay as it was.
  const left = [...answers]
  const next = (request: ModelRequest) => {
    const answer = isSummaryRequest(request) ? summary : (left.shift() ?? 'Nothing more.')
    // An answer may itself be a function, which runs only when its request arrives. That lets a
    // test act in the middle of a turn.
    return typeof answer === 'function' ? answer(request) : answer
  }
  // All 200 entries are the same function over one shared list, so a summary between two requests
  // takes no answer away from the agent. Once the list is empty, further requests get a closing
  // text instead of an error.
  return Array.from({ length: 200 }, () => next)
}

const read = (path: string) => ({ call: 'read_files', input: { files: [{ path }] } })

/** Long words, since each is streamed by itself. */
const long = (characters: number) => `${'-'.repeat(99)} `.repeat(characters / 100)

const isCompaction = ({ kind }: EventEnvelope) => kind === 'compaction-boundary'

test('a turn of sixty tool calls fits into a small window, and people keep every word', async () => {
  const { server, project, start } = await prepareWorld({ strict: true, contextWindow: 64_000 })
  const files = Array.from({ length: 60 }, (_, index) => `file-${index}.txt`)
  // Each file holds 8,800 or 9,600 characters, together 568,000, so the turn cannot fit into
  // 64,000 tokens without several summaries.
  for (const path of files) writeFileSync(join(project, path), `${path} `.repeat(800))
  server.play(inOrder([...files.map(read), 'All read.', 'Again.']))
  const { sessions, create, event, readTexts } = await start()
  const { id: sessionId } = create(project, { mode: 'yolo' })
  await sessions.settings.setContextWindow(sessionId, 64_000)
  await sessions.delivery.send({ sessionId, text: 'Read them all, please' })
  await event(isTurnEnd)

  await expect(readTexts(sessionId)).resolves.toEqual(['Read them all, please', 'All read.'])
  const { messages, turns, compactions } = await sessions.readSnapshot(sessionId)
  // One question, sixty calls with sixty results and one closing answer make 122. Summaries are
  // not among them.
  expect(messages).toHaveLength(122)
  expect(turns).toMatchObject([{ end: 'done', messageCount: 122 }])
  expect(compactions.length).toBeGreaterThan(4)
  for (const { tokensBefore, tokensAfter } of compactions) expect(tokensAfter).toBeLessThan(tokensBefore / 2)
  const requests = server.requests.filter((request) => !isSummaryRequest(request))
  // Sixty requests were answered with a read and the last one with the closing text, so no summary
  // made the agent repeat a step.
  expect(requests).toHaveLength(61)
  // The question has to survive in each request, also in those that begin after a summary.
  expect(requests.filter((request) => !textOf(request).includes('Read them all, please'))).toEqual([])
})

test('all that is said during a long turn holds over many summaries and a stop of the application', async () => {
  const { server, project, start, restart } = await prepareWorld({ strict: true, contextWindow: 32_000 })
  const files = Array.from({ length: 90 }, (_, index) => `file-${index}.txt`)
  for (const path of files) writeFileSync(join(project, path), `${path} `.repeat(400))
  const first = await start()
  const { id: sessionId } = first.create(project, { mode: 'yolo' })
  const remarks = ['use pnpm', 'leave the tests alone', 'write it in Spanish']
  const beforeStop = files.slice(0, 45).map((path, index) => () => {
    // Only the indexes 0, 15 and 30 give a whole number, and so a remark; 7 / 15, for example,
    // finds nothing.
    const text = remarks[index / 15]
    // Not awaited, since the answer to the current request must go out at once for the turn to
    // continue.
    if (text) void first.sessions.delivery.send({ sessionId, text, delivery: 'steer' })
    return read(path)
  })
  // The request after the 45 reads never gets its answer, which keeps the turn open until the
  // application is stopped.
  server.play(inOrder([...beforeStop, { wait: Infinity }]))
  await first.sessions.settings.setContextWindow(sessionId, 32_000)
  // This makes 315,000 characters in a single message, so the question itself is far too long to
  // be kept whole in a window of 32,000 tokens.
  const paste = `Sum this up: ${'a long line of a log\n'.repeat(15_000)}`
  await first.sessions.delivery.send({ sessionId, text: paste })
  // 45 answered reads and the one that hangs. Restarting earlier would leave fewer files read than
  // the second half of the script expects.
  await expect.poll(() => server.requests.filter((request) => !isSummaryRequest(request)).length).toBe(46)

  const second = await restart(first)
  server.play(inOrder([...files.slice(45).map(read), 'All read.']))
  await second.sessions.delivery.retry({ sessionId })
  await second.event(isTurnEnd)
  // The second run asks 46 times: 45 remaining reads and the closing answer. The slice leaves out
  // what was asked before the restart.
  const requests = server.requests.filter((request) => !isSummaryRequest(request)).slice(-46)
  for (const text of ['Sum this up', ...remarks]) {
    // Splitting at a text that occurs once gives two parts. One part would mean that it was lost,
    // three that it was repeated.
    expect(requests.filter((request) => textOf(request).split(text).length !== 2)).toEqual([])
  }
  await expect(second.readTexts(sessionId)).resolves.toEqual([paste.trim(), ...remarks, 'All read.'])
  expect((await second.sessions.readSnapshot(sessionId)).compactions.length).toBeGreaterThan(6)
})

test('a conversation that a person has summed up begins with the summary, also after a crash', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play(inOrder(['One.', 'Two.']))
  const first = await start()
  const { id: sessionId } = first.create(project)
  // An empty conversation is answered without asking the model, so the single summary request
  // counted further down is not this one.
  await expect(first.sessions.compactions.compact(sessionId)).resolves.toMatchObject({ compacted: false })
  await first.sessions.delivery.send({ sessionId, text: 'The first question' })
  await first.event(isTurnEnd)
  // As after a start: the engine has not seen the session yet.
  await first.sessions.endings.stop(sessionId)
  const [result, same] = await Promise.all([
    first.sessions.compactions.compact(sessionId),
    first.sessions.compactions.compact(sessionId),
  ])
  expect(result).toMatchObject({ compacted: true, messagesBefore: 2, messagesAfter: 1 })
  // The same object, not just an equal one: both calls got the promise of one run.
  expect(same).toBe(result)
  expect(first.sessions.store.get(sessionId)?.spentUsd).toBeGreaterThan(0)
  // The summary has already cost more than this, so the next one is refused before a request is
  // made. The limit is lifted again for the messages that follow.
  first.sessions.settings.setSpendLimit(sessionId, 0.000_001)
  await expect(first.sessions.compactions.compact(sessionId)).rejects.toThrow('has reached its spend limit')
  first.sessions.settings.setSpendLimit(sessionId, undefined)
  const transcript = join(dataDir, 'sessions', sessionId, `${sessionId}.messages.json`)
  expect(readFileSync(transcript, 'utf8')).toContain('"compaction_summary"')

  // The first run is not shut down, so the second has only what was already on disk.
  const second = await start()
  await second.sessions.delivery.send({ sessionId, text: 'The second question' })
  await second.event(isTurnEnd)
  // Both runs together asked for one summary, so the second took the stored one up instead of
  // making its own.
  expect(server.requests.filter(isSummaryRequest)).toHaveLength(1)
  const [opening] = server.requests.at(-1)?.turns ?? []
  // The summary and the new question arrive in one opening turn, without the question that the
  // summary stands for.
  expect(opening?.text).toMatch(/^Context summary:[^]*The second question/)
  expect(opening?.text).not.toContain('The first question')
  await expect(second.readTexts(sessionId)).resolves.toEqual([
    'The first question',
    'One.',
    'The second question',
    'Two.',
  ])
  const { turns } = await second.sessions.readSnapshot(sessionId)
  // The counts are running totals: two messages after the first turn and four after the second.
  // The summary adds nothing to them.
  expect(turns.map(({ messageCount }) => messageCount)).toEqual([2, 4])
})

/** A session whose next request is too long for its model. */
async function fillWindow(summary: Answer) {
  const world = await prepareWorld()
  const run = await world.start()
  const { id: sessionId } = run.create(world.project, { mode: 'yolo' })
  world.server.play(inOrder([long(60_000), 'Two.', 'Three.'], summary))
  await run.sessions.delivery.send({ sessionId, text: 'A long story' })
  await run.event(isTurnEnd)
  // Narrowed only after the turn, so that the long answer is already part of the conversation when
  // the limit begins to matter.
  await run.sessions.settings.setContextWindow(sessionId, 30_000)
  return { ...world, ...run, sessionId }
}

test('a stop ends a summary at once, and the next message works', async () => {
  const { server, sessions, sessionId, event } = await fillWindow({ wait: Infinity })
  await sessions.delivery.send({ sessionId, text: 'Go on' })
  // The stop has to come while the summary is under way, and the server never answers it, so the
  // request itself is the sign to wait for.
  const request = await vi.waitUntil(() => server.requests.find(isSummaryRequest), 60_000)
  expect((await sessions.readSnapshot(sessionId)).active.compacting).toBe(true)
  await sessions.endings.stop(sessionId)
  // Resolves only when the connection is cut, which shows that the stop reached the request and
  // did not just hide its result.
  await expect(request.ended).resolves.toBe('broken')

  server.play(inOrder(['Two.']))
  await sessions.delivery.send({ sessionId, text: 'And now?' })
  // The third end: the long story and the stopped turn came before it.
  await event(isTurnEnd, 3)
  expect((await sessions.readSnapshot(sessionId)).turns.at(-1)).toMatchObject({ end: 'done' })
})

test('a turn goes on without a summary, which is tried three times and again with the next message', async () => {
  const { server, project, sessions, sessionId, event, events, readTexts } = await fillWindow({ fail: 500 })
  writeFileSync(join(project, 'notes.txt'), 'short')
  // Five reads and a closing text make six requests in one turn, more than the three attempts at a
  // summary, so it shows that the attempts cease.
  server.play(inOrder([...Array.from({ length: 5 }, () => read('notes.txt')), 'Two.', 'Three.'], { fail: 500 }))
  await sessions.delivery.send({ sessionId, text: 'Go on' })
  await event(isTurnEnd, 2)
  const failures = () => events.flatMap((one) => (one.kind === 'compaction-failed' ? [one.payload.givingUp] : []))
  expect(failures()).toEqual([false, false, true])
  await sessions.delivery.send({ sessionId, text: 'And then?' })
  await event(isTurnEnd, 3)
  // The next message brings one more attempt, which gives up at once: a new turn does not start
  // the count of failures afresh.
  expect(failures()).toEqual([false, false, true, true])
  expect((await readTexts(sessionId)).slice(-3)).toEqual(['Two.', 'And then?', 'Three.'])
})

test('where nothing else helps, people can remove the oldest messages', async () => {
  const { server, sessions, sessionId, event, events, readTexts } = await fillWindow({ fail: 500 })
  await sessions.delivery.send({ sessionId, text: 'Go on' })
  await event(isTurnEnd, 2)
  // Two questions with their answers make four messages, and the older pair goes.
  await expect(sessions.compactions.pruneHistory(sessionId)).resolves.toEqual({
    messagesRemoved: 2,
    remainingMessages: 2,
  })
  expect(events.at(-1)).toMatchObject({ kind: 'session-message' })
  // The first turn is gone, and the count of the second has moved from 4 to 2 along with the
  // messages.
  expect((await sessions.readSnapshot(sessionId)).turns.map(({ messageCount }) => messageCount)).toEqual([2])
  await sessions.delivery.send({ sessionId, text: 'And then?' })
  await event(isTurnEnd, 3)
  expect(textOf(server.requests.at(-1)!)).not.toContain('A long story')
  await expect(readTexts(sessionId)).resolves.toEqual(['Go on', 'Two.', 'And then?', 'Three.'])
  // However little room there is, the last question stays.
  await sessions.compactions.pruneHistory(sessionId, 1)
  await expect(readTexts(sessionId)).resolves.toEqual(['And then?', 'Three.'])
  // Only the last question and its answer are left, so nothing can be removed although the target
  // of 1 is still exceeded.
  await expect(sessions.compactions.pruneHistory(sessionId, 1)).rejects.toThrow('The last question alone is too long')
})

// Both cases aim at half of what the agent still reads: an unknown window sets no bound, and with
// 100,000 the bound lies above the conversation.
test.each([
  ['nobody knows how much the model takes', undefined],
  ['the conversation is the smaller part of what fills the window', 100_000],
])('where %s, the agent reads less after the oldest messages were removed', async (_, contextWindow) => {
  const { server, project, start } = await prepareWorld()
  const { sessions, create, event, readTexts } = await start()
  const { id: sessionId } = create(project, { mode: 'yolo' })
  server.play(inOrder([long(30_000), long(10_000), 'Three.']))
  const ask = async (text: string, turns: number) => {
    await sessions.delivery.send({ sessionId, text })
    await event(isTurnEnd, turns)
  }
  await ask('A long story', 1)
  // From here on the first answer no longer counts. If it did, half of about 40,000 characters
  // would leave room for the 10,000 of the second, and removing the story alone would spare the
  // agent nothing.
  await sessions.compactions.compact(sessionId)
  await ask('A shorter one', 2)
  await ask('Go on', 3)
  if (contextWindow) await sessions.settings.setContextWindow(sessionId, contextWindow)
  await sessions.compactions.pruneHistory(sessionId)
  await expect(readTexts(sessionId)).resolves.toEqual(['Go on', 'Three.'])
})

test('a file that a person has closed to the agent comes with no summary', async () => {
  const { root, server, project, start } = await prepareWorld()
  const secret = join(root, 'secret.txt')
  writeFileSync(secret, 'the hidden word')
  writeFileSync(join(project, 'notes.txt'), 'the first version')
  server.play(inOrder([read('notes.txt'), read(secret), 'Done.', 'Two.']))
  const { sessions, create, event, events, gate } = await start()
  const { id: sessionId } = create(project, { mode: 'auto' })
  await sessions.delivery.send({ sessionId, text: 'Read both' })
  // The secret lies outside the project, so reading it has to be approved first, and the turn
  // stands still until somebody decides.
  await event(({ kind }) => kind === 'approval-requested')
  const approvalId =
    events.flatMap((one) => (one.kind === 'approval-requested' ? [one.payload.approvalId] : []))[0] ?? ''
  await gate.approvals.resolve({ sessionId, approvalId, decision: 'deny' })
  await event(isTurnEnd)

  // Changed before the compaction, so that the text in the next request shows whether the file was
  // read afresh or copied from the old conversation.
  writeFileSync(join(project, 'notes.txt'), 'the second version')
  await sessions.compactions.compact(sessionId)
  await sessions.delivery.send({ sessionId, text: 'Go on' })
  await event(isTurnEnd, 2)
  expect(textOf(server.requests.at(-1)!)).toContain('the second version')
  // Covers the summary request as well as those of the agent.
  expect(server.requests.filter((request) => textOf(request).includes('the hidden word'))).toEqual([])
})

test('what a smaller model could not read is summed up before it takes over', async () => {
  const { server, providers, sessions, sessionId, event } = await fillWindow(SUMMARY)
  await providers.updateRecord('account', () => ({ manualModelContextWindows: { 'pretend-small': 18_000 } }))
  // Without a window chosen for the session, the size of each model decides, here 18,000 for the
  // next one.
  await sessions.settings.setContextWindow(sessionId, undefined)
  await sessions.settings.setModel({ sessionId, providerId: 'account', modelId: 'pretend-small' })
  // The latest request came from the model being left, although the change has been made: it wrote
  // the summary beforehand.
  expect(server.requests.at(-1)?.body.model).toBe('pretend-large')
  await sessions.delivery.send({ sessionId, text: 'Go on' })
  await event(isTurnEnd, 2)
  expect(server.requests.at(-1)?.body.model).toBe('pretend-small')
  // The smaller model found the conversation short enough and did not have to sum it up again.
  expect(server.requests.filter(isSummaryRequest)).toHaveLength(1)
})

test('a model of unknown size says itself when a conversation is too long', async () => {
  // Only the server knows this limit. The session is given no window, so nothing is summed up in
  // advance.
  const { server, project, start } = await prepareWorld({ contextWindow: 18_000 })
  server.play(inOrder([long(60_000), 'Two.', 'Three.']))
  const { sessions, create, event, events } = await start()
  const { id: sessionId } = create(project)
  for (const [index, text] of ['A long story', 'Go on', 'And then?'].entries()) {
    await sessions.delivery.send({ sessionId, text })
    await event(isTurnEnd, index + 1)
  }
  // Exactly one, set off by the refusal of the second question. The third fits again.
  expect(events.filter(isCompaction)).toMatchObject([{ payload: { mode: 'overflow' } }])
  expect((await sessions.readSnapshot(sessionId)).turns.map(({ end }) => end)).toEqual(['done', 'done', 'done'])
})
