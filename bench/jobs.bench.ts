/*
 * Times 100 MB of shell output written through a JobLogWriter against the same output redirected
 * by a shell, then measures the processor time that ten background jobs and ten monitors use while
 * nothing happens. Both measurements share one folder on disk, which is removed even when one of
 * them fails. For the second, the jobs start before the monitors, since each monitor takes a job's
 * id as its source, and the monitors are disposed before the jobs are cancelled and their service
 * is closed.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { BackgroundJobService } from '@loomdesk/engine-core/jobs'
import { JobLogWriter, runProcess } from '@loomdesk/engine-core/processes'
import { MonitorService } from '../src/main/monitors/monitorService.ts'
import { MonitorSources } from '../src/main/monitors/monitorSources.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'
import { silentLog } from './silentLog.ts'

const FLOOD = 'yes "A line of a build that says a lot about little." | head -c 100000000'
const JOBS = 10
const REST_MS = 20_000

export const title = 'Background jobs'

/** Compares the log of a job with a shell's, and adds up what jobs take that do nothing. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    // Each round writes to a file of its own and none is removed in between, so the seven
    // redirected files alone fill 700 MB until the folder goes.
    const { logged, redirected } = await timeByTurns(7, {
      redirected: (round) => spawnSync('/bin/sh', ['-c', `${FLOOD} > ${join(folder, `redirected-${round}`)}`]),
      logged: (round) => logFlood(join(folder, `${round}.log`)),
    })
    return [
      {
        name: '100 MB of output until they are logged',
        value: logged,
        unit: 'ms',
        baseline: { name: "a shell's redirection", value: redirected },
        goal: { underTimes: 1.5 },
        detail: 'Through a pipe: a script that writes to /dev/stderr would empty the file behind a redirection.',
      },
      {
        name: `${JOBS} jobs and as many monitors at rest, in one second`,
        value: await measureRest(folder),
        unit: 'ms',
        goal: { under: 10 },
        detail: 'Of a processor core, with the application that looks after them.',
      },
    ]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

async function logFlood(path: string): Promise<void> {
  const log = new JobLogWriter(path)
  // One writer takes both streams, and nobody keeps the controller of the signal, so the program
  // runs to its end.
  const program = { executable: '/bin/sh', args: ['-c', FLOOD], isolation: { mode: 'off' } } as const
  await runProcess(program, { stdout: log, stderr: log }, new AbortController().signal)
}

async function measureRest(dataDir: string): Promise<number> {
  const cwd = join(dataDir, 'project')
  const jobs = new BackgroundJobService({ dataDir, getFolder: () => cwd })
  mkdirSync(cwd)
  const monitors = openMonitors(jobs, { dataDir, cwd })
  // The sleep outlasts the 50 seconds of settling and measuring, and "starting" does not match the
  // pattern "ready", so neither a job's end nor a match disturbs the rest.
  const command = 'echo starting; sleep 1000'
  const started = Array.from({ length: JOBS }, () =>
    jobs.start({ sessionId: 'chat', name: 'Rest', process: { command } }),
  )
  // A job without a pid drops out here, and its time would be missing from the sum.
  const workers = started.flatMap(({ pid }) => pid ?? [])
  try {
    for (const { jobId } of started) {
      await monitors.start('chat', { source: { kind: 'command', id: jobId }, pattern: 'ready' })
    }
    // A program that has just started is not at rest yet.
    await sleep(30_000)
    const before = readProcessorTime(workers)
    await sleep(REST_MS)
    // The counters only grow, so just their difference counts: 200 ms more over the 20,000 ms make
    // 10 ms in a second, which already misses the goal.
    return ((readProcessorTime(workers) - before) / REST_MS) * 1000
  } finally {
    monitors.dispose()
    await jobs.cancelAll('chat')
    jobs.close()
  }
}

function openMonitors(jobs: BackgroundJobService, { cwd, dataDir }: { dataDir: string; cwd: string }): MonitorService {
  const sources = new MonitorSources({
    getFolder: () => cwd,
    getScope: () => ({ readRoots: [], writeRoots: [], rules: [] }),
    readJobLog(jobId, sessionId, offset) {
      const { logPath: path = '' } = jobs.getForSession(jobId, sessionId)
      // The spread comes first, so that these two values win over any of the same name in what was
      // read.
      return { ...jobs.readLogForSession(jobId, sessionId, offset), isOver: false, path }
    },
  })
  return new MonitorService({
    dataDir,
    log: silentLog,
    now: Date.now,
    sources,
    canWake: () => ({ action: 'allow' }),
    wake() {},
    redact: (text) => text,
    emit() {},
  })
}

/** Of this process and the workers, in milliseconds. */
function readProcessorTime(workers: readonly number[]): number {
  const { user, system } = process.cpuUsage()
  // The first number in schedstat is the time spent on a processor in nanoseconds, and parseInt
  // stops at the space after it. cpuUsage() counts in microseconds, hence the other divisor for
  // the sum's first value.
  const times = workers.map((pid) => Number.parseInt(readFileSync(`/proc/${pid}/schedstat`, 'utf8'), 10) / 1e6)
  return times.reduce((sum, time) => sum + time, (user + system) / 1000)
}
