import type { LanguageModelV3 } from '@ai-sdk/provider'
import type { ProviderDefaults } from '../../providers/index.ts'
import type { GatewayProviderConfig, ProviderManifest } from '../../request/index.ts'

/** One provider, ready to be asked. */
export interface ProviderModule {
  model(modelId: string, hooks?: ModelHooks): LanguageModelV3
  /** Readies what a model needs, such as the process of a command-line agent. */
  prepare?(modelId: string): Promise<void>
  dispose?(): Promise<void>
}

/** What one request has of its own. */
interface ModelHooks {
  /** In place of the provider's. */
  fetch?: typeof fetch
  /** The conversation that the request belongs to. */
  sessionId?: string
  /** Takes what a provider says about its reasoning beside the text, and wants to see again. */
  onReasoningDetails?(details: readonly unknown[]): void
}

export type ProviderModuleFactory = (
  settings: ProviderSettings,
  context: { provider: ProviderManifest },
) => ProviderModule | Promise<ProviderModule>

/** How to reach a provider: what was configured, and its defaults for the rest. */
export type ProviderSettings = GatewayProviderConfig & ProviderDefaults

/** The configured key, or the first one that the environment holds. Pasted keys often end in a line break. */
export function resolveApiKey({ apiKey, apiKeyEnv = [] }: ProviderSettings): string | undefined {
  const keys = [apiKey, ...apiKeyEnv.map((name) => process.env[name])]
  return keys.map((key) => key?.trim()).find(Boolean)
}

/** An option that only this kind of provider has. */
export function readStringOption({ options }: ProviderSettings, name: string): string | undefined {
  const value = options?.[name]
  return typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined
}

/** Puts the version at the end of an address that has none. */
export function withVersion(baseUrl: string, version = 'v1'): string {
  const address = baseUrl.trim().replace(/\/+$/, '')
  return /\/v\d+[a-z\d]*$/.test(address) ? address : `${address}/${version}`
}
