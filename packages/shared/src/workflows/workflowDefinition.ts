export const WORKFLOW_STEP_KINDS = ['inspect', 'implement', 'review', 'summarize', 'delegate'] as const
export type WorkflowStepKind = (typeof WORKFLOW_STEP_KINDS)[number]

/** A piece of work for an agent, in words. */
export interface WorkflowStep {
  id: string
  kind: WorkflowStepKind
  objective: string
  maxIterations: number
}

/** One way through steps. Each node goes on with `next` when it is done. */
export type WorkflowNode = { id: string; next?: string | undefined } & (
  | { type: 'step'; step: WorkflowStep }
  /** Side by side. */
  | { type: 'parallel'; branches: string[] }
  /** One after the other. */
  | { type: 'pipeline'; stages: string[] }
  /** The first case that holds. */
  | { type: 'branch'; cases: { when: string; target: string }[]; otherwise?: string | undefined }
  /** Until the condition holds, if there is one, and at most so many times. */
  | { type: 'bounded-loop'; body: string; maxRounds: number; until?: string | undefined }
  /** Runs those that have not run yet, and joins the results of all. */
  | { type: 'aggregate'; inputs: string[] }
)

export interface WorkflowGraph {
  version: 2
  entry: string
  nodes: WorkflowNode[]
  /** Where a walk ends. */
  terminals: string[]
  limits: { maxConcurrency: number; maxDepth: number }
}

export type WorkflowProvenance =
  | { kind: 'plugin'; pluginId: string; packageVersion: string }
  | { kind: 'automation'; ownerId: string }

/** One version of a workflow. Where there is a graph, it decides the way, and not the list of steps. */
export interface WorkflowDefinition {
  id: string
  version: number
  name: string
  /** "session" for the one that the session has. */
  profileId: string
  modelId: string
  steps: WorkflowStep[]
  graph?: WorkflowGraph | undefined
  budget: {
    maxRunsPerSchedule: number
    /** Of steps. Null for no limit. */
    maxUnitsPerRun: number | null
    maxTokensPerRun?: number | undefined
    /** In US dollars. */
    maxCostUsdPerRun?: number | undefined
  }
  retry: { maxAttempts: number; backoffMs: number }
  squad?: { squadId: string; agentIds: string[] } | undefined
  /** Absent for one that a person has made. */
  provenance?: WorkflowProvenance | undefined
  /** What a plug-in brings along. */
  permissions?: { revision: number; capabilities: string[]; policyHash: string } | undefined
}

/** What a finished step leaves for those after it. */
export interface WorkflowStepResult {
  stepId: string
  kind: WorkflowStepKind
  text: string
  tokensUsed: number
  costUsd: number
  unitsUsed: number
}

export type WorkflowVariables = Readonly<Record<string, string | number | boolean>>
