import type { WorkflowDefinition, WorkflowProvenance, WorkflowStepKind } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

const id = z.string().trim().min(1)

const stepKinds = ['inspect', 'implement', 'review', 'summarize', 'delegate'] as const satisfies WorkflowStepKind[]

export const WorkflowStep = z.strictObject({
  id,
  kind: z.enum(stepKinds),
  objective: z.string(),
  maxIterations: z.int(),
})

const node = { id, next: id.optional() }

/** The engine checks whether one can get through it. */
export const WorkflowGraph = z.strictObject({
  version: z.literal(2),
  entry: id,
  nodes: z.array(
    z.discriminatedUnion('type', [
      z.strictObject({ ...node, type: z.literal('step'), step: WorkflowStep }),
      z.strictObject({ ...node, type: z.literal('parallel'), branches: z.array(id) }),
      z.strictObject({ ...node, type: z.literal('pipeline'), stages: z.array(id) }),
      z.strictObject({
        ...node,
        type: z.literal('branch'),
        cases: z.array(z.strictObject({ when: z.string(), target: id })),
        otherwise: id.optional(),
      }),
      z.strictObject({
        ...node,
        type: z.literal('bounded-loop'),
        body: id,
        maxRounds: z.int(),
        until: z.string().optional(),
      }),
      z.strictObject({ ...node, type: z.literal('aggregate'), inputs: z.array(id) }),
    ]),
  ),
  terminals: z.array(id),
  limits: z.strictObject({ maxConcurrency: z.int(), maxDepth: z.int() }),
})

/** Publishes a new version. None is ever rewritten. */
export const WorkflowSaveInput = z.strictObject({
  id,
  /** The version from which the edit starts; 1 for a new workflow. */
  version: z.int().min(1),
  name: id,
  profileId: id,
  modelId: id,
  steps: z.array(WorkflowStep),
  graph: WorkflowGraph.optional(),
  /** Takes the place of steps and graph. */
  script: id.optional(),
  maxUnitsPerRun: z.int().min(1).nullable().optional(),
  maxRunsPerSchedule: z.int().min(1).optional(),
  /** Refuses an id that another workflow has. */
  isNew: z.boolean().optional(),
})
export type WorkflowSaveInput = z.infer<typeof WorkflowSaveInput>

/** One version of a workflow. In lists, the first row of an id is its newest version. */
export interface WorkflowRow extends Pick<
  WorkflowDefinition,
  'graph' | 'id' | 'modelId' | 'name' | 'steps' | 'version'
> {
  maxUnitsPerRun: number | null
  maxRunsPerSchedule: number
  /** When a run of any version has begun last. */
  lastRunAt?: number | undefined
  provenance?: WorkflowProvenance | undefined
}

/** "paused" goes on where it was, once somebody wants it to. The last three are final. */
export type WorkflowRunStatus = 'running' | 'paused' | 'passed' | 'failed' | 'cancelled'

/** A workflow that agents work off in a session, or have worked off there. */
export interface WorkflowRunRow {
  runId: string
  sessionId: string
  workflowId: string
  workflowVersion: number
  /** Of the version that runs. */
  name: string
  status: WorkflowRunStatus
  completedStepIds: string[]
  stepCount: number
  /** The step that has begun last, by its place among all. */
  step?: { position: number; name: string } | undefined
  createdAt: number
  updatedAt: number
  /** Why it has paused: the person wanted it, has stopped the session, has closed the application, or `error` says it. */
  pausedBy?: 'pause' | 'stop' | 'closing' | 'failure' | undefined
  error?: string | undefined
}

const RunInput = SessionInput.extend({ runId: id })

export const workflowChannels = {
  'workflow:list': channel({ permission: LOCAL, remote: '*' }, z.undefined()).answers<WorkflowRow[]>(),
  'workflow:save': channel({ permission: LOCAL, remote: '*' }, WorkflowSaveInput).answers<WorkflowRow[]>(),
  'workflow:delete': channel(
    { permission: LOCAL, remote: '*' },
    z.strictObject({ id, version: z.int().min(1) }),
  ).answers<WorkflowRow[]>(),
  /** Answers as soon as the run has begun. With `runId`, one that has paused goes on. */
  'workflow:run': channel(
    { permission: LOCAL, remote: ofSession('write') },
    SessionInput.extend({
      workflowId: id,
      version: z.int().min(1),
      runId: id.optional(),
      /** Texts, numbers and booleans, which every step is told. */
      variables: z.unknown().optional(),
    }),
  ).answers<{ runId: string }>(),
  /** Ends the step at work, which begins anew when the run goes on. False when nothing of it runs. */
  'workflow:run:pause': channel({ permission: LOCAL, remote: ofSession('stop') }, RunInput).answers<boolean>(),
  /** Ends a run for good, also one that has only paused. */
  'workflow:run:stop': channel({ permission: LOCAL, remote: ofSession('stop') }, RunInput).answers<boolean>(),
  /** The newest first. */
  'workflow:run:list': channel(
    {
      permission: LOCAL,
      remote: (input) => ('sessionId' in input ? ofSession('read')(input) : ['*']),
    },
    z.union([SessionInput, z.strictObject({ projectId: id })]),
  ).answers<WorkflowRunRow[]>(),
} satisfies ChannelArea<'workflow'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof workflowChannels> {}
  interface SessionEventPayloads {
    /** How a run stands now. */
    'workflow-run-updated': WorkflowRunRow
  }
}
