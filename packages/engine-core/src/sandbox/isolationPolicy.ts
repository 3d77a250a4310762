import { resolve } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { resolveRealPath } from '../access/index.ts'
import type { SandboxBackend } from './backend.ts'
import { readVariable } from './environment.ts'
import type { IsolationRequest, LaunchRequest } from './launch.ts'
import { resolveNativeExecutable } from './nativeExecutable.ts'
import { buildSandboxEnv } from './sandboxEnvironment.ts'
import { SandboxPolicyError } from './sandboxPolicyError.ts'

/** The version that this system writes. The helper's manifest names the one it reads. */
export const POLICY_VERSION = 1

const SYSTEM_FOLDERS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ['/System', '/usr', '/bin', '/sbin'],
  linux: ['/usr', '/bin', '/lib', '/lib64'],
}

export interface SandboxRoot {
  path: string
  /** As "read-write". */
  access: string
}

/** What the sandbox helper reads on its standard input: the program to run, and all that it may reach. */
export interface IsolationPolicy {
  version: typeof POLICY_VERSION
  executable: string
  args: string[]
  cwd?: string
  environment: Record<string, string>
  roots: SandboxRoot[]
  network: string
  maxChildren?: number
  memoryLimitBytes?: number
  timeoutMs?: number
  linuxCgroupRoot?: string
}

export function nativePolicy(
  request: LaunchRequest,
  isolation: IsolationRequest,
  { platform, linuxCgroupRoot }: Pick<SandboxBackend, 'platform' | 'linuxCgroupRoot'>,
): IsolationPolicy {
  const { network = 'deny', maxChildren, memoryLimitBytes, timeoutMs, allowedEnvVars } = isolation
  const environment = buildSandboxEnv({ env: request.env, allowedEnvVars })
  const executable = resolveNativeExecutable(request, environment)
  const roots = explicitRoots(request, isolation)
  const isTrusted =
    // The program's path is a real one. On a Mac, even the temporary folder is a link.
    roots.some(({ path }) => isPathInside(resolveRealPath(path), executable)) ||
    isTrustedRuntimePath(executable, environment)
  if (!isTrusted) {
    throw new SandboxPolicyError(
      `Isolated executable must be under an explicit root or trusted system runtime: ${executable}`,
    )
  }
  if (platform === 'linux' && !linuxCgroupRoot) {
    throw new SandboxPolicyError('Linux isolated execution requires cgroup v2 delegation from the host policy')
  }
  return {
    version: POLICY_VERSION,
    executable,
    args: [...request.args],
    ...(request.cwd !== undefined && { cwd: request.cwd }),
    environment,
    roots,
    network,
    ...(maxChildren !== undefined && { maxChildren }),
    ...(memoryLimitBytes !== undefined && { memoryLimitBytes }),
    ...(timeoutMs !== undefined && { timeoutMs }),
    ...(platform === 'linux' && { linuxCgroupRoot }),
  }
}

/** The folders that were asked for, else the working folder. */
function explicitRoots({ cwd }: Pick<LaunchRequest, 'cwd'>, { roots }: IsolationRequest): SandboxRoot[] {
  if (roots?.length) return roots.map(({ path, access }) => ({ path: resolve(path), access }))
  if (cwd === undefined) {
    throw new SandboxPolicyError('Isolated execution requires explicit filesystem roots or a working directory')
  }
  return [{ path: resolve(cwd), access: 'read-write' }]
}

/** Whether a program came with the operating system. */
function isTrustedRuntimePath(executable: string, environment: NodeJS.ProcessEnv): boolean {
  const folders =
    process.platform === 'win32' ? [readVariable(environment, 'SystemRoot')] : SYSTEM_FOLDERS[process.platform]
  return folders?.some((folder) => folder && isPathInside(folder, executable)) ?? false
}
