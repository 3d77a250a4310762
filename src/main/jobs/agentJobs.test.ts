import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { expect, onTestFinished, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { type AnswerPart, type ModelRequest, startModelServer } from '../../../test/support/modelServer/index.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openApprovals } from '../approvals/index.ts'
import { openFolders } from '../folders/index.ts'
import { openProviders } from '../providers/index.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { openSessions } from '../sessions/index.ts'
import { openJobs } from './index.ts'

/** Sessions whose agents have jobs, with a pretend model. */
async function openWorld(settings: object = {}) {
  const server = await startModelServer({ strict: true })
  const account = {
    id: 'a',
    type: 'openai-compatible',
    name: 'A',
    baseUrl: server.url,
    models: ['pretend-large'],
    // Each turn costs something, which changes its session once more.
    modelPricing: { 'pretend-large': { pricing: { input: 1, output: 1 } } },
  }
  const base = openTestBase({ settings: { providers: [account], ...settings } })
  const project = join(base.root, 'project')
  mkdirSync(project)

  function open() {
    const providers = openProviders({ ...base, secrets: createMemorySecretStore() })
    const approvals = openApprovals({
      ...base,
      sessions: {
        getSession: (id) => sessions.manager.store.rawRecord(id),
        setPendingApproval: (id, pending) => sessions.manager.changes.setPendingApproval(id, pending),
      },
    })
    const { store: folders } = openFolders({ ...base, listSessionFolders: () => [] })
    const sessions = openSessions({ ...base, providers: providers.store, approvals: approvals.gate, folders })
    const jobs = openJobs({
      ...base,
      sessions: sessions.manager,
      approvals: approvals.gate,
      listSecrets: () => providers.store.listApiKeys(),
    })
    sessions.startEngine([approvals.sessionModule, jobs.sessionModule])
    void jobs.start()
    const invoke = connectWindow({ ...sessions.channels, ...jobs.channels })
    return {
      invoke,
      async close(): Promise<void> {
        await sessions.dispose()
        jobs.dispose()
      },
    }
  }

  const runs = [open()]
  const current = () => runs.at(-1)!
  onTestFinished(async () => {
    for (const { id } of await current().invoke('session:list')) {
      await current().invoke('session:delete', { sessionId: id })
    }
    await current().close()
    await server.close()
  })
  return {
    ...base,
    server,
    project,
    invoke: ((...request) => current().invoke(...request)) as ReturnType<typeof open>['invoke'],
    /** What people and the agent have said. */
    async readTexts(sessionId: string): Promise<string[]> {
      const messages = await current().invoke('session:readMessages', { sessionId })
      return messages.flatMap(({ content }) => {
        if (typeof content === 'string') return content || []
        return content.flatMap((block) => (block.type === 'text' && block.text ? [block.text] : []))
      })
    },
    async restart(): Promise<void> {
      await current().close()
      runs.push(open())
    },
    async create(mode: SessionMode = 'yolo'): Promise<string> {
      const model = { providerId: 'a', modelId: 'pretend-large' }
      const session = { projectPath: project, environmentId: 'local', mode, ...model }
      return (await current().invoke('session:create', session)).id
    },
    /** What the model has been asked, without the questions for titles. */
    asked: () => server.requests.filter(({ body }) => body.tools),
  }
}

const start = (command: string, fields: object = {}): AnswerPart => ({
  call: 'background_job',
  input: { name: 'Build', command, ...fields },
})

/** Calls a tool for the job that the conversation speaks of. */
const callForJob =
  (call: string, input: object = {}) =>
  ({ body }: ModelRequest): AnswerPart => {
    const [, jobId] = /"jobId\\*":\s*\\*"([\w-]+)/.exec(JSON.stringify(body)) ?? []
    return { call, input: { jobId, ...input } }
  }

/** How often a conversation tells the agent what has become of a job. */
const countResults = (value: unknown) => JSON.stringify(value).split('--- Background results ---').length - 1

/** A build that ends when the file "go" is there. */
const build = start('until [ -e go ]; do sleep 0.05; done; echo built', { completionMode: 'auto' })

test('what a person has written comes first, and with it the agent hears once that its build has ended', async () => {
  const { create, invoke, server, project, asked, readTexts } = await openWorld()
  const finish = { call: 'run_commands', input: { commands: ['touch go; sleep 2'] } }
  server.play({ build: [build, finish, 'Started.'], next: ['It is built.'] })
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => existsSync(join(project, 'go'))).toBe(true)
  await invoke('session:send', { sessionId, text: 'next' })
  await expect.poll(() => readTexts(sessionId)).toEqual(['build', 'Started.', 'next', 'It is built.'])
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  expect(asked()).toHaveLength(4)
  expect(countResults(asked().at(-1)?.body)).toBe(1)
  const [notice] = (await invoke('session:snapshot', { sessionId })).notices
  expect(JSON.parse(notice?.message ?? '')).toMatchObject({ name: 'Build', status: 'passed', stdoutTail: 'built\n' })
})

test('an agent goes on by itself when its build has ended, also after the application was closed over it', async () => {
  const { create, invoke, server, project, asked, readTexts, restart } = await openWorld()
  server.play([build, 'Started.', ['Wait', { wait: Infinity }]])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('Started.')
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => asked().length).toBe(3)
  server.play([build, 'Started.', 'Wait', 'I have seen it.'])
  await restart()
  await expect.poll(() => readTexts(sessionId)).toContain('I have seen it.')
  expect(countResults(asked().at(-1)?.body)).toBe(1)
  await restart()
  expect(countResults(await invoke('session:snapshot', { sessionId }))).toBe(0)
  expect(asked()).toHaveLength(1)
})

test('a turn with a result that fails is begun again after longer and longer waits', async () => {
  const { create, invoke, server, asked, readTexts } = await openWorld()
  server.play([start('true', { completionMode: 'auto' }), ['Started.', { wait: 1_000 }], { fail: 400, message: 'No.' }])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  const times: number[] = []
  await expect
    .poll(
      () => {
        if (asked().length > times.length) times.push(performance.now())
        return times.length
      },
      { interval: 20 },
    )
    .toBe(5)
  const waits = times.slice(3).map((time, index) => time - (times[index + 2] ?? 0))
  expect(waits[0]).toBeGreaterThan(900)
  expect(waits[1]).toBeGreaterThan(1_900)
  server.play([start('true'), 'Started.', 'I have seen it.'])
  await expect.poll(() => readTexts(sessionId)).toContain('I have seen it.')
  expect(countResults(asked().at(-1)?.body)).toBe(1)
})

test('an agent that only plans hears of its build when it may work again, and one that was stopped when it is asked', async () => {
  const { create, invoke, server, project, readTexts, events } = await openWorld()
  server.play({ build: [build, ['Started.', { wait: 500 }], 'I go on.'], well: ['All is well.'] })
  const hasEnded = (count: number) => expect.poll(() => events.filter(({ kind }) => kind === 'log').length).toBe(count)
  const planning = await create()
  await invoke('session:send', { sessionId: planning, text: 'build' })
  await expect.poll(() => readTexts(planning)).toContain('Started.')
  await invoke('session:setMode', { sessionId: planning, mode: 'plan' })
  const stopped = await create()
  await invoke('session:send', { sessionId: stopped, text: 'build' })
  await expect.poll(async () => (await invoke('backgroundJob:list', { sessionId: stopped })).length).toBe(1)
  await invoke('session:stop', { sessionId: stopped })

  writeFileSync(join(project, 'go'), '')
  await hasEnded(2)
  await invoke('session:setMode', { sessionId: planning, mode: 'yolo' })
  await expect.poll(() => readTexts(planning)).toContain('I go on.')
  expect(await readTexts(stopped)).not.toContain('I go on.')
  await invoke('session:send', { sessionId: stopped, text: 'well' })
  await expect.poll(() => readTexts(stopped)).toContain('All is well.')
})

test('an agent may wait for its build as long as it likes, and a stop ends the wait but not the build', async () => {
  const { create, invoke, server, asked } = await openWorld()
  const waits = Array.from({ length: 12 }, () => callForJob('wait_background_job', { timeoutMs: 10 }))
  server.play([build, ...waits, callForJob('wait_background_job')])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => asked().length).toBe(14)
  await expect
    .poll(async () => JSON.stringify(await invoke('session:readMessages', { sessionId })))
    .toMatch(/wait_background_job.*wait_background_job/)
  const stopping = performance.now()
  await invoke('session:stop', { sessionId })
  expect(performance.now() - stopping).toBeLessThan(2_000)
  expect(await invoke('backgroundJob:list', { sessionId })).toMatchObject([{ status: 'running' }])
})

test('an agent that has waited for the end of its build is not told again', async () => {
  const { create, invoke, server, project, asked, readTexts } = await openWorld()
  writeFileSync(join(project, 'go'), '')
  server.play([build, callForJob('wait_background_job'), 'It is built.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(() => readTexts(sessionId)).toContain('It is built.')
  await invoke('session:send', { sessionId, text: 'and now' }).catch(() => {})
  await expect.poll(() => asked().length).toBeGreaterThan(3)
  expect(countResults(asked().at(-1)?.body)).toBe(0)
})

test('what a person forbids never starts, whoever asks and whatever the mode', async () => {
  const { create, invoke, server, asked, project } = await openWorld({ 'permissions.bashDeny': ['git push'] })
  const args = ['-lc', 'cd x && git push || touch ran']
  server.play([start('bash', { args }), 'I may not.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'push' })
  await expect.poll(() => asked().length).toBe(2)
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('denied by denylist')
  const job = { sessionId, name: 'Push', command: 'bash', args }
  await expect(invoke('backgroundJob:start', job)).rejects.toThrow('denied by denylist')
  expect(await invoke('backgroundJob:list', { sessionId })).toEqual([])
  expect(existsSync(join(project, 'ran'))).toBe(false)
})
