import type { PromptCacheDiagnosis } from '../model/index.ts'

/** What somebody has seen at one point of a call's way, or of a part of the application. */
export interface DiagnosticStage {
  status: 'pass' | 'blocked' | 'unknown'
  /** For programs: "runtime-executor-deferred". */
  reasonCode: string
  metadata?: Record<string, unknown>
}

/** The way of a call, from its beginning. */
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

/** How the provider's cache has taken the last request. */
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
