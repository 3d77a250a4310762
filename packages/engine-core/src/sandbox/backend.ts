import { accessSync, constants, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import { POLICY_VERSION } from './isolationPolicy.ts'

/** The packaged program that runs others under an isolation policy. */
export interface SandboxBackend {
  platform: NodeJS.Platform
  helperPath: string
  /** The cgroup v2 subtree that the host has delegated to the sandbox. Linux isolates nothing without one. */
  linuxCgroupRoot?: string
}

export type SandboxBackendProbe = { available: true; backend: SandboxBackend } | { available: false; reason: string }

export interface SandboxBackendOptions {
  platform?: NodeJS.Platform
  arch?: string
  /** The folder of the application's resources. */
  resourcesPath?: string
  linuxCgroupRoot?: string
}

/** Finds the sandbox that came with the application, or tells why there is none. */
export function resolveEmbeddedSandboxBackend(options: SandboxBackendOptions = {}): SandboxBackendProbe {
  const { platform = process.platform, arch = process.arch, resourcesPath, linuxCgroupRoot } = options
  if (platform === 'win32') {
    return { available: false, reason: 'Windows native sandbox is disabled in this release' }
  }
  if (!resourcesPath) {
    return { available: false, reason: 'the packaged sandbox resources directory is unavailable' }
  }
  const root = join(resourcesPath, 'sandbox')
  return probeProcessSandboxBackend({
    platform,
    arch,
    helperPath: join(root, `${platform}-${arch}`, 'loom-sandbox'),
    manifestPath: join(root, 'manifest.json'),
    ...(linuxCgroupRoot !== undefined && { linuxCgroupRoot }),
  })
}

interface ProbeOptions extends SandboxBackend {
  arch: string
  manifestPath: string
}

function probeProcessSandboxBackend({ arch, manifestPath, ...backend }: ProbeOptions): SandboxBackendProbe {
  try {
    accessSync(backend.helperPath, constants.X_OK)
  } catch {
    return { available: false, reason: `this installation has no sandbox helper for ${backend.platform}-${arch}` }
  }
  if (readPolicyVersion(manifestPath) !== POLICY_VERSION) {
    return { available: false, reason: 'the packaged sandbox helper does not read the policies of this version' }
  }
  return { available: true, backend }
}

function readPolicyVersion(manifestPath: string): unknown {
  try {
    const manifest: unknown = JSON.parse(readFileSync(manifestPath, 'utf8'))
    return isRecord(manifest) ? manifest.policyVersion : undefined
  } catch {
    return undefined
  }
}
