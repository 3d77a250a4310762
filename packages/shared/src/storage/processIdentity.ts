import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { hasErrorCode } from './errorCode.ts'

/**
 * Names one run of one process. A process id alone does not: after a crash the operating system may
 * give it to an unrelated process, which would then seem to own what the crashed one left behind.
 */
export function getProcessStartIdentity(pid: number): string | undefined {
  if (!processExists(pid)) return undefined
  const start = attempt(() => probes[process.platform]?.start(pid))
  return start ? `${process.platform}:${start}` : undefined
}

let ownRun: ProcessOwner | undefined

export function getCurrentProcessIdentity(): string | undefined {
  // Asked once: some platforms need a child process for the answer, and it never changes.
  ownRun ??= { pid: process.pid, processIdentity: getProcessStartIdentity(process.pid) }
  return ownRun.processIdentity
}

/** When the process started, in milliseconds since the epoch, as exactly as the platform tells. */
export function getProcessStartTimeMs(pid: number): number | undefined {
  if (!processExists(pid)) return undefined
  const startedAt = attempt(() => {
    const probe = probes[process.platform]
    const start = probe?.start(pid)
    return start ? probe?.toEpochMs(start) : undefined
  })
  return Number.isFinite(startedAt) ? startedAt : undefined
}

export interface ProcessOwner {
  pid: number
  processIdentity?: string | undefined
}

/** Whether the recorded process still runs, as the same run. In doubt it does. */
export function isProcessOwnerAlive(owner: ProcessOwner): boolean {
  if (!processExists(owner.pid)) return false
  if (owner.processIdentity === undefined) return true
  const identity = getProcessStartIdentity(owner.pid)
  return identity === undefined || identity === owner.processIdentity
}

/** A record without an identity, which tells only when it was written. */
export interface LegacyProcessOwner {
  pid: number
  at: number
}

/** Whether the recorded process may still run: one that started after the record took over its id. */
export function isLegacyProcessOwnerAlive(owner: LegacyProcessOwner): boolean {
  if (!processExists(owner.pid)) return false
  const startedAt = getProcessStartTimeMs(owner.pid)
  return startedAt === undefined || startedAt <= owner.at + START_TIME_TOLERANCE_MS
}

export function processExists(pid: number): boolean {
  // Zero and negative numbers would ask about a whole process group.
  if (!Number.isSafeInteger(pid) || pid < 1) return false
  try {
    process.kill(pid, 0)
  } catch (error) {
    // "EPERM": it runs, but belongs to somebody else.
    return hasErrorCode(error, 'EPERM')
  }
  return process.platform !== 'linux' || !hasExited(pid)
}

// Start times are known to the second on some platforms and estimated from the uptime on Linux.
const START_TIME_TOLERANCE_MS = 2_000

const PROBE_TIMEOUT_MS = 10_000

interface StartProbe {
  /** The start of the process in the platform's own form. */
  start(pid: number): string | undefined
  toEpochMs(start: string): number
}

const bsdProbe: StartProbe = {
  start: (pid) =>
    // The form of the date follows language and time zone, and must be the same for whoever asks.
    run('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { LC_ALL: 'C', TZ: 'UTC' }),
  toEpochMs: (start) => Date.parse(`${start} UTC`),
}

let ticksPerSecond: number | undefined

const probes: Partial<Record<NodeJS.Platform, StartProbe>> = {
  linux: {
    start: (pid) => readLinuxStat(pid)?.[19],
    toEpochMs(startTicks) {
      const uptimeSeconds = Number.parseFloat(readFileSync('/proc/uptime', 'utf8'))
      ticksPerSecond ??= Number(run('getconf', ['CLK_TCK']))
      return Date.now() - (uptimeSeconds - Number(startTicks) / ticksPerSecond) * 1000
    },
  },
  darwin: bsdProbe,
  freebsd: bsdProbe,
  win32: {
    start: (pid) =>
      run('powershell.exe', [
        '-NoProfile',
        '-NonInteractive',
        '-Command',
        `(Get-Process -Id ${pid} -ErrorAction Stop).StartTime.ToUniversalTime().Ticks`,
      ]),
    // Ticks of 100 nanoseconds since the year 1; they are too large for an exact number.
    toEpochMs: (ticks) => Number(BigInt(ticks) - 621_355_968_000_000_000n) / 10_000,
  },
}

/** What Linux says of a process: the fields after the command name, which may itself hold blanks and parentheses. */
export function readLinuxStat(pid: number): string[] | undefined {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
  const nameEnd = stat.lastIndexOf(')')
  if (nameEnd === -1) return undefined
  return stat
    .slice(nameEnd + 2)
    .trim()
    .split(/\s+/)
}

/**
 * A process that has ended keeps its id until its parent has asked for the result. In a container
 * that may never happen, and what it owned would stay taken for ever.
 */
function hasExited(pid: number): boolean {
  const state = attempt(() => readLinuxStat(pid)?.[0])
  return state === 'Z' || state === 'X'
}

function run(command: string, args: string[], env?: NodeJS.ProcessEnv): string {
  return execFileSync(command, args, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: PROBE_TIMEOUT_MS,
    windowsHide: true,
    ...(env && { env }),
  }).trim()
}

/** A probe that fails says nothing about the process, so its answer is unknown. */
function attempt<T>(probe: () => T): T | undefined {
  try {
    return probe()
  } catch {
    return undefined
  }
}
