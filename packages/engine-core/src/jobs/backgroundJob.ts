/*
 * Describes a background job as it is stored, how it can end, and the part of it that is handed
 * out. A job counts as active while it is queued or running; a `JobEnd` excludes both states, so
 * an end cannot leave its job active.
 */
import type { BackgroundJobStatus, BackgroundJobSummary, CompletionMode } from '@loomdesk/engine-shared'

export interface BackgroundJobRecord extends BackgroundJobSummary {
  /** Rises with each change. */
  version: number
  completionMode: CompletionMode
  cwd?: string
  process?: { command: string; args: string[] }
  timeoutMs?: number
  /**
   * Looked up together with the session, so the same key in two sessions means two jobs.
   */
  idempotencyKey?: string
  /** Of the process that watches over the job. */
  pid?: number
  remoteCwd?: string
  remoteExitCodePath?: string
  remoteLogPath?: string
  remoteHeartbeatPath?: string
  metadata?: Record<string, unknown>
}

/** What became of a job. */
export interface JobEnd {
  status: Exclude<BackgroundJobStatus, 'queued' | 'running'>
  exitCode?: number
  error?: string
}

export function isActive({ status }: Pick<BackgroundJobSummary, 'status'>): boolean {
  return status === 'queued' || status === 'running'
}

/** All of a job that leaves the main process. */
export function backgroundJobSummary(record: BackgroundJobRecord): BackgroundJobSummary {
  // Fields are named one by one so that the command, `pid`, `metadata` and the like stay behind. A
  // new optional field of the summary has to be added here by hand, as the type check does not
  // miss it.
  return {
    jobId: record.jobId,
    sessionId: record.sessionId,
    name: record.name,
    kind: record.kind,
    status: record.status,
    createdAt: record.createdAt,
    startedAt: record.startedAt,
    endedAt: record.endedAt,
    exitCode: record.exitCode,
    durationMs: record.durationMs,
    stdoutTail: record.stdoutTail,
    stderrTail: record.stderrTail,
    logPath: record.logPath,
    summary: record.summary,
    error: record.error,
    remoteHost: record.remoteHost,
    tmuxSession: record.tmuxSession,
    lastVerifiedAt: record.lastVerifiedAt,
    remoteDiagnostic: record.remoteDiagnostic,
  }
}
