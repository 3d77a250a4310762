/*
 * Sends messages through whole sessions against a server with prepared answers, and checks that
 * each accepted message reaches the agent once and in order. The disturbances are stops, failing
 * modules, failed starts, kills and deletions. Promises made with `withResolvers` hold a step open
 * until the test has brought about the situation it needs, and `event` waits for the session's own
 * reports. What counts in the end is mostly the readable conversation, the requests that the
 * server got and the stored record.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { pngPicture } from '../../../test/support/picture.ts'
import { HARMLESS_COMMAND, isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionModule } from './sessionModule.ts'

test('a stop holds while the engine is being started, and what was stopped can be sent again', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.'])
  const starting = Promise.withResolvers<void>()
  const goOn = Promise.withResolvers<void>()
  const slow: SessionModule = {
    // Runs within `buildConfig`, so the start hangs before any engine is up.
    async extendConfig(_, config) {
      starting.resolve()
      await goOn.promise
      return config
    },
  }
  const { sessions, create, event, readTexts } = await start({ modules: [slow] })
  const { id: sessionId } = create(project)
  const message = { sessionId, text: 'Hello', clientMessageId: 'a' }
  const sending = sessions.delivery.send(message)
  const waiting = sessions.delivery.send({ sessionId, text: 'Hello?' })
  await starting.promise
  const stopping = sessions.endings.stop(sessionId)
  // Released after the stop was asked for, so that the start finds its signal aborted as soon as
  // the configuration is built.
  goOn.resolve()
  await expect(sending).rejects.toThrow('was stopped before its agent got the message')
  await expect(waiting).rejects.toThrow('was stopped before its agent got the message')
  await stopping
  expect(server.requests).toHaveLength(0)
  expect(sessions.store.get(sessionId)?.state).toBe('idle')

  // The same `clientMessageId` as before: a delivery that failed must not count as done, or this
  // message would be swallowed.
  await sessions.delivery.send(message)
  await event(isTurnEnd)
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['Hello', 'One.'])
})

test('a message that the agent has counts as sent, whatever fails afterwards', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.'])
  const failing: SessionModule = {
    async aroundSend(_, deliver) {
      // By the time of the error the inner delivery is through. `send` then logs the error instead
      // of throwing it, since the person would otherwise send the message twice.
      await deliver()
      throw new Error('The disk is full.')
    },
  }
  const { sessions, create, event, readTexts } = await start({ modules: [failing] })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(isTurnEnd)
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['Hello', 'One.'])
})

test('messages to a working agent wait, can be edited by one device at a time, or reach it at its next step', async () => {
  const { server, project, start } = await prepareWorld()
  // Answers are chosen by prompt here. The two commands wait for approval, which keeps the first
  // turn open while the queue is changed.
  server.play({ Begin: [HARMLESS_COMMAND, HARMLESS_COMMAND, 'Steered.'], later: ['Later.'] })
  const { sessions, create, event, approve, readTexts } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Begin' })
  const images = [`data:image/png;base64,${pngPicture()}`]
  for (const text of ['wrong', 'later', 'now']) await sessions.delivery.send({ sessionId, text, images })
  const [wrong, later, now] = (await sessions.readSnapshot(sessionId)).active.queue.map(({ id }) => id)

  const { queue } = sessions
  const reference = (promptId = '', expectedPrompt?: string) => ({ sessionId, promptId, expectedPrompt })
  // The expected text is no longer the one in the queue, as when another device has edited it. The
  // edit is refused, and the prompt is still `later` in the next check.
  await expect(queue.updatePendingPrompt(reference(later, 'old'), 'new')).rejects.toThrow('QUEUE_CONFLICT')
  // The removed prompt comes back with its images, so nothing of it is lost to the caller.
  await expect(queue.deletePendingPrompt(reference(wrong, 'wrong'))).resolves.toMatchObject({
    queue: [{ prompt: 'later' }, { prompt: 'now' }],
    removed: { prompt: 'wrong', images },
  })
  // Deleting what is gone already is no error, it answers null.
  await expect(queue.deletePendingPrompt(reference(wrong))).resolves.toMatchObject({ removed: null })
  await queue.steerPendingPrompt(reference(now, 'now'))

  await approve()
  // The second request for approval shows that the agent has taken its next step, and with it the
  // steered message.
  await event(({ kind }) => kind === 'approval-requested', 2)
  const { messages, active } = await sessions.readSnapshot(sessionId)
  // `now` has left the queue and stands within the running turn, behind the first command. `later`
  // goes on waiting.
  expect(active).toMatchObject({
    status: 'waiting_approval',
    queue: [{ prompt: 'later' }],
    turn: {
      answerStart: 1,
      blocks: [
        { kind: 'tool', state: 'ok' },
        { kind: 'user', text: 'now', images },
      ],
    },
  })
  expect(messages.length).toBeGreaterThan(1)
  await approve(2)
  await event(isTurnEnd, 2)
  // `now` was sent after `later` but comes before it, as part of the first turn. `later` gets a
  // turn of its own.
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['Begin', 'now', 'Steered.', 'later', 'Later.'])
})

test('a message that waits behind a failed turn survives when the engine has to start the session anew', async () => {
  const { server, project, start } = await prepareWorld()
  // The first turn fails after its command, which leaves `second` waiting behind it.
  server.play({ first: [HARMLESS_COMMAND, { fail: 400 }], second: ['Two.'], third: ['Three.'] })
  const { sessions, core, create, event, approve, readTexts } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  await sessions.delivery.send({ sessionId, text: 'second' })
  await approve()
  await event(isTurnEnd)
  expect((await sessions.readSnapshot(sessionId)).active).toMatchObject({ state: 'error', queued: 1 })

  const toolCall = { type: 'tool_use' as const, id: 'a', name: 'editor', input: {} }
  // A single read shows a tool call without an answer, which makes the live engine unfit to go on.
  // Later reads get the real conversation again.
  vi.spyOn(core, 'readMessages').mockResolvedValueOnce([{ role: 'assistant', content: [toolCall] }])
  await sessions.delivery.send({ sessionId, text: 'third' })
  // Three ends: the failed turn, then `second`, then `third`.
  await event(isTurnEnd, 3)
  // The new start takes the waiting prompt before it sends the new message, so `second` keeps its
  // place.
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['first', 'second', 'Two.', 'third', 'Three.'])
})

test('a session whose engine did not start answers the next message', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.'])
  const { sessions, core, create, event, readTexts } = await start()
  const { id: sessionId } = create(project)
  const message = { sessionId, text: 'Hello', clientMessageId: 'a' }
  // Bound before the spy is set, so that the replacement can still call the real start.
  const startEngine = core.start.bind(core)
  vi.spyOn(core, 'start').mockImplementationOnce(async (input) => {
    // The engine does come up, without a prompt, and the error follows. The start must take this
    // engine down for the next message to work.
    await startEngine({ ...input, prompt: undefined })
    throw new Error('No space left on device')
  })
  await expect(sessions.delivery.send(message)).rejects.toThrow('No space left on device')
  await sessions.delivery.send(message)
  await event(isTurnEnd)
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['Hello', 'One.'])
})

test('a message that cannot be answered is refused, and reaches no model', async () => {
  const { server, project, start } = await prepareWorld()
  // Two million input tokens and no output come to 2 USD below, so the model's price is 1 USD per
  // million. That is exactly the limit of this session.
  server.play([[{ usage: { input: 2_000_000, output: 0 } }, 'One.'], 'Two.'])
  const { sessions, create, event, providers } = await start()
  const { id: sessionId } = create(project, { spendLimitUsd: 2 })
  const send = (text: string) => sessions.delivery.send({ sessionId, text })
  // A blank text is refused before modules or the engine see a delivery.
  await expect(send(' ')).rejects.toThrow('needs a text')
  const hide = (...hiddenModels: string[]) => providers.updateRecord('account', () => ({ hiddenModels }))
  await hide('pretend-large', 'pretend-small')
  await expect(send('Hello')).rejects.toThrow('Este agente está oculto')
  expect(server.requests).toHaveLength(0)
  // The refusal comes before the session is named after its first message, so the title is
  // unchanged.
  expect(sessions.store.get(sessionId)?.title).toBe('Trial')

  await hide('pretend-large')
  await send('Hello')
  await event(isTurnEnd)
  expect(server.requests).toMatchObject([{ body: { model: 'pretend-small' } }])
  // The cost may be booked after the end of the turn is reported, hence the polling.
  await expect.poll(() => sessions.store.get(sessionId)?.spentUsd).toBe(2)
  // Reaching the limit is enough: 2 of 2 USD spent refuses the next message.
  await expect(send('Again')).rejects.toThrow('spend limit')
  sessions.settings.setSpendLimit(sessionId, undefined)
  await send('Again')
  await event(isTurnEnd, 2)
})

test('a session whose provider was deleted leaves the choice of another model to the person', async () => {
  const { account, server, project, start } = await prepareWorld()
  server.play(['One.'])
  const { sessions, create, event, providers } = await start()
  const { id: sessionId } = create(project, { providerId: 'account', modelId: 'pretend-large' })
  await providers.deleteProvider('account')
  // Without an id the same account is stored under a new one, so the session still points to the
  // deleted provider.
  const { id: providerId } = await providers.upsertProvider({ ...account, id: undefined })
  await providers.updateRecord(providerId, () => ({ models: ['pretend-small'] }))
  const message = { sessionId, text: 'Hello' }
  // Another model would be at hand, but the session is not switched to it unasked.
  await expect(sessions.delivery.send(message)).rejects.toThrow('sessionRefusal.unknownModel')
  expect(server.requests).toHaveLength(0)
  await sessions.settings.setModel({ sessionId, providerId, modelId: 'pretend-small' })
  await sessions.delivery.send(message)
  await event(isTurnEnd)
  expect(server.requests).toMatchObject([{ body: { model: 'pretend-small' } }])
})

test('a stopped answer costs what was sent and received until then, although the provider has not said it yet', async () => {
  const { server, project, start } = await prepareWorld()
  // One answer stays without a word, the other sends a thousand words. Neither ends by itself, so
  // the provider's final count does not arrive.
  server.play({ silent: [[{ wait: Infinity }]], talking: [['word '.repeat(1_000), { wait: Infinity }]] })
  const { sessions, create, event, events } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'silent' })
  // The stop has to come after the request has gone out, or there would be no input to charge.
  await expect.poll(() => server.requests).toHaveLength(1)
  await sessions.endings.stop(sessionId)
  await event(isTurnEnd)
  await sessions.delivery.send({ sessionId, text: 'talking' })
  await event(({ payload }) => JSON.stringify(payload).includes('word'))
  await sessions.endings.stop(sessionId)
  await event(isTurnEnd, 2)
  const [silent, talking] = events.flatMap((event) => (event.kind === 'session-turn' ? event.payload : []))
  expect(silent).toMatchObject({ end: 'stopped', tokensOut: 0 })
  expect(talking?.tokensOut).toBeGreaterThan(0)
  // The prompt is a single word. The rest of the input is what goes along with it, such as the
  // system prompt.
  expect(silent?.tokensIn).toBeGreaterThan(1_000)
  const cost = (silent?.costUsd ?? 0) + (talking?.costUsd ?? 0)
  // The session's total must be the sum of both turns, compared to nine decimals because of
  // floating-point rounding.
  await expect.poll(() => sessions.store.get(sessionId)?.spentUsd).toBeCloseTo(cost, 9)
})

test('a kill loses no message that was accepted, and a repeated one is delivered once', async () => {
  const { dataDir, server, project, start, restart } = await prepareWorld()
  // The second answer never ends, so the kill hits a running turn.
  server.play(['One.', [{ wait: Infinity }]])
  const killed = await start()
  const { id: sessionId } = killed.create(project)
  const transcript = join(dataDir, 'sessions', sessionId, `${sessionId}.messages.json`)
  for (const text of ['Hello', 'Again']) {
    await killed.sessions.delivery.send({ sessionId, text, clientMessageId: text })
    // Read without polling: once `send` resolves, the message has to be on disk.
    expect(readFileSync(transcript, 'utf8')).toContain(text)
    if (text === 'Hello') await killed.event(isTurnEnd)
  }

  const { sessions, readTexts } = await restart(killed)
  // The kill came before the delivery was recorded.
  const records = join(dataDir, 'sessions.json')
  // With the ledger out of the way, the id kept with the message in the conversation is what tells
  // that it is a repeat.
  writeFileSync(records, readFileSync(records, 'utf8').replace('clientMessageLedger', 'nothing'))
  await sessions.delivery.send({ sessionId, text: 'Again', clientMessageId: 'Again' })
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['Hello', 'One.', 'Again'])
})

test('a message is safe although a deletion waits, which a kill may still prevent', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play([[{ wait: Infinity }]])
  const { sessions, create } = await start()
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'first' })
  const [deletion, kill] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // An open read of the session holds the deletion back. The second message is sent from inside of
  // it, after the deletion was asked for.
  const upload = sessions.access.read(sessionId, async () => {
    await deletion.promise
    await sessions.delivery.send({ sessionId, text: 'second' })
    await kill.promise
  })
  const deleting = sessions.endings.deleteSession(sessionId)
  deletion.resolve()
  const queue = join(dataDir, 'sessions', sessionId, `${sessionId}.queue.json`)
  // The first turn is still running, so the message goes to the queue, whose file must have it
  // while the deletion waits.
  await expect.poll(() => existsSync(queue) && readFileSync(queue, 'utf8')).toContain('second')
  kill.resolve()
  await upload
  await deleting
  // Once the read is over the deletion goes through and takes the queue with it.
  expect(existsSync(queue)).toBe(false)
})

test('a session whose deletion fails is at rest when its agent has ended meanwhile, and has the cost of that turn', async () => {
  const { server, project, start } = await prepareWorld()
  // The command loops until a file named `go` appears in the project, so the test decides when the
  // turn ends.
  server.play([[{ call: 'run_commands', input: { commands: ['until [ -e go ]; do sleep 0.05; done'] } }], 'One.'])
  const removal: SessionModule['removal'] = {
    name: 'trial',
    // Makes the deletion fail once it gets to the module's part.
    listTargets() {
      throw new Error('The disk is full.')
    },
    remove() {},
  }
  const { sessions, core, create } = await start({ modules: [{ removal }] })
  const { id: sessionId } = create(project, { mode: 'yolo' })
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  const upload = Promise.withResolvers<void>()
  const writing = sessions.access.read(sessionId, () => upload.promise)
  const deleting = sessions.endings.deleteSession(sessionId)
  // Ends the command while the open read still holds the deletion back, so the turn finishes in
  // the ordinary way.
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => core.hasTurn(sessionId)).toBe(false)
  upload.resolve()
  await writing
  await expect(deleting).rejects.toThrow('The disk is full.')
  // The turn counts as done, not as stopped, although a deletion was pending when it ended.
  expect(sessions.turnLog.read(sessionId)).toMatchObject([{ end: 'done' }])
  expect(sessions.store.get(sessionId)?.state).toBe('idle')
})
