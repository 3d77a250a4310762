import { type AgentModelOptions, type MessageModelInfo, messageToAgentMessages } from '@loomdesk/engine-shared'
import type { AgentRuntimeConfig, ToolExecutionMode } from '../runtime/types.ts'
import type { AgentConfig } from './agentConfig.ts'

/** What differs from run to run. The rest comes from the session's configuration. */
export interface AgentRuntimeConfigInput extends Omit<
  AgentRuntimeConfig,
  | 'completionPolicy'
  | 'consumePendingUserMessage'
  | 'maxIterations'
  | 'messageModelInfo'
  | 'modelOptions'
  | 'requestToolApproval'
  | 'toolExecution'
  | 'toolPolicies'
> {
  agentConfig: AgentConfig
}

export function createAgentRuntimeConfig({ agentConfig, ...run }: AgentRuntimeConfigInput): AgentRuntimeConfig {
  return {
    ...run,
    sessionId: run.sessionId ?? agentConfig.sessionId,
    systemPrompt: run.systemPrompt ?? agentConfig.systemPrompt,
    messageModelInfo: buildMessageModelInfo(agentConfig),
    modelOptions: buildModelOptions(agentConfig),
    consumePendingUserMessage: readPendingInput(agentConfig.consumePendingUserMessage),
    logger: run.logger ?? agentConfig.logger,
    telemetry: run.telemetry ?? agentConfig.telemetry,
    completionPolicy: agentConfig.completionPolicy,
    maxIterations: agentConfig.maxIterations,
    toolPolicies: agentConfig.toolPolicies,
    requestToolApproval: agentConfig.requestToolApproval,
    toolExecution: resolveToolExecution(agentConfig.maxParallelToolCalls),
  }
}

const MODEL_OPTIONS = [
  'thinking',
  'reasoningEffort',
  'fastMode',
  'temperature',
  'thinkingBudgetTokens',
  'maxTokensPerTurn',
  'apiTimeoutMs',
] as const

/** The options that the session sets, or nothing when it leaves all of them to the model. */
function buildModelOptions(agentConfig: AgentConfig): AgentModelOptions | undefined {
  const options = MODEL_OPTIONS.filter((name) => agentConfig[name] !== undefined).map((name) => [
    name,
    agentConfig[name],
  ])
  return options.length > 0 ? Object.fromEntries(options) : undefined
}

function buildMessageModelInfo({ modelId, providerId, knownModels }: AgentConfig): MessageModelInfo {
  const family = knownModels?.[modelId]?.family
  return { id: modelId, provider: providerId, ...(family && { family }) }
}

/** Without a choice, one call waits for the other: two edits of one file must not meet. */
function resolveToolExecution(maxParallelToolCalls = 1): ToolExecutionMode {
  return maxParallelToolCalls > 1 ? 'parallel' : 'sequential'
}

function readPendingInput(
  consume: AgentConfig['consumePendingUserMessage'],
): AgentRuntimeConfig['consumePendingUserMessage'] {
  if (!consume) return undefined
  return async () => {
    const input = await consume()
    if (input === undefined || typeof input === 'string') return input
    const [message, ...others] = messageToAgentMessages(input)
    if (message?.role === 'user' && others.length === 0) return message
    throw new Error('Pending input must contain one user message')
  }
}
