import { spawn, type ChildProcess, type SpawnOptions, type StdioOptions } from 'node:child_process'
import type { SandboxBackend } from './backend.ts'
import { getUserEnvironment } from './environment.ts'
import { nativePolicy, type SandboxRoot } from './isolationPolicy.ts'
import { applyManagedNetworkPolicy } from './networkPolicy.ts'
import { SandboxPolicyError } from './sandboxPolicyError.ts'

export type SandboxMode = 'off' | 'required'

export interface IsolationRequest {
  /** With "required", the program runs under the sandbox helper or not at all. */
  mode: SandboxMode
  backend?: SandboxBackend
  /** What the child may reach; the working folder when absent or empty. */
  roots?: readonly SandboxRoot[]
  /** Names that pass through besides the usual ones. */
  allowedEnvVars?: readonly string[]
  /** "deny" when absent. */
  network?: string
  maxChildren?: number
  memoryLimitBytes?: number
  timeoutMs?: number
}

export interface LaunchRequest {
  executable: string
  args: readonly string[]
  cwd?: string
  /** The whole environment of the child; the person's own when absent. */
  env?: NodeJS.ProcessEnv
  stdio?: StdioOptions
  shell?: boolean | string
  detached?: boolean
  isolation: IsolationRequest
}

export interface PreparedLaunch {
  executable: string
  args: readonly string[]
  spawnOptions: SpawnOptions
  /** For the sandbox helper's standard input. */
  policyInput?: string
}

/** The step that every process started for an agent goes through, so that no policy can be passed by. */
export function prepareProcessLaunch(request: LaunchRequest): PreparedLaunch {
  const managed = applyManagedNetworkPolicy({ ...request, env: request.env ?? getUserEnvironment() })
  const { executable, args, cwd, env, stdio, shell, detached, isolation } = managed
  if (isolation.mode === 'off') {
    return { executable, args, spawnOptions: { cwd, env, stdio, shell, detached } }
  }
  const { backend } = isolation
  if (!backend) {
    throw new SandboxPolicyError('This process may only run in the sandbox, and this installation has none')
  }
  const policy = nativePolicy(managed, isolation, backend)
  return {
    executable: backend.helperPath,
    args: [],
    spawnOptions: { env: {}, stdio: withInputPipe(stdio), detached },
    policyInput: JSON.stringify(policy),
  }
}

export function spawnPreparedProcess({ executable, args, spawnOptions, policyInput }: PreparedLaunch): ChildProcess {
  const child = spawn(executable, args, {
    ...spawnOptions,
    // A detached program gets a console window there.
    ...(process.platform === 'win32' && { windowsHide: true, detached: false }),
  })
  if (policyInput === undefined) return child
  if (!child.stdin) {
    child.on('error', () => {})
    child.kill('SIGKILL')
    throw new SandboxPolicyError('Sandbox helper started without its policy channel')
  }
  // A helper that ends before it has read everything breaks the pipe. Its exit code says more.
  child.stdin.on('error', () => {})
  child.stdin.end(policyInput)
  return child
}

/** The helper reads its policy where the program would read its input. */
function withInputPipe(stdio: StdioOptions = 'pipe'): StdioOptions {
  return typeof stdio === 'string' ? ['pipe', stdio, stdio] : ['pipe', ...stdio.slice(1)]
}
