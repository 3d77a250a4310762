/** What a tool learns of the call it serves. */
export interface AgentToolContext {
  /** For a sub-agent, the id of its own session. */
  sessionId: string
  agentId: string
  conversationId?: string
  runId?: string
  /** The iteration of the agent loop that made the call; 0 when the call came from outside the loop. */
  iteration: number
  toolCallId?: string
  /** Aborted when the run is stopped or the call's time is up. The tool then stops its own work, child processes too. */
  signal?: AbortSignal
  metadata?: ToolContextMetadata
  /** Someone approved this very call. That opens the paths which have to be asked for: these real ones, or with true all. */
  approvalGranted?: boolean | readonly string[]
  /** Shows people the last lines of a call that still works, in place of those before. Nobody keeps them. */
  showOutput?: (lastLines: string) => void
}

/** Facts of the session that tools read. */
export interface ToolContextMetadata {
  modelSupportsImages?: boolean
  [key: string]: unknown
}
