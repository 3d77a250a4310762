import { z } from 'zod'
import {
  ProjectAttachmentSchema,
  ProjectContributionSchema,
  ProjectPlanAttemptSchema,
  ProjectPlanSchema,
  ProjectPlanTaskSchema,
} from './project.ts'

// What the application asks of the account service for a project, as far as no channel says it already.

const id = z.string().min(1)
const title = z.string().trim().min(1)

const OfProject = z.object({ projectId: id })
const OfPlan = OfProject.extend({ planId: id })
const OfTask = OfPlan.extend({ taskId: id })

export const ContributionRequest = OfProject.extend({
  blockId: id.optional(),
  text: title,
  authorKind: ProjectContributionSchema.shape.authorKind,
  model: z.string().optional(),
})

export const AttachmentRequest = OfProject.extend(
  ProjectAttachmentSchema.pick({ name: true, sizeBytes: true, contentType: true, storageKey: true }).shape,
)
export const AttachmentRemovalRequest = OfProject.extend({ attachmentId: id })

export const PlanCreationRequest = OfProject.extend({
  /** That of the session whose plan becomes the project's. */
  id: id.optional(),
  title,
  description: z.string().optional(),
})
export const PlanRequest = OfPlan
/** Changes what it names. */
export const PlanUpdateRequest = OfPlan.extend({
  ...ProjectPlanSchema.pick({ description: true, phase: true, flags: true, prUrl: true, orderHint: true }).partial()
    .shape,
  title: title.optional(),
})
export const PlanPushRequest = OfPlan.extend({ branch: id, remote: id, commit: id })
export const PlanHandOverRequest = OfPlan.extend({ summary: title })

const TaskContent = ProjectPlanTaskSchema.pick({
  title: true,
  dependsOn: true,
  orderHint: true,
  status: true,
  origin: true,
}).partial()
/** Under an id that the caller chooses. One that the plan has already is changed. */
export const TaskCreationRequest = OfPlan.extend({ ...TaskContent.shape, id, title: z.string() })
/** Changes what it names. */
export const TaskUpdateRequest = OfTask.extend(TaskContent.shape)
export const TaskRequest = OfTask
export const TaskOrderRequest = OfPlan.extend({ taskIds: z.array(id) })

export const AttemptStartRequest = OfPlan.extend({ sessionId: id })
export const AttemptFinishRequest = OfProject.extend({
  attemptId: id,
  outcome: ProjectPlanAttemptSchema.shape.outcome.unwrap(),
})
