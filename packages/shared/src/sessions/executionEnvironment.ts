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

export type EnvironmentCapability =
  | 'filesystem'
  | 'git'
  | 'network'
  | 'variables'
  | 'setup'
  | 'cache'
  | 'terminal'
  | 'worktree'
  | 'browser'
  | 'desktopControl'
  | 'lsp'
  | 'sandbox'
  | 'powershell'
