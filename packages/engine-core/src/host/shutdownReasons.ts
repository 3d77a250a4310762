const shutdownReasons: ReadonlySet<string> = new Set([
  'session_stop',
  'session_complete',
  'session_error',
  'session_manager_dispose',
  'cli_run_shutdown',
  'cli_interactive_shutdown',
  'cli_interactive_startup_cancelled',
  'provider_change',
  'acp_shutdown',
  'hub_server_stop',
  'vscode_webview_dispose',
])

/** Whether a runtime ends as planned, which it also does when no reason is given. */
export function isRuntimeLifecycleShutdownReason(reason?: string): boolean {
  return reason === undefined || shutdownReasons.has(reason)
}
