import { withoutUndefined } from '@loomdesk/engine-shared'
import type { SavedProviderSettings } from '../config/providerSettings.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import { OPENAI_CODEX_OAUTH_CONFIG } from './codexConfig.ts'
import { loginOpenAICodex } from './codexSignIn.ts'
import { refreshOpenAICodexToken } from './codexTokens.ts'
import type { OAuthCredentials } from './credentials.ts'
import { getValidCredentials, type Telemetry, type ValidityOptions } from './validCredentials.ts'

interface LoginRequest {
  settings?: SavedProviderSettings
  callbacks: OAuthClientCallbacks
  telemetry?: Telemetry
  signal?: AbortSignal
}

interface RefreshRequest {
  settings?: SavedProviderSettings
  credentials: OAuthCredentials
  /** The service has refused the current key. */
  forceRefresh?: boolean
  telemetry?: Telemetry
}

/** How people sign in at one provider, and how they stay signed in. */
export interface ProviderAuthHandler {
  providerId: string
  /** Under which id the credentials are stored. Providers may share a sign-in. */
  storageProviderId: string
  login(request: LoginRequest): Promise<OAuthCredentials>
  /** Nothing: the person has to sign in again. */
  refresh(request: RefreshRequest): Promise<OAuthCredentials | undefined>
  /** The key that requests carry. */
  formatAccessToken?(access: string): string
}

const handlers = new Map<string, ProviderAuthHandler>([
  [
    'openai-codex',
    {
      providerId: 'openai-codex',
      storageProviderId: 'openai-codex',
      login: ({ callbacks, signal }) => loginOpenAICodex(callbacks, { signal }),
      refresh: ({ credentials, forceRefresh, telemetry }) =>
        getValidOpenAICodexCredentials(credentials, { telemetry, ...refreshOptions(forceRefresh) }),
    },
  ],
])

/** Nothing: the provider takes a plain key. */
export function getProviderAuthHandler(providerId: string): ProviderAuthHandler | undefined {
  return handlers.get(providerId)
}

export function getValidOpenAICodexCredentials(
  current: OAuthCredentials | undefined,
  options: ValidityOptions & { telemetry?: Telemetry } = {},
): Promise<OAuthCredentials | undefined> {
  const { refreshBufferMs, retryableTokenGraceMs } = OPENAI_CODEX_OAUTH_CONFIG
  return getValidCredentials(current, {
    refreshBufferMs,
    retryableTokenGraceMs,
    ...withoutUndefined(options),
    providerName: 'openai-codex',
    refresh: (credentials) => refreshOpenAICodexToken(credentials.refresh, credentials),
  })
}

/** A key that was refused helps nobody, for however long it would be valid. */
function refreshOptions(forceRefresh = false): ValidityOptions {
  return forceRefresh ? { forceRefresh, retryableTokenGraceMs: Infinity } : {}
}
