/*
 * Builds the configuration of one agent run out of the session's lasting settings and the values
 * that belong to this run. Options the session leaves unset are not passed to the model, and the
 * limit on parallel calls becomes a mode. Input that waits in the session is wrapped so that the
 * runtime gets either plain text or one user message.
 */
import { type AgentModelOptions, type MessageModelInfo, messageToAgentMessages } from '@loomdesk/engine-shared'
import type { AgentRuntimeConfig, ToolExecutionMode } from '../runtime/types.ts'
import type { AgentConfig } from './agentConfig.ts'

/** What differs from run to run. The rest comes from the session's configuration. */
export interface AgentRuntimeConfigInput extends Pick<
  AgentRuntimeConfig,
  | 'agentId'
  | 'conversationId'
  | 'hooks'
  | 'initialMessages'
  | 'model'
  | 'prepareTurn'
  | 'systemPrompt'
  | 'toolContextMetadata'
> {
  agentConfig: AgentConfig
}

/**
 * The run's system prompt wins unless it is null or undefined. Metadata for the tools is merged,
 * and the run's value wins where both name the same key.
 */
export function createAgentRuntimeConfig({ agentConfig, ...run }: AgentRuntimeConfigInput): AgentRuntimeConfig {
  const { sessionId, parentAgentId, role, tools, findWaitingTool, toolPolicies, toolContextMetadata } = agentConfig
  const { requestToolApproval, completionPolicy, maxIterations, logger, telemetry } = agentConfig
  return {
    ...run,
    sessionId,
    parentAgentId,
    agentRole: role,
    systemPrompt: run.systemPrompt ?? agentConfig.systemPrompt,
    messageModelInfo: buildMessageModelInfo(agentConfig),
    modelOptions: buildModelOptions(agentConfig),
    tools,
    findWaitingTool,
    toolPolicies,
    toolContextMetadata: { ...toolContextMetadata, ...run.toolContextMetadata },
    requestToolApproval,
    toolExecution: resolveToolExecution(agentConfig.maxParallelToolCalls),
    completionPolicy,
    maxIterations,
    consumePendingUserMessage: readPendingInput(agentConfig.consumePendingUserMessage),
    logger,
    telemetry,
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
  // Only undefined counts as unset, so `fastMode: false` and a temperature of 0 still reach the
  // model.
  const options = MODEL_OPTIONS.filter((name) => agentConfig[name] !== undefined).map((name) => [
    name,
    agentConfig[name],
  ])
  return options.length > 0 ? Object.fromEntries(options) : undefined
}

function buildMessageModelInfo({ modelId, providerId, knownModels }: AgentConfig): MessageModelInfo {
  // Without an entry for the model, the `family` member is left out altogether.
  const family = knownModels?.[modelId]?.family
  return { id: modelId, provider: providerId, ...(family && { family }) }
}

/** Without a choice, one call waits for the other: two edits of one file must not meet. */
function resolveToolExecution(maxParallelToolCalls = 1): ToolExecutionMode {
  // Just the step above 1 matters here: limits of 2 and 8 both give "parallel".
  return maxParallelToolCalls > 1 ? 'parallel' : 'sequential'
}

function readPendingInput(
  consume: AgentConfig['consumePendingUserMessage'],
): AgentRuntimeConfig['consumePendingUserMessage'] {
  if (!consume) return undefined
  return async (isLastWord) => {
    const input = await consume(isLastWord)
    if (input === undefined || typeof input === 'string') return input
    // The conversion answers a list, but the runtime takes one message. Anything other than a
    // single user message is refused, so that no part of it is lost unnoticed.
    const [message, ...others] = messageToAgentMessages(input)
    if (message?.role === 'user' && others.length === 0) return message
    throw new Error('Pending input must contain one user message')
  }
}
