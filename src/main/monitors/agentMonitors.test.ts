/*
 * Lets a scripted agent start jobs and monitors and checks when their news wakes it. The model
 * server plays the listed answers in order, one for each request, so a text further down the list
 * appears only if something has caused another request. Files that the tests write release waiting
 * shell commands or supply the awaited lines, which fixes the order of events without relying on
 * sleeps of a guessed length.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart, ModelRequest } from '../../../test/support/modelServer/index.ts'
import { hasRemotePrograms, openRemoteMachine, REMOTE } from '../../../test/support/remoteMachine.ts'

/** Watches the output of the job that the conversation speaks of. */
const watchJob =
  (pattern: string) =>
  ({ body }: ModelRequest): AnswerPart => {
    // The id exists only once the job has started, so it is taken from the request. The result may
    // be JSON within JSON, hence any number of backslashes before the quotes.
    const [, id] = /"jobId\\*":\s*\\*"([\w-]+)/.exec(JSON.stringify(body)) ?? []
    return { call: 'monitor_start', input: { source: { kind: 'command', id }, pattern } }
  }

const startJob = (command: string, fields: object = {}): AnswerPart => ({
  call: 'background_job',
  input: { name: 'Server', command, ...fields },
})

/**
 * Holds a shell command until the test creates the file.
 */
const until = (file: string) => `until [ -e ${file} ]; do sleep 0.1; done`

/**
 * Each script plays this first, so that `monitor_start` is loaded before it is called.
 */
const findTools = { call: 'tool_search', input: { query: 'monitor_start', name: 'monitor_start', load: true } }

test('a job and its monitor of one turn wake the agent once, after that turn', async () => {
  const { create, invoke, server, asked, events, project, readTexts, restart } = await openAgentWorld()
  const work = { call: 'run_commands', input: { commands: [until('over')] } }
  const job = startJob(`echo listening on 3000; ${until('heard')}`, { completionMode: 'auto' })
  // The job prints its line and waits for "heard", while `work` keeps the turn going until "over"
  // exists.
  server.play([findTools, job, watchJob('^listening on \\d+$'), work, 'It starts.', 'It listens.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'serve' })
  // "heard" is written after the first log event and lets the job end. "over" follows after the
  // second and lets the turn go on, so both pieces of news arrive while the agent is still at
  // work.
  for (const [index, file] of ['heard', 'over'].entries()) {
    await expect.poll(() => events.filter(({ kind }) => kind === 'log').length).toBe(index + 1)
    writeFileSync(join(project, file), '')
  }
  await expect.poll(() => readTexts(sessionId)).toEqual(['serve', 'It starts.', 'It listens.'])
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('listening on 3000')
  // Six answers, six requests: a wake for each piece of news would have asked once more.
  expect(asked()).toHaveLength(6)

  await restart()
  const { notices } = await invoke('session:snapshot', { sessionId })
  // Each notice carries its message as JSON text. The two are looked up without regard to their
  // order.
  const told = notices.map(({ message }) => JSON.parse(message) as object)
  expect(told).toHaveLength(2)
  expect(told).toContainEqual(expect.objectContaining({ name: 'Server', status: 'passed' }))
  expect(told).toContainEqual(expect.objectContaining({ match: 'listening on 3000', matchCount: 1 }))
  // One match is enough to end the watching, and that state has outlasted the restart.
  expect(await invoke('monitor:list', { sessionId })).toMatchObject([{ status: 'triggered' }])
})

test('an agent hears again of a line that comes again', async () => {
  const { create, invoke, server, project, readTexts } = await openAgentWorld()
  const log = join(project, 'log.txt')
  // The file has to exist before it is watched, as a missing one is refused as a source.
  writeFileSync(log, '')
  const watch = { call: 'monitor_start', input: { source: { kind: 'file', path: 'log.txt' }, pattern: 'ready' } }
  server.play([findTools, watch, 'I wait.', 'Once.', 'Twice.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'serve' })
  await expect.poll(() => readTexts(sessionId)).toContain('I wait.')
  appendFileSync(log, 'ready\n')
  await expect.poll(() => readTexts(sessionId)).toContain('Once.')
  const [monitor] = await invoke('monitor:list', { sessionId })
  // The first match has ended the watching, so the monitor is started again before the same line
  // is appended once more.
  await invoke('monitor:restart', { sessionId, monitorId: monitor!.monitorId })
  appendFileSync(log, 'ready\n')
  await expect.poll(() => readTexts(sessionId)).toContain('Twice.')
})

test('an agent hears that what it waits for can no longer come', async () => {
  const { create, invoke, server, project, readTexts } = await openAgentWorld()
  // The job prints nothing and ends as soon as "go" exists, so "ready" can never match.
  server.play([findTools, startJob(until('go')), watchJob('ready'), 'I wait.', 'It is over.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'serve' })
  await expect.poll(() => readTexts(sessionId)).toContain('I wait.')
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => readTexts(sessionId)).toContain('It is over.')
  // The news of the job itself may have woken it before.
  const stopped = { status: 'stopped', error: 'The background job has ended without a match.' }
  await expect.poll(() => invoke('monitor:list', { sessionId })).toMatchObject([stopped])
})

test.skipIf(!hasRemotePrograms)('an agent waits for a line of a job on another machine', async () => {
  await openRemoteMachine()
  const { create, invoke, server, readTexts } = await openAgentWorld()
  // The long sleep keeps the job alive after its line, so its end cannot be what wakes the agent.
  // The list of jobs below confirms that it is still running.
  const job = startJob('echo listening; sleep 1000', { kind: 'ssh', host: REMOTE })
  server.play([findTools, job, watchJob('^listening'), 'I wait.', 'It listens there.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'serve' })
  await expect.poll(() => readTexts(sessionId)).toContain('It listens there.')
  const readJobs = () => invoke('backgroundJob:list', { sessionId })
  await expect.poll(readJobs).toMatchObject([{ status: 'running', remoteHost: REMOTE }])
})
