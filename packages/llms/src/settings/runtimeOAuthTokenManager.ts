/*
 * Connects the general token manager to the provider settings file. The store built here reads
 * credentials from the settings, writes refreshed ones back only if the spent token is still the
 * stored one, and names a lock path for each provider. The settings manager reads the file anew
 * each time, so changes by other programs are seen.
 */
import { withFileLockSync } from '@loomdesk/engine-shared/storage'
import { getProviderOAuthCredentialsFromSettings, saveProviderOAuthCredentials } from '../oauth/authHandlers.ts'
import type { CredentialStore } from '../oauth/credentialStore.ts'
import { authSettingsEqual, getPersistedProviderApiKey } from '../oauth/storedCredentials.ts'
import { OAuthTokenManager } from '../oauth/tokenManager.ts'
import type { Telemetry } from '../oauth/validCredentials.ts'
import type { ProviderSettingsManager } from './providerSettingsManager.ts'

type SettingsManager = Pick<
  ProviderSettingsManager,
  'getFilePath' | 'getProviderSettings' | 'saveProviderSettings' | 'saveProviderSettingsLocked'
>

/** Provides keys for programs that keep their sign-ins in the engine's provider settings. */
export class RuntimeOAuthTokenManager extends OAuthTokenManager {
  constructor({
    providerSettingsManager,
    telemetry,
  }: {
    providerSettingsManager: SettingsManager
    telemetry?: Telemetry
  }) {
    super({ store: createSettingsCredentialStore(providerSettingsManager), telemetry })
  }
}

function createSettingsCredentialStore(manager: SettingsManager): CredentialStore {
  const read = (id: string) => {
    const settings = manager.getProviderSettings(id)
    const credentials = settings && getProviderOAuthCredentialsFromSettings(id, settings)
    return credentials && { credentials, settings }
  }
  return {
    read,
    replace: (id, spentToken, next) =>
      withFileLockSync(manager.getFilePath(), () => {
        // Other fields may have changed during the refresh.
        const stored = read(id)
        // False means that somebody has signed in anew, signed out or refreshed meanwhile. The new
        // credentials are then dropped.
        if (stored?.credentials.refresh !== spentToken) return false
        const { settings } = stored
        const merged = saveProviderOAuthCredentials({
          providerId: id,
          manager,
          settings,
          credentials: next,
          save: false,
        })
        if (!authSettingsEqual(settings.auth, merged.auth)) {
          // The lock is already held, hence the locked variant. A refresh is no choice of the
          // person, so the last used provider stays.
          manager.saveProviderSettingsLocked(merged, { setLastUsed: false, tokenSource: 'oauth' })
        }
        return true
      }),
    // Encoding keeps a slash in an id from becoming a folder: "a/b" ends in ".a%2Fb.refresh".
    refreshLockPath: (id) => `${manager.getFilePath()}.${encodeURIComponent(id)}.refresh`,
    readApiKey(id) {
      const settings = manager.getProviderSettings(id)
      const apiKey = settings && getPersistedProviderApiKey(settings)
      const accountId = settings?.auth?.accountId
      return apiKey === undefined ? undefined : { apiKey, ...(accountId && { accountId }) }
    },
  }
}
