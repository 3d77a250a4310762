/*
 * Drives `TarvoCore` end to end against a scripted model server, with an in-memory session service
 * in place of stored files. A test lays down the model's answers with `server.play`, starts a
 * session, and then compares three views of what happened: the events the core reported, the
 * transcript, and the requests the server received. The listener set up before a test fills the
 * shared `events` array, and the helpers `status` and `event` wait until that array holds enough
 * matches. Their counts cover the whole test, so a second turn is awaited as the second "idle" and
 * not as the next one. Many starts are deliberately left unawaited, since a start with a prompt
 * settles when its first turn is over and the test has to act during that turn.
 */
import { readFile, writeFile } from 'node:fs/promises'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import {
  type AgentTool,
  type CoreSessionEvent,
  createTool,
  formatDisplayUserInput,
  type ProviderMessage,
  type ToolCallFacts,
} from '@loomdesk/engine-shared'
import { processExists } from '@loomdesk/engine-shared/storage'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { type ModelServer, startModelServer } from '../../../../test/support/modelServer/index.ts'
import { MemorySessionService } from '../sessions/memorySessionService.ts'
import type { SessionToolFamily } from '../tool-index/index.ts'
import { TarvoCore } from './tarvoCore.ts'
import type { SessionConfig } from './types.ts'

/**
 * The expected error texts spell this id out, as in "Session not found: chat", so changing it
 * means changing them too.
 */
const sessionId = 'chat'

let cwd: string
let server: ModelServer
let service: MemorySessionService
let core: TarvoCore
let events: CoreSessionEvent[]
let config: SessionConfig

beforeEach(async () => {
  cwd = useFolder()
  server = await startModelServer()
  service = new MemorySessionService()
  core = await TarvoCore.create({ sessionService: service })
  events = []
  // The subscription belongs to this one core. A test that replaces `core` gets no more entries in
  // `events`, so `status` and `event` would wait there until the test times out.
  core.subscribe((event) => void events.push(event), { agentChunks: true })
  const connection = { providerId: 'openai-compatible', apiKey: 'sk-pretend', baseUrl: server.url }
  config = { ...connection, sessionId, cwd, modelId: 'pretend-large' }
})

afterEach(async () => {
  // The core goes first, because disposing of it ends sessions that may still be waiting for an
  // answer from the server.
  await core.dispose()
  await server.close()
})

test('messages for a working agent reach it at its next step or run after it, each once', async () => {
  let storedBeforeAnswer: string[] = []
  // Being a function, this answer is worked out when the model is asked. It therefore captures
  // what was stored at that moment, before "One." exists.
  const answer = () => {
    storedBeforeAnswer = (service.transcripts.get(sessionId) ?? []).map(toText)
    return 'One.'
  }
  // Each outer entry is one answer of the model, and an inner array holds the parts of a single
  // answer. The tool call makes the first turn take two requests, which leaves a step between them
  // for the steering message to join.
  server.play([[{ call: 'read_files', input: { files: [{ path: 'a.txt' }] } }], answer, 'Two.', 'Three.', 'Four.'])
  await writeFile(join(cwd, 'a.txt'), 'text')
  const started = core.start({ config, interactive: true, prompt: 'first' })
  // Messages sent before the turn runs would not show how a working agent treats them.
  await status('running')
  const picture = 'data:image/png;base64,iVBORw0KGgo='
  await core.send({ sessionId, prompt: 'second', delivery: 'queue', userImages: [picture], clientMessageId: 'c2' })
  await core.send({ sessionId, prompt: 'third', delivery: 'queue' })
  await core.send({ sessionId, prompt: 'meanwhile', delivery: 'steer' })
  // The steering message waits in the same list as the queued ones, in the order of sending, until
  // the agent's next step takes it.
  expect(core.pendingPrompts.list({ sessionId })).toMatchObject([
    { prompt: 'second', delivery: 'queue', images: [picture], clientMessageId: 'c2' },
    { prompt: 'third', delivery: 'queue' },
    { prompt: 'meanwhile', delivery: 'steer' },
  ])

  await expect(started).resolves.toMatchObject({ result: { text: 'One.', finishReason: 'completed' } })
  expect(storedBeforeAnswer).toContain('meanwhile')
  // Three turns have ended by then: "first" with the steered message inside it, "second" and
  // "third". "fourth" is sent to a session at rest and brings the fourth "idle".
  await status('idle', 3)
  await core.send({ sessionId, prompt: 'fourth', delivery: 'queue' })
  await status('idle', 4)

  const messages = await core.readMessages(sessionId)
  expect(messages.map(toText)).toStrictEqual([
    'first',
    expect.stringContaining('read_files'),
    expect.stringContaining('text'),
    'meanwhile',
    'One.',
    'second',
    'Two.',
    'third',
    'Three.',
    'fourth',
    'Four.',
  ])
  // Index 5 is "second": the prompt, the tool call, its result, "meanwhile" and "One." take 0 to
  // 4. The client's id has to survive the time in the queue.
  expect(messages[5]).toMatchObject({ metadata: { clientMessageId: 'c2' } })
  expect(service.transcripts.get(sessionId)).toStrictEqual(messages)
  expect(core.pendingPrompts.list({ sessionId })).toStrictEqual([])
})

test('stop drops what waits behind a turn, but not what the person writes right after it', async () => {
  // The first answer prints "Well" and then never finishes, so nothing but the abort can end this
  // turn.
  server.play([['Well', { wait: Infinity }], 'Better.'])
  const started = core.start({ config, interactive: true, prompt: 'Wrong.' })
  // Waiting for the chunk makes sure that the aborted turn has something partial to keep, which
  // the transcript below expects as "Well".
  await event(({ type, payload }) => type === 'chunk' && payload.chunk.includes('Well'))
  await core.send({ sessionId, prompt: 'More of it.', delivery: 'queue' })
  await core.abort(sessionId)
  // This is sent while `started` has not been awaited yet, so the message may arrive before the
  // aborted turn has been wound up. It must not be taken for part of the dropped queue.
  await core.send({ sessionId, prompt: 'This way.', delivery: 'queue' })

  await expect(started).resolves.toMatchObject({ result: { finishReason: 'aborted' } })
  // An aborted turn reports "idle" as well, so the second one belongs to "This way.".
  await status('idle', 2)
  const messages = await core.readMessages(sessionId)
  expect(messages.map(toText)).toStrictEqual(['Wrong.', 'Well', 'This way.', 'Better.'])
})

test('what waits behind a failed turn stays in sight, and runs when the person goes on', async () => {
  // The answer depends on the last turn of the request: "first" gets status 400, "second" gets
  // "Fine.". That way the failure stays tied to the prompt and not to the number of requests.
  server.play([({ turns }) => (turns.at(-1)?.text.includes('second') ? 'Fine.' : { fail: 400 }), 'Fine too.'])
  const started = core.start({ config, interactive: true, prompt: 'first' })
  await status('running')
  await core.send({ sessionId, prompt: 'second', delivery: 'queue' })
  await expect(started).resolves.toMatchObject({ result: { finishReason: 'error' } })
  await expect(core.get(sessionId)).resolves.toMatchObject({ status: 'failed', exitCode: 1 })
  // Writing the same transcript back changes nothing in the conversation, but it is an operation
  // on a session with a waiting prompt, and it must neither run that prompt nor drop it.
  await core.replaceMessages(sessionId, await core.readMessages(sessionId))
  expect(core.pendingPrompts.list({ sessionId })).toMatchObject([{ prompt: 'second' }])

  await core.send({ sessionId, prompt: 'third', delivery: 'queue' })
  // The failed turn reported "failed", so both "idle" reports come from later turns. The new
  // message does not overtake: "second" runs first, then "third".
  await status('idle', 2)
  const messages = await core.readMessages(sessionId)
  expect(messages.map(toText)).toStrictEqual(['first', 'second', 'Fine.', 'third', 'Fine too.'])
})

test.each([
  { answer: 'One.', end: 'idle' },
  { answer: { fail: 400 }, end: 'failed' },
])('whoever hears that a turn is over ($end) can go on at once', async ({ answer, end }) => {
  server.play([({ turns }) => (turns.at(-1)?.text.includes('first') ? answer : 'Fine.')])
  const unsubscribe = core.subscribe(({ type, payload }) => {
    if (type !== 'status' || payload.status !== end) return
    // The listener leaves before it sends. In the "idle" case the second turn ends with the same
    // status, and a listener still in place would send again after each turn.
    unsubscribe()
    // A refusal here would otherwise be an unhandled rejection. It still shows, since the second
    // "running" would then never come.
    core.send({ sessionId, prompt: 'second', delivery: 'queue' }).catch(() => {})
  })
  await core.start({ config, interactive: true, prompt: 'first' })
  await status('running', 2)
  expect(core.pendingPrompts.list({ sessionId })).toStrictEqual([])
})

test('a session that ends refuses messages, which it would lose', async () => {
  server.play([['Well', { wait: Infinity }]])
  const started = core.start({ config, interactive: true, prompt: 'first' })
  await event(({ type, payload }) => type === 'chunk' && payload.chunk.includes('Well'))
  // The listener is in place before `stop` is called, and it sends from inside the report of
  // "cancelled", when the session is ending but has not yet gone.
  const late = new Promise((resolve, reject) => {
    core.subscribe(({ type, payload }) => {
      if (type !== 'status' || payload.status !== 'cancelled') return
      core.send({ sessionId, prompt: 'second', delivery: 'queue' }).then(resolve, reject)
    })
  })
  // `late` settles while the stop is still under way, so it gets its handler along with the other
  // two and not after them.
  await Promise.all([core.stop(sessionId), started, expect(late).rejects.toThrow('Session chat was stopped.')])
})

test('what waits behind a first turn that could not be stored is not lost with it', async () => {
  server.play(['One.', 'Two.'])
  // The original is kept, bound to its service, so that storing can work again later in the test.
  const create = service.createRootSessionWithArtifacts.bind(service)
  let sending: Promise<unknown> | undefined
  service.createRootSessionWithArtifacts = async () => {
    // The message is sent in the middle of the first turn's storing. With a delivery, `send`
    // settles once the message waits, so awaiting it here does not block the turn that it waits
    // for. The `??=` keeps this to one message: later calls find the promise already there and go
    // straight to the error.
    await (sending ??= core.send({ sessionId, prompt: 'second', delivery: 'queue' }))
    throw new Error('disk full')
  }
  await expect(core.start({ config, interactive: true, prompt: 'first' })).rejects.toThrow('disk full')
  // Storing fails again, and this time the sender is told. "third" is therefore not kept, and the
  // list below holds "second" alone.
  await expect(core.send({ sessionId, prompt: 'third', delivery: 'queue' })).rejects.toThrow('disk full')
  expect(core.pendingPrompts.list({ sessionId })).toMatchObject([{ prompt: 'second' }])

  service.createRootSessionWithArtifacts = create
  await core.send({ sessionId, prompt: 'third', delivery: 'queue' })
  await status('idle', 2)
  // "first" is missing because its start was rejected, and "One." goes to "second": the failed
  // attempts did not use up an answer.
  expect((await core.readMessages(sessionId)).map(toText)).toStrictEqual(['second', 'One.', 'third', 'Two.'])
})

test('a turn ends for its followers also when another process has deleted the session', async () => {
  // The pause of 50 milliseconds leaves time to delete the session while its turn runs.
  server.play([[{ wait: 50 }, 'One.']])
  const started = core.start({ config, interactive: true, prompt: 'first' })
  await status('running')
  // Deleting through the service goes past the core, which is how it looks when somebody else
  // removes the record.
  await service.deleteSession(sessionId)
  await started
  expect(events.at(-1)).toMatchObject({ type: 'status', payload: { status: 'idle' } })
})

test.each([
  { answer: 'Done.', status: 'completed', reason: 'completed' },
  { answer: { fail: 400 }, status: 'failed', reason: 'error' },
])('a session that is not interactive ends with its turn: $reason', async ({ answer, status, reason }) => {
  server.play([answer])
  await core.start({ config, prompt: 'Once.' })
  // The order matters to followers: the final status comes before "ended". `toMatchObject` also
  // compares the length of the array, so a further status in between would fail.
  expect(events.filter(({ type }) => type === 'status' || type === 'ended')).toMatchObject([
    { payload: { status: 'running' } },
    { payload: { status } },
    { type: 'ended', payload: { reason } },
  ])
  await expect(core.send({ sessionId, prompt: 'Again.', delivery: 'queue' })).rejects.toThrow('Session not found: chat')
  // The session is no longer live and refuses messages, but its record can still be read.
  await expect(core.get(sessionId)).resolves.toMatchObject({ status })
})

test('a session is live once, and a start that is stopped leaves nothing behind', async () => {
  // Not awaited, so the second start meets a session that is still being made. The id has to be
  // taken from the first moment, not from the end of the start.
  const starting = core.start({ config, interactive: true })
  await expect(core.start({ config, interactive: true })).rejects.toThrow('Session already active: chat')
  await starting
  const agent = { sessionId: 'agent', parent: { sessionId, agentId: 'first' } }
  const startingAgent = core.startSubAgent(agent)
  await expect(core.startSubAgent(agent)).rejects.toThrow('Session already active: agent')
  await startingAgent
  await expect(core.startSubAgent(agent)).rejects.toThrow('Session already active: agent')
  // The markup has nothing but a space inside it, so the prompt counts as empty although the
  // string is not.
  await expect(core.send({ sessionId, prompt: ' <user_input mode="act"> </user_input>' })).rejects.toThrow(
    'prompt cannot be empty',
  )
  await core.stop(sessionId)

  server.play([[{ wait: Infinity }]])
  // The stop follows at once, wherever the start has got to. How the start settles is left open,
  // hence the empty `catch`; what counts is that the session is not live afterwards and that
  // "ended" is the last event.
  const stopped = core.start({ config, interactive: true, prompt: 'Hello' }).catch(() => {})
  await core.stop(sessionId)
  await stopped
  await expect(core.listSessionTools(sessionId)).rejects.toThrow('Session not found: chat')
  expect(events.at(-1)).toMatchObject({ type: 'ended', payload: { reason: 'stopped' } })
})

test('a new session cannot have the id of another one’s agent, with which it would be deleted', async () => {
  // The id becomes "chat__notes", the id of a session, two underscores and a name. That is the
  // form of an agent's id below the session "chat".
  const own = { config: { ...config, sessionId: `${sessionId}__notes` }, interactive: true }
  await expect(core.start(own)).rejects.toThrow('that of an agent of another session')
  server.play(['One.'])
  await core.start({ config, interactive: true })
  // The id that was refused to an independent session is accepted here, since the parent named is
  // the session that it begins with.
  await core.startSubAgent({ sessionId: own.config.sessionId, parent: { sessionId, agentId: 'notes' } })
  await core.send({ sessionId: own.config.sessionId, prompt: 'first' })
  await core.stop(sessionId)
  // The same input as in the refused start now passes: the agent has run a turn under this id, so
  // the session is no longer a new one.
  await core.start(own)
})

test.skipIf(process.platform === 'win32')('the agents of a stopped agent stop as well, at any depth', async () => {
  // The shell writes its own process id to the file and then sleeps, so the test can later ask
  // whether that very process still exists. The `$$` and `sleep` are why Windows is skipped.
  server.play([{ call: 'run_commands', input: { commands: ['echo $$ > pid; sleep 60'] } }])
  await core.start({ config, interactive: true })
  await core.startSubAgent({ sessionId: 'child', parent: { sessionId, agentId: 'first' } })
  await core.startSubAgent({ sessionId: 'grandchild', parent: { sessionId: 'child', agentId: 'second' } })
  const working = core.send({ sessionId: 'grandchild', prompt: 'Work.' })
  await expect.poll(readPid).toBeGreaterThan(0)
  // The abort is aimed at the topmost session, two levels above the one that works. It ends the
  // turn but leaves the sessions live, so "child" can still be named as a parent below.
  await core.abort(sessionId)
  await expect(working).resolves.toMatchObject({ finishReason: 'aborted' })

  const { promise: stopped, resolve: open } = Promise.withResolvers<void>()
  // The next look into the service hangs until `open` is called, which holds the start of "late"
  // halfway. The mock counts for one call, and `service` is new for each test, so nothing has to
  // be restored.
  vi.spyOn(service, 'getSession').mockImplementationOnce(() => stopped.then(() => undefined))
  const starting = core.startSubAgent({ sessionId: 'late', parent: { sessionId: 'child', agentId: 'second' } })
  // The stop has to finish although a start below it is still held up. When that start goes on, it
  // finds its parent gone and must fail instead of leaving an agent that nobody owns.
  await core.stop(sessionId)
  expect(processExists(await readPid())).toBe(false)
  open()
  await expect(starting).rejects.toThrow('Session not found: child')
  await expect(core.send({ sessionId: 'late', prompt: 'Work.' })).rejects.toThrow('Session not found: late')
})

test('records and events of an agent say for whom it works, at any depth', async () => {
  server.play(['One.', 'Two.'])
  // These names come from the caller and describe an origin of its own. They are kept in the
  // record, but they do not turn the session into a sub-agent.
  const sessionMetadata = { parentSessionId: 'earlier', agentId: 'lead' }
  await core.start({ config, interactive: true, prompt: 'first', sessionMetadata })
  await expect(core.get(sessionId)).resolves.toMatchObject({ ...sessionMetadata, isSubagent: false })

  const child = `${sessionId}__child`
  const grandchild = `${sessionId}__grandchild`
  await core.startSubAgent({ sessionId: child, parent: { sessionId, agentId: 'first' } })
  await core.startSubAgent({ sessionId: grandchild, parent: { sessionId: child, agentId: 'second' } })
  await core.send({ sessionId: grandchild, prompt: 'Work.' })
  // The parent session of the grandchild is the topmost one, "chat", and not "child". The direct
  // superior appears as `parentAgentId`.
  const record = { parentSessionId: sessionId, parentAgentId: 'second', isSubagent: true, interactive: false }
  await expect(core.get(grandchild)).resolves.toMatchObject(record)
  await expect(service.getSession(grandchild)).resolves.toMatchObject({ ...record, agentId: expect.any(String) })

  const { agentId, conversationId } = (await core.get(grandchild)) ?? {}
  const origins = events.flatMap(({ type, payload }) =>
    type === 'agent_event' ? [[payload.sessionId, payload.event.agentId, payload.event.parentAgentId]] : [],
  )
  expect(conversationId).toEqual(expect.any(String))
  // Joining an undefined value gives an empty string, so "chat" followed by two spaces means that
  // the event names neither an agent nor a parent agent. "child" does not appear, because it was
  // started but never given work.
  expect(new Set(origins.map((origin) => origin.join(' ')))).toEqual(
    new Set([`${sessionId}  `, `${grandchild} ${agentId} second`]),
  )
})

test('an agent that nobody stops still ends with the one that has started it', async () => {
  let working: Promise<unknown> | undefined
  const delegate = makeFamily('delegate', async () => {
    await core.startSubAgent({ sessionId: 'child', parent: { sessionId, agentId: 'first' } })
    // The tool returns without waiting for this turn. The promise is kept outside so that the test
    // can see how the turn ends.
    working = core.send({ sessionId: 'child', prompt: 'Work.' })
  })
  // Always loaded, so the model can call it in its first answer without going through
  // `tool_search`.
  const toolFamilies = [{ ...delegate, isAlwaysLoaded: true }]
  // Two conversations ask the server at the same time, so the answers are listed by conversation
  // and not in one sequence. The child's answer never ends by itself.
  server.play({ Go: [{ call: 'delegate', input: {} }, 'Done.'], Work: [{ wait: Infinity }] })
  // Without `interactive`, the session ends with its turn, and that end is what has to abort the
  // child.
  await core.start({ config: { ...config, toolFamilies }, prompt: 'Go.' })
  await expect(working).resolves.toMatchObject({ finishReason: 'aborted' })
  await expect(core.send({ sessionId: 'child', prompt: 'Work.' })).rejects.toThrow('Session not found: child')
})

test('an agent has the tools that its host and its session give it, and those of its model', async () => {
  // `afterEach` disposes of whichever core is current, so the one being replaced has to be ended
  // here.
  await core.dispose()
  const capabilities = { toolExecutors: { askQuestion: async () => 'yes' } }
  const off = { enabled: false }
  const toolPolicies = { glob: off, search_codebase: off }
  core = await TarvoCore.create({ sessionService: service, capabilities, toolPolicies })
  const listNames = async (id: string) => (await core.listSessionTools(id)).map(({ name }) => name)
  const toolFamilies = [
    { ...makeFamily('deploy', async () => ''), isAlwaysLoaded: true },
    makeFamily('undo', async () => ''),
  ]
  // Policies are merged by tool name, and the session's entry replaces the host's as a whole. The
  // empty object therefore takes away `enabled: false` for `search_codebase`, while `glob` keeps
  // the host's entry and stays off.
  const ownPolicies = { toolPolicies: { search_codebase: {} } }
  await core.start({ config: { ...config, ...ownPolicies, modelId: 'gpt-6', toolFamilies }, interactive: true })
  const names = await listNames(sessionId)
  expect([names.includes('glob'), names.includes('search_codebase')]).toEqual([false, true])
  expect(names).toEqual(expect.arrayContaining(['read_files', 'apply_patch', 'ask_question']))
  expect(names).not.toContain('ask_questions')
  expect(names.slice(-3)).toStrictEqual(['tool_search', 'deploy', 'spawn_agent'])

  server.play(['One.'])
  await core.updateSessionModel(sessionId, 'pretend-large', config)
  // A model that comes with a configuration counts from the next turn, so the list of tools
  // changes after this message and not before it.
  await core.send({ sessionId, prompt: 'Hello' })
  await expect(listNames(sessionId)).resolves.toContain('editor')
  await expect(listNames(sessionId)).resolves.not.toContain('apply_patch')
  // Asked for by the identity of its family, "undo_tools", the answer gives the names of the tools
  // inside, here "undo".
  await expect(core.loadDeferredTool(sessionId, 'undo_tools')).resolves.toEqual(['undo'])
  expect((await listNames(sessionId)).slice(-3)).toStrictEqual(['deploy', 'spawn_agent', 'undo'])

  const bare = { ...config, sessionId: 'bare', enableTools: false, toolFamilies }
  await core.start({ config: bare, interactive: true })
  // With `enableTools` off, the built-in tools are gone, `tool_search` and `spawn_agent` among
  // them. What remains is the family that is always loaded; "undo" can no longer be reached by
  // searching.
  await expect(listNames('bare')).resolves.toStrictEqual(['deploy'])
  // "chat" is live already, yet the error speaks of the environment, because `start` checks that
  // before it turns to the host.
  await expect(core.start({ config, environmentId: 'wsl' })).rejects.toThrow(
    'Execution environment "wsl" is unsupported: session_runner_not_installed',
  )
})

test('a removed tool stays away, unless it belongs to somebody who can bring it again', async () => {
  // The family is taken apart so that its tools can be listed on demand. That makes "remote" a
  // tool whose owner can supply it again, unlike "undo", which is handed over once with the
  // configuration.
  const { tools, ...owner } = makeFamily('remote', async () => 'Here.')
  const listLateTools = () => [{ ...owner, listTools: async () => tools }]
  await core.start({
    config: { ...config, toolFamilies: [makeFamily('undo', async () => '')], listLateTools },
    interactive: true,
  })
  await core.loadDeferredTool(sessionId, 'undo')
  await core.loadDeferredTool(sessionId, 'remote')
  const removed = ['run_commands', 'undo', 'remote']
  const search = { call: 'tool_search', input: { name: 'run_commands', load: true } }
  // This runs when the server is asked for its first answer, so the tools vanish in the middle of
  // a turn. The model then searches for one of them, and the search must not bring it back.
  const removeThem = () => {
    void core.removeSessionTools(sessionId, removed)
    return search
  }
  server.play([removeThem, 'One.', 'Two.'])
  await core.send({ sessionId, prompt: 'first' })
  // The second request carries the result of that search. The quotation marks are escaped because
  // the text sits inside a string of the JSON body.
  expect(JSON.stringify(server.requests[1]?.body)).toContain('\\"run_commands\\" is unavailable or disabled')

  removed.push('tool_search', 'editor')
  await core.removeSessionTools(sessionId, removed)
  // Such a model edits with another tool.
  removed.push('apply_patch')
  // Without a configuration the new model counts at once, and it could bring in an editing tool
  // under a name that was removed before the change.
  await core.updateSessionModel(sessionId, 'gpt-pretend')
  // Started after the removals, the child must not get back what its parent has lost.
  await core.startSubAgent({ sessionId: 'child', parent: { sessionId, agentId: 'first' } })
  for (const id of [sessionId, 'child']) {
    const names = (await core.listSessionTools(id)).map(({ name }) => name)
    expect(names).toContain('read_files')
    // This has to come before "remote" is loaded further down, since from then on that name is
    // rightly in the list again.
    expect(names.filter((name) => removed.includes(name))).toStrictEqual([])
    await expect(core.executeExternalTool(id, 'run_commands', { commands: ['ls'] })).rejects.toThrow('run_commands')
    await expect(core.loadDeferredTool(id, 'undo')).rejects.toThrow('unavailable or disabled')
    await core.loadDeferredTool(id, 'remote')
    await expect(core.executeExternalTool(id, 'remote', {})).resolves.toBe('Here.')
  }
})

// The limit for `bash` goes before the general one: with 60,000 and 7,000 milliseconds, the
// description still says 7 seconds.
test.each([{ toolTimeoutMs: 7_000 }, { toolTimeoutMs: 60_000, executorOptions: { bash: { timeoutMs: 7_000 } } }])(
  'a session sets the time limit of its commands: %j',
  async (limits) => {
    await core.start({ config: { ...config, ...limits }, interactive: true })
    const tools = await core.listSessionTools(sessionId)
    expect(tools.find(({ name }) => name === 'run_commands')?.description).toContain('stopped after 7 seconds')
  },
)

test.skipIf(process.platform === 'win32')('commands show their last lines while they print', async () => {
  // Both commands wait for the file "go", so their output can be looked at while they are certain
  // to be running.
  const wait = 'until [ -e go ]; do sleep 0.02; done'
  const commands = [`seq 90000; printf 'half é'; ${wait}; echo; seq 90000`, `echo beside; ${wait}`]
  server.play([{ call: 'run_commands', input: { commands } }, 'Done.'])
  const started = core.start({ config, interactive: true, prompt: 'Count.' })
  // The shown text has to end with the last lines of the first command, its unfinished line "half
  // é" included, followed by the second command and what that has printed.
  const isWhole = (text: string) => text.endsWith(`\n89999\n90000\nhalf é\n\n${commands[1]}\nbeside`)
  await event(({ type, payload }) => type === 'chunk' && payload.stream === 'stdout' && isWhole(payload.chunk))
  await writeFile(join(cwd, 'go'), '')
  await started

  // Chunks with a `toolCallId` come from tools; the model's own text is left out.
  const shown = events.flatMap(({ type, payload }) => (type === 'chunk' && payload.toolCallId ? payload.chunk : []))
  // One `seq 90000` prints 528,894 characters, so a chunk below 5,000 proves that just the tail is
  // passed on and not the whole output each time.
  expect(Math.max(...shown.map((text) => text.length))).toBeLessThan(5_000)
})

test('a page leads an agent to another site only where that is allowed, or where nobody is asked', async () => {
  const web = http.createServer(({ headers, url = '' }, response) => {
    const isMoved = headers.host === 'docs.example'
    response.writeHead(isMoved ? 302 : 200, isMoved ? { location: `http:/${url}` } : {}).end(`This is ${headers.host}.`)
  })
  await new Promise<void>((resolve) => web.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void web.close())
  const { port } = web.address() as AddressInfo
  // The real function is taken before the spy replaces it; calling `http.request` inside the mock
  // would call the mock again.
  const { request } = http
  vi.spyOn(http, 'request').mockImplementation((url, _, callback) => {
    const { host, pathname } = new URL(String(url))
    // Whatever host is asked for, the connection goes to the local server. The wanted host travels
    // in the header, where the server reads it.
    return request({ port, path: pathname, headers: { host } }, callback)
  })
  // `http` is shared by all tests of the process, so a spy left in place would send later requests
  // to a port that is closed by then.
  onTestFinished(() => void vi.restoreAllMocks())

  const capabilities = {
    // The comparison is with the whole list as text, so a call that touches a second site as well
    // does not pass.
    isToolCallAllowed: ({ facts: { sites } }: { facts: ToolCallFacts }) => String(sites) === 'allowed.example',
    requestToolApproval: async () => ({ approved: true }),
  }
  const requests = ['allowed', 'other'].map((name) => ({ url: `http://docs.example/${name}.example`, prompt: '' }))
  const fetching = { call: 'fetch_web_content', input: { requests } }
  server.play([fetching, 'One.', fetching, 'Two.'])
  const results: string[] = []
  for (const autoApprove of [false, true]) {
    const asking = { ...config, sessionId: `asking-${autoApprove}`, toolPolicies: { '*': { autoApprove } } }
    // The session is not interactive, so this settles when both of its answers are used up. The
    // last request then holds what the tool brought back.
    await core.start({ config: asking, capabilities, prompt: 'Read them.' })
    results.push(JSON.stringify(server.requests.at(-1)?.body))
  }
  expect(results[0]).toContain('This is allowed.example.')
  // Following the move is a question of its own: the approval of the call to docs.example does not
  // extend to other.example. With `autoApprove`, the second round reads that page as well.
  expect(results[0]).toContain('has to be allowed: fetch http://other.example/')
  expect(results[0]).not.toContain('This is other.example.')
  expect(results[1]).toContain('This is other.example.')
})

test('a stopped session has ended when the tools have that its agent loaded', async () => {
  let isAtWork = false
  const deploy = makeFamily('deploy', async (_, { signal }) => {
    isAtWork = true
    // After the abort the tool needs another 100 milliseconds. A stop that did not wait for it
    // would find `isAtWork` still true.
    await new Promise((resolve) => signal?.addEventListener('abort', () => setTimeout(resolve, 100)))
    isAtWork = false
  })
  // The first call fails because the tool is not loaded yet, the second loads it, and the third
  // really runs it.
  server.play([
    { call: 'deploy', input: {} },
    { call: 'tool_search', input: { name: 'deploy', load: true } },
    { call: 'deploy', input: {} },
  ])
  const started = core.start({ config: { ...config, toolFamilies: [deploy] }, interactive: true, prompt: 'Hello' })
  await expect.poll(() => isAtWork).toBe(true)
  expect(JSON.stringify(server.requests[1]?.body)).toContain('Load it with tool_search')
  await core.stop(sessionId)
  expect(isAtWork).toBe(false)
  await started
})

test('a stored session goes on where another process left it', async () => {
  server.play(['One.', 'Two.'])
  const sessionMetadata = { origin: 'test' }
  await core.start({ config, interactive: true, prompt: 'first', sessionMetadata })
  await core.dispose()
  // Read after the core was disposed of, this is the record as the service keeps it, for
  // comparison with the one after the restart.
  const before = await core.get(sessionId)

  // A second core on the same service stands for another process: it shares what is stored and
  // nothing that was in memory.
  core = await TarvoCore.create({ sessionService: service })
  await expect(core.start({ config, interactive: true })).resolves.toMatchObject({ manifest: { prompt: 'first' } })
  await core.send({ sessionId, prompt: 'second' })
  expect((await core.readMessages(sessionId)).map(toText)).toStrictEqual(['first', 'One.', 'second', 'Two.'])
  const { startedAt, prompt } = before ?? {}
  await expect(core.get(sessionId)).resolves.toMatchObject({ startedAt, prompt, metadata: sessionMetadata })
})

test('an agent that was set back begins with the last summary of its conversation', async () => {
  server.play(['One.'])
  const summary: ProviderMessage = {
    id: 'summary',
    role: 'user',
    content: 'A file was read.',
    metadata: { kind: 'compaction_summary' },
  }
  const initialMessages: ProviderMessage[] = [{ id: 'a', role: 'user', content: 'first' }]
  await core.start({ config, interactive: true, initialMessages })
  await core.replaceMessages(sessionId, [...initialMessages, summary])
  await core.send({ sessionId, prompt: 'second' })
  // The model sees a single turn without "first", although the transcript still holds that
  // message. The summary takes the place of what came before it for the agent alone.
  expect(server.requests[0]?.turns.map(({ text }) => text)).toEqual([expect.not.stringContaining('first')])
  expect((await core.readMessages(sessionId)).map(toText)).toEqual(['first', 'A file was read.', 'second', 'One.'])
})

test('a conversation is summed up once for all who ask meanwhile, and for nobody where it is not live', async () => {
  await core.start({ config, interactive: true })
  // The space before the second id does not make it another session. Both calls get the very same
  // object, which `toBe` checks by identity; the call after they have settled gets a new one.
  const [first, second] = await Promise.all([core.compact(sessionId), core.compact(` ${sessionId}`)])
  expect(second).toBe(first)
  expect(await core.compact(sessionId)).not.toBe(first)
  await expect(core.compact('gone')).rejects.toThrow('Session not found: gone')
})

test('a message that comes without an id gets one for good', async () => {
  server.play([[{ fail: 400 }]])
  const initialMessages: ProviderMessage[] = [{ role: 'user', content: 'Repaired.' }]
  await core.start({ config, interactive: true, initialMessages, prompt: 'first' })
  const [live] = await core.readMessages(sessionId)
  expect(live).toMatchObject({ id: expect.any(String) })
  // Both places have to hold the same id. One made up at each reading would differ between the
  // live conversation and the stored one.
  expect(service.transcripts.get(sessionId)?.[0]).toStrictEqual(live)
})

test('a conversation that cannot be stored is said to be, and the turn goes on', async () => {
  server.play(['One.'])
  service.writeFailure = new Error('No space left on device')
  await expect(core.start({ config, interactive: true, prompt: 'first' })).resolves.toMatchObject({
    result: { text: 'One.' },
  })
  expect(events).toContainEqual({
    type: 'agent_event',
    payload: {
      sessionId,
      event: {
        type: 'error',
        error: { name: 'Error', message: 'No space left on device' },
        recoverable: true,
        iteration: 0,
      },
    },
  })
  // Once writing works again, the stop stores what was missed: the prompt and the answer, two
  // messages.
  service.writeFailure = undefined
  await core.stop(sessionId)
  expect(service.transcripts.get(sessionId)).toHaveLength(2)
})

test('a turn needs no logger of all levels, nor one that works', async () => {
  const lines: string[] = []
  server.play(['One.', 'One.', 'One.'])
  // One logger knows `error` alone, one `info` alone, and the last throws whenever it is called.
  // The sessions are not interactive, so the same id can be started three times in a row.
  for (const logger of [
    { error() {} },
    { info: (line: string) => lines.push(line) },
    { log: failToWrite, debug: failToWrite },
  ]) {
    await expect(core.start({ config: { ...config, logger }, prompt: 'first' })).resolves.toMatchObject({
      result: { text: 'One.' },
    })
  }
  expect(lines).toContain('Agent run started')
})

test('another model answers from the next turn on, with its own connection', async () => {
  server.play(['One.', 'Two.'])
  await core.start({ config: { ...config, headers: { 'x-old': '1' } }, interactive: true, prompt: 'first' })
  // This change is still waiting when the next one replaces it, so the model "ignored" is never
  // asked.
  await core.updateSessionModel(sessionId, 'ignored', config)
  await core.updateSessionModel(sessionId, 'pretend-small', {
    ...config,
    apiKey: 'sk-other',
    systemPrompt: 'You are small.',
  })
  await expect(core.get(sessionId)).resolves.toMatchObject({ model: 'pretend-large' })
  // Without a configuration just the model's name changes. The connection from the call before,
  // with its key and system prompt, stays in force, as the second request shows.
  await core.updateSessionModel(sessionId, 'pretend-tiny')
  await core.send({ sessionId, prompt: 'second' })
  const [first, second] = server.requests
  expect(first).toMatchObject({ body: { model: 'pretend-large' }, headers: { 'x-old': '1' } })
  expect(second).toMatchObject({ body: { model: 'pretend-tiny' }, headers: { authorization: 'Bearer sk-other' } })
  // The new configuration replaces the old one and is not laid over it, so a header that it does
  // not name is gone.
  expect(second?.headers).not.toHaveProperty('x-old')
  expect(JSON.stringify(second?.body)).toContain('You are small.')
})

test('a rewound conversation is the one that the agent knows', async () => {
  server.play(['One.', 'Another.'])
  await core.start({ config, interactive: true, prompt: 'first' })
  await core.replaceMessages(sessionId, [])
  await core.send({ sessionId, prompt: 'second' })
  // One user turn shows that "first" has left the agent's context too, and not merely the
  // transcript.
  expect(server.requests.at(-1)?.turns.filter(({ role }) => role === 'user')).toHaveLength(1)
  expect((await core.readMessages(sessionId)).map(toText)).toStrictEqual(['second', expect.any(String)])
})

/**
 * The family's identity is the tool's name with "_tools" behind it, and the tests load tools by
 * either of the two.
 */
function makeFamily(name: string, execute: AgentTool['execute']): SessionToolFamily {
  const tool = createTool({ name, description: 'Mine.', inputSchema: {}, execute })
  return { identity: `${name}_tools`, category: 'automation', tools: [tool] }
}

function failToWrite(): never {
  throw new Error('disk full')
}

/** Of the command that has written it. */
async function readPid(): Promise<number> {
  // As long as the file is missing or still empty, this gives 0, since `Number('')` is 0, and
  // polling for more than 0 goes on. The line break that `echo` writes does not disturb `Number`.
  return Number(await readFile(join(cwd, 'pid'), 'utf8').catch(() => ''))
}

/** Waits until the session has reported the status so often. */
function status(wanted: string, times = 1): Promise<void> {
  // Reports from before the call count too, so this returns at once when the status has been seen
  // often enough.
  return event(({ type, payload }) => type === 'status' && payload.status === wanted, times)
}

/**
 * Looks through the collected events first and then wakes at the next one to count again. Nothing
 * can slip through between counting and subscribing, because there is no `await` between them.
 * Each round gives up its listener before it goes on, so none pile up.
 */
async function event(matches: (event: CoreSessionEvent) => boolean, times = 1): Promise<void> {
  while (events.filter(matches).length < times) {
    await new Promise<void>((resolve) => {
      const unsubscribe = core.subscribe(() => {
        unsubscribe()
        resolve()
      })
    })
  }
}

function toText({ content }: ProviderMessage): string {
  if (typeof content === 'string') return formatDisplayUserInput(content)
  // The first block decides. Where it is not text, as in a tool call or its result, the whole
  // content becomes JSON, in which the tests look for a tool's name or a file's text. An empty
  // list gives "[]".
  const [block] = content
  return block?.type === 'text' ? formatDisplayUserInput(block.text) : JSON.stringify(content)
}
