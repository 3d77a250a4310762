import type { ModelMap } from '../catalog/index.ts'
import type { ProviderManifest, ProviderMetadata } from '../request/index.ts'

/** The kind of API that a provider speaks. */
export type ProviderProtocol = 'openai-responses' | 'openai-chat' | 'anthropic' | 'gemini'

/** The adapter that speaks to a provider. */
export type ProviderClient =
  | 'openai'
  | 'anthropic'
  | 'gemini'
  | 'vertex'
  | 'bedrock'
  | 'ai-sdk-community'
  | 'openai-compatible'

/** All that is said about a built-in provider. Its collection and its manifest follow from it. */
export interface ProviderSpec {
  id: string
  name: string
  description?: string
  /** "openai", "anthropic", "openai-compatible" and others. Decides protocol and client where they are not named. */
  family: string
  protocol?: ProviderProtocol
  client?: ProviderClient
  popular?: boolean
  /** "reasoning", "prompt-cache", "tools", "oauth". */
  capabilities?: string[]
  defaultModelId?: string
  /** The provider whose models this one serves. */
  modelsProviderId?: string
  modelsFactory?: () => ModelMap
  modelsSourceUrl?: string
  /** Environment variables that may hold the key. */
  apiKeyEnv?: string[]
  /** Where the provider works: "browser", "node". */
  env?: string[]
  docsUrl?: string
  defaults?: ProviderDefaults
  metadata?: ProviderMetadata
}

export interface ProviderDefaults {
  baseUrl?: string
  apiKeyEnv?: string[]
}

/** A provider with its models, as the engine and people's settings see it. */
export interface ModelCollection {
  provider: ProviderInfo
  models: ModelMap
}

export interface ProviderInfo {
  id: string
  name: string
  description?: string
  protocol?: ProviderProtocol
  client?: ProviderClient
  baseUrl?: string
  modelsSourceUrl?: string
  defaultModelId: string
  capabilities?: string[]
  /** Environment variables that may hold the key. */
  env?: string[]
  /** "system" for a built-in provider, "file" for one that people added. */
  source: 'system' | 'file'
  metadata?: ProviderMetadata
}

/** What the gateway knows of a built-in provider from the start. */
export interface BuiltinProvider {
  manifest: ProviderManifest
  defaults: ProviderDefaults
  client: ProviderClient
  protocol: ProviderProtocol
}
