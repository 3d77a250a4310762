import { z } from 'zod'

/** "dropped" keeps the item in the plan, as abandoned. */
export const PlanStatusSchema = z.enum(['pending', 'in_progress', 'done', 'blocked', 'dropped'])
export type PlanStatus = z.infer<typeof PlanStatusSchema>

/** What a person sets belongs to them until they release it: agents then no longer change it. In the order in which it is shown. */
export const PINNABLE_FIELDS = [
  'title',
  'note',
  'type',
  'status',
  'doneWhen',
  'agent',
  'model',
  'effort',
  'dependsOn',
  'attachments',
] as const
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
