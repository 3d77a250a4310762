import type { PromptCacheDiagnosis } from '../model/index.ts'

/** The finding for one stage of a tool call, or for one component of the application. */
export interface DiagnosticStage {
  status: 'pass' | 'blocked' | 'unknown'
  /** For programs: "runtime-executor-deferred". */
  reasonCode: string
  metadata?: Record<string, unknown>
}

/** The stages of a tool call, in their order. */
export type ToolStage = 'routing' | 'permission' | 'capability' | 'schema' | 'executor' | 'presenter' | 'bridge'

/** What a session needs of the application. */
export type SystemComponent =
  | 'providers'
  | 'artifacts'
  | 'backgroundJobs'
  | 'hooksPlugins'
  | 'scheduler'
  | 'remote'
  | 'lsp'
  | 'mcp'

interface FirstFailure<Name> {
  /** The first in order that is blocked. */
  firstFailure?: { name: Name; stage: DiagnosticStage }
}

/** What the provider's cache has made of the last request. */
export type PromptCacheSummary = Pick<
  PromptCacheDiagnosis,
  'changedSegments' | 'classification' | 'providerId' | 'sequence' | 'strategy'
>

export interface ToolDoctorReport extends FirstFailure<ToolStage> {
  kind: 'tool-doctor'
  toolName: string
  toolCallId?: string
  stages: Record<ToolStage, DiagnosticStage>
  promptCache?: PromptCacheSummary
}

export interface SystemDoctorReport extends FirstFailure<SystemComponent> {
  kind: 'system-doctor'
  components: Record<SystemComponent, DiagnosticStage>
}
