/*
 * Tells which environments a session could run in, and refuses those where none can. The list is
 * built anew at each call: the local machine as the one available entry, then a fixed set of kinds
 * marked as unsupported. The check looks ids up in that same list, so what is listed and what is
 * accepted cannot drift apart.
 */
import type { EnvironmentCapability, ExecutionEnvironment } from '@loomdesk/engine-shared'
import { resolvePowerShellRuntime } from '../shell/index.ts'

/**
 * The base of each environment. The local one lays its own capabilities over it, so one that is
 * not named there stays false.
 */
const NO_CAPABILITIES: ExecutionEnvironment['capabilities'] = {
  filesystem: false,
  git: false,
  network: false,
  variables: false,
  setup: false,
  cache: false,
  terminal: false,
  worktree: false,
  browser: false,
  desktopControl: false,
  lsp: false,
  sandbox: false,
  powershell: false,
}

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
      capabilities: NO_CAPABILITIES,
      reason: 'session_runner_not_installed',
    })),
  ]
}

/** Throws for an environment in which no session can run. */
export function requireAvailableEnvironment(id: string): void {
  // An unknown id and an unsupported one fail with different messages: "cloud" is told its reason,
  // "moon" is called unknown.
  const environment = listExecutionEnvironments().find((candidate) => candidate.id === id)
  if (!environment) throw new Error(`Unknown execution environment: ${id}`)
  if (environment.status === 'unsupported') {
    throw new Error(`Execution environment "${id}" is unsupported: ${environment.reason}`)
  }
}

function localEnvironment(): ExecutionEnvironment {
  const present = Object.fromEntries(LOCAL_CAPABILITIES.map((capability) => [capability, true]))
  // The lookup of PowerShell runs on Windows alone; elsewhere the capability is false without it.
  const powershell = process.platform === 'win32' && resolvePowerShellRuntime() !== undefined
  const capabilities = { ...NO_CAPABILITIES, ...present, powershell }
  return { id: 'local', kind: 'local', label: 'local', status: 'available', capabilities }
}
