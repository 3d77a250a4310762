import { spawn } from 'node:child_process'
import type { Writable } from 'node:stream'
import { executableCandidates, isExecutableFile, type PreparedLaunch } from '../sandbox/index.ts'

/**
 * Reads which process groups run, and ends them when its input closes. That happens however the application stops, also
 * when it crashes or is killed.
 */
const GUARD_SCRIPT = `
trap '' HUP INT TERM
running=' '
while read -r change group; do
  # Both the command and the application tell of a start.
  case $running in *" $group "*) running="\${running%% $group *} \${running#* $group }" ;; esac
  [ "$change" = end ] || running="$running$group "
done
end() {
  # The whole session where the system can, since some programs make groups of their own.
  for group in $running; do pkill -$1 -s $group || kill -$1 -$group; done
}
end TERM
[ "$running" = ' ' ] || sleep 2
end KILL`

/** Tells the guard of the process and then becomes the command. */
const REPORT_SCRIPT = 'echo "start $$" >&3; exec 3>&-; exec -- "$0" "$@"'

/** Other shells drop variables with unusual names, such as the functions that bash itself hands on. */
const bash = ['/bin/bash', '/usr/bin/bash', '/usr/local/bin/bash'].find(isExecutableFile)

let guard: Writable | undefined

/**
 * Wraps a command so that the guard knows of it before it begins: an application that is killed right after the start has no
 * time to tell. A command that cannot be started stays as it is, and so does its error.
 */
export function reportToGuard(launch: PreparedLaunch): PreparedLaunch {
  const { executable, args, spawnOptions } = launch
  const { env = process.env, stdio } = spawnOptions
  prepareCommandGuard()
  const canStart = executableCandidates(executable, process.platform, env).some(isExecutableFile)
  if (!guard || !bash || !canStart || !Array.isArray(stdio)) return launch
  return {
    ...launch,
    executable: bash,
    // With `-p` it runs no file of the person's.
    args: ['-p', '-c', REPORT_SCRIPT, executable, ...args],
    spawnOptions: { ...spawnOptions, stdio: [...stdio, guard] },
  }
}

/** Makes sure that a group of processes does not outlive the application. Call the result when the group has ended. */
export function guardProcessGroup(pid: number): () => void {
  guard?.write(`start ${pid}\n`)
  return () => guard?.write(`end ${pid}\n`)
}

function prepareCommandGuard(): void {
  // On Windows, the system ends the children together with the process.
  if (process.platform !== 'win32' && guard?.destroyed !== false) guard = startGuard()
}

function startGuard(): Writable {
  const child = spawn('/bin/sh', ['-c', GUARD_SCRIPT], {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  child.on('error', () => {})
  child.stdin.on('error', () => {})
  // Neither the guard nor its pipe keeps the application alive.
  child.unref()
  if ('unref' in child.stdin && typeof child.stdin.unref === 'function') child.stdin.unref()
  return child.stdin
}
