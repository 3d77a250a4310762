/*
 * Runs the services of the application against a scripted model and pretend MCP servers, and
 * judges them by three traces: the events they broadcast, the last request the model received, and
 * the log in which the stdio server notes its calls. Each test opens a world of its own, writes or
 * saves a list of servers, queues the answers of the model and then sends messages. The model
 * takes its queued answers in order, so a script must match the turns of its test step by step.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { ChannelAnswer, ChannelArguments, ChannelName, SessionMode } from '@loomdesk/ipc'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startMcpHttpServer } from '../../test/support/mcpHttpServer.ts'
import { type AnswerPart, startModelServer } from '../../test/support/modelServer/index.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import { provisionFileKey } from './secrets/index.ts'
import { openServices } from './services.ts'

const program = fileURLToPath(import.meta.resolve('../../test/support/mcpServer.ts'))

/** A policy of the person's organisation. */
const policy = { managedPolicy: true, fields: { 'organization.deniedMCPServers': ['banned'] } }

/** The person's browser. */
async function openExternal(url: string): Promise<void> {
  // The request stands for the visit to the page. It follows redirects, as a browser would, so a
  // sign-in can come back to the application by itself.
  await fetch(url)
}

/** The whole application without its window, with a pretend model and pretend servers. */
async function openWorld() {
  const model = await startModelServer({ strict: true })
  const account = { id: 'a', type: 'openai-compatible', name: 'A', baseUrl: model.url, models: ['pretend-large'] }
  const providers = [{ ...account, apiKey: 'sk-pretend', modelVision: { 'pretend-large': 'yes' } }]
  // The policy arrives as synchronised settings, so the server named "banned" is forbidden in
  // every world.
  const base = openTestBase({ settings: { providers, settingsSync: { base: policy } } })
  const project = join(base.root, 'project')
  mkdirSync(project)
  const settingsFile = join(base.dataDir, 'settings', 'tarvo_mcp_settings.json')
  mkdirSync(dirname(settingsFile))
  const log = join(base.root, 'calls')
  provisionFileKey(base.dataDir)

  // Each opening uses the same base, so a restart finds the same data folder and settings, and the
  // events of both runs gather in one list.
  const open = () => openServices({ base, version: '0', systemLocale: 'en-US', openExternal })
  let services = await open()
  const close = async () => {
    for (const { dispose } of services.disposers) await dispose()
  }
  // The services go first, as they may still be talking to the model.
  onTestFinished(async () => {
    await close()
    await model.close()
  })
  // Cutting the log at each "tools/list" gives one part more than there are entries, so this holds
  // from the second entry on.
  const isListed = () => existsSync(log) && readFileSync(log, 'utf8').split('tools/list').length > 2
  const countTurns = () => base.events.filter(({ kind }) => kind === 'session-turn').length
  // Reads `services` at the time of the call, so that it reaches the new services after a restart.
  const invoke = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    services.dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
  return {
    ...base,
    model,
    project,
    invoke,
    async restart() {
      await close()
      services = await open()
    },
    settingsFile,
    /** Without a name, the server is the pretend one. */
    configure: (servers: Record<string, { command?: string; quirk?: string }>) => {
      // All servers of a world write to the same log, and the quirk tells the program how to
      // misbehave. A server with a command of its own gets the same arguments.
      const mcpServers = Object.fromEntries(
        Object.entries(servers).map(([name, { command = process.execPath, quirk = '' }]) => {
          return [name, { transport: { type: 'stdio', command, args: [program, log, quirk] } }]
        }),
      )
      // Written straight to the file, past the channels, as a person would do in an editor. The
      // services have to notice it themselves.
      writeFileSync(settingsFile, JSON.stringify({ mcpServers }))
    },
    readCalls: () => readFileSync(log, 'utf8').split('\n'),
    /** An agent waits two seconds for the tools of a server, and a busy machine may take longer to start one. */
    onceListed:
      (...calls: AnswerPart[]) =>
      (): AnswerPart[] => {
        // The wait belongs to the model's answer, so the turn is already running while the servers
        // start.
        return [{ wait: vi.waitUntil(isListed, 60_000) }, ...calls]
      },
    create: async (mode: SessionMode = 'yolo') =>
      (await invoke('session:create', { projectPath: project, environmentId: 'local', mode })).id,
    /** Sends a message, and resolves when the agent has answered it. */
    async ask(sessionId: string, text: string) {
      // Counted before sending, because the events of earlier turns stay in the list and a quick
      // answer must not be missed.
      const before = countTurns()
      await invoke('session:send', { sessionId, text })
      await expect.poll(countTurns).toBeGreaterThan(before)
    },
    /** What the model has been told at its last request. */
    readLast: () => JSON.stringify(model.requests.findLast(({ body }) => body.tools)?.body),
  }
}

/**
 * The agent knows a tool by the name of its server and its own, joined by two underscores: "echo"
 * of "files" is "files__echo".
 */
const call = (name: string, input = {}) => ({ call: `files__${name}`, input })
const load = (name: string) => ({ call: 'tool_search', input: { name, load: true } })

test('an open session finds the tool of a new server, loads it, calls it once it is allowed, and has it after a restart and while the list is saved', async () => {
  const world = await openWorld()
  const echo = call('echo', { text: 'A fine day' })
  // "Nothing yet." answers the first message. The second takes the search, the call and "One.",
  // and the last two take one call and one sentence each. After the restart no search is queued,
  // so the tool must still be loaded.
  world.model.play(['Nothing yet.', world.onceListed(load('files__echo')), echo, 'One.', echo, 'Two.', echo, 'Three.'])
  const sessionId = await world.create('auto')
  await world.ask(sessionId, 'Hello')
  // Only now, when the session has had its first turn, does the server come into being.
  world.configure({ files: { quirk: 'chatty' } })
  // Not awaited yet, since the turn stands still until somebody decides on the card.
  const answered = world.ask(sessionId, 'Echo')
  const findCard = () => world.events.find((event) => event.kind === 'approval-requested')?.payload
  await expect.poll(findCard).toMatchObject({ owner: 'mcp:files', toolName: 'files__echo' })
  // The request for approval must come before the call, not just along with it.
  expect(world.readCalls()).not.toContain('echo')
  await world.invoke('approval:resolve', { sessionId, approvalId: findCard()!.approvalId, decision: 'allow' })
  await answered
  expect(world.readLast()).toContain('A fine day')

  await world.restart()
  // In this mode the calls below go through without a card, which nobody here would answer.
  await world.invoke('session:setMode', { sessionId, mode: 'yolo' })
  await world.ask(sessionId, 'Again')
  // One call from before the restart and one from after it.
  expect(world.readCalls().filter((call) => call === 'echo')).toHaveLength(2)
  // An editor is about to write them.
  writeFileSync(world.settingsFile, '')
  // The empty file is no valid JSON, yet the server that was known before it must still answer.
  await world.ask(sessionId, 'Again')
  expect(world.readCalls().filter((call) => call === 'echo')).toHaveLength(3)
})

test('a search names the servers that do not work, waits for none of them, and has nothing of a forbidden one', async () => {
  const world = await openWorld()
  // One server that works, one that the policy forbids, one whose program does not exist and one
  // that starts but stays silent.
  world.configure({ files: {}, banned: {}, gone: { command: 'no-such-program' }, mute: { quirk: 'silent' } })
  world.model.play([world.onceListed({ call: 'tool_search', input: { query: 'echo' } }), 'One.'])
  await world.ask(await world.create(), 'Echo')
  // The search gives a reason for each missing server: here the program that cannot be found,
  // below the answer that has not come.
  expect(world.readLast()).toMatch(/The tools of .+mcp:gone.+ are missing: Cannot resolve .+no-such-program/)
  expect(world.readLast()).toMatch(/The tools of .+mcp:mute.+ are missing: It has not answered yet/)
  expect(world.readLast()).toContain('files__echo')
  // Not even the name of the forbidden server may reach the model, neither as a tool nor as one
  // that is missing.
  expect(world.readLast()).not.toContain('banned')
})

test('an agent learns what has failed, sees pictures, and reads a long answer in slices', async () => {
  const world = await openWorld()
  world.configure({ files: {} })
  world.model.play([
    world.onceListed(load('files__refuse'), load('files__picture'), load('files__many'), load('mcp_output_read')),
    call('refuse'),
    call('picture'),
    call('many', { size: 5_000_000 }),
    ({ body }) => {
      // The id is made while the test runs, so this answer is worked out from the request in which
      // the model is told of it.
      const artifactId = /art_[\w-]+/.exec(JSON.stringify(body.messages))?.[0]
      return { call: 'mcp_output_read', input: { artifactId, offset: 4_000_000, maxChars: 20 } }
    },
    'Done.',
  ])
  await world.ask(await world.create(), 'Go')
  const told = world.readLast()
  expect(told).toContain('Access denied')
  expect(told).toContain('data:image/png;base64,')
  // Each number takes nine digits and a space, which is ten characters. Offset 4,000,000 therefore
  // falls on number 400,000, and 20 characters hold exactly two numbers.
  expect(told).toContain('[UNTRUSTED MCP OUTPUT] 000400000 000400001 ')
})

test('a sign-in lasts, and no other server of the same name ever gets it', async () => {
  const world = await openWorld()
  const [first, second] = [await startMcpHttpServer(), await startMcpHttpServer()]
  // Replaces the whole list of servers, so without an address it empties the list. The names are
  // read just before, as saving also wants to know which servers the caller has seen.
  const save = async (...urls: string[]) => {
    const readNames = (await world.invoke('mcp:list')).map(({ name }) => name)
    const servers = urls.map((url) => ({ name: 'tracker', transport: 'http' as const, url }))
    await world.invoke('mcp:save', { servers, readNames })
  }
  const readStatus = async () => (await world.invoke('mcp:oauthStatus'))[0]
  await save(first.url)
  expect(await readStatus()).toMatchObject({ oauthConfigured: false, problem: { kind: 'sign-in' } })
  const signIn = { serverName: 'tracker' }
  // The refusal comes first, to show that a failed sign-in is reported as an answer, does not
  // reject, and leaves the way open for another try.
  first.access.isRefused = true
  const refusal = { authorized: false, message: expect.stringContaining('⟦i18n:mcp.signInProblem.refused⟧') }
  await expect(world.invoke('mcp:oauthAuthorize', signIn)).resolves.toMatchObject(refusal)
  first.access.isRefused = false
  await expect(world.invoke('mcp:oauthAuthorize', signIn)).resolves.toMatchObject({ authorized: true })
  expect(await readStatus()).toMatchObject({ oauthConfigured: true })
  // What the sign-in yields is kept out of the settings file, which people open and edit.
  expect(readFileSync(await world.invoke('mcp:settingsFile'), 'utf8')).not.toMatch(/the-token|client-secret/)

  await world.restart()
  // The call works without another sign-in, so the credentials have outlived the restart.
  world.model.play([load('tracker__echo'), { call: 'tracker__echo', input: { text: 'Still here' } }, 'One.'])
  await world.ask(await world.create(), 'Echo')
  expect(world.readLast()).toContain('Still here')

  // The same name with another address would hand the sign-in of the first server to the second.
  await expect(save(second.url)).rejects.toThrow('Credentials cannot be moved')
  // Removing the server and adding it again is allowed, but the new one starts without a sign-in.
  await save()
  await save(second.url)
  expect(await readStatus()).toMatchObject({ oauthConfigured: false, problem: { kind: 'sign-in' } })
  // The second server was asked at least once, and no request to it carried an authorization.
  expect(new Set(second.authorizations)).toEqual(new Set([undefined]))
})

test.skipIf(process.platform === 'win32')(
  'Chrome is ready when somebody answers at the port that its profile names',
  async () => {
    const world = await openWorld()
    const profile = {
      darwin: 'Library/Application Support/Google/Chrome',
      linux: '.config/google-chrome',
    }[process.platform as 'darwin' | 'linux']
    // The profile lies beside the home folder of the application, in the folder above it.
    const folder = join(dirname(world.homeDir), profile)
    mkdirSync(folder, { recursive: true })
    // The first line of this file is the port and the second a path. Nobody is expected to answer
    // at port 1.
    writeFileSync(join(folder, 'DevToolsActivePort'), '1\n/devtools/browser/x')
    expect(await world.invoke('mcp:chromeHealth')).not.toEqual({ status: 'ready' })
    // Any server will do here, as it only has to answer at the port.
    const { url } = await startMcpHttpServer()
    writeFileSync(join(folder, 'DevToolsActivePort'), `${new URL(url).port}\n/devtools/browser/x`)
    expect(await world.invoke('mcp:chromeHealth')).toEqual({ status: 'ready' })

    const install = { id: 'chrome-devtools-mcp' }
    // Installing it without the confirmation is refused, since it connects to the person's own
    // browser. With it, `--autoConnect` stands among the arguments.
    await expect(world.invoke('mcp:catalogInstall', install)).rejects.toThrow('necesita confirmar')
    await world.invoke('mcp:catalogInstall', { ...install, confirmedAutoConnect: true })
    expect(await world.invoke('mcp:list')).toMatchObject([
      { name: 'chrome-devtools-mcp', args: ['--yes', 'chrome-devtools-mcp@1.1.1', '--autoConnect'] },
    ])
  },
)

test('no agent adds a server unasked, wherever the list of servers lies', async () => {
  const world = await openWorld()
  const path = join(world.project, 'servers.json')
  // Puts the list of servers inside the project, where an agent in this mode may otherwise write
  // unasked.
  vi.stubEnv('TARVO_MCP_SETTINGS_PATH', path)
  onTestFinished(() => void vi.unstubAllEnvs())
  const files = [join(world.project, 'other.json'), path]
  // Both files are written with the same tool and the same text, so only the path can make the
  // difference.
  world.model.play([...files.map((file) => ({ call: 'editor', input: { path: file, new_text: '{}' } })), 'One.'])
  const sessionId = await world.create('auto')
  // Sent without waiting for the turn to end, because it stops at the card.
  await world.invoke('session:send', { sessionId, text: 'Add it' })
  const findCards = () => world.events.flatMap((event) => (event.kind === 'approval-requested' ? event.payload : []))
  // Exactly one card, for the list of servers. The other file came first and raised none.
  await expect.poll(findCards).toMatchObject([{ input: { path } }])
  expect(existsSync(path)).toBe(false)
})
