import { execFile } from 'node:child_process'
import { prepareProcessLaunch } from '../sandbox/index.ts'

const HOST = /^(?:[A-Za-z0-9._-]+@)?[A-Za-z0-9._:-]+$/

/** A connection that is lost without a word is noticed after half a minute. */
const CONNECTION_OPTIONS = ['-o', 'ConnectTimeout=10', '-o', 'ServerAliveInterval=10', '-o', 'ServerAliveCountMax=3']

const TIMEOUT_MS = 60_000
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024

/** The arguments with which `ssh` runs a command on another machine. The last one is a command line for a shell there. */
export function buildSshArgv(
  host: string,
  command: string,
  args: readonly string[] = [],
  remoteCwd?: string,
): string[] {
  requireSshHost(host)
  const run = `exec ${[command, ...args].map(quote).join(' ')}`
  const text = remoteCwd === undefined ? run : `cd ${quote(remoteCwd)} && ${run}`
  return ['-o', 'BatchMode=yes', host, 'sh', '-lc', text]
}

/** Nothing else may pass for an option of `ssh`. */
export function requireSshHost(host: string): void {
  if (host.startsWith('-') || !HOST.test(host)) throw new Error('invalid SSH host alias')
}

export interface SshAnswer {
  stdout: Buffer
  stderr: string
  /** 255 when there was no connection. */
  exitCode: number
}

/** Runs a shell script on another machine, with the arguments as its own. Fails only when `ssh` itself cannot run. */
export function runOverSsh(
  host: string,
  script: string,
  args: readonly string[] = [],
  timeoutMs = TIMEOUT_MS,
): Promise<SshAnswer> {
  const argv = buildSshArgv(host, 'sh', ['-c', script, 'sh', ...args])
  // ssh hands all of them over as one line, which the shell there reads once more.
  const line = argv.map((word, index) => (index === argv.length - 1 ? quote(word) : word))
  const request = { executable: 'ssh', args: [...CONNECTION_OPTIONS, ...line], isolation: { mode: 'off' } } as const
  const launch = prepareProcessLaunch(request)
  const options = {
    encoding: 'buffer',
    env: launch.spawnOptions.env,
    killSignal: 'SIGKILL',
    maxBuffer: MAX_OUTPUT_BYTES,
    timeout: timeoutMs,
    windowsHide: true,
  } as const
  return new Promise((resolve, reject) => {
    const child = execFile(launch.executable, launch.args, options, (error, stdout, stderr) => {
      if (error?.killed) reject(new SshTimeoutError(host, { cause: error }))
      else if (error && typeof error.code !== 'number') reject(error)
      else resolve({ stdout, stderr: stderr.toString('utf8').trim(), exitCode: Number(error?.code ?? 0) })
    })
    child.stdin?.end()
  })
}

export class SshTimeoutError extends Error {
  override name = 'SshTimeoutError'

  constructor(host: string, options: ErrorOptions) {
    super(`${host} does not answer.`, options)
  }
}

/** As one word for a POSIX shell. */
function quote(word: string): string {
  return `'${word.replaceAll("'", `'\\''`)}'`
}
