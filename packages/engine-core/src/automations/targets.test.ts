/*
 * Runs the three target adapters against small objects that record what they are given or answer
 * with fixed values. The maintenance test goes through the real registry and the engine's own
 * registration, so it also covers which services are registered and how ids are handled. The tests
 * share nothing but the run record, which none of them changes.
 */
import { expect, test } from 'vitest'
import type { CronRunRecord } from './cronRecords.ts'
import { MaintenanceServiceRegistry, registerEngineMaintenanceServices } from './maintenanceServices.ts'
import {
  createBackgroundJobTargetAdapter,
  createMaintenanceTargetAdapter,
  createNotificationTargetAdapter,
} from './targetAdapters.ts'

/**
 * The cast allows a record with just these two fields; a test that needs another field of the run
 * must add it here.
 */
const run = { runId: 'crun_1', idempotencyKey: 'fire:attempt-1' } as CronRunRecord

test('an automation starts a program once for each attempt, and only within its session', async () => {
  const started: object[] = []
  const { execute } = createBackgroundJobTargetAdapter({
    start(job) {
      started.push(job)
      // The job is pushed first, so the first call sees a length of 1 and answers 'running', the
      // second sees 2 and answers 'passed'. The order of the two calls below therefore matters.
      return { jobId: 'job', status: started.length > 1 ? 'passed' : 'running' }
    },
  })
  const process = { command: 'make', args: ['all'] }
  // Here timeoutMs must reach the service, while internalAuthorizedCwdRoot must not.
  const config = { sessionId: 'chat', name: 'Build', process, timeoutMs: 5, internalAuthorizedCwdRoot: '/' }
  expect(await execute({ run, config })).toEqual({
    status: 'queued',
    resourceId: 'job',
    message: 'Background job job accepted.',
  })
  // A key in the config wins over that of the run.
  expect((await execute({ run, config: { ...config, idempotencyKey: 'mine' } })).status).toBe('completed')
  const job = { sessionId: 'chat', name: 'Build', process, timeoutMs: 5 }
  expect(started).toEqual([
    { ...job, idempotencyKey: 'fire:attempt-1' },
    { ...job, idempotencyKey: 'mine' },
  ])
  // toThrow looks for a part of the message, so the expected text may stop early.
  const refuse = (wrong: unknown, message: string) =>
    expect(execute({ run, config: wrong })).rejects.toThrow(`Background target ${message}`)
  await refuse(undefined, 'config is required.')
  await refuse({ ...config, name: ' ' }, 'requires sessionId and name.')
  await refuse({ ...config, process: { command: 'make', args: [1] } }, 'requires a structured process command')
})

test('an automation tells people something, whether they are there or not', async () => {
  const notices: object[] = []
  const { execute } = createNotificationTargetAdapter({ publish: async (notice) => void notices.push(notice) })
  await execute({ run, config: { title: ' Tea ', body: 'It is five.' }, appState: 'closed' })
  // The title is trimmed, the severity falls back to 'info', and the closed app makes the notice
  // headless.
  expect(notices).toEqual([{ title: 'Tea', body: 'It is five.', severity: 'info', owner: undefined, headless: true }])
  await expect(execute({ run, config: { title: 'Tea' } })).rejects.toThrow('requires title and body')
})

test('an automation keeps in order what there is', async () => {
  const registry = new MaintenanceServiceRegistry()
  const { registered, missing } = registerEngineMaintenanceServices(registry, {
    memoryProposals: { expire: async () => ['one', 'two'] },
    backgroundOutputs: { cleanup: () => ({ inspected: 3, evicted: ['a'], bytesBefore: 10, bytesAfter: 4 }) },
    toolArtifacts: { boundary: 'session', listSessions: () => ['a', 'b'], store: { purge: async () => 2 } },
  })
  // Nothing was passed in for these two, so they are reported as missing instead of registered.
  expect(missing.map(({ id }) => id)).toEqual(['memory.team.consolidate', 'memory.team.stale-references'])
  const { execute } = createMaintenanceTargetAdapter(registry)
  // Promise.all keeps the order of registered, so the results below depend on the order of
  // registration.
  const results = await Promise.all(registered.map((serviceId) => execute({ run, config: { serviceId } })))
  // Two expired proposals count as 2, two sessions with 2 purged artifacts each make 4, and 10
  // bytes before less 4 after leave 6 freed.
  expect(results.map(({ data }) => data)).toEqual([
    { expired: 2 },
    { removed: 4, boundary: 'session' },
    { inspected: 3, evicted: 1, bytesFreed: 6 },
  ])
  await expect(execute({ run, config: {} })).rejects.toThrow('requires serviceId')
  // The id is looked up as given, without trimming, hence the two spaces in the message.
  await expect(execute({ run, config: { serviceId: ' x' } })).rejects.toThrow('not registered:  x.')

  const service = { id: ' mine ', execute: async () => ({}) }
  registry.register(service)
  // Registering trims the id, but has does not trim what it is asked for.
  expect([registry.has('mine'), registry.has(' mine ')]).toEqual([true, false])
  expect(() => registry.register(service)).toThrow('already registered: mine.')
  expect(() => registry.register({ ...service, id: ' ' })).toThrow('id and execute method are required')
})
