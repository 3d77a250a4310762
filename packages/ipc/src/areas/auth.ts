import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

export interface AccountUser {
  id: string
  name: string
  lastName: string
  /** One of `COUNTRY_CODES`, or null. */
  country: string | null
  email: string
  emailVerified: boolean
  /** ISO times, as all here. */
  createdAt: string
  lastLoginAt: string | null
}

/** Whether the person is signed in. */
export interface AuthSessionStatus {
  signedIn: boolean
  user: AccountUser | null
  expiresAt: string | null
  lastVerifiedAt: string | null
  /** The service could not be asked lately. The person stays signed in. */
  unverified: boolean
  /** The account service is part of the application: there is nothing to sign out of. */
  local?: boolean
  /** What the accounts and projects on this computer went through when the application started. */
  repair?: AccountRepair
}

export interface AccountRepair {
  /** The damaged file. */
  preservedPath: string
  /** The time of the copy that has taken its place, in ISO 8601. Null where they begin anew. */
  restoredFrom: string | null
}

export type AuthFailure =
  | 'invalid_email'
  | 'invalid_credentials'
  | 'user_not_found'
  | 'email_not_verified'
  | 'email_taken'
  | 'weak_password'
  | 'too_many_requests'
  | 'session_invalid'
  | 'offline'
  | 'server_error'
  | 'email_disposable'
  | 'email_undeliverable'
  | 'password_required'
  | 'password_not_set'
  | 'social_cancelled'
  | 'social_not_linked'
  | 'social_failed'

/** Expected refusals are answers, not errors. */
export type AuthResult<Success = unknown> = ({ ok: true } & Success) | { ok: false; error: AuthFailure }

/** Where the account service is. Without an address it is part of the application. A change counts from the next start. */
export const authBaseUrl = setting('auth.baseUrl', { schema: z.string() })

/** The pages that the links in the service's mails open, in place of its own. */
export const verifyCallbackUrl = setting('auth.verifyCallbackUrl', { schema: z.string() })
export const resetRedirectUrl = setting('auth.resetRedirectUrl', { schema: z.string() })

const EmailInput = z.strictObject({ email: z.string() })
const ProfileInput = z.strictObject({ name: z.string(), lastName: z.string(), country: z.string().nullable() })

const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const authChannels = {
  'auth:status': channel({ permission: LOCAL, remote: 'auth:read' }, z.undefined()).answers<AuthSessionStatus>(),
  'auth:signIn': channel(inWindow, EmailInput.extend({ password: z.string() })).answers<
    AuthResult<{ status: AuthSessionStatus }>
  >(),
  /** The account can be used once the person has opened the link in the mail. */
  'auth:signUp': channel(inWindow, ProfileInput.extend({ email: z.string(), password: z.string() })).answers<
    AuthResult<{ email: string }>
  >(),
  'auth:resendVerification': channel(inWindow, EmailInput).answers<AuthResult>(),
  'auth:requestPasswordReset': channel(inWindow, EmailInput).answers<AuthResult>(),
  /** Which other sign-ins the service offers. */
  'auth:socialProviders': channel(inWindow, z.undefined()).answers<{ google: boolean }>(),
  'auth:signInWithGoogle': channel(inWindow, z.undefined()).answers<AuthResult<{ status: AuthSessionStatus }>>(),
  /** Always ends the session here, also when the service cannot be told. */
  'auth:signOut': channel(inWindow, z.undefined()).answers<AuthSessionStatus>(),
  /** An account that has a password is deleted only with it. */
  'auth:deleteAccount': channel(inWindow, z.strictObject({ password: z.string().optional() })).answers<AuthResult>(),
  'auth:updateProfile': channel(inWindow, ProfileInput).answers<AuthResult<{ status: AuthSessionStatus }>>(),
} satisfies ChannelArea<'auth'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof authChannels> {}
  interface EventPayloads {
    'auth-status': AuthSessionStatus
  }
  interface Settings extends SettingValues<typeof authBaseUrl | typeof verifyCallbackUrl | typeof resetRedirectUrl> {}
}
