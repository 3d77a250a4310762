import type { EngineLogger } from '../logging/index.ts'
import type { TelemetryService } from '../telemetry/index.ts'
import type { ModelInfo } from './modelInfo.ts'

/**
 * Gives the key for the next request, for accounts whose keys end after a while. It is told of a key that the provider has
 * refused, and renews it unless that was done meanwhile. It fails with the `status` 401 when the person has to sign in.
 */
export type ApiKeyResolver = (refusedKey?: string) => Promise<string | undefined>

/** Everything that it takes to reach one model of one provider for one session. */
export interface ProviderConfig {
  providerId: string
  modelId?: string

  /** Used before `accessToken`. */
  apiKey?: string
  /** Asked before each request, unless there is an `apiKey`. */
  apiKeyResolver?: ApiKeyResolver
  accessToken?: string
  baseUrl?: string
  headers?: Record<string, string>
  /** The time limit of one request. */
  timeoutMs?: number
  fetch?: typeof fetch

  /** Takes the place of the catalogue's models of this provider. */
  knownModels?: Record<string, ModelInfo>
  modelCatalog?: Record<string, unknown>

  thinking?: boolean
  reasoningEffort?: string
  thinkingBudgetTokens?: number
  maxOutputTokens?: number
  temperature?: number
  responseFormat?: 'json'
  fastMode?: boolean
  /** Requests of the same scope share the provider's prompt cache. */
  cacheScopeId?: string

  /** Stops the first request already; later ones can be given another signal. */
  abortSignal?: AbortSignal
  logger?: EngineLogger
  extensionContext?: ProviderExtensionContext

  /** The built-in provider that serves this one. */
  routingProviderId?: string
  /** The host's name for the account that pays for the requests. Two accounts of one provider differ in it. */
  accountId?: string
  /** The kind of API, such as "anthropic" or "openai-compatible". */
  clientType?: string
  region?: string
  apiLine?: string
  openRouterProviderSorting?: string
  useCrossRegionInference?: boolean
  useGlobalInference?: boolean

  aws?: AwsOptions
  gcp?: { projectId?: string; region?: string }
  azure?: { apiVersion?: string; useIdentity?: boolean }
  oca?: { mode?: string; usePromptCache?: boolean }
  sap?: Record<string, unknown>
  codex?: Record<string, unknown>
  claudeCode?: Record<string, unknown>
  opencode?: Record<string, unknown>
  geminiCli?: Record<string, unknown>
  antigravity?: Record<string, unknown>
}

/** What the host hands to providers. */
export interface ProviderExtensionContext {
  logger?: EngineLogger
  telemetry?: TelemetryService
  [key: string]: unknown
}

export interface AwsOptions {
  accessKey?: string
  secretKey?: string
  sessionToken?: string
  authentication?: string
  profile?: string
  endpoint?: string
  customModelBaseId?: string
  usePromptCache?: boolean
}
