/*
 * Plays sessions from the first message to deletion against a scripted model server, and checks
 * how modules steer them. A test first sets the server's answers with `play`, then starts the
 * application with modules, makes a session and sends to it. The answers are used up in order, one
 * per request to the model, so the position of a text such as "Two." shows which prompt reached
 * the agent when. Modules are small objects that close over variables of the test, which lets it
 * change their behaviour during a run and read what they were told.
 */
import type { ApplicationPrompt } from '@loomdesk/engine-core/host'
import { expect, test } from 'vitest'
import { HARMLESS_COMMAND, isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionModule } from './sessionModule.ts'

/** Tells an agent what has happened, until the agent has it. */
function createNotices(...notices: string[]) {
  const module: SessionModule = {
    readNotes() {
      // Only the oldest notice is handed over per call, so two waiting notices need two reads.
      const [notice] = notices
      if (notice === undefined) return undefined
      // Taking the notice out at once keeps a second read from repeating it. The array is changed
      // in place because the test holds the same one, to look at what is left or to push more.
      notices.splice(0, 1)
      return {
        text: notice,
        // Puts the notice back at the front, so the order holds: from "a", "b" a read leaves "b",
        // and giving back restores "a", "b".
        giveBack: () => void notices.unshift(notice),
      }
    },
  }
  return { module, notices }
}

const goOn: ApplicationPrompt = { prompt: 'Go on.', label: 'trial.goesOn' }

test('a module takes part in a session from its first message to its deletion', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.', 'Two.'])
  const points: unknown[] = []
  // A single value is stored bare and several as an array, so the expected list below mixes
  // "recover" with entries such as "at rest", "done", 2.
  const note = (...point: unknown[]) => void points.push(point.length === 1 ? point[0] : point)
  const { module: noticing, notices } = createNotices('All green.')
  const { sessions, create, event, readTexts } = await start({
    modules: [
      noticing,
      {
        recover: async () => note('recover'),
        async aroundSend({ text }, deliver) {
          note('before', text)
          await deliver()
          // Not reached when `deliver` rejects, which is why the refused message leaves a "before"
          // without an "after".
          note('after', text)
        },
        preflight({ text }) {
          if (text === 'Refuse this') throw new Error('Not today.')
        },
        extendConfig: (_, config) => ({ ...config, systemPrompt: 'Plans first.' }),
        onTurnAtRest(_, { end, messageCount }) {
          note('at rest', end, messageCount)
          // The count covers prompts and answers: "Hello" and "One." make 2, which starts "Go
          // on."; with "Two." it is 4, and nothing follows. Without this condition the turns would
          // go on past the scripted answers.
          return messageCount === 2 ? goOn : undefined
        },
        onEngineReleased: () => note('released'),
        close: (_, reason) => note('close', reason),
        removal: {
          name: 'trial',
          listTargets: ({ title }) => [`${title}.txt`],
          remove: (targets) => note('remove', ...targets),
        },
      },
    ],
  })
  const { id: sessionId } = create(project, { title: 'Trial' })
  await expect(sessions.delivery.send({ sessionId, text: 'Refuse this' })).rejects.toThrow('Not today.')
  // A refused message must not use up the notice, as the agent has not heard it.
  expect(notices).toEqual(['All green.'])
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(isTurnEnd, 2)
  expect(notices).toEqual([])
  expect(server.requests[0]?.turns[0]?.text).toContain('All green.')
  expect(JSON.stringify(server.requests[0]?.body)).toContain('Plans first.')
  // The gap skips the agent's answer, so `next` is the prompt that the module began, stored with
  // its label rather than as a person's words.
  const [hello, , next] = await sessions.transcripts.readMessages(sessionId)
  expect([hello?.content, next?.metadata]).toMatchObject([
    [{ text: 'Hello' }],
    { kind: 'application', label: goOn.label },
  ])
  await expect(readTexts(sessionId)).resolves.toContainEqual('Go on.')
  // Polled, because the module may hear of the rest only after the event that ends the turn.
  // Deleting earlier could cut off the last entry.
  await expect.poll(() => points.at(-1)).toStrictEqual(['at rest', 'done', 4])

  await expect(sessions.endings.deleteSession(sessionId)).resolves.toMatchObject({ failures: [] })
  expect(points).toStrictEqual([
    'recover',
    ['before', 'Refuse this'],
    ['before', 'Hello'],
    ['after', 'Hello'],
    ['at rest', 'done', 2],
    ['before', 'Go on.'],
    ['after', 'Go on.'],
    ['at rest', 'done', 4],
    ['close', 'deleted'],
    ['remove', 'Trial.txt'],
  ])
})

test('modules begin turns in the order that they name, after all that only follow the last one', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.', 'Two.', 'Three.'])
  const followed: number[] = []
  const { create, sessions, readTexts } = await start({
    modules: [
      {
        turnOrder: 2,
        // Listed first but numbered 2, so its place in the list does not decide. At 2 messages
        // both numbered modules have something to say and number 1 wins with "News."; at 4 only
        // this one is left, and at 6 neither.
        onTurnAtRest: (_, turn) => (turn.messageCount < 6 ? { ...goOn, prompt: 'Next task.' } : undefined),
      },
      { turnOrder: 1, onTurnAtRest: (_, turn) => (turn.messageCount < 4 ? { ...goOn, prompt: 'News.' } : undefined) },
      { onTurnAtRest: (_, turn) => void followed.push(turn.messageCount) },
    ],
  })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  // The module without a number sees all three turns, also those after which another module begins
  // the next one.
  await expect.poll(() => followed).toEqual([2, 4, 6])
  expect(await readTexts(sessionId)).toEqual(['Hello', 'One.', 'News.', 'Two.', 'Next task.', 'Three.'])
})

test('whoever starts a turn waits behind people, learns how that turn went, and can end it alone', async () => {
  const { server, project, start } = await prepareWorld()
  // The first turn takes two entries, the command and "One.". The last entry never finishes, so
  // that turn can end only by being stopped.
  server.play([HARMLESS_COMMAND, 'One.', 'Two.', 'Three.', 'Four.', ['Well', { wait: Infinity }]])
  const { module, notices } = createNotices()
  const { sessions, create, approve, event } = await start({ modules: [module] })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  await event(({ kind }) => kind === 'approval-requested')
  const turn = sessions.delivery.runTurn(sessionId, goOn)
  await sessions.delivery.send({ sessionId, text: 'second' })
  // The queue holds just the person's message, although `runTurn` was called before it. The
  // application's turn waits behind, so "Two." answers "second" and "Three." belongs to `turn`.
  await expect(sessions.readSnapshot(sessionId)).resolves.toMatchObject({ active: { queue: [{ prompt: 'second' }] } })
  await approve()
  await expect(turn).resolves.toMatchObject({ end: 'done', text: 'Three.' })

  notices.push('The build has ended.')
  const report: ApplicationPrompt = { prompt: '', label: 'trial.buildEnded' }
  await expect(sessions.delivery.runTurn(sessionId, report)).resolves.toMatchObject({ end: 'done', text: 'Four.' })
  expect(server.requests.at(-1)?.turns.at(-1)?.text).toContain('The build has ended.')
  // Nothing is left to be said.
  await expect(sessions.delivery.runTurn(sessionId, report)).resolves.toMatchObject({ end: 'done', text: '' })

  const ending = new AbortController()
  const stopped = sessions.delivery.runTurn(sessionId, goOn, ending.signal)
  // Waits until the answer has begun, so that the abort meets a turn in progress. That "Well"
  // comes now also shows that the report before it took no answer from the server.
  await event(({ kind, payload }) => kind === 'session-event' && JSON.stringify(payload).includes('Well'))
  ending.abort()
  await expect(stopped).resolves.toMatchObject({ end: 'stopped' })
  // Ending a turn through its signal leaves the session idle, while a person's stop leaves it
  // "interrupted", as the next test shows.
  await expect.poll(() => sessions.store.get(sessionId)?.state).toBe('idle')
  // Inside the callback of `access.read` the call rejects instead of waiting there for a whole
  // turn.
  await expect(sessions.access.read(sessionId, () => sessions.delivery.runTurn(sessionId, goOn))).rejects.toThrow(
    'must not wait',
  )
})

test('a module keeps a turn open, while what a person writes reaches the agent at once and a stop ends the wait', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.', 'Two.', 'Three.'])
  const waits: PromiseWithResolvers<ApplicationPrompt | undefined>[] = []
  const { sessions, create, event, readTexts } = await start({
    modules: [
      {
        keepTurnOpen(_, signal) {
          const wait = Promise.withResolvers<ApplicationPrompt | undefined>()
          // Without this listener the promise would stay open after an abort, and neither the
          // second message nor the stop could get through. Once `goOn` has settled a wait, a later
          // abort changes nothing.
          signal.addEventListener('abort', () => wait.resolve(undefined))
          waits.push(wait)
          return wait.promise
        },
      },
    ],
  })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  await expect.poll(() => waits.length).toBe(1)
  waits[0]?.resolve(goOn)
  await expect.poll(() => waits.length).toBe(2)
  await sessions.delivery.send({ sessionId, text: 'second' })
  // The second wait was ended by the message and not by the test. The agent then answered it with
  // "Three." and the module was asked a third time, all within the same turn.
  await expect.poll(() => waits.length).toBe(3)
  expect(sessions.store.get(sessionId)?.state).toBe('running')
  await sessions.endings.stop(sessionId)
  await event(isTurnEnd)
  expect(sessions.store.get(sessionId)?.state).toBe('interrupted')
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['first', 'One.', 'Go on.', 'Two.', 'second', 'Three.'])
})

test('an engine that is to start anew does so before the next turn, and keeps what waits', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND, 'One.', 'Two.', 'Three.'])
  let systemPrompt = 'Old.'
  let isBusy = false
  // Both functions read the variables when they are called, so a new prompt counts only once the
  // configuration is built again.
  const { sessions, core, create, approve, event, readTexts } = await start({
    modules: [{ extendConfig: (_, config) => ({ ...config, systemPrompt }), isBusy: () => isBusy }],
  })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  await event(({ kind }) => kind === 'approval-requested')
  systemPrompt = 'New.'
  // Called while the first turn waits for approval. That turn still sends its second request with
  // the old prompt, and only the third request, for "second", has the new one.
  sessions.engines.renew(sessionId)
  const second = sessions.delivery.runTurn(sessionId, { prompt: 'second', label: 'trial.goesOn' })
  // By then it waits behind the running turn.
  await expect.poll(() => core.pendingPrompts.isEmpty({ sessionId })).toBe(false)
  await approve()
  await expect(second).resolves.toMatchObject({ end: 'done', text: 'Two.' })
  const systemPrompts = () => server.requests.map(({ body }) => JSON.stringify(body).includes('New.'))
  expect(systemPrompts()).toEqual([false, false, true])

  isBusy = true
  systemPrompt = 'Newest.'
  sessions.engines.renew(sessionId)
  await sessions.delivery.send({ sessionId, text: 'third' })
  await event(isTurnEnd, 3)
  // "Newest." does not contain "New.", so the last `true` means that the fourth request still had
  // the earlier prompt: the engine was kept because the module was busy.
  expect(systemPrompts()).toEqual([false, false, true, true])
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['first', 'One.', 'second', 'Two.', 'third', 'Three.'])
})

test('a session that the application starts keeps its mark and its origin, and can be answered for', async () => {
  const { server, project, start, restart } = await prepareWorld()
  const question = { question: 'Which?', options: ['a', 'b'] }
  server.play([HARMLESS_COMMAND, { call: 'ask_question', input: question }, 'Done.'])
  const run = await start({
    modules: [
      {
        // The decision depends on the origin. The second session was started by the first, which
        // an event had started, so it counts as "event" too and its command is denied. Without
        // that inheritance the command would be allowed.
        answerInstead: ({ kind, payload }) =>
          kind === 'approval-requested' ? { decision: payload.origin === 'event' ? 'deny' : 'allow' } : { answer: 'b' },
      },
    ],
  })
  const { sessions, event, events } = run
  const input = { projectPath: project, kind: 'session', environmentId: 'local', title: 'Trial' } as const
  const first = sessions.creation.draft({ ...input, startedBy: 'event' })
  const marks = { sideQuestion: true } as const
  sessions.creation.add({ ...first, marks })
  const { id: sessionId } = sessions.creation.add(
    sessions.creation.draft({ ...input, startedBy: { sessionId: first.id } }),
  )
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(isTurnEnd)
  expect(events.map(({ kind }) => kind)).not.toContain('approval-requested')
  // The first request is skipped, since it was sent before any tool had a result. The next two
  // carry the refusal and then the chosen answer.
  const [, refusal, answer] = server.requests.map(({ body }) => JSON.stringify(body.messages))
  expect(refusal).toContain('denied by user')
  expect(answer).toContain('"b"')

  // Starts again from the earlier run, so the checks below cover what was stored and not just what
  // was in memory.
  const next = await restart(run)
  expect(next.sessions.store.get(first.id)).toMatchObject({ origin: 'event', marks })
  expect(next.sessions.store.get(sessionId)).toMatchObject({ origin: 'event' })
})

test('a person is asked about what they do themselves while no turn runs, and about nothing that has ended', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND])
  const { sessions, gate, create, approve, event } = await start()
  const { id: sessionId } = create(project, { mode: 'yolo' })
  const confirmed = gate.confirm({ sessionId, toolName: 'integrate_worktree', input: { baseBranch: 'main' } })
  // Checked without waiting first: the session is marked as soon as `confirm` is called, even in
  // "yolo" mode. Its state stays idle, because no turn runs.
  expect(sessions.store.get(sessionId)).toMatchObject({ state: 'idle', pendingApproval: true })
  // Releasing idle engines must not lose the open question; the approval that follows still
  // settles `confirmed`.
  await sessions.idleEngines.releaseIdleEngines()
  await approve()
  await expect(confirmed).resolves.toMatchObject({ approved: true })
  expect(sessions.store.get(sessionId)).toMatchObject({ state: 'idle', pendingApproval: false })

  sessions.changes.setMode(sessionId, 'ask')
  const ending = new AbortController()
  const turn = sessions.delivery.runTurn(sessionId, goOn, ending.signal)
  // The second request of this kind, as the confirmation above was the first.
  await event(({ kind }) => kind === 'approval-requested', 2)
  ending.abort()
  await expect(turn).resolves.toMatchObject({ end: 'stopped' })
  // Ending the turn also withdraws its question, so nobody is left to answer for a command that
  // will not run.
  expect(gate.requests.list()).toEqual([])
})
