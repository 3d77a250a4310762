/*
 * Checks that waiting messages are neither lost nor delivered twice when something comes between:
 * an engine that starts anew, archiving, a killed process, a failed turn, a summary or the closing
 * of the application. Each test plays scripted answers to a real session and uses promises as
 * gates, so that the disturbance falls into one exact moment. It then compares the queue, the
 * transcript or the queue file with what was sent.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionModule } from './sessionModule.ts'

/** Holds the engine up when it comes to this for the second time, until the test lets it go on. */
function holdSecond() {
  const reached = Promise.withResolvers<void>()
  const released = Promise.withResolvers<void>()
  let count = 0
  const hold = async () => {
    // Only the second call is held: the first passes so that the session can get going, and the
    // third and later ones pass so that the rest of the test can run.
    if (++count !== 2) return
    reached.resolve()
    await released.promise
  }
  return { hold, reached: reached.promise, release: released.resolve }
}

/** A session of which the test sees what it would find after a kill. */
async function openSession(module: SessionModule = {}) {
  const world = await prepareWorld()
  const run = await world.start({ modules: [module] })
  const { id: sessionId } = run.create(world.project)
  const queueFile = join(world.dataDir, 'sessions', sessionId, `${sessionId}.queue.json`)
  return {
    ...world,
    ...run,
    sessionId,
    queueFile,
    // The text doubles as the client's message id, so a test can tell by its name whether a
    // message counts as sent already.
    send: (text: string) => run.sessions.delivery.send({ sessionId, text, clientMessageId: text }),
    readWaiting: async () => (await run.sessions.readSnapshot(sessionId)).active.queue.map(({ prompt }) => prompt),
  }
}

test('a message whose turn is being prepared stays on the disk, and its session does not start anew meanwhile', async () => {
  const { hold, reached, release } = holdSecond()
  // `hold` resolves to nothing, so the module adds no notes and merely delays the preparation of
  // the second turn.
  const { server, sessions, sessionId, queueFile, send, event, readTexts } = await openSession({
    readNotes: hold as never,
  })
  const { promise: isWaiting, resolve: goOn } = Promise.withResolvers<void>()
  // The first answer is kept back until `goOn`, which forces 'second' into the queue instead of a
  // turn of its own.
  server.play([[{ wait: isWaiting }, 'One.'], 'Two.', 'Three.'])
  await send('first')
  await send('second')
  goOn()
  await reached
  // The turn of 'second' is held in its preparation here. A kill at this point would lose the
  // message if it had already left the file.
  expect(readFileSync(queueFile, 'utf8')).toContain('second')
  sessions.engines.renew(sessionId)
  await send('third')
  release()
  await event(isTurnEnd, 3)
  await expect(readTexts(sessionId)).resolves.toEqual(['first', 'One.', 'second', 'Two.', 'third', 'Three.'])
  // The file is removed once nothing waits any more, not left behind empty.
  expect(() => readFileSync(queueFile)).toThrow('ENOENT')
})

test('a session that starts anew goes on with all that its agent has written until its end', async () => {
  const { hold, reached, release } = holdSecond()
  const module: SessionModule = { extendConfig: async (_, config) => (await hold(), config) }
  const { server, core, sessions, sessionId, send, event, readTexts } = await openSession(module)
  server.play(['One.', 'Two.', 'Three.'])
  await send('first')
  await event(isTurnEnd)
  sessions.engines.renew(sessionId)
  const third = send('third')
  await reached
  // Sent past the delivery, straight to the core, while the new start is held. The transcript must
  // show it and its answer before 'third'.
  await core.send({ sessionId, prompt: 'second' })
  release()
  await third
  await event(isTurnEnd, 3)
  await expect(readTexts(sessionId)).resolves.toEqual(['first', 'One.', 'second', 'Two.', 'third', 'Three.'])
})

test.each(['written', 'refused by the disk'])(
  'a session that is put away while its agent starts keeps what waits (%s)',
  async (state) => {
    const { hold, reached, release } = holdSecond()
    const module: SessionModule = { extendConfig: async (_, config) => (await hold(), config) }
    const { server, sessions, sessionId, queueFile, send, event, readWaiting } = await openSession(module)
    const { promise: isWaiting, resolve: goOn } = Promise.withResolvers<void>()
    // The first turn ends in failure, after which queued messages are not sent by themselves. That
    // is what keeps 'second' waiting.
    server.play([[{ wait: isWaiting }, { fail: 400 }]])
    await send('first')
    // A directory in the place of the queue file makes writing it fail, so 'second' can be kept in
    // memory only.
    if (state !== 'written') mkdirSync(queueFile)
    await send('second')
    goOn()
    await event(isTurnEnd)
    sessions.engines.renew(sessionId)
    const starting = send('third')
    await reached
    // Archiving begins while the start is held, and is awaited only after the release. Awaiting it
    // before could block the test for good.
    const archiving = sessions.endings.setArchived(sessionId, true)
    release()
    await expect(starting).rejects.toThrow('was stopped')
    await archiving
    // Only 'second' is left: the sender of 'third' was told of the failure, so queueing it as well
    // could deliver it twice.
    await expect(readWaiting()).resolves.toEqual(['second'])
    if (state !== 'written') rmSync(queueFile, { recursive: true })
  },
)

test('what an agent had just got when its process died does not wait again, although it is taken back later', async () => {
  const { server, sessions, sessionId, queueFile, send, event, readWaiting } = await openSession()
  server.play(['One.', 'Two.'])
  await send('first')
  await event(isTurnEnd)
  await sessions.endings.setArchived(sessionId, true)
  // As the kill has left it.
  const prompts = ['first', 'second'].map((name) => ({
    id: name,
    prompt: name,
    delivery: 'queue',
    clientMessageId: name,
  }))
  // The file names both messages although 'first' is in the transcript already. Reading must drop
  // that one by its client id and keep 'second'.
  writeFileSync(queueFile, JSON.stringify({ prompts }))
  await expect(readWaiting()).resolves.toEqual(['second'])

  await sessions.endings.setArchived(sessionId, false)
  const [message] = await sessions.transcripts.readMessages(sessionId)
  // Cutting at the first message takes 'first' out of the transcript. It must not return to the
  // queue, even though nothing in the conversation marks it as sent any longer.
  await sessions.access.change(sessionId, () => sessions.cutConversation(sessionId, message?.id ?? ''))
  await expect(readWaiting()).resolves.toEqual(['second'])
})

test('what waits behind a failed turn waits on after a summary, also what the application wants', async () => {
  const { server, sessions, sessionId, send, event, readTexts, readWaiting } = await openSession()
  const { promise: isWaiting, resolve: goOn } = Promise.withResolvers<void>()
  const first = [[{ wait: isWaiting }, { fail: 400 }]]
  // The answers are keyed by prompt, with '*' for the request for a summary, so they do not depend
  // on the order in which turns run.
  server.play({ first, second: ['Two.'], third: ['Three.'], '*': ['A summary.'] })
  await send('first')
  await send('second')
  goOn()
  await event(isTurnEnd)
  await sessions.delivery.startTurn(sessionId, { prompt: 'third', label: 'jobs.agentWentOn' })
  sessions.engines.renew(sessionId)
  await sessions.compactions.compact(sessionId)
  await expect(readWaiting()).resolves.toEqual(['second'])
  await sessions.delivery.sendWaiting(sessionId)
  await event(isTurnEnd, 3)
  // Three ends are the failed turn and these two. 'third' did not show among the waiting messages,
  // yet it runs, and behind 'second'.
  expect((await readTexts(sessionId)).filter((text) => /second|third/.test(text))).toEqual(['second', 'third'])
})

test('a message that comes while the application closes is refused or kept', async () => {
  const { start, server, core, sessions, sessionId, send } = await openSession()
  // This answer never finishes, so the session stays busy and later messages cannot simply start a
  // turn.
  server.play([['One', { wait: Infinity }]])
  await send('first')
  const second = send('second')
  const closing = sessions.startup.dispose(core)
  // The three sends fall before closing, during it and after it. Either outcome is allowed for
  // each.
  const sent = [second, send('third'), closing.then(() => send('fourth'))]
  const outcomes = await Promise.allSettled(sent)
  const accepted = ['second', 'third', 'fourth'].filter((_, index) => outcomes[index]?.status === 'fulfilled')
  const { active } = await (await start()).sessions.readSnapshot(sessionId)
  // The sender's view and the disk must agree: an accepted message is found by the next start, and
  // a refused one is not.
  expect(active.queue.map(({ prompt }) => prompt)).toEqual(accepted)
})
