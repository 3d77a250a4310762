import { z } from 'zod'
import { PINNABLE_FIELDS } from '../constants/plan.ts'
import { channel, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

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

/** A plan as it stands now. */
export interface PlanSummary {
  /** Whose plan it is. */
  sessionId: string
  /** 0 when there is none yet. */
  currentRevision: number
  items: PlanItem[]
  revisionCount: number
}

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

const PlanEditInput = SessionInput.extend({ ops: z.array(PlanEditSchema).min(1), reason: z.string().optional() })

const editing = { permission: 'project:refine', remote: ofSession('write') } as const

export const planChannels = {
  'session:planGet': channel({ permission: 'local', remote: ofSession('read') }, SessionInput).answers<PlanSummary>(),
  /** All of the changes are made, or none. */
  'session:planUserEdit': channel(editing, PlanEditInput).answers<PlanSummary>(),
  /** Begins a plan anew whose file is damaged, which all else refuses to do. The file is kept. */
  'session:planStartAnew': channel(editing, SessionInput).answers<PlanSummary>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof planChannels> {}
  interface SessionEventPayloads {
    /** The session's plan has changed. */
    'session-work-updated': PlanSummary
  }
}
