import { spawn } from 'node:child_process'
import type { Writable } from 'node:stream'

/**
 * Reads which process groups run, and ends them when its input closes. That happens however the application stops, also
 * when it crashes or is killed.
 */
const GUARD_SCRIPT = `
trap '' HUP INT TERM
running=' '
while read -r change group; do
  case $change in
    start) running="$running$group " ;;
    end) running="\${running%% $group *} \${running#* $group }" ;;
  esac
done
end() {
  # The whole session where the system can, since some programs make groups of their own.
  for group in $running; do pkill -$1 -s $group || kill -$1 -$group; done
}
end TERM
[ "$running" = ' ' ] || sleep 2
end KILL`

let guard: Writable | undefined

/** Call it before a command starts: an application that is killed while the guard starts would leave the command behind. */
export function prepareCommandGuard(): void {
  // There, the system ends a program's children with it.
  if (process.platform !== 'win32') guard ??= startGuard()
}

/** Makes sure that a group of processes does not outlive the application. Call the result when the group has ended. */
export function guardProcessGroup(pid: number): () => void {
  prepareCommandGuard()
  guard?.write(`start ${pid}\n`)
  return () => guard?.write(`end ${pid}\n`)
}

function startGuard(): Writable {
  const child = spawn('/bin/sh', ['-c', GUARD_SCRIPT], {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  child.on('error', () => {})
  child.on('exit', () => (guard = undefined))
  child.stdin.on('error', () => {})
  // Neither keeps the application from ending.
  child.unref()
  if ('unref' in child.stdin && typeof child.stdin.unref === 'function') child.stdin.unref()
  return child.stdin
}
