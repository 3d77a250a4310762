/*
 * Runs agents end to end: a pretend model server plays scripted answers, real commands run in a
 * project folder, and the tests look at tasks, messages, events and files through the same calls
 * that an interface makes. A script is chosen by the text that a chat or agent was given, with '*'
 * for texts that have none. Its entries are successive answers, and a nested array is one answer
 * of several parts. Files in the project serve as signals, so that a test decides when a command
 * may end. The script must be set before the message that needs it is sent.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { runGit } from '@loomdesk/engine-core/git'
import { processExists } from '@loomdesk/engine-shared/storage'
import type { ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import type { AgentQuestion } from '@loomdesk/ipc/areas/question'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'

const spawn = (task: string, input: object = {}): AnswerPart => ({ call: 'spawn_agent', input: { task, ...input } })
/**
 * The commands go into one tool call, so a test that counts tool uses sees one, however many
 * commands there are.
 */
const run = (...commands: string[]): AnswerPart => ({ call: 'run_commands', input: { commands } })

const edit = (path: string): AnswerPart => ({ call: 'editor', input: { path, new_text: 'x' } })
/**
 * Holds an agent inside a command until the test, or another agent, creates the file.
 */
const until = (file: string) => run(`until [ -e ${file} ]; do sleep 0.02; done`)
/**
 * Two answers: the first starts an agent for the task, the second ends the turn once that call has
 * been answered.
 */
const handOn = (task: string) => [spawn(task), 'Done.']

/** Ends when the others have come here, too. */
const meet = (name: string, ...others: string[]) =>
  run(`touch ${name}; until ${others.map((other) => `[ -e ${other} ]`).join(' && ')}; do sleep 0.02; done`)

type World = Awaited<ReturnType<typeof openAgentWorld>>

/** Sends a message and waits until the chat rests. */
async function ask({ invoke }: World, sessionId: string, text: string): Promise<void> {
  // A chat that ends in the state 'error' never becomes idle, and one with an open approval in the
  // foreground does not either. Tests that expect such a thing send the message themselves and
  // poll for what they need.
  await invoke('session:send', { sessionId, text })
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
}

// Each of the three commands waits for the files of the other two. Were the agents run one after
// another, the first would never end, so the test passes only if they overlap.
test('three agents work side by side, and what each has done can be read, also after a restart', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, restart, readTexts, asked } = world
  // 6 characters and 4000 times 10 more make 40,006, enough for the answer to be shortened in what
  // the chat is told.
  const long = `Third.${' And more.'.repeat(4000)}`
  server.play({
    go: [[spawn('One.', { description: 'The first' }), spawn('Two.'), spawn('Three.')], 'All are here.'],
    'One.': [meet('one', 'two', 'three'), 'First.'],
    'Two.': [meet('two', 'one', 'three'), 'Second.'],
    'Three.': [meet('three', 'one', 'two'), long],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  expect(await readTexts(sessionId)).toEqual(['go', 'All are here.'])
  // The last request of the chat holds the shortened result, with a hint at the tool that reads
  // the rest.
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('Read it with agent_output')

  await restart()
  const tasks = await invoke('task:list', { sessionId })
  expect(tasks).toMatchObject([
    { title: 'The first', status: 'completed', resultText: 'First.', toolUses: 1 },
    { title: 'Two.', status: 'completed' },
    { title: 'Three.', status: 'completed' },
  ])
  // The stored task still has the whole text after the restart, so the shortening has touched only
  // what the chat was sent.
  expect(await invoke('task:get', { sessionId, taskId: tasks[2]?.taskId ?? '' })).toMatchObject({ resultText: long })
  for (const [index, text] of ['First.', 'Second.', 'Third.'].entries()) {
    const messages = await invoke('task:readMessages', { sessionId, taskId: tasks[index]?.taskId ?? '' })
    expect(JSON.stringify(messages)).toContain(text)
    expect(JSON.stringify(messages)).not.toContain('user_input')
  }
  // This script can be set only now, since it needs the id of a task. The tool is loaded by a
  // search first, because the family of controls, unlike spawn_agent, is not marked as loaded from
  // the start.
  server.play({
    wait: [
      { call: 'tool_search', input: { query: 'wait_agent', name: 'wait_agent', load: true } },
      { call: 'wait_agent', input: { taskId: tasks[2]?.taskId } },
      'I know all.',
    ],
  })
  await ask(world, sessionId, 'wait')
  // The third agent ended before the restart, so the wait has nothing to wait for and answers with
  // the whole text at once.
  expect(JSON.stringify(asked().at(-1)?.body)).toContain(long)
})

// The chat starts a and b, which fill both places, and each of them then starts two more and
// waits. If a waiting agent kept its place, a1, a2, b1 and b2 could never begin and the chat would
// never rest.
test('agents that wait for others leave them their place, so that all end', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server } = world
  const both = (name: string) => [[spawn(`${name}1`), spawn(`${name}2`)], `${name} is done.`]
  server.play({ go: [[spawn('a'), spawn('b')], 'Done.'], a: both('a'), b: both('b'), '*': ['Here.'] })
  await invoke('provider:setModelMaxSubagents', { id: MODEL.providerId, modelId: MODEL.modelId, maxSubagents: 2 })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  const tasks = await invoke('task:list', { sessionId })
  // Six are a and b with two helpers each, so the limit of 2 holds for those at work together, not
  // for the total.
  expect(tasks.map(({ status }) => status)).toEqual(Array(6).fill('completed'))
})

test('agents hand on work three deep, and none where the model may have no others', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, asked } = world
  // Agents 1, 2 and 3 are started one below the other. Agent 3 tries to start 4, is told to do the
  // part itself, and goes on to its 'Done.', so three tasks remain.
  server.play({ go: handOn('1'), 1: handOn('2'), 2: handOn('3'), 3: handOn('4'), alone: handOn('5') })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  expect(await invoke('task:list', { sessionId })).toHaveLength(3)
  expect(JSON.stringify(asked().map(({ body }) => body))).toContain('Do this part yourself.')

  // With a limit of 0 even the chat itself may start none: the count stays at 3, and the refusal
  // reaches the model as the answer to its call.
  await invoke('provider:setModelMaxSubagents', { id: MODEL.providerId, modelId: MODEL.modelId, maxSubagents: 0 })
  await ask(world, sessionId, 'alone')
  expect(await invoke('task:list', { sessionId })).toHaveLength(3)
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('delegation is disabled')
})

test('a stop ends every agent with its commands and questions, and the next message is answered', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, events, readTexts } = world
  // The shell writes its own process id into the file and then sleeps for ten minutes, so it is
  // gone at the check only if the stop has killed it.
  const work = (name: string) => [run(`echo $$ > ${name}; sleep 600`)]
  server.play({
    go: [[spawn('a'), spawn('b'), spawn('c', { background: true })]],
    a: work('a'),
    b: work('b'),
    c: [run('rm -r x')],
    next: ['Here I am.'],
  })
  const sessionId = await create('ask')
  await invoke('session:send', { sessionId, text: 'go' })
  const listRequests = () => events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : []))
  // In this mode each command asks first, so there are three requests: the two sleeping commands
  // and the rm of c.
  await expect.poll(listRequests).toHaveLength(3)
  // The request of c is left open on purpose, so that the stop finds two running commands and one
  // unanswered approval. Waiting for each file makes sure that the commands have begun before the
  // stop.
  for (const { approvalId, command } of listRequests().filter((request) => request.command?.includes('sleep'))) {
    await invoke('approval:resolve', { sessionId, approvalId, decision: 'allow' })
    await expect.poll(() => existsSync(join(project, command?.includes('> a') ? 'a' : 'b'))).toBe(true)
  }
  await invoke('session:stop', { sessionId })
  // Nothing is polled here: the processes must be gone by the time session:stop answers.
  for (const name of ['a', 'b']) {
    expect(processExists(Number(readFileSync(join(project, name), 'utf8')))).toBe(false)
  }
  expect((await invoke('session:snapshot', { sessionId })).active.approvals).toEqual([])
  await expect
    .poll(async () => (await invoke('task:list', { sessionId })).map(({ status }) => status))
    .toEqual(['cancelled', 'cancelled', 'cancelled'])
  // The stopped turn was still waiting for its agents. A new message must nevertheless get its
  // answer, so nothing of the old turn may block the chat.
  await ask(world, sessionId, 'next')
  expect(await readTexts(sessionId)).toContain('Here I am.')
})

// Two cases are told apart. The end of a comes while the chat is idle and begins a turn by itself,
// and the end of b comes in the middle of a turn and has to wait for its end.
test('the end of a background agent reaches a chat at rest, and one at work once its turn is over', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, asked, readTexts } = world
  // 'A was first.' is the answer to the turn that the end of a brings about, as no person writes
  // anything between it and 'They work.'.
  server.play({
    go: [[spawn('a', { background: true }), spawn('b', { background: true })], 'They work.', 'A was first.'],
    a: [until('a'), 'A is done.'],
    b: [until('b'), 'B is done.'],
    next: [until('c'), 'Here I am.', 'Then B.'],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  // Tasks are listed with the oldest first, so index 1 is b.
  const { taskId = '' } = (await invoke('task:list', { sessionId }))[1] ?? {}
  writeFileSync(join(project, 'a'), '')
  await expect.poll(() => readTexts(sessionId)).toContain('A was first.')
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('A is done.')

  await invoke('session:send', { sessionId, text: 'next' })
  writeFileSync(join(project, 'b'), '')
  // The command of the chat still waits for c, so b is certain to end within the turn. Creating c
  // before this poll would leave the order to chance.
  await expect.poll(() => invoke('task:get', { sessionId, taskId })).toMatchObject({ status: 'completed' })
  writeFileSync(join(project, 'c'), '')
  await expect.poll(() => readTexts(sessionId)).toContain('Then B.')
  expect((await readTexts(sessionId)).slice(-2)).toEqual(['Here I am.', 'Then B.'])
})

test.each([
  MODEL.modelId,
  // Such a model edits with patches, unless it has to keep to a folder.
  'gpt-pretend',
])('a read-only agent changes nothing, and one that owns a folder nothing outside of it: %s', async (modelId) => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, providers, asked } = world
  mkdirSync(join(project, 'own'))
  // The link inside own leads back to the project, so own/link/e.txt begins with the owned path
  // but lies outside of it. The type 'junction' matters on Windows alone, where it needs no
  // special rights.
  symlinkSync(project, join(project, 'own', 'link'), 'junction')
  server.play({
    go: [[spawn('look', { readOnly: true }), spawn('write', { ownedPaths: ['own'] })], 'Done.'],
    look: [[edit('a.txt'), run('touch b.txt'), spawn('c')], 'I could not.'],
    write: [[edit('own/a.txt'), edit('c.txt'), edit('own/../d.txt'), edit('own/link/e.txt')], 'I could.'],
  })
  // The chat itself may do anything in this mode without asking, so what holds the agents back is
  // the limits they were started with.
  const sessionId = await create('yolo')
  await providers.updateRecord(MODEL.providerId, () => ({ models: [modelId] }))
  await invoke('session:setModel', { sessionId, ...MODEL, modelId })
  await ask(world, sessionId, 'go')
  // None of a.txt, b.txt, c.txt, d.txt and e.txt may have appeared in the project itself.
  expect(readdirSync(project)).toEqual(['own'])
  expect(readdirSync(join(project, 'own'))).toEqual(['a.txt', 'link'])
  // Two, not three: the read-only agent has tried to start c, and no task has come of it.
  expect(await invoke('task:list', { sessionId })).toHaveLength(2)
  // The quotes belong to the search, which finds requests where the word is a whole JSON string,
  // as in the agent's own message. The tools are wrapped in an array, since flatMap would
  // otherwise spread them.
  const [offered = []] = asked().flatMap(({ body }) =>
    JSON.stringify(body.messages).includes('"look"') ? [body.tools] : [],
  )
  expect(JSON.stringify(offered)).not.toContain('run_commands')
})

test('an agent with a copy of the folder leaves the folder alone, and says where its changes are', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project } = world
  writeFileSync(join(project, 'a.txt'), 'old')
  await runGit(project, ['init', '--quiet'])
  await runGit(project, ['add', '.'])
  // A worktree is made from a commit, so there has to be one. Name and address are given on the
  // command line, so that the test does not depend on the git settings of the machine.
  await runGit(project, ['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '--quiet', '--message', 'One'])
  server.play({
    go: [spawn('write', { isolatedWorktree: true }), 'Done.'],
    write: [[run('echo new > a.txt'), spawn('help', { systemPrompt: 'You help.' })], 'It is new.'],
    help: [edit('b.txt'), 'I have helped.'],
  })
  const sessionId = await create('auto')
  await invoke('session:send', { sessionId, text: 'go' })
  // One approval comes up in this mode, and the chat cannot rest before it is answered, so the
  // helper ask would not do here.
  await expect.poll(async () => (await invoke('session:snapshot', { sessionId })).active.approvals).toHaveLength(1)
  const { approvalId = '' } = (await invoke('session:snapshot', { sessionId })).active.approvals[0] ?? {}
  await invoke('approval:resolve', { sessionId, approvalId, decision: 'allow' })
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  expect(readdirSync(project).toSorted()).toEqual(['.git', 'a.txt'])
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('old')
  const { folder = '', branch, changes } = (await invoke('task:list', { sessionId }))[0]?.copy ?? {}
  // The line break is the one that echo adds.
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('new\n')
  // b.txt was written by the helper, which shows that it worked in the same copy as its parent.
  expect(readdirSync(folder)).toContain('b.txt')
  expect(changes).toContain('a.txt')
  expect(JSON.stringify(await invoke('session:readMessages', { sessionId }))).toContain(branch)
  // The requests are compared as JSON text, in which a line break is a backslash and an n, hence
  // the doubled backslash.
  const place = `Working directory: ${folder}\\n- That is a copy of ${project}`
  const requests = world.asked().map(({ body }) => JSON.stringify(body))
  // One prompt is the usual one and the other was given by the caller. Both agents have to be told
  // the folder of the copy and which folder it was copied from.
  for (const prompt of ['You are loomdesk', 'You help.']) {
    expect(requests.some((body) => body.includes(`"content":"${prompt}`) && body.includes(place))).toBe(true)
  }
})

test('what an agent has done in its copy is found also when it was stopped', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project } = world
  createRepository(project)
  server.play({
    go: [spawn('write', { isolatedWorktree: true, background: true }), 'Begun.'],
    write: [run('echo new > a.txt'), { wait: Infinity }],
    '*': ['Heard.'],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  const readTask = async () => (await invoke('task:list', { sessionId }))[0]
  await expect.poll(async () => (await readTask())?.toolUses).toBe(1)
  // A request that holds the command shows that the agent has gone on to its second, endless
  // answer. The file has been changed by then, and the stop comes between two tool calls.
  await expect.poll(() => JSON.stringify(world.asked().at(-1)?.body)).toContain('echo new')
  await invoke('task:stop', { sessionId, taskId: (await readTask())?.taskId ?? '' })
  expect(await readTask()).toMatchObject({
    status: 'cancelled',
    copy: { changes: expect.stringContaining('M\ta.txt') },
  })
})

test('agents that have spent the limit of their chat ask no further, and the chat says why', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, events } = world
  // Three million tokens cost $3 here, so the first answer of the agent already passes the limit
  // of $2.
  const dear = { usage: { input: 3_000_000, output: 0 } }
  server.play({ go: [spawn('a'), 'Done.'], a: [[run('echo 1'), dear], [run('echo 2'), dear], 'Done.'] })
  const sessionId = await create()
  await invoke('session:setSpendLimit', { sessionId, spendLimitUsd: 2 })
  await invoke('session:send', { sessionId, text: 'go' })
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('error')
  // The first command still runs, which gives one tool use, but the second request is not sent;
  // otherwise the cost would be 6.
  expect(await invoke('task:list', { sessionId })).toMatchObject([{ status: 'failed', toolUses: 1, costUsd: 3 }])
  expect((await invoke('session:get', { sessionId }))?.spentUsd).toBeGreaterThanOrEqual(3)
  expect(JSON.stringify(events)).toContain('has reached its spend limit of $2')
})

test('while a chat changes its model, its agents run on the one that they name', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, asked } = world
  await invoke('provider:refreshModels', { id: MODEL.providerId })
  const modelId = 'pretend-small'
  // The chat is held in its first command while its model is changed, so that both agents are
  // started by a turn that began with the old model.
  server.play({
    go: [until('chosen'), [spawn('a'), spawn('b', { model: modelId })], 'Done.'],
    '*': ['Here.'],
  })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'go' })
  // The first request must have gone out before the change, or the whole turn would run on the new
  // model.
  await expect.poll(asked).toHaveLength(1)
  await invoke('session:setModel', { sessionId, ...MODEL, modelId })
  writeFileSync(join(project, 'chosen'), '')
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  const tasks = await invoke('task:list', { sessionId })
  // Agent a names no model and gets the one with which the turn began, not the one chosen
  // meanwhile.
  expect(tasks.map((task) => task.modelId)).toEqual([MODEL.modelId, modelId])
  // The single request is that of b. The chat has ended its turn on the old model, too.
  expect(asked().filter(({ body }) => body.model === modelId)).toHaveLength(1)
})

test('where the first model of a profile refuses, the second goes on without doing anything twice', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, asked } = world
  // The first entry names no provider and never shows up in the result. Of the other two, small
  // does the first step and then fails, and large has to finish.
  const models = [{ modelId: 'gone' }, ...['small', 'large'].map((modelId) => ({ ...MODEL, modelId }))]
  const profile = { name: 'Scribe', description: 'Writes.', scope: 'global', systemPrompt: 'You write.' } as const
  await invoke('profile:save', { profile: { ...profile, models, tools: ['run_commands'] } })
  const call = { call: 'subagent_scribe', input: { task: 'write' } }
  server.play({
    go: [{ call: 'tool_search', input: { name: 'subagent_scribe', load: true } }, call, 'Done.'],
    write: [
      run('echo once >> steps'),
      ({ body }) => (body.model === 'small' ? { fail: 400, message: 'No credit is left.' } : 'All is written.'),
    ],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  expect(await invoke('task:list', { sessionId })).toMatchObject([
    { agentName: 'Scribe', status: 'completed', modelId: 'large', resultText: 'All is written.' },
  ])
  // The command appends to the file, so a second run would show as a second line.
  expect(readFileSync(join(project, 'steps'), 'utf8')).toBe('once\n')
  const { body } = asked().findLast((request) => request.body.model === 'large') ?? {}
  // The request to large carries the error of small, so the takeover continues what has happened
  // instead of starting afresh.
  expect(JSON.stringify(body)).toContain('No credit is left.')
  expect(JSON.stringify(body)).toContain('You write.')
  expect(body?.tools).toHaveLength(2)
})

test('the only model of a profile is not asked again after it has failed twice in a turn', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, asked } = world
  const profile = { name: 'Scribe', description: 'Writes.', scope: 'global', systemPrompt: 'You write.' } as const
  await invoke('profile:save', { profile: { ...profile, models: [{ ...MODEL, modelId: 'small' }] } })
  const call = { call: 'subagent_scribe', input: { task: 'write' } }
  // The three calls are separate entries, hence made one after another within one turn, so that
  // each can know how the earlier ones ended.
  server.play({
    go: [{ call: 'tool_search', input: { name: 'subagent_scribe', load: true } }, call, call, call, 'Done.'],
    write: [{ fail: 400, message: 'No credit is left.' }],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  expect(JSON.stringify(asked()[1]?.body)).toContain('agents.spawn')
  // Two requests for three calls: the third is answered without asking the model, and the text of
  // that answer gives the reason.
  expect(asked().filter(({ body }) => body.model === 'small')).toHaveLength(2)
  const answers = JSON.stringify(asked().at(-1)?.body)
  expect(answers).toContain('skipped, it already failed 2 times this turn')
  const { taskId = '', agentSessionId = '' } = (await invoke('task:list', { sessionId }))[0] ?? {}
  // The chat is told the session id of the failed agent, and the agent's own messages end with the
  // error, so the cause can be looked up.
  expect(answers).toContain(agentSessionId)
  const told = await invoke('task:readMessages', { sessionId, taskId })
  expect(JSON.stringify(told.at(-1))).toContain('No credit is left.')
})

test('an agent that reaches its limit of steps says so, and what it has found is not lost', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, asked } = world
  const profile = { name: 'Scout', description: 'Looks.', scope: 'global', systemPrompt: 'You look.' } as const
  // With a limit of one step, the first answer and its command use it up, and 'Never said.' is
  // never requested.
  await invoke('profile:save', { profile: { ...profile, models: [], maxIterations: 1 } })
  const load = { call: 'tool_search', input: { name: 'subagent_scout', load: true } }
  server.play({
    go: [load, { call: 'subagent_scout', input: { task: 'look' } }, 'Done.'],
    look: [['A first trace.', run('true')], 'Never said.'],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  const errorMessage = 'The agent reached its limit of steps before it had finished.'
  // A task that has failed keeps the last text of its agent as the result, and the chat gets it
  // together with the error.
  expect(await invoke('task:list', { sessionId })).toMatchObject([
    { status: 'failed', errorMessage, resultText: 'A first trace.' },
  ])
  const answer = JSON.stringify(asked().at(-1)?.body)
  expect(answer).toContain(errorMessage)
  expect(answer).toContain('A first trace.')
})

test('each message names the mode that holds, also to agents that were started', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, asked } = world
  server.play({ go: handOn('a'), a: ['Here.'], next: ['Fine.'] })
  const sessionId = await create('yolo')
  await ask(world, sessionId, 'go')
  await invoke('session:setMode', { sessionId, mode: 'ask' })
  await ask(world, sessionId, 'next')
  // Finds the word before ' mode: ' throughout the messages of each request. The order is the
  // chat, its agent, the chat again, and then the message sent after the change.
  const modes = asked().map(({ body }) => JSON.stringify(body.messages).match(/\w+(?= mode: )/g))
  // The last request has both names: the earlier message keeps Yolo in the history, and the new
  // one says Act, which is how the mode 'ask' is called there.
  expect(modes).toEqual([['Yolo'], ['Yolo'], ['Yolo'], ['Yolo', 'Act']])
})

test('a conversation goes on when a profile that it has used is gone', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, restart, readTexts } = world
  const profile = { name: 'Scribe', description: 'Writes.', scope: 'global', systemPrompt: 'You write.' } as const
  const { profiles } = await invoke('profile:save', { profile: { ...profile, models: [] } })
  // The chat loads the tool of the profile without calling it, so its history names a tool that no
  // longer exists after the deletion and the restart.
  server.play({
    go: [{ call: 'tool_search', input: { name: 'subagent_scribe', load: true } }, 'Found.'],
    on: ['Well.'],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  await invoke('profile:delete', { path: profiles[0]?.path ?? '' })
  await restart()
  await ask(world, sessionId, 'on')
  expect(await readTexts(sessionId)).toEqual(['go', 'Found.', 'on', 'Well.'])
})

test('what people write while agents work is read by the agent of the chat', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, readTexts } = world
  server.play({
    go: [spawn('a'), 'Done.'],
    a: [until('go'), 'A is done.'],
    'and this': ['I have read it.'],
  })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'go' })
  // The agent must be inside its command before the message is sent, and the file that frees it
  // comes after, so the message surely arrives while the agent works.
  await expect.poll(() => invoke('task:list', { sessionId })).toMatchObject([{ currentTool: 'run_commands' }])
  await invoke('session:send', { sessionId, text: 'and this' })
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => readTexts(sessionId)).toContain('I have read it.')
  const { taskId = '' } = (await invoke('task:list', { sessionId }))[0] ?? {}
  // The counterpart: the text went to the chat and must not turn up in the messages of the agent.
  expect(JSON.stringify(await invoke('task:readMessages', { sessionId, taskId }))).not.toContain('and this')
})

test('plan mode starts no agent, and lets the one of the chat ask, search and plan', async () => {
  const { create, invoke, server, events, readTexts, asked } = await openAgentWorld()
  const profile = { name: 'Scribe', description: 'Writes.', scope: 'global', systemPrompt: 'You write.' } as const
  await invoke('profile:save', { profile: { ...profile, models: [] } })
  const task = { id: 'a', title: 'Write', status: 'pending', type: 'task' }
  // Both ways to start an agent are tried, the general tool and the one of a profile, followed by
  // the plan and the question, which have to work.
  server.play({
    go: [
      [spawn('a'), { call: 'tool_search', input: { name: 'subagent_scribe', load: true } }],
      [
        { call: 'subagent_scribe', input: { task: 'write' } },
        { call: 'plan_update', input: { operations: [task] } },
        { call: 'ask_question', input: { question: 'Which?', options: ['a', 'b'] } },
      ],
      'Planned.',
    ],
  })
  const sessionId = await create('plan')
  await invoke('session:send', { sessionId, text: 'go' })
  // Answers undefined until the event has come, so it can be polled; the cast merely names the
  // payload for the lines below.
  const findQuestion = () => events.find(({ kind }) => kind === 'question-asked')?.payload as AgentQuestion
  await expect.poll(findQuestion).toMatchObject({ question: 'Which?' })
  await invoke('question:resolve', { sessionId, questionId: findQuestion().questionId, answer: 'b' })
  await expect.poll(() => readTexts(sessionId)).toEqual(['go', 'Planned.'])
  expect(await invoke('task:list', { sessionId })).toEqual([])
  expect(await invoke('session:planGet', { sessionId })).toMatchObject({ items: [{ title: 'Write' }] })
  // The name of a tool stands in quotes that may be escaped once or several times in the JSON,
  // which the optional backslashes allow for. Two matches stand for the two attempts to start an
  // agent.
  const refusals = JSON.stringify(asked().at(-1)?.body).match(/"\w+\\*" was not run/g)
  expect(refusals).toHaveLength(2)
})

test('people see which agent wants to run a command', async () => {
  const { create, invoke, server, events } = await openAgentWorld()
  server.play({ go: [spawn('Clean up.'), 'Done.'], 'Clean up.': [run('touch cleaned'), 'Clean.'] })
  const sessionId = await create('ask')
  await invoke('session:send', { sessionId, text: 'go' })
  const findRequest = () => events.find(({ kind }) => kind === 'approval-requested')?.payload as ApprovalRequest
  await expect.poll(findRequest).toMatchObject({ toolName: 'run_commands' })
  const { approvalId, agentSessionId } = findRequest()
  // The session id in the request equals that of the task, and this is how an interface can say
  // which agent is asking.
  expect(await invoke('task:list', { sessionId })).toMatchObject([{ agentSessionId, pendingApproval: true }])
  await invoke('approval:resolve', { sessionId, approvalId, decision: 'allow' })
  await expect
    .poll(() => invoke('task:list', { sessionId }))
    .toMatchObject([{ pendingApproval: false, status: 'completed' }])
})

test('what an agent wants to know goes with it, and the others still wait', async () => {
  const { create, invoke, server, events } = await openAgentWorld()
  const question = { call: 'ask_question', input: { question: 'Which?', options: ['a', 'b'] } }
  server.play({
    go: [[spawn('a'), spawn('b'), spawn('c')], 'Done.'],
    a: [run('touch a')],
    b: [question],
    c: [run('touch c')],
  })
  const sessionId = await create('ask')
  await invoke('session:send', { sessionId, text: 'go' })
  // An open question counts as pending just as an approval does, so b is true although it runs no
  // command. Waiting for all three makes sure that there is something to take back.
  await expect
    .poll(async () => (await invoke('task:list', { sessionId })).map(({ pendingApproval }) => pendingApproval))
    .toEqual([true, true, true])
  for (const { taskId, title } of await invoke('task:list', { sessionId })) {
    if (title !== 'c') await invoke('task:stop', { sessionId, taskId })
  }
  const told = events.filter(({ kind }) => kind === 'approval-resolved' || kind === 'question-resolved')
  // Stopping a withdraws its approval, and stopping b its question, in the order of the list. A
  // third event would mean that c had lost its request, too.
  expect(told.map(({ kind }) => kind)).toEqual(['approval-resolved', 'question-resolved'])
  const { active } = await invoke('session:snapshot', { sessionId })
  expect(active.approvals).toMatchObject([{ command: 'touch c' }])
  expect(active.questions).toEqual([])
})

test('a question of a background agent stays open over the turns of its chat', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, readTexts } = world
  server.play({
    go: [spawn('Clean up.', { background: true }), 'It works.'],
    'Clean up.': [run('touch cleaned'), 'Clean.'],
    next: ['I go on.', 'I have heard of it.'],
  })
  const sessionId = await create('ask')
  // The three values are read from one snapshot, so they belong to the same moment.
  const isAsked = async () => {
    const { state, pendingApproval, approvals } = (await invoke('session:snapshot', { sessionId })).active
    return [state, pendingApproval, approvals.length]
  }
  await invoke('session:send', { sessionId, text: 'go' })
  // A background agent does not keep the chat busy: the chat is idle while the approval is still
  // open.
  await expect.poll(isAsked).toEqual(['idle', true, 1])
  await ask(world, sessionId, 'next')
  // A whole turn has passed in between, and its end must not have withdrawn the agent's request.
  expect(await isAsked()).toEqual(['idle', true, 1])
  const { approvalId = '' } = (await invoke('session:snapshot', { sessionId })).active.approvals[0] ?? {}
  await invoke('approval:resolve', { sessionId, approvalId, decision: 'allow' })
  // After the approval the agent runs to its end, and the news of that begins a turn without any
  // message from a person.
  await expect.poll(() => readTexts(sessionId)).toContain('I have heard of it.')
  await expect.poll(isAsked).toEqual(['idle', false, 0])
})

test('nothing is left of the agents of a deleted session', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, dataDir } = world
  server.play({ go: [spawn('Look.'), 'Done.'], 'Look.': ['Seen.'] })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  const listFiles = () => readdirSync(join(dataDir, 'sessions'), { recursive: true })
  // Checked before the deletion, so that the empty folder afterwards says something.
  expect(String(listFiles())).toContain('__')
  const tasks = join(dataDir, 'tasks.json')
  // The list is written by a timer up to 100 ms after a change of state, so the file may not be
  // there yet when the chat rests.
  await expect.poll(() => existsSync(tasks)).toBe(true)
  await invoke('session:delete', { sessionId })
  expect(listFiles()).toEqual([])
  // Read without polling, so the deletion has to have rewritten the file before it answers.
  expect(readFileSync(tasks, 'utf8')).toBe('[]')
})

test('a session shows that agents work in the background, and takes them and their copies along', async () => {
  const world = await openAgentWorld()
  const { create, invoke, server, project, dataDir } = world
  const { git } = createRepository(project)
  // Beside the files, so that the copy holds no work and is cleared away with its agent.
  const work = [run('echo $$ > "$(git rev-parse --absolute-git-dir)/pid"; sleep 600')]
  server.play({
    go: [[spawn('copy', { background: true, isolatedWorktree: true }), spawn('stay', { background: true })], 'Begun.'],
    copy: work,
    stay: work,
    '*': ['Heard.'],
  })
  const sessionId = await create()
  await ask(world, sessionId, 'go')
  // The search covers everything below the root of the world, because one agent writes into the
  // git folder of its worktree and the other into that of the project.
  const readPids = () =>
    readdirSync(world.root, { recursive: true, encoding: 'utf8' }).flatMap((name) =>
      basename(name) === 'pid' ? [Number(readFileSync(join(world.root, name), 'utf8'))] : [],
    )
  // The shell creates the file before echo fills it, and an empty text becomes 0, so zeros are
  // left out until both ids are there.
  await expect.poll(() => readPids().filter(Boolean)).toHaveLength(2)
  const pids = readPids()
  // The chat rests while its agents run on, so an interface needs the second field to know of
  // them.
  expect(await invoke('session:get', { sessionId })).toMatchObject({ state: 'idle', agentsAtWork: true })

  expect(await invoke('session:delete', { sessionId, removeWorktree: true })).toEqual({ failures: [] })
  // Both processes would sleep for ten minutes, so they are gone only because the deletion has
  // ended them before it answered.
  expect(pids.map(processExists)).toEqual([false, false])
  expect(readdirSync(join(dataDir, 'sessions'))).toEqual([])
  // What remains is the branch main and one line in the list of worktrees, that of the project
  // itself, so the copy has gone along with its branch.
  expect([git('branch'), git('worktree', 'list').split('\n').length]).toEqual(['* main', 1])
})
