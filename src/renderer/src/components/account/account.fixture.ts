import type { AuthSessionStatus } from '@loomdesk/ipc/areas/auth'

export const signedOut: AuthSessionStatus = {
  signedIn: false,
  user: null,
  expiresAt: null,
  lastVerifiedAt: null,
  unverified: false,
}

/** The account that is part of the application. */
export const localAccount: AuthSessionStatus = { ...signedOut, signedIn: true, local: true }
