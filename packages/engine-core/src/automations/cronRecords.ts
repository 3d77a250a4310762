import type {
  CatchUpPolicy,
  ConcurrencyScope,
  DstPolicy,
  JsonObject,
  MisfirePolicy,
  OverlapPolicy,
} from '@loomdesk/engine-shared'

/** "schedule" by the clock, "event" when something happens. */
export type CronTriggerKind = 'schedule' | 'event'

export type CronMode = 'plan' | 'act' | 'yolo'

/** What a session of an automation takes from the files that the person and their project have for agents. */
export type CronExtensionKind = 'hooks' | 'mcp' | 'rules' | 'skills'

/** What people decide about an automation, in a file or in the application. Times are ISO text in UTC, with milliseconds. */
export interface CronSpec {
  title: string
  description?: string
  prompt?: string
  /** In place of the engine's own. */
  systemPrompt?: string
  workspaceRoot?: string
  environmentId?: string
  providerId?: string
  modelId?: string
  mode?: CronMode
  maxIterations?: number
  timeoutSeconds?: number
  maxParallel?: number
  /** Absent for an automation that waits for an event. */
  scheduleExpr?: string
  timezone: string
  dstPolicy: DstPolicy
  /** No occurrence after it counts. */
  endsAt?: string
  /** When it runs, as the person wrote it, and as it was understood. */
  scheduleText?: string
  scheduleLabel?: string
  eventType?: string
  /** What an event has to say, by the names of its fields. */
  eventFilters?: JsonObject
  /** An event of the same key within this time sets off nothing more. */
  dedupeWindowSeconds?: number
  /** For so long after a run was set off, no event sets off another one. */
  cooldownSeconds?: number
  /** How long it waits for further events of the same key before it runs. */
  debounceSeconds?: number
  misfirePolicy: MisfirePolicy
  catchUpPolicy: CatchUpPolicy
  catchUpLimit?: number
  overlapPolicy: OverlapPolicy
  concurrencyScope: ConcurrencyScope
  maxConcurrent: number
  /** After the first attempt. */
  retryMaxAttempts: number
  retryBaseDelayMs: number
  retryMaxDelayMs: number
  /** Whether a run that was cut short may begin again. */
  targetIdempotent: boolean
  criticality: string
  enabled: boolean
  tags?: string[]
  /** An empty list stands for the default tools, as does none. */
  tools?: string[]
  extensions?: CronExtensionKind[]
  notesDirectory?: string
  source?: string
  metadata?: JsonObject
}

/** What holds where somebody says no more than a name. */
export const SPEC_DEFAULTS = {
  dstPolicy: 'shift-forward',
  misfirePolicy: 'skip',
  catchUpPolicy: 'none',
  overlapPolicy: 'skip',
  concurrencyScope: 'schedule',
  maxConcurrent: 1,
  retryMaxAttempts: 0,
  retryBaseDelayMs: 1000,
  retryMaxDelayMs: 300_000,
  targetIdempotent: false,
  criticality: 'normal',
  enabled: true,
} satisfies Partial<CronSpec>

/** An automation as it is stored. */
export interface CronSpecRecord extends CronSpec {
  specId: string
  /** By which all others know it. */
  externalId: string
  triggerKind: CronTriggerKind
  /** The file in the folder of automations. One that was made in the application has a path that leads nowhere. */
  sourcePath: string
  sourceHash: string
  /** Rises with each change that could surprise somebody who has seen the one before. */
  revision: number
  contractVersion: number
  /** One that is not valid stays listed and never runs. */
  parseStatus: 'valid' | 'invalid'
  /** Why it does not run, or what is wrong with its file. */
  problem?: string
  removed: boolean
  webhookEnabled: boolean
  nextRunAt?: string
  lastRunAt?: string
  /** The run that was queued last. It may be gone meanwhile. */
  lastRunId?: string
  /** The contents of its file when they last counted. What people change in the application holds until there are others. */
  fileHash?: string
  /** It was removed since its file is gone, and comes back with it. */
  fileMissing: boolean
  /** Somebody has paused it, which holds whatever its file says. */
  paused: boolean
  createdAt: string
  updatedAt: string
}

export type CronRunStatus = 'queued' | 'running' | 'done' | 'failed' | 'cancelled'

/** One fire of an automation, from when it waits for its turn. */
export interface CronRunRecord {
  runId: string
  specId: string
  specRevision: number
  /** "schedule", "event", "manual", or another reason. */
  triggerKind: string
  status: CronRunStatus
  /** As soon as possible when absent. */
  scheduledFor?: string
  triggerEventId?: string
  /** The automations that have led to earlier events for which it stands as well, by their public ids. */
  causedBy?: string[]
  claimToken?: string
  claimStartedAt?: string
  claimUntilAt?: string
  leaseOwner?: string
  leaseRenewedAt?: string
  startedAt?: string
  completedAt?: string
  sessionId?: string
  reportPath?: string
  error?: string
  /** How often it was claimed. */
  attemptCount: number
  attempt: number
  contractVersion: number
  /** Names the fire, whatever the attempt. */
  logicalFireKey?: string
  /** Names this attempt of it. */
  idempotencyKey?: string
  misfireAction?: string
  retryAt?: string
  targetIdempotent: boolean
  tokensUsed?: number
  /** In US dollars. */
  costUsd?: number
  iterations?: number
  createdAt: string
  updatedAt: string
}

/** Something that has happened, and what it has set off. */
export interface CronEventLogRecord {
  eventId: string
  eventType: string
  source: string
  subject?: string
  occurredAt: string
  receivedAt: string
  workspaceRoot?: string
  dedupeKey?: string
  payload?: JsonObject
  attributes?: JsonObject
  /** "received" until it is known what it sets off. */
  processingStatus: string
  matchedSpecCount: number
  queuedRunCount: number
  suppressedCount: number
  error?: string
  createdAt: string
  updatedAt: string
}
