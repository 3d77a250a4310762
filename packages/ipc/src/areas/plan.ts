import { z } from 'zod'
import { PINNABLE_FIELDS } from '../constants/plan.ts'
import { channel, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import type { PlanAssignment } from './ultra.ts'

/** "dropped" keeps the item in the plan, as abandoned. */
export const PlanStatusSchema = z.enum(['pending', 'in_progress', 'done', 'blocked', 'dropped'])
export type PlanStatus = z.infer<typeof PlanStatusSchema>

export type PinnableField = (typeof PINNABLE_FIELDS)[number]

const UsageSchema = z.object({
  inputTokens: z.number(),
  outputTokens: z.number(),
  /** In US dollars. Absent when it is not known. */
  costUsd: z.number().optional(),
})
export type PlanItemUsage = z.infer<typeof UsageSchema>

const ids = z.array(z.string())

/** What people and agents write into an item. */
export const PlanItemContentSchema = z.object({
  title: z.string(),
  status: PlanStatusSchema,
  /** A milestone separates tasks and is no work itself. */
  type: z.enum(['task', 'bug', 'milestone']),
  /** An id that no item has makes the item a root. */
  parentId: z.string().optional(),
  note: z.string().optional(),
  /** Its place among those with the same parent. */
  order: z.number().optional(),
  doneWhen: z.string().optional(),
  /** The profile that is to run it, afterwards the one that ran it. The same goes for model and effort. */
  agent: z.string().optional(),
  model: z.string().optional(),
  effort: z.string().optional(),
  origin: z.string().optional(),
  dependsOn: ids.optional(),
  /** Paths in the project that whoever runs the item has to read. */
  attachments: ids.optional(),
  /** Paths that the item is expected to change. */
  ownedPaths: ids.optional(),
  eligibleAgents: ids.optional(),
  /** Data addresses. */
  images: ids.optional(),
  author: z.unknown().optional(),
  /** Milliseconds since the epoch. */
  createdAt: z.number().optional(),
  startedAt: z.number().optional(),
  completedAt: z.number().optional(),
  durationMs: z.number().optional(),
})

export const PlanItemSchema = PlanItemContentSchema.extend({
  id: z.string(),
  /** The profile that was planned, where another one ran it. */
  plannedAgent: z.string().optional(),
  /** The step of the agent's run in which it was created. */
  createdAtRun: z.number().optional(),
  /** Absent rather than empty. */
  pinnedFields: z.array(z.enum(PINNABLE_FIELDS)).optional(),
  usage: UsageSchema.optional(),
  /** It was tried again by a stronger agent. */
  escalation: z
    .object({ failedAgent: z.string(), failedUsage: UsageSchema.optional(), retriedAgent: z.string() })
    .optional(),
})
export type PlanItem = z.infer<typeof PlanItemSchema>

const PlanGoalSchema = z.object({
  condition: z.string(),
  /** The tasks that were done when it was set. They say nothing of it, unless they are opened and done again. */
  doneBefore: z.array(PlanItemSchema.pick({ id: true, completedAt: true })).optional(),
  /** What the last look at the plan has found, with the tasks that show it. */
  verdict: z.enum(['met', 'not_met', 'impossible']).optional(),
  reason: z.string().optional(),
  evidenceIds: z.array(z.string()).optional(),
  checkedAt: z.number().optional(),
})
export type PlanGoal = z.infer<typeof PlanGoalSchema>

const PlanAutoMode = z.enum(['off', 'semi', 'auto'])

/** Where the agent stops to go on by itself. 0 stands for no limit. */
const PlanAutoLimitsSchema = z.object({
  maxCycles: z.int().nonnegative(),
  maxMinutes: z.number().nonnegative(),
  maxTokens: z.number().nonnegative(),
  maxCostUsd: z.number().nonnegative(),
})
export type PlanAutoLimits = Partial<z.infer<typeof PlanAutoLimitsSchema>>

/** Whether and how an agent goes on with its plan by itself. */
export const PlanAutoSchema = z.object({
  /** With "semi" it has done so, and what is left waits for the person. */
  mode: PlanAutoMode.default('off'),
  maxCycles: PlanAutoLimitsSchema.shape.maxCycles.default(0),
  maxMinutes: PlanAutoLimitsSchema.shape.maxMinutes.default(0),
  maxTokens: PlanAutoLimitsSchema.shape.maxTokens.default(0),
  maxCostUsd: PlanAutoLimitsSchema.shape.maxCostUsd.default(0),
  /** A person has stopped it, and the running turn comes to its end. */
  stopping: z.boolean().default(false),
  /** How often it has gone on since a person has written last. */
  cycle: z.number().default(0),
  /** Spent since it was switched on. */
  tokens: z.number().default(0),
  startedAt: z.number().optional(),
  /** How the plan stood when the agent went on last. */
  tried: z.string().optional(),
  goal: PlanGoalSchema.optional(),
  lastStopReason: z
    .enum(['user_stop', 'max_cycles', 'no_progress', 'budget', 'goal_met', 'turn_error', 'blocked'])
    .optional(),
  /** What kept its next turn from beginning. */
  lastStopDetail: z.string().optional(),
})
export type PlanAuto = z.infer<typeof PlanAutoSchema>

/** A plan as it stands now. */
export interface PlanSummary extends PlanState {
  auto: PlanAuto
  /** Who does which task, also of those that are done. Absent where only the session's own agent has worked on it. */
  assignments?: PlanAssignment[]
  /** What has ended in the background, and the agent has not heard of yet. */
  backgroundNotices: { eventId: string; payload: string }[]
  /** A person has stopped the agent: it hears of them when they write again, or let it go on. */
  backgroundNoticesPaused: boolean
}

/** What the plan's file holds. */
export interface PlanState {
  /** Whose plan it is. */
  sessionId: string
  /** 0 when there is none yet. */
  currentRevision: number
  items: PlanItem[]
  revisionCount: number
}

export const PlanRevisionSchema = z.object({
  revision: z.number().int().nonnegative(),
  timestamp: z.number(),
  source: z.enum(['agent', 'user']),
  reason: z.string().optional(),
  /** The whole plan after this revision. */
  items: z.array(PlanItemSchema),
  changes: z
    .object({ added: z.number(), changed: z.number(), removed: z.number(), taskIds: z.array(z.string()) })
    .optional(),
  /** The items were left out, since newer revisions have taken their place. */
  itemsTrimmed: z.literal(true).optional(),
})
export type PlanRevision = z.infer<typeof PlanRevisionSchema>

/** Sets the fields that it has. An "add" needs title, status and type. */
export const PlanEditSchema = z.strictObject({
  op: z.enum(['add', 'update', 'remove']),
  id: z.string().trim().min(1),
  ...PlanItemContentSchema.partial().shape,
  images: z.array(z.string().regex(/^data:image\/[\w.+-]+;base64,/, 'It is no picture.')).optional(),
  /** Gives these fields back to the agents. */
  unpin: z.array(z.enum(PINNABLE_FIELDS)).optional(),
})
export type PlanEdit = z.infer<typeof PlanEditSchema>

/** With a project, the session id may be that of one of its plans, whether or not a session works on it here. */
const PlanInput = SessionInput.extend({ projectId: z.string().min(1).optional() })

const PlanEditInput = PlanInput.extend({ ops: z.array(PlanEditSchema).min(1), reason: z.string().optional() })

const editing = { permission: 'project:refine', remote: ofSession('write') } as const

const driving = { permission: 'project:launch', remote: ofSession('write') } as const

export const planChannels = {
  'session:planGet': channel(
    {
      permission: 'local',
      remote: ({ sessionId, executionSessionId = sessionId }) => [
        ...ofSession('read')({ sessionId }),
        ...ofSession('read')({ sessionId: executionSessionId }),
      ],
    },
    /** The other session is one that works on the same plan. Whether it goes on by itself is part of the answer. */
    PlanInput.extend({ executionSessionId: z.string().min(1).optional() }),
  ).answers<PlanSummary>(),
  /** All of the changes are made, or none. */
  'session:planUserEdit': channel(editing, PlanEditInput).answers<PlanSummary>(),
  /** Oldest first. Instead of its pictures, an item has their names. */
  'session:planRevisions': channel({ permission: 'local', remote: ofSession('read') }, PlanInput).answers<
    PlanRevision[]
  >(),
  /** Begins a plan anew whose file is damaged, which all else refuses to do. The file is kept. */
  'session:planStartAnew': channel(editing, PlanInput).answers<PlanSummary>(),
  /** With "auto", the agent goes on with its plan by itself from now on. Limits that are not given stay. */
  'session:planSetAuto': channel(
    driving,
    SessionInput.extend({ mode: PlanAutoMode, ...PlanAutoLimitsSchema.partial().shape }),
  ).answers<PlanSummary>(),
  'session:planSetMaxCycles': channel(
    driving,
    SessionInput.extend({ maxCycles: PlanAutoLimitsSchema.shape.maxCycles }),
  ).answers<PlanSummary>(),
  /** Lets the agent go on with its plan once, whatever has stopped it. Refused while a turn runs. */
  'session:planContinueNow': channel(driving, SessionInput).answers<PlanSummary>(),
  /** The agent ends its turn, and does not go on by itself after it. */
  'session:planSoftStop': channel(driving, SessionInput).answers<PlanSummary>(),
  /** Whether a stronger agent tries a task again that one has failed. */
  'session:setPlanEscalation': channel(driving, SessionInput.extend({ enabled: z.boolean() })).answers<void>(),
  /**
   * "start" sends nothing: the agent gets the objective with the person's next message. "edit" gives the goal another
   * condition, and lets the agent go on no more than before.
   */
  'session:planGoalCommand': channel(
    driving,
    z.discriminatedUnion('action', [
      SessionInput.extend({
        action: z.enum(['start', 'edit']),
        condition: z.string().trim().min(1, 'Cannot set an empty plan goal'),
      }),
      SessionInput.extend({ action: z.enum(['pause', 'resume', 'clear']) }),
    ]),
  ).answers<PlanSummary>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof planChannels> {}
  interface SessionEventPayloads {
    /** The session's plan has changed. */
    'session-work-updated': PlanSummary
  }
}
