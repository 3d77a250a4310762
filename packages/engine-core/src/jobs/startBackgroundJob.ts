import type { BackgroundJobRecord } from './backgroundJob.ts'
import type { BackgroundJobService } from './backgroundJobService.ts'
import type { AgentJob } from './createJobExecutors.ts'
import { requireSshHost } from './sshClient.ts'

/** Finds a machine by its address, or by the name under which the person has saved it. */
export type ResolveRemoteHost = (host: string, remoteCwd?: string) => { host: string; remoteCwd?: string }

type Job = AgentJob & { sessionId: string }

/** Starts a job on the machine that it names, or watches it there. */
export function startBackgroundJob(
  jobs: BackgroundJobService,
  resolveRemoteHost: ResolveRemoteHost,
  { kind, host, remoteCwd, tmuxSession, exitCodePath, logPath, command, args, sandboxMode, ...job }: Job,
): BackgroundJobRecord {
  if (kind !== 'local' && host === undefined) throw new Error(`${kind} requires host`)
  const remote = resolveRemoteHost(host ?? '', remoteCwd)
  if (kind !== 'local') requireSshHost(remote.host)
  if (kind === 'ssh-watch') {
    if (exitCodePath === undefined) throw new Error('ssh-watch requires exitCodePath')
    return jobs.watchRemote({ ...job, host: remote.host, exitCodePath, logPath, tmuxSession })
  }
  if (command === undefined) throw new Error('background_job requires command')
  if (kind === 'local') return jobs.start({ ...job, process: { command, args }, sandboxMode })
  if (sandboxMode === 'required') throw new Error('There is no sandbox on other machines.')
  return jobs.startRemote({ ...job, ...remote, process: { command, args }, tmuxSession })
}
