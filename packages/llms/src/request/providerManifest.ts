import type { ModelPricing, PricingWindow } from '@loomdesk/engine-shared'

/** What the gateway knows of a provider. */
export interface ProviderManifest {
  id: string
  name: string
  description?: string
  defaultModelId: string
  models: GatewayModelDefinition[]
  /** "reasoning", "prompt-cache", "tools", "oauth". */
  capabilities?: string[]
  /** Where the provider works: "browser", "node". */
  env?: string[]
  /** The adapter that speaks to the provider: "openai", "anthropic", "openai-compatible" and others. */
  client?: string
  /** The default endpoint. */
  api?: string
  /** Environment variables that may hold the key. */
  apiKeyEnv?: string[]
  docsUrl?: string
  metadata?: ProviderMetadata
}

/** A model as a provider manifest lists it. */
export interface GatewayModelDefinition {
  id: string
  name: string
  providerId: string
  description?: string
  contextWindow?: number
  maxInputTokens?: number
  maxOutputTokens?: number
  /** "text", "tools", "reasoning", "prompt-cache", "images", "structured-output", "audio". */
  capabilities?: string[]
  metadata?: GatewayModelMetadata
}

export interface GatewayModelMetadata {
  family?: string
  pricing?: ModelPricing
  pricingWindows?: PricingWindow[]
  status?: string
  releaseDate?: string
  /** The model reasons unless the request turns it off. */
  reasoningDefaultOn?: boolean
  /** How much it can be told to think, as far as its provider or a person names that. */
  effortLevels?: readonly string[]
}

export interface ProviderMetadata {
  routing?: RoutingMetadata
  stickySession?: StickySessionSetting
  /** "anthropic-automatic" for a provider that works like Anthropic's API. `routing` counts more. */
  promptCacheStrategy?: string
  [key: string]: unknown
}

/** Which models of a provider take Anthropic's controls although its API has another shape. */
export interface RoutingMetadata {
  promptCache?: ModelRouting
  reasoning?: ModelRouting
}

export interface ModelRouting {
  /** "anthropic-cache-control" for the prompt cache, "anthropic-thinking" for reasoning, or a provider's own. */
  format: string
  routes: readonly ModelRoute[]
}

export type ModelRoute = (
  | { matcher: 'anthropic-compatible' }
  | { matcher: 'model-family'; family: string }
  | { matcher: 'model-id'; modelId: string }
) & {
  /** The route is only for models that list this capability. */
  requiredCapability?: string
}

/** How a provider wants to learn which requests belong to one session. */
export interface StickySessionSetting {
  /** The key of the request's metadata whose value is sent. */
  metadataKey: string
  transport: 'json-body' | 'header'
  /** The name of the body's field or of the header. */
  field: string
}
