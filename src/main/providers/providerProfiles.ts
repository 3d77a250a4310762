/*
 * Ties each provider type to its way of access and to the function that lists its models. Other
 * code looks a type up here instead of branching on it: catalogue entries and stored records both
 * take their access mode from this table.
 */
import type { ProviderAuthMode, ProviderType } from '@loomdesk/ipc/areas/provider'
import { listAnthropicModels } from './discovery/anthropicModels.ts'
import { listCompatibleModels, listLmStudioModels, listOpenAiModels } from './discovery/compatibleModels.ts'
import { listCodexModels } from './discovery/codexModels.ts'
import type { DiscoveredModel, DiscoveryRequest } from './discovery/discoveredModel.ts'
import { listGeminiModels } from './discovery/geminiModels.ts'
import { listOllamaModels } from './discovery/ollamaModels.ts'

/** All that sets one type of provider apart. */
interface ProviderProfile {
  /**
   * Overrules a mode that was stored or entered; with "oauth-native", `settleAccess` drops the
   * base address too.
   */
  authMode: ProviderAuthMode
  /** Asks the provider which models it serves now. */
  listModels(request: DiscoveryRequest): Promise<DiscoveredModel[]>
}

/**
 * Keyed by the whole of `ProviderType`, so a new type without a profile fails type checking.
 */
export const PROVIDER_PROFILES: Readonly<Record<ProviderType, ProviderProfile>> = {
  anthropic: { authMode: 'api-key', listModels: listAnthropicModels },
  openai: { authMode: 'api-key', listModels: listOpenAiModels },
  gemini: { authMode: 'api-key', listModels: listGeminiModels },
  zai: { authMode: 'api-key', listModels: listCompatibleModels },
  'zai-coding-plan': { authMode: 'api-key', listModels: listCompatibleModels },
  'openai-compatible': { authMode: 'api-key', listModels: listCompatibleModels },
  ollama: { authMode: 'api-key', listModels: listOllamaModels },
  lmstudio: { authMode: 'api-key', listModels: listLmStudioModels },
  'openai-codex-oauth': { authMode: 'oauth-native', listModels: listCodexModels },
}
