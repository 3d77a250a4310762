/*
 * Runs a short shell script on a machine over SSH and turns the outcome into a result with a
 * message to show. A failed connection or a timeout comes back as a refusal and is not thrown.
 */
import { runOverSsh, SshTimeoutError } from '@loomdesk/engine-core/jobs'
import { formatError } from '@loomdesk/engine-shared'
import type { RemoteHostTest } from '@loomdesk/ipc/areas/remoteHost'

const TIMEOUT_MS = 15_000
const LONGEST_MESSAGE = 400

/** Whether background jobs can run on a machine. */
export async function testRemoteHost(host: string): Promise<RemoteHostTest> {
  try {
    // The printed word tells a missing tmux apart from other failures, which may end with any exit
    // code.
    const script = 'command -v tmux > /dev/null || { echo NOTMUX; exit 127; }; echo READY'
    const { stdout, stderr, exitCode } = await runOverSsh(host, script, [], TIMEOUT_MS)
    if (exitCode === 0) return { ok: true, hasTmux: true, result: 'ready', message: 'Conecta y tiene tmux.' }
    if (stdout.includes('NOTMUX')) return refuse('noTmux', 'Conecta, pero no tiene tmux instalado.')
    // Keeps the last 400 characters of stderr; when it is empty, the exit code is told instead.
    return refuse('refused', stderr.slice(-LONGEST_MESSAGE) || `ssh terminó con código ${exitCode}.`)
  } catch (error) {
    if (!(error instanceof SshTimeoutError)) return refuse('refused', formatError(error))
    return refuse('timeout', `La máquina no respondió en ${TIMEOUT_MS / 1000} segundos.`)
  }
}

function refuse(result: RemoteHostTest['result'], message: string): RemoteHostTest {
  return { ok: false, hasTmux: false, result, message }
}
