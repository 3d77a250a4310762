/*
 * Runs background jobs over ssh against a test machine whose connection can be cut and restored,
 * and checks how they end, what survives of their logs and what is left running. Most tests get a
 * fresh machine and job service from openWorld and are skipped where the needed programs are
 * missing. A restart is played by closing one service and opening another on the same data folder.
 * The last two tests cover how the ssh call itself is built and need no machine.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { processExists } from '@loomdesk/engine-shared/storage'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { hasRemotePrograms, openRemoteMachine, REMOTE } from '../../../../test/support/remoteMachine.ts'
import { configureManagedProcessNetworkPolicy } from '../sandbox/index.ts'
import { BackgroundJobService } from './backgroundJobService.ts'
import { buildSshArgv, runOverSsh } from './sshClient.ts'

async function openWorld() {
  const dataDir = useFolder()
  const machine = await openRemoteMachine()
  // The space in the name makes each job started here depend on correct quoting of its working
  // folder.
  mkdirSync(join(machine.home, 'my shop'))
  const open = () => {
    // Each service shares one data folder, so a later one finds the jobs of an earlier one. Tests
    // that close a service themselves close it twice, because the hook does so again.
    const jobs = new BackgroundJobService({ dataDir, getFolder: () => dataDir })
    onTestFinished(() => jobs.close())
    return jobs
  }
  const jobs = open()
  const run = (command: string, fields = {}, service = jobs) =>
    service.startRemote({
      sessionId: 'chat',
      name: 'Build',
      host: REMOTE,
      remoteCwd: '~/my shop',
      process: { command },
      ...fields,
    })
  return { ...machine, jobs, open, run, file: (name: string) => join(machine.home, 'my shop', name) }
}

test.skipIf(!hasRemotePrograms)('a job on another machine tells its output and how it has ended', async () => {
  const { jobs, run, home } = await openWorld()
  const first = run(`pwd; echo "it's $HOME"; exit 7`)
  // With arguments given, no shell reads them, so $e has to arrive as it stands. The first job has
  // none and runs through sh -c, which expands $HOME. printf repeats its format for each argument,
  // hence three bars.
  const second = run('printf', { process: { command: 'printf', args: ['%s|', 'a b', "c'd", '$e'] } })
  expect(await jobs.waitForSession(first.jobId, 'chat', 120_000)).toMatchObject({
    status: 'failed',
    exitCode: 7,
    stdoutTail: `${home}/my shop\nit's ${home}\n`,
  })
  expect(await jobs.waitForSession(second.jobId, 'chat', 120_000)).toMatchObject({
    status: 'passed',
    stdoutTail: "a b|c'd|$e|",
  })
  // Ignores TERM, so the time limit holds only if KILL follows. 1,000 ms reach the other machine
  // as a limit of 1 second.
  const limited = run("trap '' TERM; while :; do sleep 0.1; done", { timeoutMs: 1_000 })
  expect(await jobs.waitForSession(limited.jobId, 'chat', 120_000)).toMatchObject({ status: 'timeout' })
  // An ended job must leave no folder on its machine, including one that was killed.
  await expect.poll(() => readdirSync(join(home, '.loomdesk', 'jobs'))).toEqual([])
})

const readTicks = (jobs: BackgroundJobService, jobId: string) =>
  jobs.readLogForSession(jobId, 'chat').text.trimEnd().split('\n')

test.skipIf(!hasRemotePrograms)(
  'a job goes on without a connection, and its log has no gap afterwards, also after a restart',
  async () => {
    const { jobs, open, run, disconnect, reconnect, file } = await openWorld()
    const { jobId } = run('i=0; until [ -e go ]; do i=$((i + 1)); echo "tick $i"; sleep 0.1; done')
    await expect.poll(() => jobs.readLogForSession(jobId, 'chat').text).toContain('tick 1\n')
    disconnect()
    await expect.poll(() => jobs.getForSession(jobId, 'chat').remoteDiagnostic).toContain('Connection refused')
    // Losing the connection says nothing about the job, so it must not count as ended.
    expect(jobs.getForSession(jobId, 'chat').status).toBe('running')
    const known = readTicks(jobs, jobId)
    jobs.close()

    await reconnect()
    const next = open()
    await next.reconcile()
    // Written only after the restart, so the job is certain to have been running throughout the
    // gap.
    writeFileSync(file('go'), '')
    expect(await next.waitForSession(jobId, 'chat', 120_000)).toMatchObject({ status: 'passed' })
    const ticks = readTicks(next, jobId)
    // Each line has to match its own position, so a lost or repeated tick shifts the rest and
    // fails. The next check makes sure that output was added after the cut.
    expect(ticks).toEqual(ticks.map((_, index) => `tick ${index + 1}`))
    expect(ticks.length).toBeGreaterThan(known.length)
  },
)

test.skipIf(!hasRemotePrograms)(
  'nothing of a job runs on once it is cancelled, whatever it ignores, and others with a like name do',
  async () => {
    const { jobs, run, listTmuxSessions, file } = await openWorld()
    const stubborn = "trap '' HUP TERM; echo $$ > pid; while :; do sleep 0.1; done"
    const { jobId } = run(`(${stubborn}) & ${stubborn.replace('pid', 'other')}`, { tmuxSession: 'build' })
    // tmux also matches a session by the beginning of its name, so a careless target of build
    // could hit build-prod.
    run('sleep 1000', { tmuxSession: 'build-prod' })
    // Cancelling earlier could hit the job before its loops have set their traps, and the test
    // would prove nothing.
    await expect.poll(() => existsSync(file('pid')) && existsSync(file('other'))).toBe(true)
    await expect.poll(listTmuxSessions).toContain('build-prod')
    expect(await jobs.cancelForSession(jobId, 'chat')).toMatchObject({ status: 'cancelled' })
    for (const name of ['pid', 'other']) expect(processExists(Number(readFileSync(file(name), 'utf8')))).toBe(false)
    expect(listTmuxSessions()).toContain('build-prod')
    expect(listTmuxSessions()).not.toContain('build')
  },
)

test.skipIf(!hasRemotePrograms)(
  'a job cancelled out of reach ends as soon as its machine is back, and a deletion waits for no machine',
  async () => {
    const { jobs, open, run, disconnect, reconnect, file } = await openWorld()
    const { jobId } = run('touch begun; sleep 1000')
    await expect.poll(() => existsSync(file('begun'))).toBe(true)
    disconnect()
    // The wording matters beyond display: RemoteJobs compares the stored text after a restart to
    // know that a cancellation is still owed.
    expect(await jobs.cancelForSession(jobId, 'chat')).toMatchObject({
      status: 'running',
      remoteDiagnostic: 'remote cancellation could not be verified; reconciliation continues',
    })
    jobs.close()
    await reconnect()
    const next = open()
    await next.reconcile()
    expect(await next.waitForSession(jobId, 'chat', 120_000)).toMatchObject({ status: 'cancelled' })
    run('sleep 1000', {}, next)
    // The machine stays away from here on, so the session has to disappear without an answer from
    // it.
    disconnect()
    await next.cancelAll('chat')
    next.removeSession('chat')
    expect(next.list('chat')).toEqual([])
  },
)

test.skipIf(!hasRemotePrograms)(
  'a job that is cancelled before its machine has begun with it does not run on',
  async () => {
    const { jobs, run, listTmuxSessions } = await openWorld()
    const { jobId } = run('sleep 1000', { tmuxSession: 'build' })
    // Nothing is awaited between start and cancellation. The cancellation has to wait for the
    // launch, or it would find nothing to end and the session would start afterwards.
    expect(await jobs.cancelForSession(jobId, 'chat')).toMatchObject({ status: 'cancelled' })
    expect(listTmuxSessions()).not.toContain('build')
  },
)

test.skipIf(!hasRemotePrograms)('only the newest part of a flood is kept, on both machines', async () => {
  const { jobs, run, home, file } = await openWorld()
  // The pause after the flood gives the remote watcher, which looks about once a second, time to
  // cut the log before the job goes on.
  const { jobId } = run('yes flood | head -c 300000000; sleep 2; until [ -e go ]; do sleep 0.1; done; echo end')
  const log = join(home, '.loomdesk', 'jobs', jobId, 'log')
  // Infinity until something has been dropped, since a log that is still small at the start would
  // pass otherwise. The remote side cuts above 16,777,216 bytes, which is below the 20e6 awaited.
  const measure = () => (existsSync(`${log}.dropped`) ? statSync(log).size : Infinity)
  await expect.poll(measure).toBeLessThan(20e6)
  writeFileSync(file('go'), '')
  const { stdoutTail } = await jobs.waitForSession(jobId, 'chat', 120_000)
  expect(stdoutTail).toMatch(/^(?:flood\n)+(?:f?l?o?o?d?)end\n$/)
})

test.skipIf(!hasRemotePrograms)(
  'a program that runs elsewhere already is watched, and ends only by itself',
  async () => {
    const { jobs, file } = await openWorld()
    writeFileSync(file('log'), 'first\n')
    // No tmux session is given, so the end can be learned only from the exit code file.
    const { jobId } = jobs.watchRemote({
      sessionId: 'chat',
      name: 'Backup',
      host: REMOTE,
      exitCodePath: '~/my shop/code',
      logPath: '~/my shop/log',
    })
    await expect.poll(() => jobs.readLogForSession(jobId, 'chat').text).toBe('first\n')
    writeFileSync(file('code'), '3\n')
    expect(await jobs.waitForSession(jobId, 'chat', 120_000)).toMatchObject({ status: 'failed', exitCode: 3 })
    // That file belongs to the watched program and must survive the job's end.
    expect(existsSync(file('code'))).toBe(true)
  },
)

// A leading dash would make ssh take the host for an option.
test.each(['a;b', 'a b', 'a=b', '-oProxyCommand', ''])('%j is no machine', (host) => {
  expect(() => buildSshArgv(host, 'true')).toThrow('invalid SSH host alias')
})

test.skipIf(process.platform === 'win32')('an organisation decides how other machines are reached, too', async () => {
  const wrapper = join(useFolder(), 'wrapper')
  // Prints its second argument instead of running it. The first is the -- from the configuration,
  // so the second shows which program was to be started.
  writeFileSync(wrapper, '#!/bin/sh\necho "$HTTPS_PROXY $2"\n', { mode: 0o700 })
  const processWrapper = { command: wrapper, args: ['--'], required: true }
  configureManagedProcessNetworkPolicy({ proxyUrl: 'http://proxy.test:1', processWrapper })
  // The policy holds for the whole process and would otherwise reach later tests.
  onTestFinished(() => configureManagedProcessNetworkPolicy())
  const { stdout } = await runOverSsh(REMOTE, 'true')
  expect(stdout.toString()).toBe('http://proxy.test:1 ssh\n')
})
