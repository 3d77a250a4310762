import { join } from 'node:path'
import { openAccountService } from '@loomdesk/account-service'
import { LastGoodCopy } from '@loomdesk/engine-shared/db'
import { localizedError } from '@loomdesk/ipc'
import {
  type AccountRepair,
  authBaseUrl,
  type AuthSessionStatus,
  resetRedirectUrl,
  verifyCallbackUrl,
} from '@loomdesk/ipc/areas/auth'
import { readActiveOrganization } from '../permissions/index.ts'
import { createMemorySecretStore, type SecretStore } from '../secrets/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { Service } from '../world/index.ts'
import type { DoctorProbe } from '../system/index.ts'
import { type AuthService, createAuthService } from './authService.ts'
import type { Fetch } from './callAccountsService.ts'
import { buildAccountHandlers } from './handlers.ts'
import { resolveAuthBaseUrl, usesLocalService } from './serviceAddress.ts'
import { type ActivationNeeds, createOrganizationActivation } from './organizationActivation.ts'
import { AUTH_SESSION_SECRET_ID, type StoredSignIn } from './sessionRecord.ts'

interface Needs extends ServiceBase, Pick<ActivationNeeds, 'gate'> {
  /** Keeps the session with a service outside. */
  secrets: SecretStore
  /** Opens the system's browser. */
  openExternal(url: string): Promise<void>
}

/** Signs the person in, and gives the permission gate their role. */
export type OpenAccount = (
  needs: Needs,
) => Promise<Service & { auth: Pick<AuthService, 'ask'> & { status(): { user: { id: string } | null } } }>

/**
 * Signs the person in to the account service that `auth.baseUrl` names, and gives the permission gate their role there.
 * Without that setting the service runs in this process, with one account that needs no sign-in. A change of the setting
 * counts from the next start.
 */
export async function openAccount(needs: Needs) {
  const { config, gate, broadcast, secrets, openExternal, log, now } = needs
  const baseUrl = config.get(authBaseUrl)
  const local = usesLocalService(baseUrl) ? openLocalAccount(needs) : undefined
  const fetch = local?.fetch ?? globalThis.fetch
  let announcements = 0
  const auth = createAuthService({
    fetch,
    config,
    configuredUrl: baseUrl,
    repair: local?.repair,
    secrets: local?.secrets ?? secrets,
    broadcast: announceSignIn,
    openExternal,
    log,
    now,
    setTimer: (run, ms) => setTimeout(run, ms).unref(),
    clearTimer: (timer) => clearTimeout(timer as NodeJS.Timeout | undefined),
  })
  const resolveAccountId = () => auth.status().user?.id
  const activateOrganization = createOrganizationActivation({ ...needs, auth, resolveAccountId })

  let accountId: string | undefined
  restoreRole()
  const activated = auth.status().signedIn ? tryToActivateOrganization() : undefined
  if (local) await activated

  /** The first "New session" needs a role. The account's last one holds until the service answers. */
  function restoreRole(): void {
    accountId = resolveAccountId()
    const { role, organizationId } = readActiveOrganization(config, accountId)
    gate.setRole(role, organizationId)
  }

  /** Applies the account's role before it announces the sign-in. */
  async function announceSignIn(status: AuthSessionStatus): Promise<void> {
    const announcement = ++announcements
    if (status.user?.id !== accountId) restoreRole()
    if (status.signedIn) await tryToActivateOrganization()
    // Meanwhile the person may have signed out, which has been told.
    if (announcement === announcements) broadcast({ kind: 'auth-status', payload: status })
  }

  async function tryToActivateOrganization(): Promise<void> {
    try {
      await activateOrganization()
    } catch (error) {
      log.error({ err: error }, 'The active organization could not be found')
    }
  }

  const probe: DoctorProbe = {
    id: 'auth',
    look() {
      const { signedIn, unverified, user, local: isLocal } = auth.status()
      // The address of the application's own account is a made-up one.
      if (signedIn && !unverified) return { state: 'ok', detail: isLocal ? '' : (user?.email ?? '') }
      throw signedIn
        ? localizedError('The account service does not answer', 'doctor.accountUnverified')
        : localizedError('Nobody is signed in', 'doctor.signedOut')
    },
    cure: 'openAccountSettings',
  }
  return {
    auth,
    probes: [probe],
    /** Reaches the account service, wherever it is. Nothing else reaches the one inside the application. */
    fetch,
    settings: [authBaseUrl, verifyCallbackUrl, resetRedirectUrl],
    channels: buildAccountHandlers({ auth, activateOrganization }),
    start: () => local?.keepCopy(),
    dispose() {
      auth.dispose()
      return local?.close()
    },
  }
}

type Place = Pick<ServiceBase, 'dataDir' | 'log' | 'now'>

interface LocalAccount {
  fetch: Fetch
  secrets: SecretStore
  repair: AccountRepair | undefined
  /** Goes on copying the database until the account is closed. */
  keepCopy(): Promise<void>
  close(): Promise<void>
}

function openLocalAccount({ dataDir, log, now }: Place): LocalAccount {
  const file = join(dataDir, 'account.db')
  const copy = new LastGoodCopy(file, log)
  const service = openAccountService({
    file,
    publicUrl: resolveAuthBaseUrl(undefined),
    outbox: join(dataDir, 'outbox'),
    log,
  })
  const { token, user } = service.openLocalSession()
  const time = new Date(now()).toISOString()
  const record: StoredSignIn = { token, user: { ...user, lastLoginAt: time }, expiresAt: null, lastVerifiedAt: time }
  return {
    fetch: (url, init) => service.handle(new Request(url, init)),
    // The session is made anew at every start, so no damage on disk can keep the person out.
    secrets: createMemorySecretStore({ [AUTH_SESSION_SECRET_ID]: JSON.stringify(record) }),
    repair: copy.repair,
    keepCopy: () => copy.start(),
    close() {
      service.close()
      return copy.close()
    },
  }
}
