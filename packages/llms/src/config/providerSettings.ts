import { type ProviderConfig, type ReasoningRequest, withoutUndefined } from '@loomdesk/engine-shared'

/** What people chose for one provider, as it is stored. */
export interface SavedProviderSettings extends Pick<
  ProviderConfig,
  | 'apiKey'
  | 'baseUrl'
  | 'headers'
  | 'timeoutMs'
  | 'modelCatalog'
  | 'region'
  | 'apiLine'
  | 'openRouterProviderSorting'
  | 'useCrossRegionInference'
  | 'useGlobalInference'
  | 'aws'
  | 'gcp'
  | 'azure'
  | 'oca'
  | 'sap'
  | 'codex'
  | 'claudeCode'
  | 'opencode'
  | 'geminiCli'
  | 'antigravity'
> {
  /** The provider's id. */
  provider: string
  /** A model's id. */
  model?: string
  reasoning?: ReasoningRequest
  /** What a sign-in left. */
  auth?: { accessToken?: string; refreshToken?: string; accountId?: string; expiresAt?: number; apiKey?: string }
}

/** Where the settings of all providers are kept. */
export interface ProviderSettingsSource {
  getProviderSettings(providerId: string): SavedProviderSettings | undefined
}

export function toProviderConfig(settings: SavedProviderSettings): ProviderConfig {
  const { provider, model, reasoning, auth: _, ...others } = settings
  return withoutUndefined({
    ...others,
    providerId: provider,
    modelId: model,
    thinking: reasoning?.enabled,
    reasoningEffort: reasoning?.effort,
    thinkingBudgetTokens: reasoning?.budgetTokens,
  })
}
