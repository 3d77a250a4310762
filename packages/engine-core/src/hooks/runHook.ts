import { isAbsolute } from 'node:path'
import type { BeforeToolControl } from '@loomdesk/engine-agents'
import { formatError, type HookStatus, LONGEST_DELAY_MS } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { executableCandidates, getUserEnvironment, isExecutableFile } from '../sandbox/index.ts'
import { createRollingCollector, type ProcessEnd, runProcess } from '../shell/index.ts'
import { mergeHookControls, readHookAnswer, shortenContext } from './hookControl.ts'

export interface HookPlace {
  /** Where hooks work. */
  cwd: string
  /** Outside of any project. */
  homePath: string
}

export interface HookResult {
  status: HookStatus
  control?: BeforeToolControl
  exitCode?: number
  /** What went wrong, also with a hook that ended by itself. */
  error?: string
  /** All that it printed, as far as it is kept. */
  output: string
}

export interface HookLimits {
  /** 120 seconds when absent. */
  timeoutMs?: number
  /**
   * How much of each output is kept: the beginning and the end, since what a hook answers stands in its last line. 1 MB when
   * absent, all for 0.
   */
  outputLimitBytes?: number
  /** Added to the environment of hooks. */
  env?: NodeJS.ProcessEnv
}

export function completeLimits({ timeoutMs = 120_000, outputLimitBytes = 1024 * 1024 }: HookLimits) {
  return {
    timeoutMs: Math.min(Math.max(timeoutMs, 1), LONGEST_DELAY_MS),
    outputLimitBytes: Math.max(outputLimitBytes, 0),
  }
}

/** With this exit code a hook refuses a call, and says why where programs write their errors. */
const REFUSAL = 2

/** Runs one hook, which reads the payload from its input. It never fails: the result says how it went. */
export async function runHook(
  command: readonly string[],
  payload: string,
  { cwd, homePath }: HookPlace,
  limits: HookLimits,
  signal?: AbortSignal,
): Promise<HookResult> {
  const { timeoutMs, outputLimitBytes } = completeLimits(limits)
  const [program = '', ...args] = command
  const stdout = createRollingCollector(outputLimitBytes || Infinity, 0)
  const stderr = createRollingCollector(outputLimitBytes || Infinity, 0)
  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(), timeoutMs)
  const read = () => [stdout.snapshot().text, stderr.snapshot().text] as const
  try {
    const env = { ...getUserEnvironment(), ...limits.env }
    const end = await runProcess(
      {
        executable: findProgram(program, env),
        args,
        // There, Bun runs what a project's "bunfig.toml" names, and takes over its ".env".
        cwd: /^bun(?:\.exe)?$/i.test(program.split(/[/\\]/).at(-1) ?? '') ? homePath : cwd,
        env,
        isolation: { mode: 'off' },
        input: payload,
      },
      { stdout, stderr },
      signal ? AbortSignal.any([signal, timeout.signal]) : timeout.signal,
    )
    const [text, errors] = read()
    if (!end.wasStopped) return readHookEnd(end, text, errors)
    const output = text + errors
    return signal?.aborted
      ? { status: 'stopped', output }
      : { status: 'timed_out', error: `no end within ${timeoutMs / 1000} s`, output }
  } catch (error) {
    if (signal?.aborted) return { status: 'stopped', output: '' }
    return { status: 'failed', error: formatSpawnError(error, command), output: read().join('') }
  } finally {
    clearTimeout(timer)
  }
}

/** What a hook decides that has ended by itself: its last line says it, or its exit code refuses. */
function readHookEnd({ exitCode, exitSignal }: ProcessEnd, text: string, errors: string): HookResult {
  const output = text + errors
  if (exitCode === null) return { status: 'failed', error: `ended by ${exitSignal}`, output }
  const refusal = exitCode === REFUSAL ? { cancel: true, context: shortenContext(errors.trim()) } : undefined
  const answer = readHookAnswer(text)
  const control = mergeHookControls(answer.control, refusal)
  const isFailure = exitCode !== 0 && !refusal
  const error = isFailure ? `exit code ${exitCode}: ${errors.trim()}` : answer.error
  return {
    status: 'completed',
    exitCode,
    ...(control && { control }),
    ...(error !== undefined && { error }),
    output,
  }
}

/** Finds a program where the person's system has it. Windows would take one of that name from the project. */
function findProgram(program: string, env: NodeJS.ProcessEnv): string {
  if (/[/\\]/.test(program)) return program
  const found = executableCandidates(program, process.platform, env).find(
    (path) => isAbsolute(path) && isExecutableFile(path),
  )
  if (found === undefined) throw new Error(`There is no program "${program}" on this computer.`)
  return found
}

function formatSpawnError(error: unknown, command: readonly string[]): string {
  const text = `Failed to execute hook command "${command.join(' ')}"`
  if (!hasErrorCode(error, 'EACCES')) return `${text}: ${formatError(error)}`
  return `${text} (EACCES). Configure hooks with an explicit interpreter/command array (for example: ["bash", "/path/to/script"]) or make the script executable with a valid shebang.`
}
