import type {
  CatchUpPolicy,
  ConcurrencyScope,
  DstPolicy,
  MisfirePolicy,
  OverlapPolicy,
  ScheduleOwner,
  ScheduleTarget,
  ScheduleTargetType,
  WorkflowLink,
} from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { WorkflowStep } from './workflow.ts'

export type {
  CatchUpPolicy,
  ConcurrencyScope,
  DstPolicy,
  MisfirePolicy,
  OverlapPolicy,
  ScheduleOwner,
  ScheduleTarget,
  ScheduleTargetType,
  WorkflowLink,
} from '@loomdesk/engine-shared/browser'

const text = z.string().trim().min(1)

/** One of the tasks of an automation: people read and correct them, and agents work them off in their order. */
export const AutomationTask = WorkflowStep.extend({
  objective: text.max(8_000),
  maxIterations: z.int().min(1).max(100),
})
export type AutomationTask = z.infer<typeof AutomationTask>

const owner = z.strictObject({ scope: z.enum(['project', 'session']), id: text }) satisfies z.ZodType<ScheduleOwner>

const targetTypes = ['model-session', 'background-job', 'maintenance', 'notification'] satisfies ScheduleTargetType[]
const target = z.strictObject({
  type: z.enum(targetTypes),
  id: text,
  variant: text.optional(),
  config: z.unknown().optional(),
})

/** How an automation meets the hard cases: a clock that changes, fires that were missed, and runs that take long. */
export const AutomationPolicy = z.strictObject({
  /** An IANA name, such as "Europe/Madrid". */
  timezone: text,
  dst: z.enum(['skip', 'shift-forward', 'run-once'] satisfies DstPolicy[]),
  misfire: z.enum(['skip', 'run-once', 'catch-up'] satisfies MisfirePolicy[]),
  catchUp: z.enum(['none', 'latest', 'all'] satisfies CatchUpPolicy[]),
  catchUpLimit: z.int().min(1).optional(),
  overlap: z.enum(['skip', 'replace', 'allow', 'queue'] satisfies OverlapPolicy[]),
  concurrency: z.strictObject({
    maxConcurrent: z.int().min(1),
    scope: z.enum(['schedule', 'owner'] satisfies ConcurrencyScope[]),
  }),
  retry: z
    .strictObject({
      /** After the first attempt. */
      maxAttempts: z.int().min(0),
      baseDelayMs: z.int().min(0).optional(),
      maxDelayMs: z.int().min(0).optional(),
    })
    .optional(),
})
export type AutomationPolicy = z.infer<typeof AutomationPolicy>

const fields = {
  name: text,
  /** What it does, in the person's words. */
  description: z.string(),
  /** For the agent, where there are no tasks. */
  prompt: z.string(),
  /** When it runs, as the person wrote it, and as it was understood. */
  scheduleText: z.string(),
  scheduleLabel: z.string(),
  /** Five fields: minute, hour, day of the month, month, day of the week. A day has to fit both of its fields. */
  cronPattern: text,
  /** In place of a pattern. */
  eventType: text,
  timezone: text,
  owner,
  target,
  policy: AutomationPolicy,
  workspaceRoot: text,
  /** In the workspace. The workspace itself when absent. */
  cwd: text,
  providerId: z.string(),
  modelId: z.string(),
  enabled: z.boolean(),
  /** The only tools that its agent has. */
  tools: z.array(text),
  mode: z.enum(['plan', 'act']),
  webhookEnabled: z.boolean(),
  /** Published as a workflow that belongs to the automation. */
  tasks: z.array(AutomationTask).min(1),
}

const ScheduleInput = z.strictObject({ scheduleId: text })
const RunInput = ScheduleInput.extend({ runId: text })
const FileInput = RunInput.extend({ artifactId: text })

/** The session in which the person is asked whether the change may be made. */
const approval = { approvalSessionId: text }
/** The revision that the person has seen: a change of a newer one is refused. */
const ChangeInput = ScheduleInput.extend({ ...approval, expectedRevision: z.int() })

/** With a pattern or the type of an event, not both. */
export const AutomationCreateInput = z
  .strictObject({ ...fields, endsAt: z.iso.datetime({ offset: true }) })
  .partial()
  .required({ name: true, timezone: true, owner: true, target: true, policy: true, workspaceRoot: true })
  .extend(approval)
export type AutomationCreateInput = z.infer<typeof AutomationCreateInput>

/** What is absent stays as it is. A pattern takes the place of an event, and the other way round. */
export const AutomationUpdateInput = z
  .strictObject({ ...fields, endsAt: z.iso.datetime({ offset: true }).nullable() })
  .partial()
  .extend(ChangeInput.shape)
export type AutomationUpdateInput = z.infer<typeof AutomationUpdateInput>

/** How a run stands. "aborted" is one that was stopped, left out, or replaced by a newer one. */
export type AutomationRunStatus = 'success' | 'failed' | 'running' | 'pending' | 'aborted'

/** An agent that works by the clock or on events. Texts in words are in the person's language. */
export interface Automation {
  scheduleId: string
  revision: number
  name: string
  description?: string
  scheduleText?: string
  scheduleLabel?: string
  /** Empty for one that waits for an event. */
  cronPattern: string
  timezone: string
  /** ISO text, as all times here unless they say otherwise. */
  endsAt?: string
  eventType?: string
  owner?: ScheduleOwner
  target?: ScheduleTarget
  policy: AutomationPolicy
  /** False also for one that cannot run, which `problem` explains. */
  enabled: boolean
  /** Why it rests: its file cannot be read, or its time never comes. */
  problem?: string
  /** Milliseconds since the epoch. */
  createdAt: number
  updatedAt: number
  nextExecution?: { at: string; timezone: string; label: string }
  /** Absent until it has run. */
  lastResult?: AutomationRunStatus
  /** All of it in a sentence, for screen readers. */
  accessibleLabel: string
  workflow?: WorkflowLink
  tools?: string[]
  webhookEnabled: boolean
  workspaceRoot: string
  providerId?: string
  modelId?: string
}

/** With what only the window may see. */
export interface AutomationDetails extends Automation {
  prompt: string
  /** Absent where the prompt says what to do. */
  tasks?: AutomationTask[]
}

export interface AutomationRun {
  runId: string
  scheduleId: string
  status: AutomationRunStatus
  /** When it was due. */
  triggeredAt: string
  startedAt?: string
  endedAt?: string
  durationMs?: number
  attempt: number
  error?: string
  /** The session in which its agent worked. */
  sessionId?: string
  reportId: string
  tokensUsed?: number
  /** In US dollars. */
  costUsd?: number
  iterations?: number
  accessibleLabel: string
}

export interface AutomationStats {
  scheduleId: string
  totalRuns: number
  /** From 0 to 1. */
  successRate: number
  avgDurationMs?: number
  lastFailureAt?: string
  tokensUsed?: number
  costUsd?: number
}

export interface SchedulerHealth {
  running: boolean
  /** The process that answers. */
  host: string
  /** Another process of this machine runs the automations. */
  standby: boolean
  missedSinceLastStart: number
  lastStartedAt?: string
}

/** Something that has happened, and what it has set off. */
export interface AutomationEventEntry {
  eventId: string
  eventType: string
  source: string
  receivedAt: string
  status: 'received' | 'unmatched' | 'queued' | 'suppressed' | 'failed'
  matchedSpecCount: number
  queuedRunCount: number
  error?: string
}

/** A kind of event that an automation can wait for. */
export interface AutomationEventType {
  eventType: string
  source: string
  description: string
}

/** Something that an agent has found in a review, and what has become of it. */
export interface AutomationFinding {
  file: string
  line: number
  summary: string
  status: string
}

/** A file that a run has left. */
export interface AutomationDeliverable {
  artifactId: string
  runId: string
  scheduleId: string
  name: string
  mimeType: string
  sizeBytes: number
  findings?: AutomationFinding[]
}

/** What a description in words stands for. */
export interface ScheduleDescription {
  cronPattern: string
  timezone: string
  scheduleLabel: string
  endsAt?: string
}

const reading = { permission: LOCAL, remote: 'schedules:read' } as const
const writing = { permission: 'project:launch', remote: 'schedules:write' } as const
const inWindow = { permission: LOCAL } as const
const changingInWindow = { permission: 'project:launch' } as const

export const schedulerChannels = {
  'scheduler:list': channel(
    reading,
    z.strictObject({ enabled: z.boolean().optional(), limit: z.int().min(1).optional() }),
  ).answers<Automation[]>(),
  'scheduler:inspect': channel(inWindow, ScheduleInput).answers<AutomationDetails | null>(),
  'scheduler:health': channel(reading, z.undefined()).answers<SchedulerHealth>(),
  /** The newest first, as with events. */
  'scheduler:executions': channel(reading, ScheduleInput.extend({ limit: z.int().min(1).optional() })).answers<
    AutomationRun[]
  >(),
  'scheduler:stats': channel(reading, ScheduleInput).answers<AutomationStats | null>(),
  /** Null until the run has ended, and again when its time is over. */
  'scheduler:report': channel(reading, RunInput).answers<{ runId: string; markdown: string } | null>(),
  'scheduler:eventLog': channel(reading, z.strictObject({ limit: z.int().min(1).optional() }).optional()).answers<
    AutomationEventEntry[]
  >(),
  'scheduler:eventTypes': channel(reading, z.undefined()).answers<AutomationEventType[]>(),

  /** Asks a model what a description means, and stores nothing. */
  'scheduler:describe': channel(
    writing,
    z.strictObject({ description: text, timezone: text, locale: z.enum(['en', 'es']) }),
  ).answers<ScheduleDescription>(),
  'scheduler:create': channel(changingInWindow, AutomationCreateInput).answers<Automation>(),
  'scheduler:update': channel(writing, AutomationUpdateInput).answers<Automation>(),
  'scheduler:pause': channel(changingInWindow, ChangeInput).answers<Automation>(),
  'scheduler:resume': channel(changingInWindow, ChangeInput).answers<Automation>(),
  /** Its history goes with it. */
  'scheduler:delete': channel(changingInWindow, ChangeInput).answers<void>(),
  /** Answers as soon as the run waits for its turn. */
  'scheduler:run': channel(
    { permission: 'project:launch', remote: 'schedules:run' },
    ScheduleInput.extend(approval),
  ).answers<{ executionId: string; status: AutomationRunStatus }>(),
  /** Asks a model to write the tasks anew. The person corrects them before they are saved. */
  'scheduler:reprocessTasks': channel(
    changingInWindow,
    ScheduleInput.extend({ tasks: z.array(AutomationTask) }),
  ).answers<{ tasks: AutomationTask[] }>(),
  /** The secret is shown this once. The one before no longer counts. */
  'scheduler:rotateWebhookSecret': channel(changingInWindow, ChangeInput).answers<{
    scheduleId: string
    secret: string
    path: string
  }>(),

  'scheduler:deliverables': channel(inWindow, RunInput).answers<AutomationDeliverable[]>(),
  'scheduler:openDeliverable': channel(inWindow, FileInput).answers<
    { name: string; text: string } | { name: string; base64: string }
  >(),
  'scheduler:updateFinding': channel(
    changingInWindow,
    FileInput.extend({ file: text, line: z.int(), summary: z.string(), status: text }),
  ).answers<AutomationDeliverable>(),
} satisfies ChannelArea<'scheduler'>

/** Whoever shows the automation reads it again. */
export type SchedulerNotification = { scheduleId: string } & (
  | {
      status: 'accepted'
      operation: 'create' | 'update' | 'pause' | 'resume' | 'delete' | 'rotateWebhookSecret'
      revision?: number
    }
  | { status: 'queued'; executionId: string; executionStatus: AutomationRunStatus }
  /** Somebody wanted a run that could not be started. */
  | { status: 'failed'; operation: 'run'; error: string }
  /** A run has ended, well or not. */
  | { status: 'run' | 'failed'; runId: string; sessionId?: string }
)

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof schedulerChannels> {}
  interface EventPayloads {
    'scheduler-notification': SchedulerNotification
    /** What an automation is there to tell people. */
    'automation-notice': { title: string; body: string; severity: string }
    /** An automation is gone for good. Devices that keep a copy drop it. */
    'remote-tombstone': { resource: 'schedule'; id: string; revision: number }
  }
}
declare module './session.ts' {
  interface SessionMarks {
    /** The run of an automation that it belongs to. */
    automationRun?: { scheduleId: string; runId: string }
  }
}
