import type { SavedProviderSettings } from '../config/providerSettings.ts'
import type { OAuthCredentials } from './credentials.ts'

export interface StoredSignIn {
  credentials: OAuthCredentials
  /** What people have chosen for the provider, such as an address of its own. */
  settings?: SavedProviderSettings
}

/** Keeps sign-ins. Several processes may share it, so each call looks at what is stored now. */
export interface CredentialStore {
  /** Nothing: nobody is signed in under this id. */
  read(id: string): StoredSignIn | undefined | Promise<StoredSignIn | undefined>
  /**
   * Stores new credentials, but only while `spentToken` is the stored refresh token: somebody may have signed out, or into
   * another account. Answers whether it did. No other process may write between the look and the change.
   */
  replace(id: string, spentToken: string, next: OAuthCredentials): boolean | Promise<boolean>
  /** A path of its own for each id, the same in every process. A lock beside it says that the sign-in is being refreshed. */
  refreshLockPath(id: string): string
  /** The key of a provider in which nobody signs in. Only for a store that keeps these, too. */
  readApiKey?(id: string): { apiKey: string; accountId?: string } | undefined
}
