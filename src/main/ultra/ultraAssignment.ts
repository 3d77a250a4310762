import { hash } from 'node:crypto'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { z } from 'zod'
import type { TaskCopy } from '../worktrees/index.ts'

/** One attempt at one task of a plan. It is stored with the session, so that it goes on after a restart. */
export const UltraAssignmentSchema = z.object({
  sessionId: z.string().min(1),
  /** The session, the task and random digits, by which copies of tasks of the same name are told apart. */
  assignmentId: z.string().min(1),
  itemId: z.string().min(1),
  /** The step that runs now, or comes next. */
  phase: z.enum(['implementation', 'review']),
  status: z.enum(['running', 'awaiting_review', 'awaiting_implementation', 'completed', 'blocked']),
  /** How the task was when the attempt began. */
  taskSignature: z.string(),
  ownedPaths: z.array(z.string()).optional(),
  /** Why it is blocked, or what it waits for. */
  reason: z.string().optional(),
  /** The summary of the verdict that has blocked it. Absent where no agent has given one. */
  summary: z.string().optional(),
  updatedAt: z.number(),
  worktreePath: z.string().optional(),
  branch: z.string().optional(),
  /** The plan says as well that it is blocked. */
  planBlocked: z.boolean().optional(),
  /** How often somebody has opened the task again in this run without changing it. */
  reopens: z.number().optional(),
  /** How often changes were requested. */
  rounds: z.number().optional(),
  implementationSummary: z.string().optional(),
  requestedChanges: z.string().optional(),
  /** The review is over, and the work has yet to reach the person's branch. */
  isApproved: z.boolean().optional(),
})
export type UltraAssignment = z.infer<typeof UltraAssignmentSchema>

/** The error for unreadable or duplicate assignments. To go on with them could do work twice. */
export function refuseAssignments(sessionId: string): Error {
  return new Error(`Invalid or duplicate Ultra assignment data for session "${sessionId}".`)
}

type Copied = Partial<Pick<UltraAssignment, 'branch' | 'worktreePath'>>

export function isOpenAssignment({ status }: UltraAssignment): boolean {
  return status !== 'completed' && status !== 'blocked'
}

/** No agent has given a verdict: its profile, its model or its answer was missing. */
export function hasFailed({ status, summary }: UltraAssignment): boolean {
  return status === 'blocked' && summary === undefined
}

/** Describes an assignment for people. One that is stored as running may have been stopped since. */
export function describeAssignment(assignment: UltraAssignment, isWorking: boolean): PlanAssignment {
  const { assignmentId, itemId, phase, status, isApproved, reason, rounds = 0, branch } = assignment
  return {
    assignmentId,
    itemId,
    phase: isApproved ? 'integration' : status === 'awaiting_implementation' ? 'implementation' : phase,
    status: status === 'completed' || status === 'blocked' ? status : isWorking ? 'working' : 'waiting',
    reason,
    ...(hasFailed(assignment) && { hasFailed: true }),
    rounds,
    branch,
  }
}

/** The copy in which a task is done, where it has one. */
export function readCopy({ worktreePath, branch }: Copied = {}): TaskCopy | undefined {
  return worktreePath !== undefined && branch !== undefined ? { worktreePath, branch } : undefined
}

/** The copy that nobody uses any more once the next assignment is stored. */
export function findOrphanCopy(previous: Copied | undefined, next: Copied): TaskCopy | undefined {
  const copy = readCopy(previous)
  return copy?.worktreePath === next.worktreePath && copy?.branch === next.branch ? undefined : copy
}

/** Changes with what is to be done, but not with who does it and what it has cost. */
export function ultraTaskFingerprint(item: PlanItem): string {
  const { id, title, type, doneWhen, ownedPaths, eligibleAgents, dependsOn, attachments, images } = item
  const imageDigests = images?.map((image) => hash('sha256', image))
  return JSON.stringify({
    id,
    title,
    type,
    doneWhen,
    ownedPaths,
    eligibleAgents,
    dependsOn,
    attachments,
    imageDigests,
  })
}
