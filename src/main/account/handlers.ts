/*
 * Connects the account and team channels to the account operations. Signing in, signing out and
 * deleting the account pass through a guard that refuses them while the application's own account
 * is in use; status, providers, profile and organizations are answered with either kind of
 * account.
 */
import { authChannels } from '@loomdesk/ipc/areas/auth'
import { teamChannels } from '@loomdesk/ipc/areas/team'
import { serve } from '../ipc/index.ts'
import type { AuthService } from './authService.ts'
import type { ActivateOrganization } from './organizationActivation.ts'

interface Needs {
  auth: AuthService
  activateOrganization: ActivateOrganization
}

export function buildAccountHandlers({ auth, activateOrganization }: Needs) {
  /** The application's own account has no password: whoever left it could not come back. */
  function ofOtherService<Request, Answer>(handle: (request: Request) => Answer): (request: Request) => Answer {
    // The status is read at each call and before `handle`, so a refused request does not reach the
    // account service.
    return (request) => {
      if (auth.status().local) throw new Error('Signing in and out needs an account service: set "auth.baseUrl".')
      return handle(request)
    }
  }

  // One table answers both groups of channels. Handlers that unpack their request pass on just the
  // named fields, such as the password alone for `auth:deleteAccount`.
  return serve(
    { ...authChannels, ...teamChannels },
    {
      'auth:status': () => auth.status(),
      'auth:socialProviders': () => auth.socialProviders(),
      'auth:updateProfile': (profile) => auth.updateProfile(profile),
      'auth:signIn': ofOtherService(({ email, password }) => auth.signIn(email, password)),
      'auth:signUp': ofOtherService((person) => auth.signUp(person)),
      'auth:resendVerification': ofOtherService(({ email }) => auth.resendVerification(email)),
      'auth:requestPasswordReset': ofOtherService(({ email }) => auth.requestPasswordReset(email)),
      'auth:signInWithGoogle': ofOtherService(() => auth.signInWithGoogle()),
      'auth:signOut': ofOtherService(() => auth.signOut()),
      'auth:deleteAccount': ofOtherService(({ password }) => auth.deleteAccount(password)),
      'team:organizations': () => auth.listOrganizations(),
      'team:activeOrganization': activateOrganization,
    },
  )
}
