/*
 * Decides by provider id how credentials are obtained, renewed, stored and read back.
 * createOAuthHandler adds the storing and reading that the providers share, while login and
 * refresh lead to the sign-in code of each service. Credentials read from settings can go to
 * refresh, and its answer to saveCredentials, which returns settings again. The map of handlers,
 * filled when the module loads, is the only state kept here.
 */
import { withoutUndefined } from '@loomdesk/engine-shared'
import { TARVO_PASS_PROVIDER_ID } from '../catalog/index.ts'
import type { SavedProviderSettings } from '../config/providerSettings.ts'
import { getTarvoEnvironmentConfig } from '../config/tarvoEnvironment.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import { OPENAI_CODEX_OAUTH_CONFIG } from './codexConfig.ts'
import { loginOpenAICodex } from './codexSignIn.ts'
import { refreshOpenAICodexToken } from './codexTokens.ts'
import type { OAuthCredentials } from './credentials.ts'
import { loginOca } from './ocaSignIn.ts'
import { getValidOcaCredentials } from './ocaTokens.ts'
import {
  createCredentialsFromSettings,
  getPersistedProviderApiKey,
  saveOAuthCredentials,
  type SaveCredentialsRequest,
} from './storedCredentials.ts'
import { loginTarvoOAuth } from './tarvoSignIn.ts'
import { getValidTarvoCredentials } from './tarvoTokens.ts'
import { getValidCredentials, type Telemetry, type ValidityOptions } from './validCredentials.ts'

interface LoginRequest {
  /**
   * May be missing, as before a first sign-in. Tarvo then takes its address from the environment,
   * and OCA gets no mode.
   */
  settings?: SavedProviderSettings
  callbacks: OAuthClientCallbacks
  /**
   * Reaches only the Tarvo sign-in; the other two handlers don't pass it on.
   */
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

interface HandlerInput {
  providerId: string
  /**
   * Falls back to providerId, so only a provider that shares a sign-in has to name it.
   */
  storageProviderId?: string
  login(request: LoginRequest): Promise<OAuthCredentials>
  /** Nothing: the person has to sign in again. */
  refresh(request: RefreshRequest): Promise<OAuthCredentials | undefined>
  /** The key that requests carry, which is also what is stored. One that has the form already stays as it is. */
  formatAccessToken?(access: string): string
  /**
   * Undoes formatAccessToken when stored settings are turned back into credentials.
   */
  normalizeStoredAccessToken?(stored: string): string
}

/** How people sign in at one provider, and how they stay signed in. */
export interface ProviderAuthHandler extends HandlerInput {
  /** Under which id the credentials are stored. Providers may share a sign-in. */
  storageProviderId: string
  getApiKey(settings: SavedProviderSettings): string | undefined
  /** Answers the settings with the credentials in them. */
  saveCredentials(request: SaveCredentialsRequest): SavedProviderSettings
  isConfigured(settings: SavedProviderSettings): boolean
}

/**
 * Completes a handler from the parts that differ between providers. Login and refresh are taken
 * over as they are.
 */
function createOAuthHandler(input: HandlerInput): ProviderAuthHandler {
  const { providerId, storageProviderId = providerId, formatAccessToken } = input
  return {
    ...input,
    storageProviderId,
    // A token that is missing or blank gives way to the plain key of the settings. Otherwise " abc
    // " is trimmed and, for Tarvo, answered as "tarvo:abc".
    getApiKey(settings) {
      const stored = settings.auth?.accessToken?.trim()
      if (!stored) return getPersistedProviderApiKey(settings)
      return formatAccessToken?.(stored) || stored
    },
    // Both values stand after the spread, so a request can't choose another place or form for its
    // credentials.
    saveCredentials: (request) => saveOAuthCredentials({ ...request, storageProviderId, formatAccessToken }),
    // Looks at the token alone: settings with just a plain key don't count as signed in, though
    // getApiKey may answer that key.
    isConfigured: ({ auth }) => Boolean(auth?.accessToken),
  }
}

const TARVO_KEY_PREFIX = 'tarvo:'

/** Tells the account service that the key is a token of a sign-in, and no plain key. */
function formatTarvoApiKey(access: string): string {
  // Tokens come here both fresh and from storage. The check keeps "tarvo:abc" from becoming
  // "tarvo:tarvo:abc".
  return access.startsWith(TARVO_KEY_PREFIX) ? access : TARVO_KEY_PREFIX + access
}

function stripTarvoApiKeyPrefix(key: string): string {
  return key.startsWith(TARVO_KEY_PREFIX) ? key.slice(TARVO_KEY_PREFIX.length) : key
}

function createTarvoAuthHandler(input: Pick<HandlerInput, 'providerId' | 'storageProviderId'>): ProviderAuthHandler {
  return createOAuthHandler({
    ...input,
    formatAccessToken: formatTarvoApiKey,
    normalizeStoredAccessToken: stripTarvoApiKeyPrefix,
    // The settings stop here, and only the address found in them goes on, with callbacks,
    // telemetry and signal.
    login: ({ settings, ...request }) => loginTarvoOAuth({ ...request, apiBaseUrl: findService(settings) }),
    refresh: ({ settings, credentials, forceRefresh, telemetry }) =>
      getValidTarvoCredentials(
        credentials,
        { apiBaseUrl: findService(settings), telemetry },
        refreshOptions(forceRefresh),
      ),
  })
}

/** The stored address is that of the models, which stand below the service. */
function findService(settings: SavedProviderSettings | undefined): string {
  // Cuts "/api/v1" and the slashes behind it, but only at the very end; other addresses stay as
  // they are. "||" matters here: a blank address becomes an empty string, which "??" would let
  // through instead of the environment's address.
  return settings?.baseUrl?.trim().replace(/\/api\/v1\/*$/, '') || getTarvoEnvironmentConfig().apiBaseUrl
}

/**
 * Stands apart from the map because the entry there replaces saveCredentials and still calls this
 * one.
 */
const ocaHandler = createOAuthHandler({
  providerId: 'oca',
  login: ({ settings, callbacks, signal }) => loginOca({ callbacks, signal, mode: settings?.oca?.mode }),
  refresh: ({ settings, credentials, forceRefresh, telemetry }) =>
    getValidOcaCredentials(credentials, refreshOptions(forceRefresh), { telemetry, mode: settings?.oca?.mode }),
})

/**
 * Keyed by providerId, not by storageProviderId: the two Tarvo providers are separate entries that
 * store under the same id.
 */
const handlers = new Map<string, ProviderAuthHandler>(
  [
    createTarvoAuthHandler({ providerId: 'tarvo' }),
    createTarvoAuthHandler({ providerId: TARVO_PASS_PROVIDER_ID, storageProviderId: 'tarvo' }),
    createOAuthHandler({
      providerId: 'openai-codex',
      login: ({ callbacks, signal }) => loginOpenAICodex(callbacks, { signal }),
      refresh: ({ credentials, forceRefresh, telemetry }) =>
        getValidOpenAICodexCredentials(credentials, { telemetry, ...refreshOptions(forceRefresh) }),
    }),
    {
      ...ocaHandler,
      saveCredentials({ settings, ...request }: SaveCredentialsRequest) {
        // A token is worth nothing in the other environment.
        const mode = request.credentials.metadata?.mode
        // The mode of the new credentials replaces the stored one, and other OCA settings stay.
        // Without a mode in them the old settings are kept whole, and if there are none, the key
        // is left out below.
        const oca = typeof mode === 'string' ? { ...settings?.oca, mode } : settings?.oca
        // Settings are built even if the request has none. As 'oca' comes before the spread, a
        // provider named in the settings wins.
        return ocaHandler.saveCredentials({
          ...request,
          settings: { provider: 'oca', ...settings, ...(oca && { oca }) },
        })
      },
    },
  ].map((handler) => [handler.providerId, handler]),
)

/** Nothing: the provider takes a plain key. */
export function getProviderAuthHandler(providerId: string): ProviderAuthHandler | undefined {
  return handlers.get(providerId)
}

export function saveProviderOAuthCredentials({
  providerId,
  ...request
}: SaveCredentialsRequest & { providerId: string }): SavedProviderSettings {
  // Fails loudly for a provider with a plain key, rather than answering settings without the
  // credentials.
  const handler = getProviderAuthHandler(providerId)
  if (!handler) throw new Error(`Provider "${providerId}" does not support OAuth credentials`)
  return handler.saveCredentials(request)
}

export function getProviderOAuthCredentialsFromSettings(
  providerId: string,
  settings: SavedProviderSettings,
): OAuthCredentials | undefined {
  // A provider without a handler is no error here; its token is just not normalized.
  const normalizeAccessToken = getProviderAuthHandler(providerId)?.normalizeStoredAccessToken
  return createCredentialsFromSettings(settings, { normalizeAccessToken })
}

export function getValidOpenAICodexCredentials(
  current: OAuthCredentials | undefined,
  options: ValidityOptions & { telemetry?: Telemetry } = {},
): Promise<OAuthCredentials | undefined> {
  const { refreshBufferMs, retryableTokenGraceMs } = OPENAI_CODEX_OAUTH_CONFIG
  // The order counts: defaults first, then the caller's options, then what no caller may change.
  // An option that is present but undefined would wipe out its default, hence withoutUndefined.
  return getValidCredentials(current, {
    refreshBufferMs,
    retryableTokenGraceMs,
    ...withoutUndefined(options),
    providerName: 'openai-codex',
    // Hands over the old credentials as well as their refresh token.
    refresh: (credentials) => refreshOpenAICodexToken(credentials.refresh, credentials),
  })
}

/** A key that was refused helps nobody, for however long it would be valid. */
function refreshOptions(forceRefresh = false): ValidityOptions {
  // Unforced, the empty object leaves the defaults of each service in force. Forced, Infinity
  // replaces the grace period of the Codex config, as options are spread after it.
  return forceRefresh ? { forceRefresh, retryableTokenGraceMs: Infinity } : {}
}
