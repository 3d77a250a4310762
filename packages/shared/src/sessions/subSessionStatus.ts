export type SubSessionStatus = 'running' | 'completed' | 'failed' | 'cancelled'

/** What a hook event says of the sub-session that it comes from. */
export function deriveSubsessionStatus(event: { hookName: string; reason?: string }): SubSessionStatus {
  switch (event.hookName) {
    case 'agent_end':
      return 'completed'
    case 'agent_error':
      return 'failed'
    case 'session_shutdown': {
      const reason = event.reason ?? ''
      if (/cancel|abort|interrupt/i.test(reason)) return 'cancelled'
      return /fail|error/i.test(reason) ? 'failed' : 'completed'
    }
    default:
      return 'running'
  }
}
