import { captureAuthLoggedOut, type TelemetryService } from '@loomdesk/engine-shared'
import { isCredentialLikelyExpired, type OAuthCredentials } from './credentials.ts'
import { OAuthTokenError } from './tokenError.ts'

/** At least as long as the buffer of each provider, so that nobody refreshes outside of the token manager's lock. */
export const REFRESH_BUFFER_MS = 5 * 60_000
const RETRYABLE_TOKEN_GRACE_MS = 30_000

export interface ValidityOptions {
  /** How long before their end credentials are refreshed. */
  refreshBufferMs?: number
  /** Credentials that are valid for longer go on when the service cannot be reached. */
  retryableTokenGraceMs?: number
  /** Refreshes credentials that seem valid, too. */
  forceRefresh?: boolean
}

export type Telemetry = Pick<TelemetryService, 'capture'>

interface Rule extends ValidityOptions {
  providerName: string
  telemetry?: Telemetry
  refresh(current: OAuthCredentials): Promise<OAuthCredentials>
}

/**
 * Answers credentials that can be used now, refreshed where they have to be. Nothing: the person has to sign in again.
 * A refresh that fails for any other reason fails here, too, unless the current ones are still good.
 */
export async function getValidCredentials(
  current: OAuthCredentials | undefined,
  {
    refreshBufferMs = REFRESH_BUFFER_MS,
    retryableTokenGraceMs = RETRYABLE_TOKEN_GRACE_MS,
    forceRefresh,
    providerName,
    telemetry,
    refresh,
  }: Rule,
): Promise<OAuthCredentials | undefined> {
  if (!current || (!forceRefresh && !isCredentialLikelyExpired(current, refreshBufferMs))) return current
  try {
    return await refresh(current)
  } catch (error) {
    if (error instanceof OAuthTokenError && error.isLikelyInvalidGrant()) {
      captureAuthLoggedOut(telemetry, providerName, 'invalid_grant')
      return undefined
    }
    if (current.expires - Date.now() > retryableTokenGraceMs) return current
    // A network error does not sign anybody out.
    throw error
  }
}
