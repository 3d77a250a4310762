import { z } from 'zod'
import {
  PlanPhaseSchema,
  ProjectAttachmentSchema,
  ProjectContributionSchema,
  ProjectPlanAttemptSchema,
  ProjectPlanSchema,
  ProjectPlanTaskSchema,
} from './project.ts'

// What the application asks of the account service for a project, as far as no channel says it already.

const id = z.string().min(1)
const title = z.string().trim().min(1)

export const ProjectRequest = z.object({ projectId: id })
export const PlanRequest = ProjectRequest.extend({ planId: id })
export const TaskRequest = PlanRequest.extend({ taskId: id })

export const ContributionRequest = ProjectRequest.extend({
  blockId: id.optional(),
  text: title,
  authorKind: ProjectContributionSchema.shape.authorKind,
  model: z.string().optional(),
})

export const AttachmentRequest = ProjectRequest.extend(
  ProjectAttachmentSchema.pick({ name: true, sizeBytes: true, contentType: true, storageKey: true }).shape,
)
export const AttachmentRemovalRequest = ProjectRequest.extend({ attachmentId: id })

export const PlanCreationRequest = ProjectRequest.extend({
  /** The id of the session whose plan becomes the project's. */
  id: id.optional(),
  title,
  description: z.string().optional(),
})
/** Changes the given fields of a plan. */
export const PlanUpdateRequest = PlanRequest.extend({
  ...ProjectPlanSchema.pick({ description: true, flags: true, prUrl: true, orderHint: true }).partial().shape,
  phase: PlanPhaseSchema.optional(),
  title: title.optional(),
})
export const PlanPushRequest = PlanRequest.extend({ branch: id, remote: id, commit: id })
export const PlanHandOverRequest = PlanRequest.extend({ summary: title })

const TaskContent = ProjectPlanTaskSchema.pick({
  title: true,
  dependsOn: true,
  orderHint: true,
  status: true,
  origin: true,
}).partial()
/** Creates a task under an id that the caller chooses, or changes the task that has this id already. */
export const TaskCreationRequest = PlanRequest.extend({ ...TaskContent.shape, id, title: z.string() })
/** Changes the given fields of a task. */
export const TaskUpdateRequest = TaskRequest.extend(TaskContent.shape)
export const TaskOrderRequest = PlanRequest.extend({ taskIds: z.array(id) })

export const AttemptStartRequest = PlanRequest.extend({ sessionId: id })
export const AttemptFinishRequest = ProjectRequest.extend({
  attemptId: id,
  outcome: ProjectPlanAttemptSchema.shape.outcome.unwrap(),
})
