/*
 * Drives an engine against a scripted model server and checks what its sessions keep when messages
 * queue up, a process dies, a file is damaged or another process uses the same data. Before each
 * test, openEngine sets core and the events list that it fills, and event waits on that list. For
 * a restart, a test disposes of core and calls openEngine again on the same folder.
 * startOtherEngine runs a second engine on that data in a child process, where calls and events
 * travel as messages.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { readFile, stat, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { type SessionConfig, TarvoCore } from '@loomdesk/engine-core'
import { CompactionStore } from '@loomdesk/engine-core/extensions/context'
import {
  type CoreSessionEvent,
  type CoreSessionSnapshot,
  formatDisplayUserInput,
  makeSubSessionId,
} from '@loomdesk/engine-shared'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { type ModelServer, startModelServer } from '../support/modelServer/index.ts'

let folder: string
let server: ModelServer
let core: TarvoCore
let events: CoreSessionEvent[]

beforeEach(async () => {
  folder = useFolder()
  server = await startModelServer()
  await openEngine()
})

afterEach(async () => {
  await core.dispose()
  await server.close()
})

test('messages sent during a turn run after it in their order, and one sent later at once', async () => {
  // The wait keeps the first turn open long enough for the other two messages to be queued behind
  // it.
  server.play([[{ wait: 100 }, 'One.'], 'Two.', 'Three.', 'Four.'])
  const sessionId = 'chat'
  const started = core.start({ config: configure(sessionId), interactive: true, prompt: 'first' })
  await event(hasStatus('running'))
  await core.send({ sessionId, prompt: 'second', delivery: 'queue' })
  await core.send({ sessionId, prompt: 'third', delivery: 'queue' })
  await started
  // Three turns have ended by then, those of first, second and third. The count runs from the
  // opening of the engine, so the turn of the fourth message brings it to 4.
  await event(hasStatus('idle'), 3)
  await core.send({ sessionId, prompt: 'fourth', delivery: 'queue' })
  await event(hasStatus('idle'), 4)

  await core.dispose()
  await openEngine()
  const conversation = ['first', 'One.', 'second', 'Two.', 'third', 'Three.', 'fourth', 'Four.']
  await expect(readTexts(sessionId)).resolves.toStrictEqual(conversation)
})

// sign is a piece of the chunk event that shows the moment has come, and stored is what the
// transcript must hold before the process is killed.
test.each([
  { moment: 'the model writes', answer: ['Well', { wait: Infinity }], sign: 'Well', stored: 'Well' },
  {
    moment: 'a tool works',
    answer: [{ call: 'run_commands', input: { commands: ['sleep 60'] } }],
    sign: '"toolName":"run_commands"',
    stored: 'sleep 60',
  },
])('a session survives its process, killed while $moment', async ({ answer, sign, stored }) => {
  server.play(['One.', 'Two.', answer])
  const sessionId = 'chat'
  const config = configure(sessionId)
  await using other = await startOtherEngine()
  await other.call('start', { config, interactive: true, prompt: 'first' })
  await other.call('send', { sessionId, prompt: 'second' })
  // Listening starts before the message is sent, since a chunk that came earlier would be missed.
  const cut = other.event((event) => event.type === 'chunk' && event.payload.chunk.includes(sign))
  await other.call('send', { sessionId, prompt: 'third', delivery: 'queue' })
  await cut
  const transcript = join(folder, 'data', 'sessions', sessionId, `${sessionId}.messages.json`)
  // The chunk event alone does not prove that its text is on disk, so the file is polled before
  // the kill.
  await expect.poll(() => readFile(transcript, 'utf8')).toContain(stored)
  await other.kill()

  server.play(['One.', 'Two.', 'Yes.', 'Yes.'])
  await expect(core.listSessions()).resolves.toMatchObject([{ sessionId, status: 'failed' }])
  expect(readFileSync(join(folder, 'data', 'logs', 'hooks.jsonl'), 'utf8')).toContain(`"sessionId":"${sessionId}"`)
  const initialMessages = await core.readMessages(sessionId)
  // The server refuses a conversation in which a tool call has no result.
  await expect(
    core.start({ config, interactive: true, initialMessages, prompt: 'Are you there?' }),
  ).resolves.toMatchObject({ result: { finishReason: 'completed' } })
  const texts = await readTexts(sessionId)
  for (const text of ['first', 'One.', 'second', 'Two.', 'third', stored, 'Are you there?']) {
    expect(texts.filter((other) => other.includes(text))).toHaveLength(1)
  }
})

test('a stopped session has ended with all that its agent had started', async () => {
  const pidFile = join(folder, 'pid')
  // The pid is written under another name and then moved, so the poll below cannot find a file
  // that is still empty. The background sleep starts before the trap and still ends on TERM, but
  // the shell ignores that signal, and so does the last sleep, which inherits this.
  const command = `sleep 600 & echo $! > ${pidFile}.new; mv ${pidFile}.new ${pidFile}; trap '' TERM; wait; sleep 600`
  server.play([[{ call: 'run_commands', input: { commands: [command] } }]])
  const sessionId = 'chat'
  const started = core.start({ config: configure(sessionId), interactive: true, prompt: 'Wait.' })
  await expect.poll(() => existsSync(pidFile)).toBe(true)
  await core.send({ sessionId, prompt: 'Later.', delivery: 'queue' })

  await core.stop(sessionId)
  const pid = Number(await readFile(pidFile, 'utf8'))
  // Signal 0 sends nothing and only asks whether the process exists; ESRCH means that it does not.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH')
  await expect(started).resolves.toMatchObject({ result: { finishReason: 'aborted' } })
  expect(core.pendingPrompts.list({ sessionId })).toMatchObject([{ prompt: 'Later.' }])
  expect(events.slice(-2)).toMatchObject([
    { type: 'status', payload: { status: 'cancelled' } },
    { type: 'ended', payload: { reason: 'stopped' } },
  ])
})

test('a damaged transcript is kept aside and harms no other session', async () => {
  // Each session reads the script from its start: whole is expected to get One. first, though
  // broken has asked before it.
  server.play(['One.', 'Two.'])
  for (const sessionId of ['broken', 'whole']) {
    await core.start({ config: configure(sessionId), interactive: true, prompt: 'first' })
  }
  // Closed first, so that the engine cannot write the whole transcript again over the cut one.
  await core.dispose()
  const path = join(folder, 'data', 'sessions', 'broken', 'broken.messages.json')
  await truncate(path, Math.floor((await stat(path)).size / 2))

  await openEngine()
  await expect(core.start({ config: configure('broken'), interactive: true, prompt: 'second' })).rejects.toThrow(path)
  expect(existsSync(`${path}.corrupt-0`)).toBe(true)
  await core.start({ config: configure('whole'), interactive: true, prompt: 'second' })
  await expect(readTexts('whole')).resolves.toStrictEqual(['first', 'One.', 'second', 'Two.'])
})

test('two processes leave the running sessions of each other alone', async () => {
  server.play([['Well', { wait: Infinity }]])
  await using other = await startOtherEngine()
  const otherRuns = other.event(hasStatus('running'))
  // These promises are not awaited, as neither turn ends by itself; the empty catch keeps a
  // rejection at the end of the test from being reported as unhandled.
  other.call('start', { config: configure('theirs'), interactive: true, prompt: 'first' }).catch(() => {})
  core.start({ config: configure('ours'), interactive: true, prompt: 'first' }).catch(() => {})
  await Promise.all([otherRuns, event(hasStatus('running'))])

  const running = expect.arrayContaining([
    expect.objectContaining({ sessionId: 'ours', status: 'running' }),
    expect.objectContaining({ sessionId: 'theirs', status: 'running' }),
  ])
  await expect(core.listSessions()).resolves.toStrictEqual(running)
  await expect(other.call('listSessions')).resolves.toStrictEqual(running)
})

test('sessions go on while another process holds their database, and all is stored once it lets go', async () => {
  server.play(['One.', 'Two.'])
  await core.start({ config: configure('earlier'), interactive: true, prompt: 'first' })
  const holder = loadSqliteDb(join(folder, 'data', 'sessions.db'))
  // Takes SQLite's write lock at once, without writing anything, so that no other connection can
  // write until the rollback.
  holder.exec('BEGIN IMMEDIATE')
  await core.send({ sessionId: 'earlier', prompt: 'second' })
  await core.start({ config: configure('new'), interactive: true, prompt: 'first' })
  await core.stop('earlier')
  holder.exec('ROLLBACK')
  holder.close()

  await core.dispose()
  await openEngine()
  await expect(core.listSessions()).resolves.toMatchObject([
    { sessionId: 'new', prompt: 'first', status: 'completed' },
    { sessionId: 'earlier', prompt: 'first', status: 'completed' },
  ])
  await expect(readTexts('earlier')).resolves.toStrictEqual(['first', 'One.', 'second', 'Two.'])
})

test('a session remembers what it has cost, with the agents that worked for it', async () => {
  // Prices are per million tokens, so with 1,000,000 input tokens each answer costs 1 and its
  // output nothing. Two turns of chat and one of helper make 2 for the session and 3 with its
  // agents.
  const pricing = { input: 1, output: 0 }
  server.play(['One.', 'Two.', 'Three.', 'Four.'].map((text) => [text, { usage: { input: 1_000_000 } }]))
  const knownModels = { 'pretend-large': { id: 'pretend-large', pricing } }
  const start = () => core.start({ config: { ...configure('chat'), knownModels }, interactive: true, prompt: 'Go on.' })
  const snapshots: CoreSessionSnapshot[] = []
  core.subscribe(({ type, payload }) => type === 'session_snapshot' && snapshots.push(payload.snapshot), {
    sessionId: 'chat',
    snapshots: true,
  })
  await start()
  const parent = { sessionId: 'chat', agentId: 'lead' }
  await core.startSubAgent({ sessionId: makeSubSessionId('chat', 'helper'), parent })
  await core.send({ sessionId: makeSubSessionId('chat', 'helper'), prompt: 'Help.' })
  await core.send({ sessionId: 'chat', prompt: 'Go on.' })
  const [row] = await core.listSessionHistory()
  expect(row?.metadata).toMatchObject({ title: 'Go on.', totalCost: 2, aggregateUsage: { totalCost: 3 } })
  expect(events.filter(({ type }) => type === 'session_snapshot')).toStrictEqual([])
  expect(snapshots).toMatchObject([
    { status: 'idle', usage: { inputTokens: 1_000_000 }, messages: [{ role: 'user' }, { role: 'assistant' }] },
    { status: 'idle', prompt: 'Go on.', usage: { totalCost: 2 }, aggregateUsage: { totalCost: 3 } },
  ])

  await core.dispose()
  await openEngine()
  // The turn after the restart adds to the stored sums, 2 + 1 = 3 and 3 + 1 = 4, and does not
  // begin again at 0.
  await start()
  expect((await core.get('chat'))?.metadata).toMatchObject({ totalCost: 3, aggregateUsage: { totalCost: 4 } })
})

test('a program that names a model for it gets an account of each session, which outlasts summaries, restarts and undone messages', async () => {
  const summary = '## 1. Primary Request and Intent\nOpen.\n## 7. Pending Tasks\nNone.\n## 8. Current Work\nDone.'
  server.play([
    ({ body }) => {
      // The request decides the answer: the account is known by its prompt, a turn of the agent by
      // the tools it offers, and what remains is the summary.
      if (JSON.stringify(body).includes('You keep the account')) return '{"currentState": "The shop is open."}'
      return body.tools ? ['Done.', { usage: { input: 40_000 } }] : summary
    },
    'Still open.',
  ])
  const sessionId = 'chat'
  const continuityModel = configure(sessionId)
  const boundary = new CompactionStore({ sessionsDir: join(folder, 'own') })
  const compaction = { enabled: true, continuityModel, stores: { boundary } }
  const start = (prompt: string) =>
    core.start({ config: { ...continuityModel, compaction }, prompt, interactive: true })
  await start('Open the shop')
  expect(await boundary.get(sessionId)).toBeUndefined()
  await core.compact(sessionId, new AbortController().signal)
  expect(await boundary.get(sessionId)).toMatchObject({ revision: 0, tokensBefore: expect.any(Number) })

  await core.dispose()
  await openEngine()
  await start('And now?')
  const readRequest = () => JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body.messages)
  // The account has to stand before the summary. The dots can span all the text between them,
  // because JSON writes a line break as an escape.
  const context = /Historical session continuity .*The shop is open\..*Context summary:/
  expect(readRequest()).toMatch(context)

  // Removes the last question and its answer, And now? and Still open., from the conversation; the
  // account must be sent all the same.
  await core.replaceMessages(sessionId, (await core.readMessages(sessionId)).slice(0, -2))
  await core.send({ sessionId, prompt: 'Or now?' })
  expect(readRequest()).toMatch(context)
  expect(readRequest()).not.toContain('And now?')

  const account = join(folder, 'data', 'sessions', sessionId, `${sessionId}.continuity.json`)
  expect(existsSync(account)).toBe(true)
  const restore = { messages: true, workspace: false }
  await core.restore({
    sessionId,
    checkpointRunCount: 0,
    restore,
    start: { config: continuityModel, interactive: true },
  })
  expect(existsSync(account)).toBe(false)
})

/**
 * Replaces core and events together, so the counts of event start again at 0. The caller disposes
 * of an earlier core first, since nothing holds on to it here.
 */
async function openEngine(): Promise<void> {
  core = await TarvoCore.create({ dataDir: join(folder, 'data') })
  events = []
  core.subscribe((event) => void events.push(event))
}

function configure(sessionId: string): SessionConfig {
  const connection = { providerId: 'openai-compatible', apiKey: 'sk-pretend', baseUrl: server.url }
  return { ...connection, sessionId, cwd: folder, modelId: 'pretend-large' }
}

/**
 * Gives one text per message, taken from its first block. If that is not text, as in a message
 * that only calls a tool, the whole content comes back as JSON.
 */
async function readTexts(sessionId: string): Promise<string[]> {
  const messages = await core.readMessages(sessionId)
  return messages.map(({ content }) => {
    const [block] = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
    return block?.type === 'text' ? formatDisplayUserInput(block.text) : JSON.stringify(content)
  })
}

function hasStatus(status: string): (event: CoreSessionEvent) => boolean {
  return ({ type, payload }) => type === 'status' && payload.status === status
}

/** Waits until there have been so many of these events. */
async function event(matches: (event: CoreSessionEvent) => boolean, times = 1): Promise<void> {
  // What has already come counts, too. Each later event of any kind wakes the loop for another
  // look at the whole list.
  while (events.filter(matches).length < times) {
    await new Promise<void>((resolve) => {
      const unsubscribe = core.subscribe(() => {
        unsubscribe()
        resolve()
      })
    })
  }
}

interface OtherEngine extends AsyncDisposable {
  call(operation: 'start' | 'send' | 'listSessions', input?: unknown): Promise<unknown>
  event(matches: (event: CoreSessionEvent) => boolean): Promise<void>
  kill(): Promise<void>
}

/** Opens an engine on the same data in a process of its own. */
async function startOtherEngine(): Promise<OtherEngine> {
  // The module is resolved here, because code passed with -e would look its name up from the
  // working directory. agentChunks asks for the chunk events that the kill test waits for, and
  // each answer carries the id of its call.
  const program = `
    const { TarvoCore } = await import(${JSON.stringify(import.meta.resolve('@loomdesk/engine-core'))})
    const core = await TarvoCore.create(${JSON.stringify({ dataDir: join(folder, 'data') })})
    core.subscribe((event) => process.send({ event }), { agentChunks: true })
    process.on('message', async ({ id, operation, input }) => {
      process.send({ id, result: await core[operation](input) })
    })
    process.send({ isReady: true })`
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  // Waits for isReady, which is sent after the handler is in place, so a call made from now on is
  // heard.
  await once(child, 'message')
  const kill = async () => {
    // A test may kill the child, and await using then does so again. The exit event does not come
    // twice, so a second wait would hang.
    if (child.exitCode !== null || child.signalCode !== null) return
    child.kill('SIGKILL')
    await once(child, 'exit')
  }
  return {
    async call(operation, input) {
      const id = crypto.randomUUID()
      const answer = message(child, (received) => received.id === id)
      child.send({ id, operation, input })
      return (await answer).result
    },
    async event(matches) {
      await message(child, ({ event }) => event !== undefined && matches(event))
    },
    kill,
    [Symbol.asyncDispose]: kill,
  }
}

interface ChildMessage {
  id?: string
  result?: unknown
  event?: CoreSessionEvent
}

/**
 * Settles on the first message that fits and then stops listening, so each waiting call has its
 * own listener.
 */
function message(child: ChildProcess, matches: (message: ChildMessage) => boolean): Promise<ChildMessage> {
  return new Promise((resolve) => {
    const listen = (received: ChildMessage) => {
      if (!matches(received)) return
      child.off('message', listen)
      resolve(received)
    }
    child.on('message', listen)
  })
}
