/** When hooks run, in the order of an agent's work. */
export type HookEvent =
  | 'agent_start'
  | 'agent_resume'
  | 'prompt_submit'
  | 'tool_call'
  | 'tool_result'
  | 'tool_failure'
  | 'agent_end'
  | 'agent_error'
  | 'agent_abort'
  | 'session_shutdown'

/** How all hooks of one event have ended. */
export interface HookRunSummary {
  sessionId: string
  /** The conversation of the agent at whose work they ran. */
  runId: string
  hookName: HookEvent
  /** Ends in the id of the tool call that they were about, if any. */
  correlationId: string
  /** As ISO 8601. */
  startedAt: string
  finishedAt: string
  /** One for each hook, in their order. One that ended by itself is completed, whatever it says. */
  statuses: HookStatus[]
  /** The last failure among them. */
  error?: string
}

export type HookStatus = 'completed' | 'failed' | 'stopped' | 'timed_out'
