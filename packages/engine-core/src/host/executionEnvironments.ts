import { resolvePowerShellRuntime } from '../shell/index.ts'

/** Where agents can work. */
export interface ExecutionEnvironment {
  id: string
  kind: 'local' | 'ssh' | 'wsl' | 'devcontainer' | 'self_hosted' | 'cloud'
  label: string
  status: 'available' | 'unsupported'
  capabilities: Record<EnvironmentCapability, boolean>
  /** Only when unsupported. */
  reason?: 'remote_workspace_not_configured' | 'session_runner_not_installed'
}

type EnvironmentCapability = (typeof CAPABILITIES)[number]

const CAPABILITIES = [
  'filesystem',
  'git',
  'network',
  'variables',
  'setup',
  'cache',
  'terminal',
  'worktree',
  'browser',
  'desktopControl',
  'lsp',
  'sandbox',
  'powershell',
] as const

/** What every machine can do. The rest would need a check of this one, and is not promised without it. */
const LOCAL_CAPABILITIES: readonly EnvironmentCapability[] = [
  'filesystem',
  'git',
  'network',
  'variables',
  'setup',
  'cache',
  'terminal',
  'worktree',
]

const UNSUPPORTED_KINDS = ['wsl', 'devcontainer', 'self_hosted', 'cloud'] as const

export function listExecutionEnvironments(): ExecutionEnvironment[] {
  return [
    localEnvironment(),
    ...UNSUPPORTED_KINDS.map((kind): ExecutionEnvironment => ({
      id: kind,
      kind,
      label: kind,
      status: 'unsupported',
      capabilities: describeCapabilities([]),
      reason: 'session_runner_not_installed',
    })),
  ]
}

/** Throws for an environment in which no session can run. */
export function requireAvailableEnvironment(id: string): void {
  const environment = listExecutionEnvironments().find((candidate) => candidate.id === id)
  if (!environment) throw new Error(`Unknown execution environment: ${id}`)
  if (environment.status === 'unsupported') {
    throw new Error(`Execution environment "${id}" is unsupported: ${environment.reason}`)
  }
}

function localEnvironment(): ExecutionEnvironment {
  const hasPowerShell = process.platform === 'win32' && resolvePowerShellRuntime() !== undefined
  const capabilities = describeCapabilities([...LOCAL_CAPABILITIES, ...(hasPowerShell ? ['powershell' as const] : [])])
  return { id: 'local', kind: 'local', label: 'local', status: 'available', capabilities }
}

function describeCapabilities(present: readonly EnvironmentCapability[]): ExecutionEnvironment['capabilities'] {
  const entries = CAPABILITIES.map((capability) => [capability, present.includes(capability)])
  return Object.fromEntries(entries) as ExecutionEnvironment['capabilities']
}
