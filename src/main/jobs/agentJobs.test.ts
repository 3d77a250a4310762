/*
 * Lets scripted agents start real shell commands as background jobs and checks when, and how
 * often, the model is told of their end. Answers are played by a model server, and its recorded
 * requests show what the agent has heard. Many builds wait for a file that the test writes, so the
 * test decides when they end; a 'log' event is taken as the sign that one has. Processes and turns
 * run on their own time, which is why nearly every step polls before the next one begins.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart, ModelRequest } from '../../../test/support/modelServer/index.ts'

const start = (command: string, fields: object = {}): AnswerPart => ({
  call: 'background_job',
  input: { name: 'Build', command, ...fields },
})

/** Calls a tool for the job that the conversation speaks of. */
const callForJob =
  (call: string, input: object = {}) =>
  ({ body }: ModelRequest): AnswerPart => {
    // The id sits in JSON that is itself inside JSON strings, so its quotes may carry backslashes;
    // the pattern allows for any number of them. Without a match jobId is undefined.
    const [, jobId] = /"jobId\\*":\s*\\*"([\w-]+)/.exec(JSON.stringify(body)) ?? []
    return { call, input: { jobId, ...input } }
  }

/** How often a conversation tells the agent what has become of a job. */
const countResults = (value: unknown) => JSON.stringify(value).split('--- Background results ---').length - 1

/** A build that ends when the file "go" is there. */
const build = start('until [ -e go ]; do sleep 0.05; done; echo built', { completionMode: 'auto' })

test('what a person has written comes first, and with it the agent hears once that its build has ended', async () => {
  const { create, invoke, server, project, asked, events, readTexts } = await openAgentWorld()
  // Ends the build from within the turn, then keeps that turn open until "on" exists. Thus the
  // build ends and the next message arrives while the agent is still at work.
  const finish = { call: 'run_commands', input: { commands: ['touch go; until [ -e on ]; do sleep 0.05; done'] } }
  server.play({ build: [build, finish, 'Started.'], next: ['It is built.'] })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => existsSync(join(project, 'go'))).toBe(true)
  await invoke('session:send', { sessionId, text: 'next' })
  // The end must be known before "on" lets the turn finish, or the message could go out without
  // the result.
  await expect.poll(() => events.some(({ kind }) => kind === 'log')).toBe(true)
  writeFileSync(join(project, 'on'), '')
  await expect.poll(() => readTexts(sessionId)).toEqual(['build', 'Started.', 'next', 'It is built.'])
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  // Two tool calls, "Started." and "It is built." make four requests. A fifth would mean that the
  // result had a turn of its own.
  expect(asked()).toHaveLength(4)
  expect(countResults(asked().at(-1)?.body)).toBe(1)
  const [notice] = (await invoke('session:snapshot', { sessionId })).notices
  expect(JSON.parse(notice?.message ?? '')).toMatchObject({ name: 'Build', status: 'passed', stdoutTail: 'built\n' })
})

test('what a person writes while their conversation is summed up comes before a build that ends meanwhile', async () => {
  const { create, invoke, server, project, events, readTexts } = await openAgentWorld()
  const summary = '## 1. Primary Request and Intent\nA build.\n## 7. Pending Tasks\nNone.\n## 8. Current Work\nIt runs.'
  // Holds back the summary until goOn is called, so that both the message and the end of the build
  // fall into the time of the summing up.
  const { promise: hasEnded, resolve: goOn } = Promise.withResolvers<void>()
  server.play({ build: [build, 'Started.'], next: ['It is built.'], '*': [[{ wait: hasEnded }, summary]] })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  const compacting = invoke('session:compact', { sessionId })
  // Waits for the request for the summary, which offers no tools.
  await expect.poll(() => server.requests.at(-1)?.body.tools).toBeUndefined()
  // Not awaited yet, since the summary is still held back. The message has to be sent before the
  // file "go" ends the build.
  const sending = invoke('session:send', { sessionId, text: 'next' })
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => events.some(({ kind }) => kind === 'log')).toBe(true)
  goOn()
  await expect(compacting).resolves.toMatchObject({ compacted: true })
  await sending
  await expect.poll(() => readTexts(sessionId)).toEqual(['build', 'Started.', 'next', 'It is built.'])
})

test('an agent goes on by itself when its build has ended, also after the application was closed over it', async () => {
  const { create, invoke, server, project, asked, readTexts, restart } = await openAgentWorld()
  // The third answer never ends, so the restart cuts off the very turn in which the agent hears of
  // its build.
  server.play([build, 'Started.', ['Wait', { wait: Infinity }]])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('Started.')
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => asked().length).toBe(3)
  // The first word of the answer may have been lost, or not.
  server.play([build, 'Started.', 'I have seen it.', 'I have seen it.'])
  await restart()
  await expect.poll(() => readTexts(sessionId)).toContain('I have seen it.')
  expect(countResults(asked().at(-1)?.body)).toBe(1)
  await restart()
  expect(countResults(await invoke('session:snapshot', { sessionId }))).toBe(0)
  // The second restart has led to no further request: the one counted is the turn after the first.
  // What the model was told does not show in the snapshot either.
  expect(asked()).toHaveLength(1)
})

test('an agent hears once of its build, also when a full disk keeps that from being noted', async () => {
  const { create, invoke, server, asked, events, readTexts, dataDir } = await openAgentWorld()
  // With 'pending', the end of a job begins no turn; the result waits for the next message.
  server.play({
    build: [start('true', { completionMode: 'pending' }), 'Started.'],
    first: ['I know.'],
    second: ['I know it still.'],
  })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('Started.')
  await expect.poll(() => events.some(({ kind }) => kind === 'log')).toBe(true)
  const isIdle = async () => (await invoke('session:get', { sessionId }))?.state === 'idle'
  await expect.poll(isIdle).toBe(true)
  const records = join(dataDir, 'sessions.json')
  // This copy dates from after the end of the job but before the agent was told. Putting it back
  // later undoes the note that the result was delivered, as if that had never been written.
  const before = readFileSync(records)
  await invoke('session:send', { sessionId, text: 'first' })
  await expect.poll(async () => (await isIdle()) && (await readTexts(sessionId)).includes('I know.')).toBe(true)
  writeFileSync(records, before)
  await invoke('session:send', { sessionId, text: 'second' })
  await expect.poll(() => asked().length).toBe(4)
  // The request still carries the result from the turn before, so a count of 1 means that it was
  // not added again.
  expect(countResults(asked().at(-1)?.body)).toBe(1)
})

test('a night of long results leaves room in the conversation, and an agent hears once of each, also after a kill', async () => {
  const { create, invoke, server, asked, events, readTexts, dataDir } = await openAgentWorld()
  // Each job writes 9,000 bytes, more than the 4,000 that are kept as the tail of its output.
  const long = Array.from({ length: 8 }, () => start('yes | head -c 9000', { completionMode: 'pending' }))
  server.play({ build: [...long, 'Started.'], first: ['I know.'], second: ['I know it still.'] })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('Started.')
  // All eight have to end before "first" is sent, so that their results arrive together.
  await expect.poll(() => events.filter(({ kind }) => kind === 'log').length).toBe(long.length)
  await invoke('session:setContextWindow', { sessionId, contextWindow: 32_000 })
  const records = join(dataDir, 'sessions.json')
  const before = readFileSync(records)
  const turnEnds = () => events.filter(({ kind }) => kind === 'session-turn').length
  await expect.poll(turnEnds).toBe(1)
  await invoke('session:send', { sessionId, text: 'first' })
  await expect.poll(turnEnds).toBe(2)
  const results = asked().at(-1)?.turns.at(-1)?.text ?? ''
  // Eight full tails would be 8 × 4,000 = 32,000 characters. The texts have to be shortened, yet
  // each job must still be named.
  expect(results.length).toBeLessThan(6_000)
  for (const { jobId } of await invoke('backgroundJob:list', { sessionId })) expect(results).toContain(jobId)
  writeFileSync(records, before)
  await invoke('session:send', { sessionId, text: 'second' })
  await expect.poll(() => readTexts(sessionId)).toContain('I know it still.')
  // One heading stands above all the results, so eight jobs count as 1, and the older records
  // bring no second one.
  expect(countResults(asked().at(-1)?.body)).toBe(1)
})

test('a turn with a result that fails is begun again after longer and longer waits', async () => {
  const { create, invoke, server, asked, readTexts } = await openAgentWorld()
  const times: number[] = []
  // A function is asked anew at each request, which gives the time of every try.
  const refuse = (): AnswerPart => {
    times.push(performance.now())
    return { fail: 400, message: 'No.' }
  }
  server.play([start('true', { completionMode: 'auto' }), 'Started.', refuse])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => times.length).toBeGreaterThan(2)
  const [first = 0, second = 0, third = 0] = times
  // Three tries give two gaps, and the second has to be longer. Only lower bounds are tested, so a
  // slow machine does no harm.
  expect(second - first).toBeGreaterThan(900)
  expect(third - second).toBeGreaterThan(1_900)
  server.play([start('true'), 'Started.', 'I have seen it.'])
  await expect.poll(() => readTexts(sessionId)).toContain('I have seen it.')
  // The failed tries must not pile up: the request that succeeds holds the result once.
  expect(countResults(asked().at(-1)?.body)).toBe(1)
})

test('an agent that only plans hears of its build when it may work again, and one that was stopped when it is asked', async () => {
  const { create, invoke, server, project, readTexts, events } = await openAgentWorld()
  server.play({
    build: [build, 'Started.', 'I go on.'],
    'build for long': [build, { wait: Infinity }, 'I go on.'],
    well: ['All is well.'],
  })
  const hasEnded = (count: number) => expect.poll(() => events.filter(({ kind }) => kind === 'log').length).toBe(count)
  const planning = await create()
  await invoke('session:send', { sessionId: planning, text: 'build' })
  await expect.poll(() => readTexts(planning)).toContain('Started.')
  await invoke('session:setMode', { sessionId: planning, mode: 'plan' })
  const stopped = await create()
  await invoke('session:send', { sessionId: stopped, text: 'build for long' })
  await expect.poll(async () => (await invoke('backgroundJob:list', { sessionId: stopped })).length).toBe(1)
  await invoke('session:stop', { sessionId: stopped })

  // Both sessions work in the same project, so one file ends both builds.
  writeFileSync(join(project, 'go'), '')
  await hasEnded(2)
  await invoke('session:setMode', { sessionId: planning, mode: 'yolo' })
  await expect.poll(() => readTexts(planning)).toContain('I go on.')
  expect(await readTexts(stopped)).not.toContain('I go on.')
  await invoke('session:send', { sessionId: stopped, text: 'well' })
  await expect.poll(() => readTexts(stopped)).toContain('All is well.')
})

test('an agent whose session has reached its spend limit goes on as soon as a person raises it', async () => {
  const { create, invoke, server, readTexts, events, logged } = await openAgentWorld()
  // The answer stays open for 500 ms after its text, time for the short job to end while the turn
  // still runs.
  server.play([start('true', { completionMode: 'auto' }), ['Started.', { wait: 500 }], 'I go on.'])
  const sessionId = await create()
  // More than the title of the session costs, and less than one turn.
  await invoke('session:setSpendLimit', { sessionId, spendLimitUsd: 0.001 })
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('Started.')
  await expect.poll(() => events.filter(({ kind }) => kind === 'log').length).toBe(1)
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  // No message is sent after this, so the raised limit alone has to set the waiting turn going.
  await invoke('session:setSpendLimit', { sessionId, spendLimitUsd: 100 })
  await expect.poll(() => readTexts(sessionId)).toContain('I go on.')
  // No turn was tried and refused in between: the next try would come later each time.
  expect(logged).toEqual([])
})

test('an agent may wait for its build as long as it likes, and a stop ends the wait but not the build', async () => {
  const { create, invoke, server, asked } = await openAgentWorld()
  // Nothing writes "go" in this test, so each of these waits runs out after 10 ms with the build
  // still running.
  const waits = Array.from({ length: 12 }, () => callForJob('wait_background_job', { timeoutMs: 10 }))
  server.play([build, ...waits, callForJob('wait_background_job')])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  // One start, twelve short waits and the last wait are 14 answers, so the agent now sits in the
  // wait that names no time.
  await expect.poll(() => asked().length).toBe(14)
  await expect
    .poll(async () => JSON.stringify(await invoke('session:readMessages', { sessionId })))
    .toMatch(/wait_background_job.*wait_background_job/)
  const stopping = performance.now()
  await invoke('session:stop', { sessionId })
  expect(performance.now() - stopping).toBeLessThan(20_000)
  expect(await invoke('backgroundJob:list', { sessionId })).toMatchObject([{ status: 'running' }])
})

test('an agent that has waited for the end of its build is not told again', async () => {
  const { create, invoke, server, project, asked, readTexts } = await openAgentWorld()
  // With "go" already there the build ends by itself, and the agent learns of it from the answer
  // to its wait.
  writeFileSync(join(project, 'go'), '')
  server.play([build, callForJob('wait_background_job'), 'It is built.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('It is built.')
  // The script has no fourth answer, so sending may fail. Only the request that it causes matters.
  await invoke('session:send', { sessionId, text: 'and now' }).catch(() => {})
  await expect.poll(() => asked().length).toBeGreaterThan(3)
  expect(countResults(asked().at(-1)?.body)).toBe(0)
})

test('what a person forbids never starts, whoever asks and whatever the mode', async () => {
  const { create, invoke, server, asked, project } = await openAgentWorld({ 'permissions.bashDeny': ['git push'] })
  // The forbidden command stands in the middle of a shell line. Were the line run, a failing "cd
  // x" or push would lead to "touch ran", so the missing file shows that no part of it began.
  const args = ['-lc', 'cd x && git push || touch ran']
  server.play([start('bash', { args }), 'I may not.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'push' })
  await expect.poll(() => asked().length).toBe(2)
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('denied by denylist')
  const job = { sessionId, name: 'Push', command: 'bash', args }
  // The same ban holds for a start through the interface, here and on another host, and a refused
  // start leaves no job in the list.
  for (const place of [{}, { kind: 'ssh', host: 'elsewhere' }] as const) {
    await expect(invoke('backgroundJob:start', { ...job, ...place })).rejects.toThrow('denied by denylist')
  }
  expect(await invoke('backgroundJob:list', { sessionId })).toEqual([])
  expect(existsSync(join(project, 'ran'))).toBe(false)
})
