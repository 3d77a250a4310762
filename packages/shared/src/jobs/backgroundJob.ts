/** "unknown" is a job whose end nobody has seen. */
export type BackgroundJobStatus = 'queued' | 'running' | 'passed' | 'failed' | 'cancelled' | 'timeout' | 'unknown'

/**
 * How the end of a job reaches its session: only the person sees it, the agent hears of it with the next message, or the
 * agent goes on by itself.
 */
export type CompletionMode = 'notify' | 'pending' | 'auto'

/** A job as interfaces and agents see it. All times are milliseconds since the epoch. */
export interface BackgroundJobSummary {
  jobId: string
  /** The chat that it belongs to. */
  sessionId: string
  name: string
  /** "local" for this machine, "ssh" for another one, "ssh-watch" for a program there that runs already. */
  kind: string
  status: BackgroundJobStatus
  createdAt: number
  startedAt?: number
  endedAt?: number
  exitCode?: number
  durationMs?: number
  /** The end of its output. */
  stdoutTail?: string
  stderrTail?: string
  logPath?: string
  summary?: string
  error?: string
  remoteHost?: string
  tmuxSession?: string
  lastVerifiedAt?: number
  remoteDiagnostic?: string
}

export interface BackgroundJobLog {
  /** Whole lines, where there are any. */
  text: string
  /** Where in all of the output the text begins. Only the newest part of a long output is kept. */
  offset: number
  /** Where to read on. The same as `offset` when there is no more yet. */
  nextOffset: number
}
