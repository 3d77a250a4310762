/*
 * Checks how sessions behave over several turns, after restarts and between processes. Where a
 * test calls `start` twice, both runs work on the same data folder and stand for two processes
 * that learn of each other through it. `spawnRun` creates a real process that can be killed in the
 * middle of a turn, after which a run in the test has to put the records in order. Costs and cut
 * turns are observed through modules handed to `start`, whose hooks collect what they are told.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, test } from 'vitest'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import { HARMLESS_COMMAND, isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionModule } from './sessionModule.ts'

describe('A message', () => {
  test('is accepted while the model thinks for a minute, and the session can be read and stopped meanwhile', async () => {
    const { server, project, start } = await prepareWorld()
    // The answers are chosen by the text of the message. The one to 'Hello' sends a first word and
    // then hangs, so the turn stays open until it is stopped.
    server.play({ Hello: [['Well', { wait: Infinity }]], 'Go on.': ['Yes.'] })
    const run = await start()
    const { sessions, create, event } = run
    const { id: sessionId } = create(project, { title: undefined })
    await sessions.delivery.send({ sessionId, text: 'Hello' })
    // Makes sure that the word has reached the session, since the snapshot below must contain the
    // unfinished block.
    await event(({ kind, payload }) => kind === 'session-event' && JSON.stringify(payload).includes('Well'))
    await expect(sessions.readSnapshot(sessionId)).resolves.toMatchObject({
      session: { title: 'Hello', state: 'running' },
      isFolderGone: false,
      active: { status: 'running', turn: { answerStart: 1, blocks: [{ kind: 'text', text: 'Well', open: true }] } },
    })
    await sessions.endings.stop(sessionId)
    expect(sessions.store.get(sessionId)).toMatchObject({ state: 'interrupted', pendingApproval: false })

    await sessions.delivery.send({ sessionId, text: 'Go on.' })
    await event(isTurnEnd, 2)
    // The stopped answer isn't thrown away: 'Well' stays in the conversation as a message of its
    // own.
    await expect(run.readTexts(sessionId)).resolves.toStrictEqual(['Hello', 'Well', 'Go on.', 'Yes.'])
    // The conversation lies outside the project folder, so the session stays readable without it
    // and merely reports that the folder is gone.
    rmSync(project, { recursive: true })
    await expect(sessions.readSnapshot(sessionId)).resolves.toMatchObject({ isFolderGone: true })
  })

  test('is answered in its order and once, however often and whenever it is sent', async () => {
    const { server, project, start, restart } = await prepareWorld()
    server.play([[{ wait: 50 }, 'One.'], 'Two.', 'Three.'])
    const run = await start()
    const { id: sessionId } = run.create(project)
    const first = { sessionId, text: 'first', clientMessageId: 'a' }
    // The same message goes out twice without waiting in between, so the second call arrives while
    // the first is still being taken in.
    const sending = [run.sessions.delivery.send(first), run.sessions.delivery.send(first)]
    // The first answer takes at least 50 ms. After a pause of 5 ms the next message meets a
    // session that is still at work and has to wait its turn.
    await sleep(5)
    sending.push(run.sessions.delivery.send({ sessionId, text: 'second', clientMessageId: 'b' }))
    // The same `clientMessageId` with another text is no repetition, so it is refused instead of
    // being silently dropped.
    await expect(run.sessions.delivery.send({ ...first, text: 'other' })).rejects.toThrow('different content')
    await Promise.all(sending)
    await run.event(isTurnEnd, 2)
    const conversation = ['first', 'One.', 'second', 'Two.']
    await expect(run.readTexts(sessionId)).resolves.toStrictEqual(conversation)

    const next = await restart(run)
    // The ids outlive the restart. If this repetition started a turn, it would use up 'Three.',
    // and the conversation below would have one more 'first'.
    await next.sessions.delivery.send(first)
    // Images count as content too: the text is the same, but the added image makes it a different
    // message.
    await expect(next.sessions.delivery.send({ ...first, images: ['data:,'] })).rejects.toThrow('different content')
    await next.sessions.delivery.send({ sessionId, text: 'third' })
    await next.event(isTurnEnd)
    await expect(next.readTexts(sessionId)).resolves.toStrictEqual([...conversation, 'third', 'Three.'])
  })

  test('is answered with the corrected key after the provider has refused the first one', async () => {
    const { account, server, project, start } = await prepareWorld()
    // The answer depends on the key in the request itself, so the second turn succeeds only if the
    // new key really goes out.
    server.play([
      ({ headers }) => (headers.authorization === 'Bearer sk-right' ? 'Welcome.' : { fail: 401, message: 'Wrong key' }),
    ])
    const { sessions, create, event, providers } = await start()
    await providers.upsertProvider({ ...account, apiKey: 'sk-wrong' })
    const { id: sessionId } = create(project)
    await sessions.delivery.send({ sessionId, text: 'Hello' })
    await event(isTurnEnd)
    expect(sessions.store.get(sessionId)).toMatchObject({
      state: 'error',
      recovery: { status: 'paused', message: expect.stringContaining('HTTP') },
    })

    // The key is replaced without a restart, in a session that has already worked with the wrong
    // one.
    await providers.upsertProvider({ ...account, apiKey: 'sk-right' })
    await sessions.delivery.send({ sessionId, text: 'Hello again' })
    await event(isTurnEnd, 2)
    expect(sessions.store.get(sessionId)).toMatchObject({ state: 'idle', recovery: { status: 'completed' } })
    expect(server.requests.at(-1)?.headers.authorization).toBe('Bearer sk-right')
  })

  test('changes a file after approval once the session has left plan mode', async () => {
    const { server, project, start } = await prepareWorld()
    const file = join(project, 'a.txt')
    writeFileSync(file, 'one')
    const edit = { call: 'editor', input: { path: 'a.txt', old_text: 'one', new_text: 'two' } }
    // The same edit is asked for twice, first in plan mode, where it is refused, and then in ask
    // mode, where it is carried out after approval.
    server.play([[edit], 'Refused.', [edit], 'Done.'])
    const { sessions, create, approve, event, events } = await start()
    const { id: sessionId } = create(project, { mode: 'plan' })
    await sessions.delivery.send({ sessionId, text: 'Edit it.' })
    await event(isTurnEnd)
    expect(readFileSync(file, 'utf8')).toBe('one')

    sessions.changes.setMode(sessionId, 'ask')
    await sessions.delivery.send({ sessionId, text: 'Now.' })
    await event(({ kind }) => kind === 'approval-requested')
    await expect(sessions.readSnapshot(sessionId)).resolves.toMatchObject({
      active: { state: 'waiting_approval', approvals: [{ toolName: 'editor' }] },
    })
    await approve()
    await event(isTurnEnd, 2)
    expect(readFileSync(file, 'utf8')).toBe('two')
    // One request over both turns: plan mode has refused the edit without asking the person at
    // all.
    expect(events.filter(({ kind }) => kind === 'approval-requested')).toHaveLength(1)
  })
})

test('a damaged conversation is named for as long as its file lies there, whatever follows it', async () => {
  const { dataDir, server, project, start, restart } = await prepareWorld()
  server.play(['One.', 'Two.'])
  const run = await start()
  const { id: sessionId } = run.create(project)
  await run.sessions.delivery.send({ sessionId, text: 'first' })
  await run.event(isTurnEnd)
  const path = join(dataDir, 'sessions', sessionId, `${sessionId}.messages.json`)
  const next = await restart(run)
  // Done after the restart and before the first read, so the new run meets the damage when it
  // loads the file. Cut after 100 bytes, it is no longer complete JSON.
  truncateSync(path, 100)
  const damagedPaths = [`${path}.corrupt-0`]
  // The first read fails and names the place to which the damaged file has been moved. The second
  // finds no conversation any more and begins with an empty one, but still reports the path.
  await expect(next.sessions.readSnapshot(sessionId)).rejects.toThrow(damagedPaths[0])
  await expect(next.sessions.readSnapshot(sessionId)).resolves.toMatchObject({ damagedPaths, messages: [] })

  await next.sessions.delivery.send({ sessionId, text: 'second' })
  await next.event(isTurnEnd)
  // Another restart shows that the path isn't just remembered in memory: it is still reported
  // beside the two new messages.
  const snapshot = await (await restart(next)).sessions.readSnapshot(sessionId)
  expect(snapshot).toMatchObject({ damagedPaths, messages: [{}, {}] })
})

test('a session whose process was killed at work is listed as interrupted, and answers', async () => {
  const { dataDir, project, server, start } = await prepareWorld()
  const sign = join(project, 'sign')
  // The file `sign` tells the test that the command is running. The long sleep keeps the turn open
  // until the kill.
  server.play([[{ call: 'run_commands', input: { commands: [`touch ${sign}; sleep 600`] } }], 'Yes.'])
  const kill = spawnRun(dataDir, project)
  await expect.poll(() => existsSync(sign)).toBe(true)
  await kill()
  // As a start leaves it that was killed, too, when it had come no further than to the end of the turn.
  const records = join(dataDir, 'sessions.json')
  // The pattern allows for a space after the colon, so it fits compact and indented JSON alike.
  const ended = readFileSync(records, 'utf8').replace(
    /"state": ?"running"/,
    '"state":"interrupted","hasUnrecordedTurn":true',
  )
  writeFileSync(records, ended)

  const used: TokenUse[] = []
  // The hook for cut turns never settles here, like a start that gets stuck after it has counted
  // the cost. `start` has to return all the same.
  await start({ modules: [{ onUse: (_, use) => void used.push(use), onTurnCut: () => new Promise(() => {}) }] })
  const told: string[] = []
  // This later start has to tell its module of the cut turn again, since the earlier hook never
  // finished.
  const run = await start({ modules: [{ onTurnCut: (sessionId) => void told.push(sessionId) }] })
  const [session] = run.sessions.store.list()
  expect(used).toMatchObject([{ account: 'account', costUsd: expect.any(Number) }])
  // The session has spent exactly what was reported once, so the second start has not added the
  // cost again.
  expect(session).toMatchObject({ title: 'Trial', state: 'interrupted', spentUsd: used[0]?.costUsd })
  expect(told).toEqual([session?.id])
  expect(run.sessions.turnLog.read(session?.id ?? '')).toMatchObject([{ ...used[0], end: 'closed' }])
  await run.sessions.delivery.send({ sessionId: session?.id ?? '', text: 'Are you there?' })
  await run.event(isTurnEnd)
  await expect(run.readTexts(session?.id ?? '')).resolves.toStrictEqual(['Wait.', 'Are you there?', 'Yes.'])
})

test('a turn whose process is killed is called cut by those that go on or start, and paid once', async () => {
  const { dataDir, project, server, start } = await prepareWorld()
  const sign = join(project, 'sign')
  server.play([[{ call: 'run_commands', input: { commands: [`touch ${sign}; sleep 600`] } }]])
  const used: TokenUse[] = []
  const modules = [{ onUse: (_, use) => void used.push(use) }] satisfies SessionModule[]
  // Starts before the other process exists, so it can know of that session only through the shared
  // data folder.
  const survivor = await start({ modules })
  const kill = spawnRun(dataDir, project)
  await expect.poll(() => existsSync(sign)).toBe(true)
  // The owner still lives, so this sweep must not take its turn for a cut one. The state below has
  // to remain 'running'.
  await survivor.sessions.idleEngines.releaseIdleEngines()
  const [working] = survivor.sessions.store.list()
  const sessionId = working?.id ?? ''
  expect(working?.state).toBe('running')
  await kill()

  // The survivor's sweep and a fresh start come upon the same dead turn at the same time. Both
  // report to the same `used` list, so its single entry shows that just one of them has booked the
  // cost.
  await Promise.all([survivor.sessions.idleEngines.releaseIdleEngines(), start({ modules })])
  expect(survivor.sessions.turnLog.read(sessionId)).toMatchObject([{ end: 'closed', costUsd: expect.any(Number) }])
  expect(survivor.sessions.store.get(sessionId)).toMatchObject({ state: 'interrupted', spentUsd: used[0]?.costUsd })
  expect(used).toHaveLength(1)
})

test('an answer that was whole when its process was killed or left is not called cut off', async () => {
  const { dataDir, project, server, start, restart } = await prepareWorld()
  server.play(['One.', 'Two.'])
  const kill = spawnRun(dataDir, project)
  // Reads the files of whatever sessions there are, because the id is made in the other process
  // and isn't known here.
  const readStored = () =>
    globSync(join(dataDir, 'sessions/*/*.messages.json')).map((path) => readFileSync(path, 'utf8'))
  // The answer is stored by now, but the hook that never finishes still holds the turn open. The
  // kill falls between the two.
  await expect.poll(readStored).toEqual([expect.stringContaining('One.')])
  await kill()

  // The same hook again, so the second turn can't end by itself either. This time the run is left
  // by a restart and not by a kill.
  const run = await start({ modules: [SLOW_HOOK] })
  const sessionId = run.sessions.store.list()[0]?.id ?? ''
  expect(run.sessions.store.get(sessionId)).toMatchObject({ state: 'idle', pendingReview: true })
  await run.sessions.delivery.send({ sessionId, text: 'Go on.' })
  await expect.poll(readStored).toEqual([expect.stringContaining('Two.')])
  const next = await restart(run)
  expect(next.sessions.store.get(sessionId)).toMatchObject({ state: 'idle', pendingReview: true })
  // Both turns count as done although neither got past its hook: what decides is that the answer
  // was complete.
  expect(next.sessions.turnLog.read(sessionId)).toMatchObject([{ end: 'done' }, { end: 'done' }])
})

/** What a person has run behind each turn. */
const SLOW_HOOK = {
  // Must not use anything from outside its own body, because `spawnRun` carries its source text
  // into another process, where names from this module don't exist. The promise never settles, so
  // the hook never finishes.
  extendConfig: (_, config) => ({
    ...config,
    extensions: [{ name: 'slow', hooks: { afterRun: () => new Promise(() => {}) } }],
  }),
} satisfies SessionModule

/** Sends a message in a process of its own, which is killed with the answer. */
function spawnRun(dataDir: string, project: string): () => Promise<void> {
  // JSON.stringify turns the paths into valid string literals. The fixture is imported by its full
  // URL, since inline code has no file of its own from which './' could be resolved. The mode
  // 'yolo' lets the scripted command run without an approval, which nobody could give in that
  // process.
  const program = `
    const { openSessions } = await import(${JSON.stringify(import.meta.resolve('./openSessions.fixture.ts'))})
    const slowHook = { extendConfig: ${SLOW_HOOK.extendConfig.toString()} }
    const { sessions, create } = await openSessions(${JSON.stringify(dataDir)}, { modules: [slowHook] })
    const { id: sessionId } = create(${JSON.stringify(project)}, { mode: 'yolo' })
    await sessions.delivery.send({ sessionId, text: 'Wait.' })`
  // The child shares the output of the test, so an error in the inline program becomes visible
  // there.
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: 'inherit' })
  return async () => {
    // SIGKILL can't be caught, so the process has no chance to tidy its records or end its turn.
    child.kill('SIGKILL')
    // Waits until the process is really gone. Otherwise the next start could still find a living
    // owner.
    await once(child, 'exit')
  }
}

test('a name given in one process and a turn that ends in another both stay', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND, 'One.'])
  // The second run starts on a data folder that is already in use by the first.
  const [one, other] = [await start(), await start()]
  const { id: sessionId } = one.create(project)
  await one.sessions.delivery.send({ sessionId, text: 'Hello' })
  await one.event(({ kind }) => kind === 'approval-requested')
  expect(other.sessions.store.get(sessionId)?.state).toBe('waiting_approval')
  // The turn belongs to the first run, and a second writer would mix up the conversation, so the
  // message is refused instead of queued.
  await expect(other.sessions.delivery.send({ sessionId, text: 'Me too' })).rejects.toThrow('owned by live process')
  // Falls into the middle of the turn. When the first run later records the end, it must not write
  // back the title it knew before.
  other.sessions.changes.rename(sessionId, 'Greeting')
  await one.approve()
  await one.event(isTurnEnd)
  // Both views are checked, since each run has to pick up what the other has written.
  for (const { sessions } of [one, other]) {
    expect(sessions.store.get(sessionId)).toMatchObject({ title: 'Greeting', state: 'idle', pendingReview: true })
  }
})

test('a mode that is chosen in one process decides what an agent asks in another', async () => {
  const { server, project, start } = await prepareWorld()
  server.play([HARMLESS_COMMAND, 'One.'])
  const [one, other] = [await start(), await start()]
  const { id: sessionId } = one.create(project)
  await one.sessions.delivery.send({ sessionId, text: 'Hello' })
  await one.event(({ kind }) => kind === 'approval-requested')
  expect(other.sessions.store.get(sessionId)?.mode).toBe('ask')
  // Nobody calls `approve`. The first run has to notice the new mode while its question is open,
  // or the wait below would never end.
  other.sessions.changes.setMode(sessionId, 'yolo')
  await one.event(isTurnEnd)
})

test('a second process gets a session that rests, and can stop or delete one that works', async () => {
  const { dataDir, server, project, start } = await prepareWorld()
  server.play({ one: ['One.'], two: ['Two.'], wait: [[{ wait: Infinity }]] })
  const [one, other] = [await start(), await start()]
  const { id: sessionId } = one.create(project)
  await one.sessions.delivery.send({ sessionId, text: 'one' })
  await one.event(isTurnEnd)
  // Without having asked: its window may show the session.
  await other.event(({ kind, payload }) => kind === 'session-state' && payload.pendingReview === true)
  // The first run has worked on this session but is at rest, so the second may take it over.
  // Afterwards the first must read the new messages from the store and not from what it still
  // remembers.
  await other.sessions.delivery.send({ sessionId, text: 'two' })
  await other.event(isTurnEnd)
  await expect(one.readTexts(sessionId)).resolves.toStrictEqual(['one', 'One.', 'two', 'Two.'])

  // Its engine would write beside what is put away.
  await one.sessions.endings.setArchived(sessionId, true)
  expect(other.sessions.engines.isStarted(sessionId)).toBe(false)

  await one.sessions.delivery.send({ sessionId, text: 'wait' })
  // The turn works in the first run, so the stop has to reach it there and wait for it. The checks
  // below follow at once, without polling.
  await other.sessions.endings.stop(sessionId)
  expect(one.sessions.turns.get(sessionId)).toBeUndefined()
  expect(one.sessions.store.get(sessionId)?.state).toBe('interrupted')

  await one.sessions.delivery.send({ sessionId, text: 'wait' })
  // The same across processes for deletion: when it resolves, the other run's turn has ended and
  // the folder is gone.
  await expect(other.sessions.endings.deleteSession(sessionId)).resolves.toMatchObject({ failures: [] })
  expect(one.sessions.turns.get(sessionId)).toBeUndefined()
  expect(existsSync(join(dataDir, 'sessions', sessionId))).toBe(false)
})
