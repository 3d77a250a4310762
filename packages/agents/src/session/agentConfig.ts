import type {
  AgentModelOptions,
  AgentTool,
  ApiKeyResolver,
  EngineLogger,
  ModelInfo,
  ProviderConfig,
  ProviderMessage,
  RequestToolApproval,
  TelemetryService,
  ToolContextMetadata,
  ToolDescription,
  ToolPolicies,
  UserFileContentLoader,
} from '@loomdesk/engine-shared'
import type { ExtensionSetupContext, SessionExtension } from '../extensions/types.ts'
import type { AgentRuntimeHooks, CompletionPolicy, PrepareTurnContext } from '../runtime/types.ts'
import type { LoopDetectionConfig } from './loopDetection.ts'
import type { DecideOnMistakes } from './mistakeTracker.ts'

type RequestChoice =
  | 'thinking'
  | 'reasoningEffort'
  | 'thinkingBudgetTokens'
  | 'fastMode'
  | 'temperature'
  | 'maxTokensPerTurn'
  | 'apiTimeoutMs'

/** How a session reaches its model, and what it asks of it. */
export interface ConnectionConfig extends Pick<AgentModelOptions, RequestChoice> {
  providerId: string
  modelId: string
  apiKey?: string
  /** Asked before each request, unless there is an `apiKey`. */
  apiKeyResolver?: ApiKeyResolver
  baseUrl?: string
  headers?: Record<string, string>
  /** The built-in provider that serves this one. */
  routingProviderId?: string
  /** The host's name for the account that pays for the requests. */
  accountId?: string
  /** The rest of the connection. It counts only for the provider that it names. */
  providerConfig?: ProviderConfig
  /** By model id. */
  knownModels?: Record<string, ModelInfo>
}

/** A connection with what else depends on the model. */
export type ModelChange = ConnectionConfig & Pick<AgentConfig, 'systemPrompt' | 'toolContextMetadata' | 'tools'>

/** Everything that a session's agent works with. It is replaced as a whole, never changed in place. */
export interface AgentConfig extends ConnectionConfig {
  sessionId?: string
  /** Set for an agent that another one has started. */
  parentAgentId?: string
  role?: string
  /** Stops this agent together with its parent. */
  abortSignal?: AbortSignal

  systemPrompt?: string
  /** Their names are unique. */
  tools?: readonly AgentTool[]
  /** Finds a tool that the agent does not have, but can load. */
  findWaitingTool?: (toolName: string) => AgentTool | undefined
  toolPolicies?: ToolPolicies
  requestToolApproval?: RequestToolApproval
  /** Facts of the session that every tool can read. */
  toolContextMetadata?: ToolContextMetadata
  /** More than 1 lets the calls of one answer run at the same time. */
  maxParallelToolCalls?: number

  maxIterations?: number
  completionPolicy?: CompletionPolicy
  /** Turned off, or with other thresholds than usual. */
  loopDetection?: false | Partial<LoopDetectionConfig>
  /** After so many failures in a row, the agent is stopped. */
  maxConsecutiveMistakes?: number
  /** Asked before that stop. */
  onMistakeLimit?: DecideOnMistakes

  extensions?: readonly SessionExtension[]
  /** What the extensions learn besides the session's id. */
  extensionContext?: Omit<ExtensionSetupContext, 'session'>
  hooks?: AgentRuntimeHooks
  /** Whether a failing extension fails the run ("throw") or is reported while the session goes on without it. */
  hookErrorMode?: 'throw' | 'ignore'
  /** Prepares the conversation before each model request, for example by compacting it. */
  prepareTurn?: SessionPrepareTurn
  /**
   * Hands over what the user typed while the agent works, each message once. After the agent's last word it may take its
   * time: the run goes on with the answer, or ends without one.
   */
  consumePendingUserMessage?: (isLastWord: boolean) => Promise<string | ProviderMessage | undefined>
  /** Told of the whole conversation once a person's message or the reply of a command is in it. A failure fails the run. */
  onMessagesChanged?: (messages: ProviderMessage[]) => Promise<void>
  userFileContentLoader?: UserFileContentLoader

  logger?: EngineLogger
  telemetry?: TelemetryService
}

/** Answers nothing when the request can go out as it is. */
export type SessionPrepareTurn = (input: SessionPrepareTurnInput) => Promise<SessionPreparedTurn | undefined>

export interface SessionPrepareTurnInput extends Pick<
  PrepareTurnContext,
  'countUsage' | 'emitStatusNotice' | 'forceCompaction'
> {
  agentId: string
  conversationId: string
  parentAgentId: string | null
  iteration: number
  /** The conversation in the stored form. Copy a message before you change it. */
  messages: ProviderMessage[]
  /** Builds them as the model would read them, which takes longer than all else. */
  readApiMessages: () => Promise<ProviderMessage[]>
  /** The message with which the running turn began. */
  openingMessageId?: string
  /** Describes images in words. Present when the model cannot see them. */
  prepareSummaryMessages?: SummaryPreparer
  abortSignal: AbortSignal
  systemPrompt: string
  tools: readonly ToolDescription[]
  model: { id: string; provider: string; info?: ModelInfo }
  /** The way to that model, for what the preparation itself asks of one. */
  connection: ProviderConfig
}

export type SummaryPreparer = (messages: ProviderMessage[], signal?: AbortSignal) => Promise<ProviderMessage[]>

export interface SessionPreparedTurn {
  /** Becomes the conversation, for good. */
  messages?: readonly ProviderMessage[]
  /** For this request only. Empty text counts. */
  systemPrompt?: string
}
