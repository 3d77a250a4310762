import { isAbsolute } from 'node:path'
import { readVariable } from './environment.ts'
import type { LaunchRequest } from './launch.ts'
import { resolveNativeExecutable } from './nativeExecutable.ts'
import { SandboxPolicyError } from './sandboxPolicyError.ts'

/** What an organisation demands of every process that is started for an agent. */
export interface ManagedProcessNetworkPolicy {
  /** Without user name and password. */
  proxyUrl?: string
  /** Further certificate authorities. */
  caBundlePath?: string
  /** Names a client certificate, which itself never reaches the process. */
  clientCertificateRef?: string
  /** A program that starts the others. It counts only when it is required. */
  processWrapper?: { command: string; args: readonly string[]; required: boolean }
}

let managedPolicy: ManagedProcessNetworkPolicy | undefined

/**
 * Takes effect for every process that is prepared from now on, and ends when it is called without a policy. A policy
 * that it refuses leaves the one before in force.
 */
export function configureManagedProcessNetworkPolicy(policy?: ManagedProcessNetworkPolicy): void {
  if (policy?.proxyUrl !== undefined) {
    const { username, password } = new URL(policy.proxyUrl)
    if (username || password) throw new SandboxPolicyError('Managed proxy URL must not contain credentials')
  }
  if (policy?.caBundlePath !== undefined && !isAbsolute(policy.caBundlePath)) {
    throw new SandboxPolicyError('Managed CA bundle path must be absolute')
  }
  managedPolicy = policy && { ...policy }
}

export function applyManagedNetworkPolicy(request: LaunchRequest): LaunchRequest {
  if (!managedPolicy) return request
  const { proxyUrl, caBundlePath, clientCertificateRef, processWrapper } = managedPolicy
  const env = {
    ...request.env,
    // Some programs, curl among them, read only the names in small letters, others prefer them.
    ...(proxyUrl !== undefined && {
      HTTP_PROXY: proxyUrl,
      HTTPS_PROXY: proxyUrl,
      http_proxy: proxyUrl,
      https_proxy: proxyUrl,
    }),
    ...(caBundlePath !== undefined && { NODE_EXTRA_CA_CERTS: caBundlePath }),
    ...(clientCertificateRef !== undefined && { LOOMDESK_MTLS_CERT_REF: clientCertificateRef }),
  }
  if (!processWrapper?.required) return { ...request, env }

  const PATH = readVariable(env, 'PATH') ?? process.env.PATH
  const wrapper = resolveNativeExecutable({ executable: processWrapper.command, cwd: request.cwd }, { ...env, PATH })
  return { ...request, executable: wrapper, args: [...processWrapper.args, request.executable, ...request.args], env }
}
