/*
 * Runs whole sessions against a scripted model server and checks what they leave in the records,
 * the events, the transcripts and the data folder. A test takes a world of its own from
 * `prepareWorld`, usually queues answers with `server.play`, and gets the running parts from
 * `start`. Messages go in through `delivery.send`, which can resolve while the turn still works,
 * so the tests wait for an event or poll before they check a result. Where time matters, `start`
 * gets a `now` that adds an offset to the real clock, so that an hour passes in an instant.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '@loomdesk/engine-shared/storage'
import { expect, test, vi } from 'vitest'
import { HARMLESS_COMMAND, isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

test('a new session starts as the person last worked, unless they say otherwise', async () => {
  const { dataDir, project, start } = await prepareWorld()
  const { sessions, create, events } = await start()
  const configFile = join(dataDir, 'config.json')
  const config = JSON.parse(readFileSync(configFile, 'utf8'))
  // Spreads the config as it was read above, so nothing carries over from one call to the next.
  // The later write with `defaultMode` no longer contains `defaultPermissionMode`.
  const writeConfig = (settings: object) => writeFileSync(configFile, JSON.stringify({ ...config, ...settings }))
  // What an older version has written.
  writeConfig({ __loomdeskConfigVersion: 1, defaultPermissionMode: 'auto_edit' })
  // The remembered effort is 'max', but the session below begins with 'high': a remembered choice
  // is fitted to the model and not copied blindly.
  await sessions.modelChoice.rememberEffort('account', { thinking: true, reasoningEffort: 'max' })
  // The explicit undefined takes away the title that the helper would give, so the name comes from
  // the folder. The old value 'auto_edit' arrives as the mode 'auto'.
  expect(create(project, { title: undefined })).toMatchObject({
    title: 'project',
    state: 'idle',
    mode: 'auto',
    modelId: 'pretend-large',
    reasoningEffort: 'high',
    spentUsd: 0,
  })
  expect(
    create(project, { title: 'Own', mode: 'plan', providerId: 'account', modelId: 'pretend-small' }),
  ).toMatchObject({
    title: 'Own',
    mode: 'plan',
    modelId: 'pretend-small',
  })

  const [told] = events.filter(({ kind }) => kind === 'session-state')
  expect(told).toMatchObject({ payload: { title: 'project', state: 'idle' } })

  // Creation throws at once instead of returning a rejected promise, hence the arrow functions
  // around the calls.
  expect(() => create('project')).toThrow('needs an absolute path')
  expect(() => create(project, { environmentId: 'ssh:unknown' })).toThrow('Unknown execution environment')
  expect(() => create(project, { providerId: 'account' })).toThrow('providerId and modelId together')
  expect(() => create(project, { providerId: 'account', modelId: 'gone' })).toThrow('"gone" is not among provider')
  writeConfig({ defaultMode: 'yes' })
  expect(() => create(project)).toThrow('The setting "defaultMode" must be one of plan, ask, auto, yolo.')
  writeConfig({ providers: [] })
  expect(() => create(project)).toThrow('no provider models are configured')
  // The two sessions from the beginning are there, and none of the six refused calls has left a
  // record, whichever check stopped it.
  expect(sessions.store.list()).toHaveLength(2)
})

test('a session is named after its first message, until a model or the person has a better name', async () => {
  // Replaced further down. The script reads the variable when a name is asked for, so a later
  // question waits for the newer promise.
  let answer = Promise.withResolvers<void>()
  const questions: string[] = []
  const { server, project, start } = await prepareWorld({
    nameConversation({ turns }) {
      questions.push(turns.at(-1)?.text ?? '')
      // The five million input tokens have to turn up as about 5 USD in `spentUsd`, which shows
      // that the naming is charged to the session. The wait holds the name back until the test
      // allows it.
      return [{ wait: answer.promise }, { usage: { input: 5_000_000, output: 0 } }, '"Broken login"']
    },
  })
  server.play(['One.'])
  const { sessions, create } = await start()
  const [first, second] = [create(project, { title: undefined }), create(project, { title: undefined })]
  // While the model's name is held back, the title comes from the message itself without its
  // Markdown: '# Fix the **login**' becomes 'Fix the login'.
  for (const { id: sessionId } of [first, second])
    await sessions.delivery.send({ sessionId, text: '# Fix the **login**' })
  expect(sessions.store.list().map(({ title }) => title)).toStrictEqual(['Fix the login', 'Fix the login'])

  // Has to come before the answer is released, so that the model's name meets a title which the
  // person has already chosen.
  sessions.changes.rename(second.id, 'Mine')
  answer.resolve()
  await expect.poll(() => sessions.store.get(first.id)?.title).toBe('Broken login')
  const renamed = { title: 'Mine', spentUsd: expect.closeTo(5, 1) }
  // The cost is part of the condition because the title alone is right from the start. Once about
  // 5 USD are booked, the model has answered and 'Mine' has still not been overwritten.
  await expect.poll(() => sessions.store.get(second.id)).toMatchObject(renamed)

  // A whole log file.
  answer = Promise.withResolvers()
  const { id: sessionId } = create(project, { title: undefined })
  // These are 600,000 characters. Both the provisional title and the text sent to the naming model
  // are cut to 2,000. The new promise is never resolved, so no model name can replace the title
  // before it is measured.
  await sessions.delivery.send({ sessionId, text: 'error\n'.repeat(100_000) })
  expect(sessions.store.get(sessionId)?.title).toHaveLength(2_000)
  await expect.poll(() => questions.at(-1)?.length).toBe(2_000)
})

test('whoever reads a session when its turn ends learns what the turn took, also from a slow disk', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play(['One.'])
  const { sessions, create, event } = await start()
  const { id: sessionId } = create(project)
  const disk = Promise.withResolvers<void>()
  // Holds the lock of this session's turn log until `disk` is resolved, so the end of the turn
  // can't be written there in the meantime.
  const busy = withFileLock(join(dataDir, 'turns', `${sessionId}.json`), () => disk.promise)
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  // The session is already idle here while its log is still locked, which is just when a reader
  // could miss the turn.
  await event(
    ({ kind, payload }) => kind === 'session-state' && payload.previous === 'running' && payload.state === 'idle',
  )
  // Not awaited yet. The snapshot may need the lock that is released two lines below, and waiting
  // for it here could block the test for good.
  const snapshot = sessions.readSnapshot(sessionId)
  // The result isn't used. The read gives the snapshot time to get ahead while the lock is still
  // held.
  await sessions.transcripts.readMessages(sessionId)
  disk.resolve()
  await busy
  await expect(snapshot).resolves.toMatchObject({ turns: [{ messageCount: 2 }], messages: [{}, {}] })
})

test('the stamp of a turn tells how much of its time it has waited for the person', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND, 'One.'])
  const hour = 3_600_000
  let hours = 0
  // The closure reads `hours` on each call, so raising the variable moves the clock of a run that
  // has already started.
  const { sessions, create, approve, event } = await start({ now: () => Date.now() + hours * hour })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(({ kind }) => kind === 'approval-requested')
  hours = 1
  // The approval is still open, so the snapshot has to count the wait up to now and not just those
  // that have ended.
  expect((await sessions.readSnapshot(sessionId)).active.turn?.waitedMs).toBeGreaterThanOrEqual(hour)
  await approve()
  await event(isTurnEnd)
  // The default is evaluated only if the log is empty, and then fails the test with a clear error
  // instead of a destructuring error.
  const [{ durationMs, waitedMs = 0 } = expect.unreachable()] = sessions.turnLog.read(sessionId)
  expect(waitedMs).toBeGreaterThanOrEqual(hour)
  // The hour must be contained in both values. If a turn lasts one hour and 200 ms and has waited
  // one hour, 200 ms of work remain.
  expect(durationMs - waitedMs).toBeLessThan(hour)
})

test('a turn that waits for the person goes on as soon as they let the agent work without asking', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND, 'One.'])
  const { sessions, create, event, readTexts } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(({ kind }) => kind === 'approval-requested')
  // Nothing calls `approve` in this test. The change of mode alone has to settle the question that
  // is already open, or the turn would never end.
  sessions.changes.setMode(sessionId, 'yolo')
  await event(isTurnEnd)
  expect((await readTexts(sessionId)).at(-1)).toBe('One.')
})

test('a search that the provider runs on its own side is shown, and needs no answer', async () => {
  const { account, server, project, start } = await prepareWorld()
  server.play([['I look it up.', { search: 'news' }, 'Nothing new.']])
  const { providers, sessions, create, event, events, readTexts } = await start()
  await providers.upsertProvider({ ...account, type: 'anthropic', apiKey: 'any' })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'What is new?' })
  await event(isTurnEnd)
  const searches = events.filter(({ kind }) => kind === 'provider-tool')
  // Compared as a whole list, so a search that is reported twice would fail as well.
  expect(searches.map(({ payload }) => payload)).toEqual([{ sessionId, toolName: 'web_search', detail: 'news' }])
  // The text before and after the search belongs to one message, which is why both pieces stand
  // together without a gap.
  await expect(readTexts(sessionId)).resolves.toEqual(['What is new?', 'I look it up.Nothing new.'])
})

test('a file is named while the model still writes what goes into it', async () => {
  const { server, project, start } = await prepareWorld()
  // The endless wait keeps the answer from being completed, so the path can't come from a finished
  // tool call.
  server.play([[{ call: 'editor', input: { path: 'a.txt', new_text: 'One.' } }, { wait: Infinity }]])
  const { sessions, create, events } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Write' })
  // Looks for a piece of the serialized events, so the order of the keys counts: `toolName` and
  // `path` must directly follow the kind.
  await expect.poll(() => JSON.stringify(events)).toContain('"tool_call_begun","toolName":"editor","path":"a.txt"')
  // The scripted answer would never end by itself, and the turn would outlive the test.
  await sessions.endings.stop(sessionId)
})

test('model and effort change in the middle of a conversation, and only to what there is', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND, 'One.', 'Two.'])
  const { providers, sessions, create, approve, event, events } = await start()
  // Gives the two models different ranges: the large one goes from low to high, the small one
  // knows nothing but low.
  const modelEffortScales = { 'pretend-large': 'low-high', 'pretend-small': 'low' }
  await providers.updateRecord('account', () => ({ modelEffortScales }))
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  // The first turn is not over yet, as its command needs the `approve` further down. These changes
  // therefore fall into the middle of it.
  await sessions.settings.setEffort(sessionId, { thinking: true, reasoningEffort: 'high' })
  await sessions.settings.setModel({ sessionId, providerId: 'account', modelId: 'pretend-small' })
  await expect(sessions.settings.setModel({ sessionId, providerId: 'account', modelId: 'gone' })).rejects.toThrow(
    'not among provider',
  )
  // The session is on the small model by now, so 'max' is measured against that model's range. A
  // refused change must leave the earlier choice in place.
  await expect(sessions.settings.setEffort(sessionId, { reasoningEffort: 'max' })).rejects.toThrow('not supported by')
  await expect(sessions.settings.setEffort(sessionId, { thinking: false })).rejects.toThrow('cannot be disabled')
  await approve()
  await event(isTurnEnd)
  await sessions.delivery.send({ sessionId, text: 'second' })
  await event(isTurnEnd, 2)

  // The first two requests belong to the first turn, one before and one after the command, and
  // both stay with the model it began with. The third opens the second turn: the new model is
  // used, and the chosen 'high' has become 'low', the one step that model has.
  expect(server.requests).toMatchObject([
    { body: { model: 'pretend-large' } },
    { body: { model: 'pretend-large' } },
    { body: { model: 'pretend-small', reasoning_effort: 'low' } },
  ])
  expect(JSON.stringify(server.requests[2]?.body)).toContain('- Model: pretend-small')
  const turns = events.flatMap((one) => (one.kind === 'session-turn' ? [one.payload.model] : []))
  expect(turns).toStrictEqual(['pretend-large', 'pretend-small'])
})

test('an archived session takes less space, and answers from its whole conversation', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play(['One.', 'Two.'])
  const { sessions, create, event, readTexts } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  await event(isTurnEnd)
  await sessions.endings.setArchived(sessionId, true)
  // A function, since the folder has to be listed anew after each step.
  const transcripts = () =>
    readdirSync(join(dataDir, 'sessions', sessionId)).filter((name) => name.includes('.messages'))
  expect(transcripts()).toStrictEqual([`${sessionId}.messages.json.gz`])
  expect([sessions.store.list(), sessions.store.list(true)]).toMatchObject([[], [{ id: sessionId, archived: true }]])
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['first', 'One.'])
  // Reading has gone through the packed file and must not have left an unpacked copy beside it.
  expect(transcripts()).toStrictEqual([`${sessionId}.messages.json.gz`])

  // A message is enough to bring the session back from the archive. Afterwards the plain file
  // stands alone again, with the old and the new messages in it.
  await sessions.delivery.send({ sessionId, text: 'second' })
  await event(isTurnEnd, 2)
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['first', 'One.', 'second', 'Two.'])
  expect(sessions.store.list()).toMatchObject([{ id: sessionId, archived: false }])
  expect(transcripts()).toStrictEqual([`${sessionId}.messages.json`])
})

test('deleting a working session ends its turn and leaves nothing of it', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND])
  const { sessions, create, event, events } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Wait for me' })
  await event(({ kind }) => kind === 'approval-requested')
  // Asked for before the deletion, while there still is a turn that can be waited for.
  const turnEnd = sessions.turns.waitForTurnEnd(sessionId)
  await expect(sessions.endings.deleteSession(sessionId)).resolves.toMatchObject({ failures: [] })
  await turnEnd
  expect(events.at(-1)).toMatchObject({ kind: 'session-state', payload: { state: 'closed' } })
  expect(existsSync(join(dataDir, 'sessions', sessionId))).toBe(false)
  await expect(sessions.delivery.send({ sessionId, text: 'Hello?' })).rejects.toThrow('Unknown session')
})

test('the engine lets a session go that has rested, and takes it up with the next message', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.', 'Two.'])
  let minutes = 0
  const run = await start({ now: () => Date.now() + minutes * 60_000 })
  const { id: sessionId } = run.create(project)
  await run.sessions.delivery.send({ sessionId, text: 'first' })
  await run.event(isTurnEnd)
  // As if the end of the turn had met a full disk.
  run.sessions.changes.setPendingApproval(sessionId, true)
  // Shortly after the turn no engine has rested long enough, so 0 are released, but the same call
  // also clears the stale approval. It is repeated because the first call need not find the
  // session ready for that.
  await vi.waitFor(async () => {
    await expect(run.sessions.idleEngines.releaseIdleEngines()).resolves.toBe(0)
    expect(run.sessions.store.get(sessionId)).toMatchObject({ state: 'idle', pendingApproval: false })
  }, 60_000)
  // Eleven minutes of rest are enough to release the engine, whereas none was released at offset
  // 0.
  minutes = 11
  await expect(run.sessions.idleEngines.releaseIdleEngines()).resolves.toBe(1)
  expect(run.sessions.store.get(sessionId)?.state).toBe('idle')
  // The engine is gone, so the message has to start one again that continues the stored
  // conversation. The transcript below shows both turns in order.
  await run.sessions.delivery.send({ sessionId, text: 'second' })
  await run.event(isTurnEnd, 2)
  await expect(run.readTexts(sessionId)).resolves.toStrictEqual(['first', 'One.', 'second', 'Two.'])
})

test('a start removes the turn logs that no session has any more, and no other', async () => {
  const { dataDir, server, project, start, restart } = await prepareWorld()
  server.play(['One.'])
  const run = await start()
  const { id: sessionId } = run.create(project)
  await run.sessions.delivery.send({ sessionId, text: 'Hello' })
  // Waits for the recorded turn, so that this session's own log is there to be kept when the
  // restart cleans up.
  await run.event(({ kind }) => kind === 'session-turn')
  writeFileSync(join(dataDir, 'turns', 'gone.json'), '{"turns":[]}')

  await restart(run)
  expect(readdirSync(join(dataDir, 'turns'))).toEqual([`${sessionId}.json`])
})
