/*
 * Runs all services together, as a server without a window does, and talks to them through the
 * channels that a page or a phone uses. Each test opens its own set with `open`, which also
 * disposes it at the end; background work begins only when a test calls `start`. Where an agent
 * has to answer, a local model server plays queued answers. Such a test sends a message, waits for
 * the `session-turn` event and then looks at what the model was sent.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { TarvoCore } from '@loomdesk/engine-core/host'
import { CoreSessionService } from '@loomdesk/engine-core/sessions'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { DEFAULT_MEMORY_RUNTIME_SETTINGS } from '@loomdesk/ipc/areas/memory'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { expect, onTestFinished, test, vi } from 'vitest'
import { contracts } from '../../test/support/contracts.ts'
import { type Answer, type ModelRequest, type Script, startModelServer } from '../../test/support/modelServer/index.ts'
import { createRepository } from '../../test/support/repository.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { createShop } from '../../test/support/shop.ts'
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import { openServices } from './services.ts'
import type { Service } from './world/index.ts'

/** Opens all services as a server without a window does. */
async function open(settings: object, more: Record<string, Service> = {}) {
  const base = { ...openTestBase({ settings }), host: 'headless' as const }
  const { dispatch, start, disposers } = await openServices({
    base,
    version: '0',
    systemLocale: 'es-MX',
    // Swallows web addresses, so no test opens a browser on the machine that runs it.
    openExternal: async () => {},
    openMore: () => more,
  })
  // The disposers run one after another in the order given, because the first one stops the
  // starting of services before these are closed.
  onTestFinished(async () => {
    for (const { dispose } of disposers) await dispose()
  })
  // The local device is sent without scopes; any limits by scope are tried with the phone below.
  const invoke = (channel: string, input?: unknown) => dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID })
  const invokeFromPhone = (channel: string, input: unknown, scopes: string[]) =>
    dispatch(channel, input, { deviceId: 'phone', scopes })
  return { base, invoke, invokeFromPhone, start }
}

test('no channel is without somebody who answers', async () => {
  const { invoke } = await open({})
  // `rejects` needs the call to fail, and `not` rules out only the one message. A channel that is
  // in the contracts but in no opened service therefore shows up here.
  for (const channel of Object.keys(contracts)) {
    // What no channel takes is refused before anything happens.
    await expect(invoke(channel, 7)).rejects.not.toThrow('No handler answers')
  }
})

test('a phone gets what its scopes cover, and nothing without any', async () => {
  // The session below has to be created without an answer from this provider, as nothing is
  // expected to listen on port 1.
  const { invoke, invokeFromPhone } = await open({
    providers: [{ id: 'a', type: 'openai-compatible', name: 'A', baseUrl: 'http://127.0.0.1:1', models: ['m'] }],
  })
  for (const channel of Object.keys(contracts)) {
    // The input is left out even where a channel needs one. The message must still begin with
    // "Remote", so the scopes are looked at before the input.
    await expect(invokeFromPhone(channel, undefined, [])).rejects.toThrow(/^Remote /)
  }

  const session = await invoke('session:create', { projectPath: '/work', environmentId: 'local' })
  const { id: sessionId } = session as { id: string }
  // What these channels need as input, where they need any. Null would pass as an answer below,
  // undefined would not.
  const firstScreen: Record<string, object | undefined> = {
    'auth:status': undefined,
    'config:get': { key: 'language' },
    'folder:list': undefined,
    'session:list': undefined,
    'session:snapshot': { sessionId },
    'team:activeOrganization': undefined,
    'provider:allModelOptions': undefined,
  }
  for (const [channel, input] of Object.entries(firstScreen)) {
    await expect(invokeFromPhone(channel, input, ['*'])).resolves.toBeDefined()
  }
})

test('the list says in which folder something is not committed, without a first list that waits for it', async () => {
  const { base, invoke } = await open({
    providers: [{ id: 'a', type: 'openai-compatible', name: 'A', baseUrl: 'http://127.0.0.1:1', models: ['m'] }],
  })
  const { folder, write } = createRepository(join(base.root, 'shop'))
  write({ 'a.txt': 'two\n' })
  await invoke('session:create', { projectPath: folder, environmentId: 'local' })
  // The first list must lack the field altogether instead of waiting for git. Asking again, as the
  // poll does, brings it once it is known.
  expect(await invoke('session:list')).toEqual([expect.not.objectContaining({ workspaceState: expect.anything() })])
  await expect.poll(() => invoke('session:list')).toMatchObject([{ workspaceState: 'dirty' }])
})

test('a session that is deleted leaves its section of the sidebar', async () => {
  const { invoke } = await open({
    providers: [{ id: 'a', type: 'openai-compatible', name: 'A', baseUrl: 'http://127.0.0.1:1', models: ['m'] }],
  })
  const session = await invoke('session:create', { projectPath: '/work', environmentId: 'local' })
  const { id: sessionId } = session as { id: string }
  const list = [{ id: 'release', name: 'Release', color: '#000000' }]
  const key = 'sidebar.sections'
  // `other` belongs to no session of this test. Its entry has to survive, which shows that only
  // the deleted id is taken out and not whatever looks unknown.
  await invoke('config:set', { key, value: { list, assigned: { [sessionId]: 'release', other: 'release' } } })
  await invoke('session:delete', { sessionId })
  // Read without polling: the section is already tidied when the deletion answers.
  expect(await invoke('config:get', { key })).toEqual({ list, assigned: { other: 'release' } })
})

test('without an engine, requests about sessions say why, instead of waiting', async () => {
  // Has to be in place before `open`, which starts the engine at its end. Opening succeeds
  // nevertheless, since that start is not awaited.
  vi.spyOn(TarvoCore, 'create').mockRejectedValueOnce(new Error('boom'))
  const { invoke } = await open({})
  await expect(invoke('session:list')).rejects.toThrow('LoomDesk could not initialize sessions: boom')
  // What needs no engine goes on answering.
  expect(await invoke('folder:list')).toBeDefined()
})

test('a turn that died with its process is over after the next start', async () => {
  const { base, start } = await open({})
  // A second session service on the same folders leaves a record there, as an earlier run of the
  // application would have.
  const stored = new CoreSessionService({ databaseDir: base.dataDir, sessionsDir: join(base.dataDir, 'sessions') })
  onTestFinished(() => stored.dispose())
  // The pid 2 ** 30 lies far above the highest one that Linux gives out, 2 ** 22, so no living
  // process can pass for the owner of the session.
  await stored.createRootSessionWithArtifacts({
    sessionId: 'killed',
    source: 'core',
    pid: 2 ** 30,
    interactive: true,
    provider: 'acme',
    model: 'acme-1',
    cwd: '/work',
    workspaceRoot: '/work',
    enableTools: true,
    enableSpawn: false,
    enableSquads: false,
    startedAt: '2027-01-01T00:00:00.000Z',
  })
  // Called only now, so that the record is there when the services look for dead sessions.
  start()
  await expect.poll(async () => (await stored.getSession('killed'))?.status).toBe('failed')
})

test('files that killed processes have half written are gone after the next start', async () => {
  const { base, start } = await open({})
  // Three names with two pids each make six paths. For each name, the copy of this living process
  // comes first and that of a dead one second.
  const copies = ['folders.json', 'sessions/s1/s1.messages.json', 'worktrees/w1/agents.json'].flatMap((name) =>
    [process.pid, 2 ** 30].map((pid) => join(base.dataDir, `${name}.${pid}.${crypto.randomUUID()}.tmp`)),
  )
  for (const path of copies) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, '')
  }
  start()
  // In the order of `copies`: of the first two names, only the copy of the dead process goes.
  // Below `worktrees/w1`, both stay, even the one whose process is dead.
  const isLeft = [true, false, true, false, true, true]
  await expect.poll(() => copies.map((path) => existsSync(path))).toEqual(isLeft)
})

test('nothing waits for a provider that never answers, and only one is asked at a time', async () => {
  let asked = 0
  // Counts the requests and never answers them, so whoever asks is left hanging.
  const silent = createServer(() => asked++).listen(0, '127.0.0.1')
  onTestFinished(() => {
    // Comes before `close`, which stops new connections but would leave the unanswered requests
    // open.
    silent.closeAllConnections()
    silent.close()
  })
  // The port is chosen by the system and known only once the server listens.
  await once(silent, 'listening')
  const baseUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
  const provider = { type: 'openai-compatible', name: 'Silent', baseUrl, models: ['m'] }
  const providers = [
    { ...provider, id: 'a' },
    { ...provider, id: 'b' },
  ]
  const { invoke, start } = await open({ providers })
  start()
  // From here on one request hangs, and the calls below have to answer in spite of it.
  await expect.poll(() => asked).toBeGreaterThan(0)
  expect(await invoke('session:list')).toEqual([])
  expect(await invoke('provider:modelOptions')).toHaveLength(2)
  // Both providers point to the same server, so a count of one means that the second was not asked
  // while the first kept silent.
  expect(asked).toBe(1)
})

test('somebody without a role is refused whatever needs a permission', async () => {
  // Until that service answers, nobody has a role.
  const { invoke } = await open({ 'auth.baseUrl': 'http://127.0.0.1:1' })
  const create = invoke('session:create', { projectPath: '/work', environmentId: 'local' })
  // The message is Spanish because the system locale given in `open` is "es-MX".
  await expect(create).rejects.toThrow('No tienes permiso para: "project:launch".')
  // There is no session `s1`. The refusal still names the permission, so that is checked before
  // the session is looked up.
  const remove = invoke('session:delete', { sessionId: 's1' })
  await expect(remove).rejects.toThrow('No tienes permiso para: "project:archive".')
  expect(await invoke('config:get', { key: 'language' })).toBe('es')
})

/** Edits the index as agents do, by what they are told of their memory. Nobody is there to allow it. */
const editIndex = (input: object) => (request: ModelRequest) => {
  // The agent learns the folder from its prompt, where it stands between backticks. The file name
  // is appended without a separator, so the folder has to be written there with one at its end.
  const [, memoryDir] = /memory at `([^`]+)`/.exec(JSON.stringify(request.body)) ?? []
  return { call: 'editor', input: { path: `${memoryDir}MEMORY.md`, ...input } }
}

test('what an agent was told to remember in a worktree, the next session of the repository knows until it is to forget it', async () => {
  // `await using` closes the server when the test ends, also when an expectation fails.
  await using server = await startModelServer()
  const providers = [{ id: 'a', type: 'ollama', name: 'A', baseUrl: server.url, models: ['pretend-large'] }]
  const { base, invoke } = await open({ providers })
  const [repository, worktree] = [join(base.root, 'shop'), join(base.root, 'shop-fix')]
  createShop(repository)
  execFileSync('git', ['-C', repository, 'worktree', 'add', '--quiet', worktree])

  /** Answers what the agent of a new session was sent first, and what the conversation shows. */
  async function ask(projectPath: string, text: string, ...script: Script) {
    // The script plays the tool calls, and "Done." ends the turn after them.
    server.play([...script, 'Done.'])
    const created = await invoke('session:create', { projectPath, environmentId: 'local' })
    const { id: sessionId } = created as SessionSummary
    await invoke('session:send', { sessionId, text })
    await expect
      .poll(() => base.events.some((event) => event.kind === 'session-turn' && event.sessionId === sessionId))
      .toBe(true)
    const [first] = (await invoke('session:readMessages', { sessionId })) as ProviderMessage[]
    // Only the agent's own request carries tools, so those of helpers are passed over.
    const request = server.requests.find(({ body }) => body.tools)
    return { request: JSON.stringify(request?.body.messages), shown: first?.content }
  }
  const pointer = '- [Tabs](tabs.md) — Indent with tabs'
  // The person goes on seeing the command as typed, while the model gets the instruction it stands
  // for. The pointer is missing from this first request, as the edit only follows it.
  const remembering = await ask(worktree, '/recordar we use tabs', editIndex({ new_text: pointer }))
  expect(remembering.shown).toMatchObject([{ text: '/recordar we use tabs' }])
  expect(remembering.request).toMatch(/Guarda esto en tu memoria .*we use tabs/)
  expect(remembering.request).not.toContain(pointer)

  // This session runs in the repository itself and yet knows the line that was written from the
  // worktree, so both share one memory.
  const forgetting = await ask(repository, '/olvidar tabs', editIndex({ old_text: pointer, new_text: '' }))
  expect(forgetting.request).toContain(pointer)
  // A third session proves that the edit took out the only line of the index.
  expect((await ask(repository, 'Hello')).request).toContain('Your MEMORY.md is empty.')
})

const readPrices: Answer = ({ body }) => {
  // Finds the team's folder by the wording of the prompt, as `editIndex` does for the agent's own
  // memory.
  const [, teamDir] = /its memory at `([^`]+)`/.exec(JSON.stringify(body)) ?? []
  return { call: 'read_files', input: { files: [{ path: `${teamDir}prices/INDICE.md` }] } }
}

test('agents read what their team remembers unasked, also in a copy and in a part of the repository', async () => {
  await using server = await startModelServer()
  const providers = [{ id: 'a', type: 'ollama', name: 'A', baseUrl: server.url, models: ['pretend-large'] }]
  const { base, invoke } = await open({ providers })
  const repository = join(base.root, 'shop')
  createRepository(repository, { '.tarvo/team-memory/prices/INDICE.md': 'In cents.', 'web/a.ts': '' })
  // One session works in a folder inside the repository, the other in a new worktree on a branch
  // of its own.
  for (const place of [
    { projectPath: join(repository, 'web') },
    { projectPath: repository, createWorktree: true, worktreeBranch: 'copy' },
  ]) {
    server.play([readPrices, 'Done.'])
    // In the mode `ask` nobody is here to allow a call, so the turn can end only if this reading
    // needs no question.
    const created = await invoke('session:create', { ...place, environmentId: 'local', mode: 'ask' })
    // A session without a worktree has no such path, and the repository stands in for it.
    const { id: sessionId, worktreePath = repository } = created as SessionSummary
    await invoke('session:send', { sessionId, text: 'What do we know?' })
    await expect
      .poll(() => base.events.some((event) => event.kind === 'session-turn' && event.sessionId === sessionId))
      .toBe(true)
    // The last request holds the result of the tool call, so the text of the file has to be in it.
    const messages = JSON.stringify(server.requests.at(-1)?.body.messages)
    expect(messages).toContain('In cents.')
    // What they add in a copy travels with its branch.
    expect(messages).toContain(`its memory at \`${join(worktreePath, '.tarvo', 'team-memory')}`)
  }
})

const ACCOUNT = {
  currentState: 'The shop is open.',
  memories: [{ name: 'hours', description: 'The shop opens at nine', type: 'project', text: 'Ben has the key.' }],
}

/**
 * Answers three kinds of request with one function. The account is known by its prompt and is
 * looked for first; of the rest, a request without tools gets the summary, and one with tools is a
 * turn of the agent.
 */
const answerOrSumUp: Answer = ({ body }) => {
  const texts = JSON.stringify(body.messages)
  if (texts.includes('You keep the account')) return JSON.stringify(ACCOUNT)
  if (!body.tools)
    return '## 1. Primary Request and Intent\nOpen.\n## 7. Pending Tasks\nNone.\n## 8. Current Work\nDone.'
  // Reports 40,000 tokens of input for a few words, which makes the turn count as a long one
  // without any long text.
  return ['Done.', { usage: { input: 40_000 } }]
}

test('after a long turn, the account of a session goes before the summary of its conversation, also in a new engine', async () => {
  await using server = await startModelServer()
  const providers = [{ id: 'a', type: 'ollama', name: 'A', baseUrl: server.url, models: ['pretend-large'] }]
  const { base, invoke } = await open({ providers })
  // The same function nine times, so the test need not know in which order the turn, the account
  // and the summary are asked for.
  server.play(Array.from({ length: 9 }, () => answerOrSumUp))
  const created = await invoke('session:create', { projectPath: base.root, environmentId: 'local' })
  const { id: sessionId } = created as SessionSummary
  // `turns` is the number of turns that have ended in the whole test so far, not in this call: 1,
  // then 2, then 3.
  const say = async (text: string, turns: number) => {
    await invoke('session:send', { sessionId, text })
    await expect.poll(() => base.events.filter(({ kind }) => kind === 'session-turn').length).toBe(turns)
  }
  await say('Open the shop', 1)
  expect(await invoke('session:compact', { sessionId })).toMatchObject({ compacted: true })
  // What the account wants to remember is only proposed here.
  expect(await invoke('memory:proposals', { sessionId })).toMatchObject([{ description: 'The shop opens at nine' }])
  await say('What now?', 2)
  const request = JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body.messages)
  // The pattern fixes the order as well: the account, then the summary, then the new question.
  expect(request).toMatch(/Historical session continuity .*The shop is open\..*Context summary:.*What now\?/)

  // From here on, the session has another engine.
  await invoke('config:set', { key: 'memory.teamEnabled', value: false })
  await say('And then?', 3)
  const next = JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body.messages)
  expect(next).toMatch(/Historical session continuity .*The shop is open\..*Context summary:.*And then\?/)
  // The account is meant for the model alone and must not show up in the conversation that the
  // person reads.
  const transcript = JSON.stringify(await invoke('session:readMessages', { sessionId }))
  expect(transcript).not.toContain('Historical session continuity')
})

test('no word of a session reaches another provider than its own, whatever was chosen elsewhere or is gone', async () => {
  await using own = await startModelServer()
  await using cloud = await startModelServer()
  const modelId = 'pretend-large'
  const provider = { type: 'openai-compatible', models: [modelId] }
  // One model that exists at the other provider, and one whose provider is missing from the
  // settings below.
  const [cloudModel, removedModel] = [
    { providerId: 'cloud', modelId },
    { providerId: 'gone', modelId },
  ]
  const { base, invoke } = await open({
    providers: [
      { ...provider, id: 'own', name: 'Own', baseUrl: own.url },
      { ...provider, id: 'cloud', name: 'Cloud', baseUrl: cloud.url },
    ],
    'chat.lastModel': cloudModel,
    'models.primaryAgent': { mode: 'fixed', ...cloudModel },
    'models.auxiliaryAgent': { mode: 'fixed', ...removedModel },
    'memory.runtime': { ...DEFAULT_MEMORY_RUNTIME_SETTINGS, automaticRecall: true, model: removedModel },
  })
  // The wrong server could answer too. A request that strays there is then recorded and found at
  // the end, instead of failing unnoticed.
  for (const server of [own, cloud]) server.play(Array.from({ length: 9 }, () => answerOrSumUp))
  // Names its provider outright, against the last model chosen in the settings.
  const session = { projectPath: base.root, environmentId: 'local', providerId: 'own', modelId }
  const { id: sessionId } = (await invoke('session:create', session)) as SessionSummary
  // Gives the automatic recall something to look through, so that it really asks a model.
  await invoke('memory:write', { sessionId, fileName: 'door.md', description: 'The door sticks', text: 'Push.' })
  await invoke('session:send', { sessionId, text: 'Open the shop' })
  await expect.poll(() => base.events.some(({ kind }) => kind === 'session-turn')).toBe(true)
  expect(await invoke('session:compact', { sessionId })).toMatchObject({ compacted: true })

  // The title is asked for on its own and may come later than the turn.
  await expect.poll(() => own.titleRequests).toHaveLength(1)
  const asked = JSON.stringify(own.requests.map(({ body }) => body))
  // Each phrase betrays one kind of helper at work: the recall, the account and the summary.
  // Without this check, the empty list of the other server would prove nothing. A failure lists
  // the phrases that were not found.
  const works = ['The door sticks', 'You keep the account', 'Sum up this part']
  expect(works.filter((work) => !asked.includes(work))).toEqual([])
  expect([...cloud.requests, ...cloud.titleRequests]).toEqual([])
})

test('what could not start on a full disk does so once there is room', async () => {
  // Only `setTimeout` is faked, since the start of the services waits for real turns of the event
  // loop. The fake clock also moves on with the real one, so other timers still fire.
  vi.useFakeTimers({ toFake: ['setTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const begin = vi.fn<() => Promise<void>>(async () => {})
  begin.mockRejectedValueOnce(Object.assign(new Error('write'), { code: 'ENOSPC' }))
  const { start } = await open({}, { probe: { start: begin } })
  start()
  // Services are started one by one, and the added one comes last, so its first call takes a
  // while.
  await vi.waitUntil(() => begin.mock.calls.length === 1)
  // As long as `ROOM_RETRY_MS` in `services.ts`.
  await vi.advanceTimersByTimeAsync(10_000)
  // Two calls and not more: a start that succeeded is not repeated.
  expect(begin).toHaveBeenCalledTimes(2)
})
