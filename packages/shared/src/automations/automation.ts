/**
 * What becomes of an automation's time in the night in which the clock changes. Where the clock skips it, "shift-forward" runs
 * right after the jump, and the others not at all. Where the clock shows it twice, "run-once" runs the first time only.
 */
export type DstPolicy = 'skip' | 'shift-forward' | 'run-once'

/** What becomes of missed fires: none runs, one runs in place of all, or the catch-up policy decides. */
export type MisfirePolicy = 'skip' | 'run-once' | 'catch-up'

/** Which missed fires run late: none, the newest one, or all up to a limit, of which the newest count. */
export type CatchUpPolicy = 'none' | 'latest' | 'all'

/** What becomes of a fire while an earlier run is active: it is skipped, replaces that run, runs beside it, or waits. */
export type OverlapPolicy = 'skip' | 'replace' | 'allow' | 'queue'

/** Whose runs count together for the limit of runs at a time: those of one automation, or of all that have one owner. */
export type ConcurrencyScope = 'schedule' | 'owner'

/** Whom an automation belongs to: the scope "project" names a folder, "session" a chat. */
export interface ScheduleOwner {
  scope: string
  id: string
}

/** Only "model-session" runs an agent. */
export type ScheduleTargetType = 'model-session' | 'background-job' | 'maintenance' | 'notification'

/** What the runs of an automation drive. */
export interface ScheduleTarget {
  type: ScheduleTargetType
  id: string
  variant?: string
  /** Read by the target alone. */
  config?: unknown
}

/** The version of a workflow that holds an automation's tasks. */
export interface WorkflowLink {
  workflowId: string
  version: number
}

/** The tools of an agent for whose automation nobody has chosen any: it looks, and changes nothing. */
export const DEFAULT_AUTOMATION_TOOLS: readonly string[] = ['read_files', 'search_codebase', 'fetch_web_content']
