import { execFileSync, spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { readLinuxStat } from '@loomdesk/engine-shared/storage'

const POLL_MS = 50

/** How long a process that has to end at once may take: the system may be busy with its files. */
const FORCE_MS = 1_000

/** Sends a signal to a process and to all that it started. Windows knows only one way, and it leaves no choice. */
export function killProcessTree(pid: number, signal: NodeJS.Signals = 'SIGTERM'): void {
  // Negated, 0 and 1 would mean this process's own group and every process there is.
  if (!Number.isSafeInteger(pid) || pid <= 1) return
  if (process.platform === 'win32') {
    spawnSync('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true })
    return
  }
  // Programs such as `timeout` make groups of their own. Once a parent is gone, nothing tells whose child a process was.
  const outsideGroup = listProcessTree(pid).filter((entry) => entry.group !== pid && entry.pid !== pid)
  if (!sendSignal(-pid, signal)) sendSignal(pid, signal)
  for (const entry of outsideGroup) sendSignal(entry.pid, signal)
}

/** Asks a process tree to end, and ends it when it does not. Afterwards nothing of it runs. */
export async function endProcessTree(pid: number, patienceMs = 2_000): Promise<void> {
  killProcessTree(pid, 'SIGTERM')
  for (let waitedMs = 0; waitedMs < patienceMs + FORCE_MS; waitedMs += POLL_MS) {
    // Again and again: what started while the others were listed has not got the signal.
    if (waitedMs >= patienceMs) killProcessTree(pid, 'SIGKILL')
    await delay(POLL_MS)
    if (listProcessTree(pid).length === 0) return
  }
}

interface ProcessEntry {
  pid: number
  state: string
  parent: number
  group: number
  session?: number
}

/**
 * A process, its descendants, and whatever else runs in its group and session: orphans do not change those. What
 * detached itself on purpose, as the daemons of build tools do, is no longer part of it.
 */
export function listProcessTree(root: number): ProcessEntry[] {
  const running = listProcesses().filter(({ state }) => !/^[ZX]/.test(state))
  const tree = new Map<number, ProcessEntry>()
  for (let size = -1; size < tree.size;) {
    size = tree.size
    for (const entry of running) {
      const { pid, parent, group, session } = entry
      if (pid === root || group === root || session === root || tree.has(parent)) tree.set(pid, entry)
    }
  }
  return [...tree.values()]
}

function listProcesses(): ProcessEntry[] {
  if (process.platform === 'linux') return readdirSync('/proc').flatMap(readLinuxProcess)
  if (process.platform === 'win32') return []
  try {
    const columns = ['-A', '-o', 'pid=,state=,ppid=,pgid=']
    const table = execFileSync('/bin/ps', columns, { encoding: 'latin1', stdio: ['ignore', 'pipe', 'ignore'] })
    return table
      .trim()
      .split('\n')
      .map((line) => toEntry(line.trim().split(/\s+/)))
  } catch {
    return []
  }
}

function readLinuxProcess(pid: string): ProcessEntry[] {
  if (!/^\d+$/.test(pid)) return []
  try {
    return [toEntry([pid, ...(readLinuxStat(Number(pid)) ?? [])])]
  } catch {
    return []
  }
}

function toEntry([pid, state = '', parent, group, session]: string[]): ProcessEntry {
  return { pid: Number(pid), state, parent: Number(parent), group: Number(group), session: Number(session) }
}

/** Answers false when there is no such process, or it belongs to somebody else. */
export function sendSignal(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal)
  } catch {
    return false
  }
}
