import { z } from 'zod'
import { ANALYSIS_SECTIONS } from '../constants/project.ts'
import { channel, type ChannelArea } from '../contract.ts'
import { PlanStatusSchema } from './plan.ts'

const text = z.string()
const id = text.min(1)
const title = text.trim().min(1)
/** ISO 8601. */
const time = text

export type AnalysisSection = (typeof ANALYSIS_SECTIONS)[number]

/** Markdown. */
const DocumentBlockSchema = z.object({ id, text })
export type DocumentBlock = z.infer<typeof DocumentBlockSchema>

/** What a project is about, as its people and agents have written it. */
export const ProjectDocumentSchema = z.object({
  idea: z.object({ text, writtenAt: time }),
  analysis: z.partialRecord(z.enum(ANALYSIS_SECTIONS), z.array(DocumentBlockSchema)),
})
export type ProjectDocument = z.infer<typeof ProjectDocumentSchema>

export const ProjectPhaseSchema = z.enum(['idea', 'analysis', 'plan', 'development', 'done'])

/** A project as lists have it. */
export const ProjectSummarySchema = z.object({
  id,
  organizationId: id,
  title: text,
  /** Newer services may know others than `ProjectPhaseSchema`. */
  phase: text,
  /** Such as "archived" and "paused". */
  flags: z.array(text),
  /** Whoever changes the project names the version that they have seen. */
  version: z.int(),
  /** Null while the analysis is open. */
  analysisClosedAt: time.nullable(),
  analysisClosedBy: text.nullable(),
  createdAt: time,
  updatedAt: time,
  /** Its folder on this computer. */
  repoPath: text.nullish(),
  budgetUsd: z.number().nullish(),
})
export type ProjectSummary = z.infer<typeof ProjectSummarySchema>

export const ProjectSchema = ProjectSummarySchema.extend({ document: ProjectDocumentSchema })
export type Project = z.infer<typeof ProjectSchema>

/** Being agreed on, being worked on, or done. */
export const PlanPhaseSchema = z.enum(['refinar', 'desarrollando', 'terminado'])

/** A plan that the project's people share. At most one of them works on it at a time. */
export const ProjectPlanSchema = z.object({
  /** Its tasks are kept under the same id. */
  id,
  title: text,
  description: text,
  /** One of `PlanPhaseSchema`, or what a newer service knows. */
  phase: text,
  /** "pausado" stands for a paused one. */
  flags: z.array(text),
  prUrl: text.nullish(),
  orderHint: z.int(),
  /** How its tasks stand, without those that were dropped. Older services don't say. */
  taskCounts: z.record(z.enum(['pending', 'in_progress', 'blocked', 'done']), z.int()).nullish(),
  createdAt: time.optional(),
  updatedAt: time,
  /** The account that works on it, and until when that holds. */
  reservedBy: text.nullish(),
  reservedByName: text.nullish(),
  reservedUntil: time.nullish(),
  /** Where the work that is done stands, for who goes on with it. */
  branch: text.nullish(),
  remote: text.nullish(),
  lastPushedCommit: text.nullish(),
  /** What the last one wrote who handed it over. */
  handoffSummary: text.nullish(),
  handoffBy: text.nullish(),
  handoffAt: time.nullish(),
})
export type ProjectPlan = z.infer<typeof ProjectPlanSchema>

/** A task of a project's plan as the account service keeps it. */
export const ProjectPlanTaskSchema = z.object({
  id,
  planId: id,
  projectId: id,
  title: text,
  dependsOn: z.array(text),
  orderHint: z.int(),
  status: PlanStatusSchema,
  /** Such as "planned". */
  origin: text,
  createdAt: time,
  updatedAt: time,
})
export type ProjectPlanTask = z.infer<typeof ProjectPlanTaskSchema>

/** One go at a plan, from its start until it is done or given up. */
export const ProjectPlanAttemptSchema = z.object({
  id,
  planId: id,
  projectId: id,
  /** The session that works on it, on the computer of whoever started it. */
  sessionId: id,
  startedBy: text.nullable(),
  startedByName: text,
  startedAt: time,
  /** Both null while it goes on. */
  finishedAt: time.nullable(),
  outcome: z.enum(['done', 'stopped', 'failed']).nullable(),
})
export type ProjectPlanAttempt = z.infer<typeof ProjectPlanAttemptSchema>

/** A file of the project's. Its content lies where `storageKey` says. */
export const ProjectAttachmentSchema = z.object({
  id,
  projectId: id,
  name: text,
  sizeBytes: z.int().nonnegative(),
  contentType: text,
  storageKey: text,
  /** The name of whoever added it. Empty where nobody knows. */
  uploadedBy: text.default(''),
  createdAt: time,
})
export type ProjectAttachment = z.infer<typeof ProjectAttachmentSchema>

/** What somebody adds to a project's document from outside. */
export const ProjectContributionSchema = z.object({
  id,
  projectId: id,
  /** The part of the document that it answers. */
  blockId: text.nullish(),
  authorName: text,
  authorKind: z.enum(['person', 'agent']),
  /** The model of an agent that has written it. */
  model: text.nullish(),
  /** The version of the project that the author has seen. */
  documentVersion: z.int(),
  text,
  createdAt: time,
  /** When the document took it up. */
  pickedUp: time.nullable(),
})
export type ProjectContribution = z.infer<typeof ProjectContributionSchema>

export const PROJECT_FAILURES = [
  'too_many_requests',
  'offline',
  /** The service is older than this application. */
  'not_deployed',
  'not_found',
  /** Somebody else works on the plan. */
  'reserved',
  'analysis_open',
  'checklist_item_conflict',
  /** It has changed since the version that the caller named. */
  'conflict',
  'session_invalid',
  'not_allowed',
  /** The account service has no room left on its disk. It often runs on this very computer. */
  'disk_full',
  'server_error',
] as const
export type ProjectFailure = (typeof PROJECT_FAILURES)[number]

export type ProjectResult<Success = unknown> = ({ ok: true } & Success) | { ok: false; error: ProjectFailure }

/** When the copy on this computer was taken. It is of now, unless the service is out of reach. */
interface Synced {
  lastSyncedAt: string
  /** The copy stands in for the service. */
  cached?: true
}

const ProjectInput = z.strictObject({ projectId: id })
/** Plans of projects go by the name of the session that first had them. */
const PlanInput = ProjectInput.extend({ sessionId: id })

const reading = { permission: 'local', remote: '*' } as const
const writing = { permission: 'project:refine', remote: '*' } as const
const launching = { permission: 'project:launch', remote: '*' } as const
const removing = { permission: 'project:archive', remote: '*' } as const

export const projectChannels = {
  'project:list': channel(reading, z.strictObject({ organizationId: id })).answers<
    ProjectResult<{ projects: ProjectSummary[] }>
  >(),
  'project:get': channel(reading, ProjectInput).answers<ProjectResult<{ project: Project } & Synced>>(),
  'project:create': channel(
    writing,
    z.strictObject({ organizationId: id, title, idea: text, repoPath: text.min(1) }),
  ).answers<ProjectResult<{ project: Project }>>(),
  /** Changes the given fields of a project. */
  'project:update': channel(
    writing,
    ProjectInput.extend({
      version: z.int(),
      title: title.optional(),
      document: ProjectDocumentSchema.optional(),
      phase: ProjectPhaseSchema.optional(),
      flags: z.array(text).optional(),
      budgetUsd: z.number().nonnegative().nullable().optional(),
    }),
  ).answers<ProjectResult<{ project: Project }>>(),
  /** Ends the analysis, and marks these contributions as taken up. */
  'project:close': channel(writing, ProjectInput.extend({ picked: z.array(id) })).answers<
    ProjectResult<{ project: Project }>
  >(),
  'project:reopen': channel(writing, ProjectInput).answers<ProjectResult<{ project: Project }>>(),
  'project:contributions': channel(reading, ProjectInput).answers<
    ProjectResult<{ contributions: ProjectContribution[] }>
  >(),
  'project:contribute': channel(writing, ProjectInput.extend({ text: title, blockId: id.optional() })).answers<
    ProjectResult<{ contributions: ProjectContribution[] }>
  >(),
  'project:attachments': channel(reading, ProjectInput).answers<ProjectResult<{ attachments: ProjectAttachment[] }>>(),
  /** Lists a file that lies among the project's own documents, at the path that `storageKey` gives. */
  'project:attach': channel(
    writing,
    ProjectInput.extend(
      ProjectAttachmentSchema.pick({ name: true, sizeBytes: true, contentType: true, storageKey: true }).shape,
    ),
  ).answers<ProjectResult<{ attachments: ProjectAttachment[] }>>(),
  /** Takes a file off the project's list. The file itself stays where it is. */
  'project:detach': channel(writing, ProjectInput.extend({ attachmentId: id })).answers<
    ProjectResult<{ attachments: ProjectAttachment[] }>
  >(),
} satisfies ChannelArea<'project'>

export const projectDeletionChannels = {
  /**
   * Deletes it for all of its members, with its sessions on this computer. A copy in which one of them works goes with its
   * work only when that session is named.
   */
  'project:delete': channel(removing, ProjectInput.extend({ removeWorktreesOf: z.array(id).optional() })).answers<
    | { ok: true; detachedSessions: number; trashedArtifacts: number; artifactsTrashError?: string }
    /** A deletion that is pending goes on with the next attempt, or the next start. The project may be gone already. */
    | { ok: false; error: ProjectFailure; deletionPending?: boolean; artifactsTrashError?: string }
  >(),
} satisfies ChannelArea<'project'>

export const projectPlanChannels = {
  'session:projectPlans': channel(reading, ProjectInput.extend({ projectPath: text.optional() })).answers<
    ProjectResult<{ plans: ProjectPlan[] } & Partial<Synced>>
  >(),
  /** The session id becomes that of the plan. */
  'session:projectCreate': channel(writing, PlanInput.extend({ title, description: text.optional() })).answers<
    ProjectResult<{ plans: ProjectPlan[] }>
  >(),
  /** Changes the given fields of a plan. Pausing a plan stops the work on it. */
  'session:projectUpdate': channel(
    writing,
    PlanInput.extend({
      title: title.optional(),
      description: text.optional(),
      phase: PlanPhaseSchema.optional(),
      flags: z.array(text).optional(),
      prUrl: text.nullable().optional(),
      orderHint: z.int().optional(),
    }),
  ).answers<ProjectResult<{ plan: ProjectPlan }>>(),
  /** Deletes it for all members. Sessions that worked on it stay as chats. */
  'session:projectRemove': channel(removing, PlanInput).answers<ProjectResult<{ plans: ProjectPlan[] }>>(),
  /** Keeps the plan for this account, or goes on doing so. */
  'session:projectReserve': channel(launching, PlanInput).answers<ProjectResult>(),
  'session:projectRelease': channel(launching, PlanInput).answers<ProjectResult>(),
  /** Frees the plan with a word for who goes on with it. */
  'session:projectHandOver': channel(launching, PlanInput.extend({ summary: title })).answers<
    ProjectResult<{ plan: ProjectPlan }>
  >(),
} satisfies ChannelArea<'session'>

export const projectLaunchChannels = {
  /** Answers the id of the session that works on the plan, which begins with the first call. */
  'session:projectStart': channel(
    launching,
    ProjectInput.extend({ planId: id, projectPath: text.min(1), environmentId: id }),
  ).answers<{ sessionId: string; worktreePath?: string }>(),
  /** What to send to that session so that it begins. */
  'session:projectLaunchPrompt': channel(
    launching,
    PlanInput.extend({
      executionSessionId: id,
      /** To go on until each task is done. */
      autonomo: z.boolean(),
      /** To agree on the plan, and build nothing yet. */
      refinar: z.boolean().optional(),
      /** Ignored: the copy of the session that executes the plan decides. */
      worktreePath: z.string().optional(),
    }),
  ).answers<ProjectResult<{ prompt: string }>>(),
} satisfies ChannelArea<'session'>

export const projectSessionChannels = {
  /** A session that belongs to no project becomes one of this project's. */
  'session:attachToProject': channel(launching, PlanInput).answers<void>(),
  'session:detachFromProject': channel(launching, z.strictObject({ sessionId: id })).answers<void>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts
    extends
      Contracts<typeof projectChannels>,
      Contracts<typeof projectDeletionChannels>,
      Contracts<typeof projectPlanChannels>,
      Contracts<typeof projectLaunchChannels>,
      Contracts<typeof projectSessionChannels> {}
  interface EventPayloads {
    /** A project, or one of its organization where only that is named. */
    'project-updated': { projectId?: string; organizationId?: string }
    /** The list of a project's plans has changed. */
    'plans-updated': { projectId: string }
  }
}
