import {
  buildProviderConfig,
  findRefreshFailure,
  getProviderAuthHandler,
  OAuthReauthRequiredError,
  type ProviderSettingsManager,
  RuntimeOAuthTokenManager,
} from '@loomdesk/engine-llms'
import type { TelemetryService } from '@loomdesk/engine-shared'
import type { SessionConfig } from './types.ts'

/** Fills in what sessions leave open of their connection with what the person has stored for its provider. */
export class StoredConnections {
  readonly #settings: ProviderSettingsManager
  readonly #keys: RuntimeOAuthTokenManager

  constructor(settings: ProviderSettingsManager, telemetry: TelemetryService | undefined) {
    this.#settings = settings
    this.#keys = new RuntimeOAuthTokenManager({ providerSettingsManager: settings, telemetry })
  }

  complete(sessionId: string, config: SessionConfig): SessionConfig {
    const { providerId } = config
    const { apiKey, ...providerConfig } = buildProviderConfig(config, sessionId, this.#settings)
    const completed = { ...config, providerConfig, headers: providerConfig.headers }
    if (config.apiKeyResolver) return completed
    // The key of a sign-in ends after a while.
    if (config.apiKey?.trim() || !getProviderAuthHandler(providerId)) return { ...completed, apiKey }
    return { ...completed, apiKey: undefined, apiKeyResolver: (refusedKey) => this.#resolveKey(providerId, refusedKey) }
  }

  /** Resolves when no key is being renewed. Whoever ends before may have signed the person out. */
  settle(): Promise<void> {
    return this.#keys.settle()
  }

  async #resolveKey(providerId: string, refusedKey: string | undefined): Promise<string | undefined> {
    try {
      const key = await this.#keys.resolveProviderApiKey({ providerId, refusedKey })
      if (key) return key.apiKey
      // Who has not signed in may have stored a plain key.
      const settings = this.#settings.getProviderSettings(providerId)
      return settings && getProviderAuthHandler(providerId)?.getApiKey(settings)
    } catch (error) {
      if (!(error instanceof OAuthReauthRequiredError)) throw findRefreshFailure(error)
      const told = new Error(`${error.providerId} requires re-authentication.`, { cause: error })
      throw Object.assign(told, { status: 401 })
    }
  }
}
