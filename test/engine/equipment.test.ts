/*
 * Tests what the engine offers to a program around the conversation: checkpoints and rewinding,
 * rules, skills, hooks and MCP servers, agents that work for others, and tools added to a running
 * session. Before each test a fresh root folder gets a repository, a data folder and a home
 * folder, and an engine is created that talks to a local model server. The callbacks of that
 * engine write into the shared lists `runs`, `ended` and `logged`, which the tests read
 * afterwards. Most effects are checked in the files and in the requests that the server received.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type SessionConfig, type SessionExtension, TarvoCore } from '@loomdesk/engine-core'
import { InMemoryRewindJournal } from '@loomdesk/engine-core/checkpoints'
import { createTool, type HookRunSummary } from '@loomdesk/engine-shared'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { useFolder } from '../support/folder.ts'
import { type ModelRequest, type ModelServer, startModelServer } from '../support/modelServer/index.ts'
import { createRepository, gitIn } from '../support/repository.ts'

const sessionId = 'chat'

let server: ModelServer
let core: TarvoCore
let root: string
let folder: string
let config: SessionConfig
/**
 * Read by the engine's callback at the time of the question, so a test can change the answer while
 * a session is running.
 */
let isConfirmed: boolean
let runs: HookRunSummary[]
let ended: string[]
let logged: string[]

beforeEach(async () => {
  root = useFolder()
  folder = createRepository(join(root, 'project')).folder
  server = await startModelServer()
  runs = []
  ended = []
  logged = []
  isConfirmed = false
  core = await TarvoCore.create({
    dataDir: join(root, 'data'),
    homeDir: join(root, 'home', '.tarvo'),
    capabilities: { requestToolApproval: async () => ({ approved: true }) },
    clientName: 'shop',
    logger: { debug() {}, log: (message) => void logged.push(message) },
    isHookConfirmed: () => isConfirmed,
    onHookRun: (run) => void runs.push(run),
    // Runs for a session when it is prepared. The function that it returns notes the session's id
    // in `ended`, which shows when the engine lets go of it.
    prepare: async ({ config: { sessionId: id = '' } }) => ({ dispose: () => void ended.push(id) }),
  })
  const connection = { providerId: 'openai-compatible', apiKey: 'sk-pretend', baseUrl: server.url }
  // Without `checkpoint` there would be nothing to compare with or to go back to.
  config = { ...connection, sessionId, cwd: folder, modelId: 'pretend-large', checkpoint: { enabled: true } }
})

// Works on whatever `core` holds at the end, so a test that puts another engine there has it
// disposed as well.
afterEach(async () => {
  await core.dispose()
  await server.close()
})

/**
 * The paths start at `root`, so that one call can fill the project, the home and the data folder.
 * `read`, in contrast, starts at the project.
 */
function write(files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
}

const read = (name: string) => readFileSync(join(folder, name), 'utf8')
/**
 * One command makes two kinds of change: `edit('two')` appends the line “two” to a.txt, which
 * exists, and creates a file “two” with the same line.
 */
const edit = (text: string) => [
  { call: 'run_commands', input: { commands: [`echo ${text} | tee -a a.txt > ${text}`] } },
]
const spawn = (task: string) => ({ call: 'spawn_agent', input: { task } })
const greet = (text: string) =>
  createTool({ name: 'greet', description: 'Greets', inputSchema: z.object({}), execute: async () => text })

test('a program sees what a turn has changed, and takes it back with or without what was said', async () => {
  server.play({ two: [edit('two'), 'Two.'], three: [edit('three'), 'Three.'], four: ['Four.'] })
  await core.start({ config, interactive: true, prompt: 'two' })
  await core.send({ sessionId, prompt: 'three' })
  // The count says after how many turns the checkpoint stands. 1 is the state after “two”, and 0
  // the state before the first turn.
  const differences = await core.compareCheckpoint({ sessionId, checkpointRunCount: 1 })
  expect(differences).toMatchObject([
    { relativePath: 'a.txt', change: 'modified', leftContent: 'one\ntwo\n', rightContent: 'one\ntwo\nthree\n' },
    { relativePath: 'three', change: 'added', leftExists: false },
  ])

  const copy = join(root, 'copy')
  // The new worktree holds what is committed, so a.txt has just “one” there. The edits of the
  // turns were never committed, which is why the file “two” counts as deleted in the comparison.
  gitIn(folder, 'worktree', 'add', '--quiet', '--detach', copy)
  expect(await core.compareCheckpoint({ sessionId, checkpointRunCount: 1, cwd: copy })).toMatchObject([
    { filePath: join(copy, 'a.txt'), leftContent: 'one\ntwo\n', rightContent: 'one\n' },
    { filePath: join(copy, 'two'), change: 'deleted' },
  ])

  // With `paths`, the named file alone goes back; a.txt keeps the line “three”, though it was
  // changed in the same turn.
  await core.restore({ sessionId, checkpointRunCount: 1, restore: { paths: ['three'] } })
  expect([read('a.txt'), existsSync(join(folder, 'three'))]).toEqual(['one\ntwo\nthree\n', false])
  await core.restore({ sessionId, checkpointRunCount: 0 })
  expect([read('a.txt'), existsSync(join(folder, 'two'))]).toEqual(['one\n', false])
  // Going back with the files leaves the conversation whole. Each of the two turns has four
  // messages: the prompt, the call, its result and the answer, which makes eight.
  expect(await core.readMessages(sessionId)).toHaveLength(8)

  const start = { config, interactive: true, prompt: 'four' }
  // Taking back messages needs `start`, because the conversation goes on in a session that is
  // started anew. The files follow too: a.txt was at “one” and now gets its second line back.
  const started = await core.restore({ sessionId, checkpointRunCount: 1, restore: { messages: true }, start })
  expect(started?.result?.text).toBe('Four.')
  expect(read('a.txt')).toBe('one\ntwo\n')
  // Four messages of the first turn are kept, and the prompt “four” and its answer are added.
  expect(await core.readMessages(sessionId)).toHaveLength(6)

  await expect(core.compareCheckpoint({ sessionId: ' ', checkpointRunCount: 0 })).rejects.toThrow(
    'sessionId is required',
  )
  await expect(core.restore({ sessionId, checkpointRunCount: 0, restore: { messages: true } })).rejects.toThrow(
    'start is',
  )
  // The checkpoints of a session have to go with it, or its folder would remain in the data.
  await core.delete(sessionId)
  expect(existsSync(join(root, 'data', 'checkpoints', sessionId))).toBe(false)
})

test('a program takes turns back with all that it keeps of them, and lets another session go on from there', async () => {
  server.play({ two: [edit('two'), 'Two.'], three: [edit('three'), 'Three.'], four: ['Four.'] })
  await core.start({ config, interactive: true, prompt: 'two' })
  await core.send({ sessionId, prompt: 'three' })
  const copy = join(root, 'copy')
  gitIn(folder, 'worktree', 'add', '--quiet', '--detach', copy)
  // Writes into the copy alone. The preview below still finds the changes of the second turn in
  // the project.
  await core.restore({ sessionId, checkpointRunCount: 1, cwd: copy })
  // Things that the program itself keeps, marked with the turn they come from. Going back to turn
  // 1 concerns what has a higher `runCount`: the plan “late” and the entry of the team's memory,
  // but not the plan “early”.
  const state = {
    plans: [
      { id: 'early', runCount: 1 },
      { id: 'late', runCount: 2 },
    ],
    teamMemory: [{ id: 'm', runCount: 2 }],
  }
  const back = { sessionId, checkpointRunCount: 1, state }
  // Shows what a rewind would do without doing it. The entry in the team's memory blocks it until
  // somebody decides about it, and `rewind` refuses for the same reason. The edits of the turns
  // appear in `diffs`, not in `dirtyPaths`.
  const preview = await core.previewRewind(back)
  expect(preview).toMatchObject({
    blockedReasons: ['team_memory_decision_required'],
    target: { runId: 'run:chat:1', messageIndex: 4 },
    workspace: { root: folder, currentHead: gitIn(folder, 'rev-parse', 'HEAD'), dirtyPaths: [] },
    transcript: { currentMessageCount: 8, targetMessageCount: 4 },
  })
  expect(preview.workspace.diffs.map(({ relativePath, change }) => [relativePath, change])).toEqual([
    ['a.txt', 'modified'],
    ['three', 'added'],
  ])
  await expect(core.rewind(back)).rejects.toThrow('team_memory_decision_required')

  const journal = new InMemoryRewindJournal()
  // With the decision made, the same request goes through. The journal must end as committed, and
  // nothing may be left over as pending.
  const { effects } = await core.rewind({ ...back, teamMemoryDecision: 'preserve', journal })
  expect(effects).toMatchObject({ plansInvalidated: ['late'], memory: { team: 'preserve' } })
  expect(journal).toMatchObject({ record: { phase: 'conversation' }, committed: true, rolledBack: false })
  expect(await core.findPendingRewind(sessionId)).toEqual({ pending: false })
  expect([read('a.txt'), existsSync(join(folder, 'three'))]).toEqual(['one\ntwo\n', false])
  await core.send({ sessionId, prompt: 'four' })
  expect(await core.readMessages(sessionId)).toHaveLength(6)
  // The model must not see the turn that was taken back, so its answer is missing from the next
  // request.
  expect(JSON.stringify(server.requests.at(-1)?.body)).not.toContain('Three.')

  const start = { config: { ...config, sessionId: 'other' }, interactive: true }
  // Carries the first turn over into another session and leaves the files alone. There is no
  // prompt, so the model is not asked.
  await core.restore({ sessionId, checkpointRunCount: 1, restore: { messages: true, workspace: false }, start })
  await core.delete(sessionId)
  expect(await core.listSessionHistory()).toMatchObject([{ sessionId: 'other', metadata: { title: 'two' } }])
  // The first session is deleted by now, so the new one must have a hold of its own on the
  // checkpoints that it took over.
  expect(await core.compareCheckpoint({ sessionId: 'other', checkpointRunCount: 0 })).toMatchObject([
    { relativePath: 'a.txt', leftContent: 'one\n' },
    { relativePath: 'two', change: 'added' },
  ])
})

test('rules, skills, hooks and MCP servers reach the model, and a hook of the project runs after the yes alone', async () => {
  // The MCP server runs as a process of its own, and Node needs a path as its argument there, not
  // the URL that `resolve` gives.
  const program = fileURLToPath(import.meta.resolve('../support/mcpServer.ts'))
  const transport = { type: 'stdio', command: process.execPath, args: [program, join(root, 'calls')] }
  const skill = '---\nname: greet\ndescription: Says hello\n---\nGreet in verse.'
  // The skill exists twice under different names, in the project and in the home folder, to tell
  // the two sources apart later. Both MCP servers run the same program, so just the policy can
  // make a difference between them.
  write({
    'project/AGENTS.md': 'Write British English.',
    'project/.tarvo/skills/greet/SKILL.md': skill,
    'project/.tarvo/hooks/tool_call.sh': `echo '{"cancel":true,"context":"Not on a Saturday."}'`,
    'home/.tarvo/skills/part/SKILL.md': skill.replaceAll('greet', 'part'),
    'data/settings/tarvo_mcp_settings.json': JSON.stringify({
      mcpServers: { shop: { transport }, other: { transport } },
    }),
  })
  const command = { call: 'run_commands', input: { commands: ['touch ran'] } }
  server.play([command, 'One.', { call: 'tool_search', input: { query: 'echo' } }, 'Two.', command, 'Three.'])
  const localRuntime = {
    configExtensions: ['rules', 'skills', 'hooks', 'mcp'],
    mcpServerPolicy: { deniedNames: ['other'] },
  } as const
  await core.start({ config, localRuntime, interactive: true, prompt: '/greet me' })
  const asked = JSON.stringify(server.requests[0]?.body)
  for (const text of ['Write British English.', 'greet: Says hello', 'Greet in verse.']) expect(asked).toContain(text)
  // The hook would have cancelled this command. The file shows that the command ran, and the empty
  // `runs` that the hook was not even started before the person agreed.
  expect(existsSync(join(folder, 'ran'))).toBe(true)
  expect(runs).toEqual([])
  const echo = expect.objectContaining({ identity: 'mcp:shop', name: expect.stringContaining('echo'), source: 'mcp' })
  // The servers connect in their own time, so the test waits for the tool to appear before the
  // model searches for it.
  await expect.poll(() => core.listDeferredTools(sessionId)).toContainEqual(echo)
  await core.send({ sessionId, prompt: 'Look for an echo.' })
  const found = JSON.stringify(server.requests.at(-1)?.body)
  expect(found).toContain('mcp:shop')
  expect(found).not.toContain('mcp:other')

  // The session goes on running. The next call is decided with the new answer, without a restart.
  isConfirmed = true
  await core.send({ sessionId, prompt: 'Again.' })
  // The file “ran” is there since the first turn and proves nothing any more. That the call was
  // cancelled shows in the hook's text, which reaches the model.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Not on a Saturday.')
  const run = { sessionId, hookName: 'tool_call', statuses: ['completed'] }
  expect(await core.listHookRuns(sessionId, 1)).toMatchObject([run])
  expect(runs).toMatchObject([run])

  const items = await core.settings.list({ workspaceRoot: folder })
  expect(items.map(({ kind, id, source }) => [kind, id, source])).toEqual([
    ['skill', 'greet', 'workspace'],
    ['rule', join(folder, 'AGENTS.md'), 'workspace'],
    ['skill', 'part', 'global'],
  ])
  // The switch is written into the skill's own file, so it outlasts this engine.
  await core.settings.toggle({ id: 'greet', enabled: false, workspaceRoot: folder })
  expect(read('.tarvo/skills/greet/SKILL.md')).toContain('disabled: true')
})

test('a hook of the program refuses calls from behind its address, where the program lets it be asked', async () => {
  const hook = createServer((_, response) => void response.end('{"cancel":true,"context":"Closed today."}'))
  // Port 0 lets the system pick a free one. Its number is known once the server listens, so the
  // address is read after this wait.
  await new Promise<void>((resolve) => void hook.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void hook.close())
  // Targets of hooks are given when an engine is created, so the one from `beforeEach` has to make
  // room. The new one uses the same data folder.
  await core.dispose()
  const url = `http://127.0.0.1:${(hook.address() as AddressInfo).port}`
  // Throwing is how the guard refuses an address. The text of the error comes back in the record
  // of that run.
  const urlGuard = ({ origin }: URL) => {
    if (origin !== url) throw new Error('Ask no strangers.')
  }
  core = await TarvoCore.create({
    dataDir: join(root, 'data'),
    homeDir: join(root, 'home', '.tarvo'),
    capabilities: { requestToolApproval: async () => ({ approved: true }) },
    hookTargets: { tool_call: [{ kind: 'http', url }], agent_end: [{ kind: 'http', url: 'http://other.invalid' }] },
    hookOptions: { urlGuard },
    onHookRun: (run) => void runs.push(run),
  })
  server.play([{ call: 'run_commands', input: { commands: ['touch ran'] } }, 'One.'])
  await core.start({ config, localRuntime: { configExtensions: ['hooks'] }, interactive: true, prompt: 'Go.' })
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Closed today.')
  expect(existsSync(join(folder, 'ran'))).toBe(false)
  // The refused hook at the end of the agent does not spoil the turn, but is reported as a failed
  // run. The report may come after the answer, hence the poll.
  await expect.poll(() => runs).toContainEqual(expect.objectContaining({ error: 'Ask no strangers.' }))
})

test('agents work for another one at its session’s limit, and end with it', async () => {
  let working = 0
  let most = 0
  // Two steps that “a”, “b” and “d” share. The first counts an agent in and gives it a command to
  // run, the second counts it out when the result arrives, so `most` is the highest number that
  // worked at the same time.
  const help = [
    ({ body }: ModelRequest) => {
      expect(JSON.stringify(body)).toContain('Another agent has handed you this task.')
      working += 1
      most = Math.max(most, working)
      return { call: 'run_commands', input: { commands: ['true'] } }
    },
    () => {
      working -= 1
      return 'Done.'
    },
  ]
  server.play({
    go: [['a', 'b', 'c'].map(spawn), 'All done.'],
    a: help,
    b: help,
    // It has to leave its place to the one that it starts.
    c: [spawn('d'), 'Done.'],
    d: help,
    wait: [spawn('long'), 'No.'],
    long: [{ wait: Infinity }],
  })
  core.setSubAgentConcurrency(sessionId, 1)
  const { result } = await core.start({ config, interactive: true, prompt: 'go' })
  // With a limit of 1 the agents take turns: at most one was working, and all have finished.
  expect([result?.text, most, working]).toEqual(['All done.', 1, 0])
  expect(result?.toolCalls.map(({ output }) => output)).toMatchObject([
    { text: 'Done.' },
    { text: 'Done.' },
    { text: 'Done.' },
  ])

  // A limit of 0 turns the feature off. The three calls come back with an error each, and the turn
  // itself still ends.
  core.setSubAgentConcurrency(sessionId, 0)
  const refused = await core.send({ sessionId, prompt: 'go' })
  expect(refused?.toolCalls.map(({ error }) => error)).toEqual(Array(3).fill(expect.stringContaining('disabled')))

  core.setSubAgentConcurrency(sessionId, 1)
  // Not awaited here, as it cannot end by itself: the agent that it starts waits for an answer
  // that never comes. The poll makes sure that this agent has made its request before the session
  // is stopped.
  const waiting = core.send({ sessionId, prompt: 'wait' })
  await expect.poll(() => JSON.stringify(server.requests.at(-1)?.body)).toContain('long')
  await core.stop(sessionId)
  await expect(waiting).resolves.toMatchObject({ finishReason: 'aborted' })
})

test('a program gives a running session tools of its own, and what it has prepared for it ends with it', async () => {
  server.play([{ call: 'greet' }, 'One.'])
  // A subscriber that fails at every event. The turn must go on regardless, and the failure goes
  // to the log.
  core.subscribe(async () => Promise.reject(new Error('disk full')))
  const setup = vi.fn<NonNullable<SessionExtension['setup']>>()
  await core.start({ config, localRuntime: { extensions: [{ name: 'shop', setup }] }, interactive: true })
  // Two tools with the same name: the first is kept, the list returned names what was really
  // added, and a later one with that name is ignored. The output “Hello.” confirms which one the
  // model reached.
  expect(await core.addSessionTools(sessionId, [greet('Hello.'), greet('Bye.')])).toEqual(['greet'])
  expect(await core.addSessionTools(sessionId, [greet('Bye.')])).toEqual([])
  const end = await core.send({ sessionId, prompt: 'Greet.' })
  expect(end?.toolCalls).toMatchObject([{ name: 'greet', output: 'Hello.' }])

  expect(setup.mock.calls[0]?.[1]).toMatchObject({ session: { sessionId }, client: { name: 'shop' } })
  expect(logged).toContain('A subscriber of the engine failed')

  // A second start is refused while the session is active, and the refusal must not dispose what
  // was prepared for the running one.
  await expect(core.start({ config })).rejects.toThrow('already active')
  expect(ended).toEqual([])
  await core.stop(sessionId)
  expect(ended).toEqual([sessionId])
})

test('where "HOME" names no folder, the files of a project are not taken for the person’s own', async () => {
  write({ 'home/.tarvo/rules/own.md': 'Write British English.' })
  // “~” is taken literally here and is no absolute folder. The engine has to pass over it and use
  // `USERPROFILE`. Both must be set before the engine is created, which gets no `homeDir` of its
  // own this time.
  vi.stubEnv('HOME', '~')
  vi.stubEnv('USERPROFILE', join(root, 'home'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const other = await TarvoCore.create({ dataDir: join(root, 'other') })
  onTestFinished(() => other.dispose())
  expect(await other.settings.list()).toMatchObject([{ path: join(root, 'home', '.tarvo', 'rules', 'own.md') }])
})
