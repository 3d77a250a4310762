import { type ProviderConfig, type ReasoningRequest, withoutUndefined } from '@loomdesk/engine-shared'

/** What goes into a provider's configuration as it stands. */
const SHARED_FIELDS = [
  'apiKey',
  'baseUrl',
  'headers',
  'timeoutMs',
  'modelCatalog',
  'region',
  'apiLine',
  'openRouterProviderSorting',
  'useCrossRegionInference',
  'useGlobalInference',
  'aws',
  'gcp',
  'azure',
  'oca',
  'sap',
  'codex',
  'claudeCode',
  'opencode',
  'geminiCli',
  'antigravity',
] as const

type SharedFields = Pick<ProviderConfig, (typeof SHARED_FIELDS)[number]>

/** What people chose for one provider, as it is stored. */
export interface SavedProviderSettings extends SharedFields {
  /** The provider's id. */
  provider: string
  /** A model's id. */
  model?: string
  reasoning?: ReasoningRequest
  /** What a sign-in left. */
  auth?: ProviderAuthSettings
  /** Of a provider that people added: "streaming", "tools", "reasoning", "prompt-cache", "vision". */
  capabilities?: string[]
  protocol?: string
  client?: string
}

export interface ProviderAuthSettings {
  /** In the form that requests carry. */
  accessToken?: string
  refreshToken?: string
  accountId?: string
  /** In milliseconds since the epoch. */
  expiresAt?: number
  apiKey?: string
}

/** Where the settings of all providers are kept. */
export interface ProviderSettingsSource {
  getProviderSettings(providerId: string): SavedProviderSettings | undefined
}

export interface SaveOptions {
  /** Whether the provider counts as the one that was used last. It does unless this is false. */
  setLastUsed?: boolean
  /** Where the credentials come from. Without it, that stays as it was. */
  tokenSource?: 'manual' | 'oauth'
}

export interface ProviderSettingsStore extends ProviderSettingsSource {
  saveProviderSettings(settings: SavedProviderSettings, options?: SaveOptions): unknown
}

export function toProviderConfig(settings: SavedProviderSettings): ProviderConfig {
  const { provider, model, reasoning } = settings
  const shared: SharedFields = Object.fromEntries(SHARED_FIELDS.map((name) => [name, settings[name]]))
  return withoutUndefined({
    ...shared,
    providerId: provider,
    modelId: model,
    thinking: reasoning?.enabled,
    reasoningEffort: reasoning?.effort,
    thinkingBudgetTokens: reasoning?.budgetTokens,
  })
}
