/*
 * Runs real shell commands through the job service, in a fresh folder for each test, and checks
 * what comes of them in the store, the log, the emitted records and the process list. Opening a
 * second service on the same data stands for a restart of the application. Several tests reach
 * past the service, to the database file, the job's folder or its processes, to bring about a
 * lock, a killed worker or a result written by other hands. Since jobs run in processes of their
 * own, the tests wait for a state by polling or through `waitForSession`.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describeToolCall, type TelemetryEvent } from '@loomdesk/engine-shared'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { processExists } from '@loomdesk/engine-shared/storage'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import type { BackgroundJobRecord } from './backgroundJob.ts'
import { BackgroundJobService } from './backgroundJobService.ts'
import { type Heartbeat, jobFiles } from './jobDirectory.ts'
import { declareBuiltinTool } from '../tools/index.ts'

/**
 * Each call of `open` makes another service on the same data, while `emitted` and `captured`
 * gather what all of them report. Without `now` the service gets undefined and no clock of the
 * test's own.
 */
function openWorld(now?: () => number) {
  const root = useFolder()
  const dataDir = join(root, 'data')
  const emitted: BackgroundJobRecord[] = []
  const captured: TelemetryEvent[] = []
  const open = () => {
    const jobs = new BackgroundJobService({
      dataDir,
      now,
      getFolder: () => root,
      listSecrets: () => ['sk-pretend'],
      emit: (record) => void emitted.push(record),
      telemetry: { capture: (event) => void captured.push(event) },
    })
    // A job outlives its service, so an endless command would run on after the test if it were not
    // cancelled. Only the session `chat` is covered: a job of another session has to end by
    // itself.
    onTestFinished(async () => {
      await jobs.cancelAll('chat')
      jobs.close()
    })
    return jobs
  }
  return { root, dataDir, captured, emitted, open }
}

/**
 * `fields` comes last and so can replace the defaults, such as the session.
 */
const run = (jobs: BackgroundJobService, command: string, fields = {}) =>
  jobs.start({ sessionId: 'chat', name: 'Build', process: { command }, ...fields })

// Both streams go into one log, hence `err` between the two pieces of standard output, and a last
// line without a line break is kept. The second command prints the pretended secret from
// `openWorld`, which must not show up in the tail.
test.each([
  ['echo out; echo err >&2; printf end', { status: 'passed', exitCode: 0, stdoutTail: 'out\nerr\nend' }],
  ['echo sk-pretend; exit 7', { status: 'failed', exitCode: 7, stdoutTail: '[REDACTED]\n' }],
])('a job that runs %j ends, and tells how', async (command, end) => {
  const { open, emitted } = openWorld()
  const jobs = open()
  const { jobId } = run(jobs, command)
  // There is no await since the start, so the running state has to be emitted before `start`
  // returns.
  expect(emitted.at(-1)).toMatchObject({ jobId, status: 'running' })
  expect(await jobs.waitForSession(jobId, 'chat', 60_000)).toMatchObject(end)
  expect(emitted.at(-1)).toMatchObject({ jobId, ...end })
  expect(jobs.store.claimCompletion()).toMatchObject({ jobId, status: end.status })
})

test('a job outlives the application, without a gap in its log, and all of it ends when a person says so', async () => {
  const { open, emitted, root } = openWorld()
  const jobs = open()
  // A child that ignores SIGTERM and notes its own pid. The backslashes keep the outer shell from
  // expanding `$$` inside the double quotes; otherwise the file would hold the pid of the outer
  // shell.
  const stubborn = `sh -c "trap '' TERM; echo \\$\\$ > stubborn; while :; do sleep 0.1; done"`
  const { jobId } = run(jobs, `${stubborn} & i=0; while :; do i=$((i + 1)); echo "tick $i"; sleep 0.05; done`)
  const readTicks = (service: BackgroundJobService) => service.readLogForSession(jobId, 'chat').text
  await expect.poll(() => readTicks(jobs)).toContain('tick 3\n')
  jobs.close()

  const next = open()
  await next.reconcile()
  await expect.poll(() => readTicks(next)).toContain('tick 20\n')
  const lines = readTicks(next).trimEnd().split('\n')
  // Line n has to read `tick n`, so one lost or repeated line around the restart would shift all
  // that follow.
  expect(lines).toEqual(lines.map((_, index) => `tick ${index + 1}`))

  const pid = Number(readFileSync(join(root, 'stubborn'), 'utf8'))
  expect(processExists(pid)).toBe(true)
  expect(await next.cancelForSession(jobId, 'chat')).toMatchObject({ status: 'cancelled', error: 'cancelled by user' })
  expect(processExists(pid)).toBe(false)
  // Both services write to the same list, so this also shows that the end is not told twice.
  expect(emitted.filter(({ status }) => status === 'cancelled')).toHaveLength(1)
})

test('a job that ends while another program keeps the database locked is told all the same', async () => {
  const { open, root, dataDir } = openWorld()
  const jobs = open()
  // Holds both jobs back until the test writes the file `go`, so that neither can end before the
  // lock and the failing call are in place.
  const command = 'until [ -e go ]; do sleep 0.02; done'
  const [first, second] = [run(jobs, command), run(jobs, command)]
  jobs.close()
  const other = loadSqliteDb(join(dataDir, 'background-jobs', 'background-jobs.db'))
  other.exec('BEGIN EXCLUSIVE')
  const next = open()
  const startedAt = performance.now()
  // Not awaited yet, as the lock is still held. The time measured is that of the synchronous part,
  // which would block the whole thread if it waited for the database.
  const reconciled = next.reconcile()
  // The window would stand still meanwhile.
  expect(performance.now() - startedAt).toBeLessThan(2_000)
  other.exec('COMMIT')
  await reconciled

  // Only the first call throws; later ones reach the real method.
  const finalize = vi.spyOn(next.store, 'finalizeIfVersion').mockImplementationOnce(() => {
    throw new Error('database is locked')
  })
  writeFileSync(join(root, 'go'), '')
  for (const { jobId } of [first, second]) {
    expect(await next.waitForSession(jobId, 'chat', 60_000)).toMatchObject({ status: 'passed' })
  }
  // Two jobs need two successful calls, and the one that threw had to be repeated: 2 + 1 = 3.
  expect(finalize).toHaveBeenCalledTimes(3)
})

test.each(['while the application runs', 'while it is closed'])(
  'nothing of a job runs on when its worker is killed %s',
  async (when) => {
    const { open, dataDir } = openWorld()
    const jobs = open()
    const { jobId, pid: worker = 0 } = run(jobs, 'sleep 1000')
    const { heartbeat } = jobFiles(join(dataDir, 'background-jobs/jobs', jobId))
    // Only then does the worker's guard know of the job.
    const readJob = () => (JSON.parse(readFileSync(heartbeat, 'utf8')) as Heartbeat).job
    // The worker writes its first heartbeat before the command has a pid, so the file alone is not
    // enough: `job` has to be in it.
    await expect.poll(readJob).toBeDefined()
    const job = readJob()?.pid ?? 0
    const isClosed = when === 'while it is closed'
    if (isClosed) jobs.close()
    // SIGKILL cannot be caught, so the worker has no chance to stop its command itself.
    process.kill(worker, 'SIGKILL')
    await expect.poll(() => processExists(job)).toBe(false)
    const next = isClosed ? open() : jobs
    await next.reconcile()
    // A service that was running sees by which signal its worker ended. One opened afterwards
    // finds only that the worker is gone, and so cannot say how the job ended.
    expect(await next.waitForSession(jobId, 'chat', 60_000)).toMatchObject(
      isClosed
        ? { status: 'unknown', error: 'background worker is no longer running' }
        : { status: 'failed', error: 'terminated by SIGKILL' },
    )
  },
)

test('a job that is stopped before it has begun never begins', async () => {
  const { open, root } = openWorld()
  const jobs = open()
  // Cancelled with nothing awaited in between, to get ahead of the command. The file `begun` would
  // give away that it ran after all.
  const { jobId } = run(jobs, 'touch begun; sleep 1000')
  expect(await jobs.cancelForSession(jobId, 'chat')).toMatchObject({ status: 'cancelled' })
  expect(existsSync(join(root, 'begun'))).toBe(false)
})

test('a job keeps its time limit, and one key starts one job', async () => {
  const { open } = openWorld()
  const jobs = open()
  const limited = { idempotencyKey: 'build', timeoutMs: 300 }
  const { jobId } = run(jobs, 'sleep 1000', limited)
  // The second start comes while the first job is still active, and returns that job instead of
  // making another.
  expect(run(jobs, 'sleep 1000', limited).jobId).toBe(jobId)
  expect(await jobs.waitForSession(jobId, 'chat', 60_000)).toMatchObject({ status: 'timeout' })
})

test('a job works in the folder of its session or below, unless the application itself names another one', async () => {
  const { open, root, captured } = openWorld()
  const jobs = open()
  const project = join(root, 'project')
  const outside = join(root, 'outside')
  for (const folder of [project, join(project, 'app'), outside]) mkdirSync(folder)
  // By its name the link lies inside the project, but it leads outside, so comparing paths as text
  // would let it through.
  symlinkSync(outside, join(project, 'link'))
  writeFileSync(join(root, 'file'), '')
  const runIn = (cwd: string, internalAuthorizedCwdRoot = project) =>
    run(jobs, 'pwd', { cwd, internalAuthorizedCwdRoot })
  // `root` is refused here although it is the session's own folder, because the root passed along
  // is the narrower `project`.
  for (const cwd of [outside, root, join(project, 'link')]) {
    expect(() => runIn(cwd)).toThrow('background job cwd must remain inside the session workspace')
  }
  expect(() => run(jobs, 'pwd', { cwd: join(root, '..') })).toThrow('must remain inside')
  expect(() => run(jobs, 'pwd', { cwd: join(root, 'file') })).toThrow('cwd must be a directory')
  for (const cwd of [project, join(project, 'app')]) {
    const { jobId } = runIn(cwd)
    expect(await jobs.waitForSession(jobId, 'chat', 60_000)).toMatchObject({ stdoutTail: `${cwd}\n` })
  }
  const correlation = { sessionId: 'chat', jobId: expect.any(String) }
  const event = { event: 'background_job.updated', properties: { kind: 'local', status: 'running' }, correlation }
  // One event for each of the two jobs that began. The five refused starts leave none.
  expect(captured).toEqual([event, event])
})

test('a job has the end that the worker of another version has written, and one that its owner states', async () => {
  const { open, dataDir, emitted } = openWorld()
  const jobs = open()
  const job = {
    jobId: 'old',
    sessionId: 'chat',
    name: 'Build',
    kind: 'local',
    status: 'running',
    version: 3,
    createdAt: 1,
    completionMode: 'pending',
  } as const
  jobs.store.insertIfAbsent(job)
  // The id is known by now, so this takes the path that overwrites, and adds a pid far above those
  // that systems hand out, so that no live worker is found.
  jobs.store.upsert({ ...job, pid: 2 ** 30 })
  const folder = join(dataDir, 'background-jobs', 'jobs', job.jobId)
  mkdirSync(folder, { recursive: true })
  // The nulls are deliberate: they have to be read as fields left out, which the undefined
  // `exitCode` below confirms.
  writeFileSync(jobFiles(folder).result, '{"status":"passed","exitCode":null,"error":null}')
  await jobs.reconcile()
  // Stored with version 3 and ended by one change, hence 4.
  expect(await jobs.waitForSession(job.jobId, 'chat', 60_000)).toMatchObject({ status: 'passed', version: 4 })
  expect(emitted.at(-1)).toMatchObject({ status: 'passed', exitCode: undefined })

  const stated = { ...job, jobId: 'stated', status: 'failed', name: 'Check' } as const
  jobs.store.insertIfAbsent({ ...stated, status: 'queued' })
  expect(jobs.store.finalize(stated, '{}')).toMatchObject({ jobId: 'stated', status: 'failed' })
  // `finalize` keeps the version it is given, so the record comes back as stated, with version 3
  // and not 4.
  expect(jobs.store.get('stated')).toEqual(stated)
  expect(jobs.store.listCompletions('chat').map(({ jobId }) => jobId)).toEqual(['old', 'stated'])
})

test('a deleted session takes its jobs along, and leaves those of others and what is no job', async () => {
  const { open, dataDir } = openWorld()
  const jobs = open()
  const [ended, running] = [run(jobs, 'true'), run(jobs, 'sleep 1000')]
  const other = run(jobs, 'true', { sessionId: 'other' })
  // Copied from `ended`, so it belongs to the deleted session and differs in its kind. It also
  // shares the creation time, which puts it ahead of `other` in `listAll`.
  const workflow = { ...ended, jobId: 'workflow', kind: 'workflow', status: 'running', version: 0 } as const
  jobs.store.insertIfAbsent(workflow)
  await jobs.waitForSession(ended.jobId, 'chat', 60_000)
  await jobs.waitForSession(other.jobId, 'other', 60_000)
  await jobs.cancelAll('chat')
  expect(jobs.getForSession(running.jobId, 'chat').status).toBe('cancelled')
  jobs.removeSession('chat')
  expect(jobs.store.listAll().map(({ jobId }) => jobId)).toEqual([workflow.jobId, other.jobId])
  expect(readdirSync(join(dataDir, 'background-jobs', 'jobs'))).toEqual([other.jobId])
})

test('the output of a job is kept for a week', async () => {
  let now = Date.now()
  const { open } = openWorld(() => now)
  const jobs = open()
  const { jobId } = run(jobs, 'echo done')
  await jobs.waitForSession(jobId, 'chat', 60_000)
  // Six days are within the week. The two added below make eight, and the log is gone, while the
  // tail remains because it is stored with the job.
  now += 6 * 24 * 60 * 60_000
  jobs.cleanup()
  expect(jobs.readLogForSession(jobId, 'chat').text).toBe('done\n')
  now += 2 * 24 * 60 * 60_000
  jobs.cleanup()
  expect(() => jobs.readLogForSession(jobId, 'chat')).toThrow(`background output is unavailable: ${jobId}`)
  expect(jobs.getForSession(jobId, 'chat').stdoutTail).toBe('done\n')
})

test('the command of a job is judged, also when its agent writes nulls for what it leaves out', () => {
  const declaration = declareBuiltinTool('background_job', '/')!
  // Nothing is started here. A null for `args` or `host` must leave no trace in the command to be
  // judged.
  const { commands } = describeToolCall(declaration, { name: 'Build', command: 'make all', args: null, host: null })
  expect(commands).toEqual([{ command: 'make all' }])
})
