/*
 * Translates between OAuth credentials and the settings in which a provider keeps them. Saving
 * merges a sign-in over the stored settings and hands the result to the manager unless told not
 * to; reading turns the stored tokens back into credentials, or into nothing when one is absent.
 * The two optional hooks are counterparts: one gives the access token its stored form, the other
 * undoes that.
 */
import { isDeepStrictEqual } from 'node:util'
import { withoutUndefined } from '@loomdesk/engine-shared'
import type { ProviderAuthSettings, ProviderSettingsStore, SavedProviderSettings } from '../config/providerSettings.ts'
import { type OAuthCredentials, readExpiryFromToken } from './credentials.ts'

export interface SaveCredentialsRequest {
  manager: Pick<ProviderSettingsStore, 'saveProviderSettings'>
  /** What is stored so far. */
  settings?: SavedProviderSettings
  credentials: OAuthCredentials
  setLastUsed?: boolean
  /** False: only answers the settings, for somebody else to save. */
  save?: boolean
}

/** Puts a sign-in into the settings of its provider. */
export function saveOAuthCredentials({
  manager,
  settings,
  credentials,
  setLastUsed,
  save = true,
  storageProviderId,
  formatAccessToken,
}: SaveCredentialsRequest & {
  storageProviderId: string
  formatAccessToken?(access: string): string
}): SavedProviderSettings {
  const { access, refresh, accountId, expires } = credentials
  // Starting from the old auth keeps fields that no sign-in brings, such as apiKey. An empty
  // result of formatAccessToken falls back to the plain token.
  const auth = { ...settings?.auth, accessToken: formatAccessToken?.(access) || access, refreshToken: refresh }
  // accountId is laid over even when undefined and then dropped, so an account ID from an earlier
  // sign-in cannot stay beside the new tokens.
  const merged = {
    ...settings,
    provider: storageProviderId,
    auth: withoutUndefined({ ...auth, accountId, expiresAt: expires }),
  }
  if (save) {
    manager.saveProviderSettings(merged, { tokenSource: 'oauth', ...(setLastUsed !== undefined && { setLastUsed }) })
  }
  return merged
}

/** Nothing: nobody is signed in. */
export function createCredentialsFromSettings(
  { auth }: Pick<SavedProviderSettings, 'auth'>,
  { normalizeAccessToken }: { normalizeAccessToken?(stored: string): string } = {},
): OAuthCredentials | undefined {
  const [stored, refresh] = [auth?.accessToken?.trim(), auth?.refreshToken?.trim()]
  // Both tokens are needed, and one of blanks only counts as absent.
  if (!stored || !refresh) return undefined
  const access = normalizeAccessToken?.(stored) || stored
  return withoutUndefined({
    access,
    refresh,
    expires: deriveCredentialExpiry(auth, access),
    accountId: auth?.accountId,
  })
}

/** Credentials of unknown age count as expired, so that they are refreshed first. */
function deriveCredentialExpiry(auth: ProviderAuthSettings | undefined, accessToken: string): number {
  const { expiresAt = 0 } = auth ?? {}
  // Zero, negative numbers, NaN and Infinity say nothing about the age, so the token itself is
  // asked next.
  if (Number.isFinite(expiresAt) && expiresAt > 0) return expiresAt
  // One millisecond ago is already past, even when compared within the same millisecond.
  return readExpiryFromToken(accessToken) ?? Date.now() - 1
}

export function getPersistedProviderApiKey({ apiKey, auth }: SavedProviderSettings): string | undefined {
  // A key beside auth wins over the one inside it. Blank keys are passed over, and the result is
  // never an empty string.
  return apiKey?.trim() || auth?.apiKey?.trim() || undefined
}

export function authSettingsEqual(left?: ProviderAuthSettings, right?: ProviderAuthSettings): boolean {
  // No settings equal empty ones, and the order of fields does not matter.
  return isDeepStrictEqual(withoutUndefined(left ?? {}), withoutUndefined(right ?? {}))
}
