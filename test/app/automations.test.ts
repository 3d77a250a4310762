/*
 * Starts two applications on one data folder and finds out which is on standby. Automations are
 * written straight into the shared database, already due, and their runs are read through the
 * standby, because it outlives the other. The active one is killed in the middle of a run, after
 * which the survivor must run new automations without repeating old ones.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { SqliteCronStore } from '@loomdesk/engine-core/automations'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { OFFLINE } from '../support/offline.ts'
import { describeProvider, MODEL } from '../support/sessionServices.ts'
import { ask } from './ask.ts'

test('of two processes with the same data, one runs each automation, and the other takes over when it is killed', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  server.play({ 'wait for ever': [{ wait: Infinity }], '*': ['All is well.'] })
  const computer = new Computer()
  const workspaceRoot = join(computer.folder, 'shop')
  mkdirSync(workspaceRoot)
  writeFileSync(join(computer.dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, ...describeProvider(server.url) }))
  // Has a folder of its own for everything but the data, which both share.
  const another = new Computer(undefined, computer.dataDir)
  for (const one of [computer, another]) one.useStandInBrowser()
  const applications = await Promise.all([computer.start(), another.start()])
  const readStandbys = () =>
    Promise.all(applications.map(async (application) => (await ask(application, 'scheduler:health')).standby))
  await expect.poll(readStandbys).toContain(true)
  // Puts the active one first and the standby second. The copy leaves the order of applications as
  // it is, so the answers of readStandbys still match it.
  const [first, second] = (await readStandbys())[0] ? applications.toReversed() : applications

  /** Due a moment ago. */
  const create = (prompt: string) => {
    // The store's clock is set back a minute while the pattern names the current one. At 10:30:20
    // the store believes it is 10:29:20, so "30 10 * * *" comes next at 10:30:00, which is 20
    // seconds ago.
    const due = new Date()
    const store = new SqliteCronStore({
      dbPath: join(computer.dataDir, 'automations.db'),
      now: () => due.getTime() - 60_000,
    })
    const cronPattern = `${due.getUTCMinutes()} ${due.getUTCHours()} * * *`
    const automation = { name: prompt, prompt, cronPattern, timezone: 'UTC', workspaceRoot, environmentId: 'local' }
    const { externalId } = store.createHubSchedule({ ...automation, ...MODEL })
    store.close()
    return externalId
  }
  const readRuns = async (scheduleId: string) => {
    const runs = await ask(second!, 'scheduler:executions', { scheduleId })
    return runs.map(({ status, error = '', attempt }) => ({ status, error, attempt }))
  }
  const short = create('Look around')
  await expect.poll(() => readRuns(short)).toEqual([{ status: 'success', error: '', attempt: 1 }])
  const long = create('Wait for ever')
  // The run has to have reached the model before the kill, or it would not be cut off halfway.
  await expect
    .poll(() => server.requests.filter(({ turns }) => turns[0]?.text.includes('Wait for ever')).length)
    .toBe(1)

  await first!.kill()
  // Needs the survivor to have taken over, so its success also means that the interrupted run can
  // be looked at.
  const next = create('Look again')
  await expect.poll(() => readRuns(next)).toEqual([{ status: 'success', error: '', attempt: 1 }])
  // A run that was cut off may already have had effects, so it ends as failed after its single
  // attempt and is not started again.
  expect(await readRuns(long)).toEqual([
    { status: 'failed', error: 'lease expired; non-idempotent target was not replayed', attempt: 1 },
  ])
  // The takeover must not repeat what had already succeeded.
  expect(await readRuns(short)).toHaveLength(1)
  const [run] = await ask(second!, 'scheduler:executions', { scheduleId: long })
  const { sessionId } = run!
  await expect
    .poll(() => ask(second!, 'session:get', { sessionId: sessionId! }))
    .toMatchObject({ state: 'interrupted' })
})
