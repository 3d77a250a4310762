import type {
  AgentMessage,
  AgentModelRequest,
  ApiKeyResolver,
  ReasoningRequest,
  ToolDescription,
} from '@loomdesk/engine-shared'
import type { GatewayModelDefinition, ProviderManifest } from './providerManifest.ts'

/** One question to one model. */
export interface GatewayRequest {
  providerId: string
  modelId: string
  systemPrompt?: string
  messages: readonly AgentMessage[]
  tools?: readonly ToolDescription[]
  /** The most tokens that the answer may have. */
  maxTokens?: number
  temperature?: number
  responseFormat?: 'json'
  fastMode?: boolean
  /** `sessionId` in it is the scope of the prompt cache. */
  metadata?: Record<string, unknown>
  /** Ids by which telemetry ties a request to its run. */
  attribution?: Record<string, unknown>
  reasoning?: ReasoningRequest
  signal?: AbortSignal
  onToolCallBegun?: AgentModelRequest['onToolCallBegun']
  onStopped?: AgentModelRequest['onStopped']
}

/** What the gateway hands to every step that shapes a request. */
export interface ProviderCallContext {
  provider: ProviderManifest
  config: GatewayProviderConfig
  model: GatewayModelDefinition
}

/** A provider as one model handler wants to reach it. */
export interface GatewayProviderConfig {
  providerId: string
  /** The built-in provider that serves this one. */
  routingProviderId?: string
  /** The host's name for the account that pays for the requests. */
  accountId?: string
  apiKey?: string
  /** Asked before each request, unless there is an `apiKey`. */
  apiKeyResolver?: ApiKeyResolver
  baseUrl?: string
  headers?: Record<string, string>
  timeoutMs?: number
  fetch?: typeof fetch
  defaultModelId?: string
  /** Laid over the manifest's models. */
  models?: Omit<GatewayModelDefinition, 'providerId'>[]
  /** What only this provider's module understands, such as a cloud region. */
  options?: Record<string, unknown>
}
