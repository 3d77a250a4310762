/*
 * Translates the error codes and HTTP statuses of the account service, and the errors that come
 * back from a Google sign-in, into the failures that the application knows.
 */
import type { AuthFailure } from '@loomdesk/ipc/areas/auth'

/**
 * A Map has no inherited names, so a code such as "toString" finds nothing.
 */
const failuresByCode = new Map<string | null, AuthFailure>([
  ['INVALID_EMAIL', 'invalid_email'],
  ['EMAIL_DISPOSABLE_DOMAIN', 'email_disposable'],
  ['EMAIL_DOMAIN_HAS_NO_MAIL', 'email_undeliverable'],
  ['INVALID_EMAIL_OR_PASSWORD', 'invalid_credentials'],
  ['INVALID_PASSWORD', 'invalid_credentials'],
  ['USER_NOT_FOUND', 'user_not_found'],
  ['EMAIL_NOT_VERIFIED', 'email_not_verified'],
  ['USER_ALREADY_EXISTS', 'email_taken'],
  ['USER_ALREADY_EXISTS_USE_ANOTHER_EMAIL', 'email_taken'],
  ['PASSWORD_TOO_SHORT', 'weak_password'],
  ['PASSWORD_TOO_LONG', 'weak_password'],
  ['PASSWORD_REQUIRED', 'password_required'],
  ['CREDENTIAL_ACCOUNT_NOT_FOUND', 'password_not_set'],
  ['INVALID_TOKEN', 'session_invalid'],
  ['SESSION_EXPIRED', 'session_invalid'],
  ['FAILED_TO_GET_SESSION', 'session_invalid'],
])

/** What a refusal of the account service means. `on401` is what the call means by a 401 that names no reason. */
export function mapAuthFailure(status: number | null, code: string | null, on401: AuthFailure): AuthFailure {
  if (status === null) return 'offline'
  // The code goes before the status: a 401 with INVALID_PASSWORD is invalid_credentials, whatever
  // `on401` says.
  const known = failuresByCode.get(code)
  if (known) return known
  if (status === 401) return on401
  return status === 429 ? 'too_many_requests' : 'server_error'
}

/**
 * An error that is not listed here becomes social_failed.
 */
export function mapGoogleCallbackError(error: string): AuthFailure {
  if (error === 'access_denied') return 'social_cancelled'
  return error === 'account_not_linked' || error === 'unable_to_link_account' ? 'social_not_linked' : 'social_failed'
}
