import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:net'
import { promisify } from 'node:util'
import { executableCandidates, getUserEnvironment } from '@loomdesk/engine-core/sandbox'
import { formatError } from '@loomdesk/engine-shared'
import { localizedText } from '@loomdesk/ipc'
import type { DoctorAction, DoctorCheck } from '@loomdesk/ipc/areas/system'

type Finding = Pick<DoctorCheck, 'detail' | 'state'>

/** Looks at one thing that a service needs, and changes nothing. */
export interface DoctorProbe extends Pick<DoctorCheck, 'id'> {
  /** What it throws is a problem, too. */
  look(): Finding | Promise<Finding>
  /** Helps when not all is well. */
  cure?: DoctorAction
}

export function runDoctor(probes: readonly DoctorProbe[]): Promise<DoctorCheck[]> {
  return Promise.all(
    probes.map(async (probe) => {
      const finding = await tryToLook(probe)
      return { id: probe.id, ...finding, ...(finding.state !== 'ok' && probe.cure && { action: probe.cure }) }
    }),
  )
}

async function tryToLook({ look }: DoctorProbe): Promise<Finding> {
  try {
    return await look()
  } catch (error) {
    return { state: 'error', detail: formatError(error) }
  }
}

/** Says how many of its kind are set up. */
export function describeCount(count: number): string {
  return localizedText(`${count} configured`, 'doctor.configured', { count })
}

type Run = (command: string, args: readonly string[], options: { maxBuffer: number }) => Promise<{ stdout: string }>

const PROBE_MS = 10_000

/** Whether a program runs on this machine. Answers what it says of itself, or why it does not run. */
export async function commandAvailable(
  command: string,
  args: readonly string[],
  run: Run = runProgram,
): Promise<{ ok: boolean; detail: string }> {
  try {
    const { stdout } = await run(command, args, { maxBuffer: 64 * 1024 })
    return { ok: true, detail: stdout.trim() || `${command} available` }
  } catch (error) {
    return { ok: false, detail: formatError(error) }
  }
}

const runProgram: Run = (command, args, options) => {
  const env = getUserEnvironment()
  // By its path, since Windows would look in the current folder first.
  const program = executableCandidates(command, process.platform, env).find((path) => existsSync(path)) ?? command
  return promisify(execFile)(program, args, { ...options, env, timeout: PROBE_MS, windowsHide: true })
}

/** Fails where no program may listen on this machine's own address. */
export async function checkLoopbackPort(): Promise<void> {
  const server = createServer()
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  server.close()
  await once(server, 'close')
}
