import type { AgentTool, ToolPolicies } from '@loomdesk/engine-shared'
import { createDefaultExecutors, type ExecutorOptions } from '../executors/defaultExecutors.ts'
import { filterAvailableTools } from './agentTools.ts'
import type { SkillsExecutor } from './skillsTool.ts'
import { submitSummary } from './submitTool.ts'
import { describeFamilies } from './toolCatalog.ts'
import { overlay, type ToolConfiguration } from './toolConfiguration.ts'
import type { ToolExecutors } from './toolExecutors.ts'
import { createDefaultTools, type ToolIndexDescriptor } from './toolFamilies.ts'
import {
  DEFAULT_MODEL_TOOL_ROUTING_RULES,
  resolveContextMode,
  resolveToolRoutingConfig,
  ToolPresets,
  type ToolRoutingRule,
} from './toolPresets.ts'

interface BuiltinToolsOptions extends ToolConfiguration {
  /** For the executors that the engine brings along. */
  executorOptions?: ExecutorOptions
  /** Added to the engine's own, or in their place. */
  executors?: ToolExecutors
}

/** Builds the built-in tools over the engine's own executors. */
function createBuiltinTools({ executorOptions, executors, ...config }: BuiltinToolsOptions = {}): AgentTool[] {
  return createDefaultTools({ ...config, executors: { ...createDefaultExecutors(executorOptions), ...executors } })
}

export interface BuiltinToolsListRequest {
  /** The root of the session's workspace. */
  cwd: string
  providerId: string
  modelId: string
  mode?: unknown
  /** In place of the rules that the engine has for some models. */
  toolRoutingRules?: readonly ToolRoutingRule[]
  toolPolicies?: ToolPolicies
  executorOptions?: ExecutorOptions
  executorOverrides?: ToolExecutors
  skillsExecutor?: SkillsExecutor
  /** The time limit of a command, a search and the reading of a file. */
  toolTimeoutMs?: number
}

/** The built-in tools of one session. */
export function createBuiltinToolsList(request: BuiltinToolsListRequest): AgentTool[] {
  return createBuiltinFamilies(request).flatMap(({ tools }) => tools)
}

/** Whether a session would get the `skills` tool, whatever skills there are. */
export function isSkillsToolEnabledForSession({
  toolExecutors,
  ...request
}: Omit<BuiltinToolsListRequest, 'executorOverrides' | 'skillsExecutor'> & { toolExecutors?: ToolExecutors }): boolean {
  const tools = createBuiltinToolsList({ ...request, executorOverrides: toolExecutors, skillsExecutor: async () => '' })
  return tools.some(({ name }) => name === 'skills')
}

export interface BuiltinFamily extends ToolIndexDescriptor {
  tools: readonly AgentTool[]
}

/** The built-in tools of one session by family, as people know them. */
export function createBuiltinFamilies(request: BuiltinToolsListRequest): BuiltinFamily[] {
  const { cwd, providerId, modelId, toolPolicies, executorOptions, executorOverrides, toolTimeoutMs = 0 } = request
  const mode = resolveContextMode(request.mode)
  const rules = request.toolRoutingRules ?? DEFAULT_MODEL_TOOL_ROUTING_RULES
  const flags = overlay(ToolPresets[mode], resolveToolRoutingConfig(providerId, modelId, mode, rules))
  const timeoutMs = toolTimeoutMs > 0 ? toolTimeoutMs : undefined

  const built = createBuiltinTools({
    ...flags,
    cwd,
    bashTimeoutMs: executorOptions?.bash?.timeoutMs ?? timeoutMs,
    searchTimeoutMs: timeoutMs,
    fileReadTimeoutMs: timeoutMs,
    executorOptions,
    executors: {
      skills: request.skillsExecutor,
      ...(mode === 'yolo' && { submit: submitSummary }),
      ...executorOverrides,
    },
  })
  const tools = filterAvailableTools(built, toolPolicies)

  const catalog = describeFamilies(flags)
  const orphan = tools.find(({ name }) => !catalog.some((entry) => entry.headlessToolNames.includes(name)))
  if (orphan) throw new Error(`Built-in tool "${orphan.name}" has no owner-derived index descriptor.`)
  return catalog.flatMap((entry) => {
    const own = tools.filter(({ name }) => entry.headlessToolNames.includes(name))
    return own.length > 0 ? [{ ...entry, tools: own }] : []
  })
}
