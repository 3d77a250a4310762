import type {
  DiagnosticStage,
  PromptCacheSummary,
  SystemComponent,
  SystemDoctorReport,
  ToolDoctorReport,
  ToolStage,
} from '@loomdesk/engine-shared'

const TOOL_STAGES: readonly ToolStage[] = [
  'routing',
  'permission',
  'capability',
  'schema',
  'executor',
  'presenter',
  'bridge',
]

const SYSTEM_COMPONENTS: readonly SystemComponent[] = [
  'providers',
  'artifacts',
  'backgroundJobs',
  'hooksPlugins',
  'scheduler',
  'remote',
  'lsp',
  'mcp',
]

export interface ToolDoctorInput {
  toolName: string
  toolCallId?: string
  stages?: Partial<Record<ToolStage, DiagnosticStage>>
  promptCache?: PromptCacheSummary
}

export interface SystemDoctorInput {
  components?: Partial<Record<SystemComponent, DiagnosticStage>>
}

/** Puts together what was seen of a tool, or of one call, and names the first obstacle. */
export function diagnoseToolCall({ toolName, toolCallId, stages, promptCache }: ToolDoctorInput): ToolDoctorReport {
  const { all, firstFailure } = complete(TOOL_STAGES, stages)
  return {
    kind: 'tool-doctor',
    toolName,
    ...(toolCallId !== undefined && { toolCallId }),
    stages: all,
    ...(firstFailure && { firstFailure }),
    ...(promptCache && { promptCache: summarize(promptCache) }),
  }
}

/** Puts together what was seen of the services that sessions need, and names the first obstacle. */
export function diagnoseSystem({ components }: SystemDoctorInput = {}): SystemDoctorReport {
  const { all, firstFailure } = complete(SYSTEM_COMPONENTS, components)
  return { kind: 'system-doctor', components: all, ...(firstFailure && { firstFailure }) }
}

function complete<Name extends string>(names: readonly Name[], seen: Partial<Record<Name, DiagnosticStage>> = {}) {
  const all = Object.fromEntries(names.map((name) => [name, seen[name] ?? unknownStage()])) as Record<
    Name,
    DiagnosticStage
  >
  const failing = names.find((name) => all[name].status === 'blocked')
  return { all, firstFailure: failing && { name: failing, stage: all[failing] } }
}

/** Nobody has looked. */
function unknownStage(): DiagnosticStage {
  return { status: 'unknown', reasonCode: 'not-observed' }
}

/** Observations hold more, such as the digests of what was sent. */
function summarize({ providerId, strategy, classification, changedSegments, sequence }: PromptCacheSummary) {
  return { providerId, strategy, classification, changedSegments, sequence }
}
