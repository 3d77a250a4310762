/*
 * Merges what a session chose with what is stored for its provider into one provider
 * configuration. Settings are first put together field by field, converted by `toProviderConfig`,
 * and then overlaid with the session's ready-made configuration. Headers take a separate path,
 * because one provider needs them built from its account and token.
 */
import {
  type ModelInfo,
  type ProviderConfig,
  type ProviderExtensionContext,
  withoutUndefined,
} from '@loomdesk/engine-shared'
import { getPersistedProviderApiKey } from '../oauth/storedCredentials.ts'
import { buildOpenAICodexHeaders } from './openAiCodexHeaders.ts'
import { toProviderConfig, type SavedProviderSettings, type ProviderSettingsSource } from './providerSettings.ts'
import { resolveReasoningSettings } from './reasoningSettings.ts'

/** What a session says about its model. */
export interface SessionModelConfig {
  providerId: string
  modelId: string
  apiKey?: string
  baseUrl?: string
  headers?: Record<string, string>
  thinking?: boolean
  reasoningEffort?: string
  /** Counts before everything else, but only for the session's own provider. */
  providerConfig?: ProviderConfig
  knownModels?: Record<string, ModelInfo>
  extensionContext?: ProviderExtensionContext
  fetch?: typeof fetch
}

/** Everything that it takes to reach the model of a session: its own choices, then what is stored for the provider. */
export function buildProviderConfig(
  config: SessionModelConfig,
  sessionId: string,
  providerSettingsManager: ProviderSettingsSource,
  modelCatalogDefaults?: Record<string, unknown>,
  defaultFetch?: typeof fetch,
): ProviderConfig {
  const { providerId, knownModels, extensionContext, providerConfig } = config
  const stored = providerSettingsManager.getProviderSettings(providerId)
  // The stored settings are spread first, so each field named below replaces the stored one. A
  // blank key counts as none and falls back to the stored credentials. In `modelCatalog` stored
  // entries win over the defaults.
  const settings: SavedProviderSettings = {
    ...stored,
    provider: providerId,
    model: config.modelId,
    apiKey: config.apiKey?.trim() ? config.apiKey : stored && getPersistedProviderApiKey(stored),
    baseUrl: config.baseUrl ?? stored?.baseUrl,
    headers: resolveHeaders(config, sessionId, stored),
    reasoning: resolveReasoningSettings(config, stored?.reasoning),
    modelCatalog:
      modelCatalogDefaults || stored?.modelCatalog ? { ...modelCatalogDefaults, ...stored?.modelCatalog } : undefined,
  }
  // Unset fields are removed first; spread as undefined, they would wipe out values from the
  // settings.
  const own = providerConfig?.providerId === providerId ? withoutUndefined(providerConfig) : undefined
  // Later entries win: `knownModels`, `extensionContext` and `fetch` of the session even replace
  // those in `own`.
  return withoutUndefined({
    ...toProviderConfig(settings),
    ...own,
    ...(knownModels && { knownModels }),
    ...(extensionContext && { extensionContext }),
    fetch: config.fetch ?? own?.fetch ?? defaultFetch,
  })
}

function resolveHeaders(
  { providerId, apiKey, headers }: SessionModelConfig,
  sessionId: string,
  stored: SavedProviderSettings | undefined,
): Record<string, string> | undefined {
  // The session's headers replace the stored ones as a whole; the two are not merged here.
  if (providerId !== 'openai-codex') return headers ?? stored?.headers
  return buildOpenAICodexHeaders({
    sessionId,
    configHeaders: headers,
    storedHeaders: stored?.headers,
    accountId: stored?.auth?.accountId,
    accessToken: apiKey ?? stored?.auth?.accessToken ?? stored?.apiKey,
  })
}
