import { getDefaultShell, getShellArgs } from '@loomdesk/engine-shared'
import { decidePathAccess, explainDecision, resolveScope, type ScopeProvider } from '../access/index.ts'
import { addGitSettings, onlyRealRepositories } from '../git/index.ts'
import { getUserEnvironment, type SandboxBackend, type SandboxMode } from '../sandbox/index.ts'
import { structuredCommandSchema, type ShellCommand, type ShellExecutor } from './command.ts'
import { resolvePowerShellRuntime } from './powerShell.ts'
import { runCommand } from './runCommand.ts'
import type { ProcessRequest } from './runProcess.ts'
import { COMMAND_OUTPUT_LIMIT, type OutputStore } from './truncateOutput.ts'

/** How long a command may run when nobody says otherwise. */
export const COMMAND_TIMEOUT_MS = 10 * 60_000

/** Git takes the text as it is. With an editor that nobody sees or closes, it would wait until the time limit. */
const unattended = { GIT_EDITOR: 'true' }

export interface ShellExecutorOptions {
  timeoutMs?: number
  /** Laid over the person's own environment. */
  env?: Record<string, string>
  /** False for the standard output alone; the standard error then shows only when the command fails. */
  combineOutput?: boolean
  /** Commands start only in folders that the session may read. */
  scope?: ScopeProvider
  /** Keeps the whole of an output that is too long for a model. */
  artifactStore?: OutputStore
  sandboxMode?: SandboxMode
  sandboxBackend?: SandboxBackend
  maxOutputChars?: number
  /** The older name of `maxOutputChars`. */
  maxOutputBytes?: number
  shell?: string
}

/** Builds the function that runs an agent's commands. It throws when this machine has no shell for them. */
export function createShellExecutor(options: ShellExecutorOptions = {}): ShellExecutor {
  const { timeoutMs = COMMAND_TIMEOUT_MS, combineOutput = true, artifactStore } = options
  const maxOutputChars = options.maxOutputChars ?? options.maxOutputBytes ?? COMMAND_OUTPUT_LIMIT
  const isolation = { mode: options.sandboxMode ?? 'off', backend: options.sandboxBackend }
  const shell = findShell(options)

  return async (command, cwd, context, runtime = {}) => {
    const scope = resolveScope(options.scope)
    const decision = scope && decidePathAccess(cwd, 'read', scope)
    if (decision && decision.action !== 'allow') throw new Error(explainDecision(decision, scope))

    const program = prepareCommand(command, { shell, env: { ...options.env, ...runtime.env } })
    return runCommand(
      { ...program, cwd, isolation },
      {
        context,
        timeoutMs: runtime.timeoutMs ?? timeoutMs,
        maxOutputChars,
        combineOutput,
        artifactStore,
        secrets: runtime.secrets,
      },
    )
  }
}

/** The program that an agent's command runs, with the environment that all such programs have. */
export function prepareCommand(
  command: ShellCommand,
  { shell = findShell({}), env }: Pick<ShellExecutorOptions, 'env' | 'shell'> = {},
): Required<Pick<ProcessRequest, 'args' | 'env' | 'executable'>> {
  const environment = addGitSettings({ ...getUserEnvironment(), ...unattended, ...env }, [onlyRealRepositories])
  if (typeof command === 'string') return { executable: shell, args: getShellArgs(shell, command), env: environment }
  const { command: executable, args } = structuredCommandSchema.parse(command)
  return { executable, args, env: environment }
}

function findShell({ shell, env }: ShellExecutorOptions): string {
  const environment = { ...process.env, ...env }
  if (process.platform !== 'win32') return shell ?? getDefaultShell(process.platform, environment)
  if (shell !== undefined) environment.POWERSHELL_EXE = shell
  const found = resolvePowerShellRuntime({ env: environment })
  if (found !== undefined) return found
  throw new Error(
    shell === undefined
      ? 'No hay un runtime PowerShell comprobado; el ejecutor de comandos no está disponible'
      : 'El shell PowerShell configurado no es un runtime compatible y comprobado; el ejecutor de comandos no está disponible',
  )
}
