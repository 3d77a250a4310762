// Watches over one job, which goes on when the application is closed, updated or killed.

import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { formatError, LONGEST_DELAY_MS } from '@loomdesk/engine-shared'
import { getProcessStartIdentity, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { runProcess } from '../shell/runProcess.ts'
import { CANCELLED, type Heartbeat, jobFiles, type JobResult, type JobSpec } from './jobDirectory.ts'
import { JobLogWriter } from './jobLog.ts'

/** Ten jobs at rest should not be felt, and on some machines it is the waking up that takes time. */
const HEARTBEAT_MS = 20_000

const LEFT_PROCESSES_NOTICE =
  '\n[The command left processes running in the background. They were stopped: a job lasts as long as its command.]\n'

async function runLocalJobWorker(jobDir: string): Promise<JobResult> {
  const files = jobFiles(jobDir)
  const { timeoutMs, ...program } = JSON.parse(readFileSync(files.spec, 'utf8')) as JobSpec
  const heartbeat: Heartbeat = { at: 0, worker: describeProcess(process.pid) }
  const beat = () => {
    heartbeat.at = Date.now()
    const next = `${files.heartbeat}.next`
    writeFileSync(next, JSON.stringify(heartbeat))
    renameSync(next, files.heartbeat)
  }
  beat()
  const stop = new AbortController()
  const expire = () => stop.abort({ status: 'timeout', error: `stopped after ${timeoutMs}ms` })
  const timers = [
    setInterval(() => attempt(beat), HEARTBEAT_MS),
    timeoutMs === undefined ? undefined : setTimeout(expire, Math.min(timeoutMs, LONGEST_DELAY_MS)),
  ]
  process.once('SIGTERM', () => {
    const isCancelled = existsSync(files.cancel)
    stop.abort(isCancelled ? CANCELLED : { status: 'failed', error: 'terminated by SIGTERM' })
  })
  const log = new JobLogWriter(files.log)
  try {
    const request = { ...program, env: process.env, isolation: { mode: 'off' } } as const
    const end = await runProcess(request, { stdout: log, stderr: log }, stop.signal, (pid) => {
      heartbeat.job = describeProcess(pid)
      attempt(beat)
    })
    if (end.leftProcesses) log.append(LEFT_PROCESSES_NOTICE)
    if (end.wasStopped) return stop.signal.reason as JobResult
    if (end.exitCode === 0) return { status: 'passed', exitCode: 0 }
    return end.exitCode === null
      ? { status: 'failed', error: `terminated by ${end.exitSignal}` }
      : { status: 'failed', exitCode: end.exitCode }
  } catch (error) {
    if (stop.signal.aborted) return stop.signal.reason as JobResult
    return { status: 'failed', error: formatError(error) }
  } finally {
    for (const timer of timers) clearTimeout(timer)
  }
}

function describeProcess(pid: number) {
  return { pid, processIdentity: getProcessStartIdentity(pid) }
}

/** A full disk is no reason to end the job. The next sign of life follows soon. */
function attempt(write: () => void): void {
  try {
    write()
  } catch {
    // See above.
  }
}

const [jobDir] = process.argv.slice(2)
if (!jobDir) throw new Error('background-job-worker requires a job directory')
const result = await runLocalJobWorker(jobDir)
// All that is known of the end if the disk takes no file.
process.exitCode = result.status === 'passed' ? 0 : 1
writeJsonAtomic(jobFiles(jobDir).result, result)
