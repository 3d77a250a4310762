import { openAccountService } from '@loomdesk/account-service'
import { isSqliteDamageError } from '@loomdesk/engine-shared/db'
import { preserveCorruptFile } from '@loomdesk/engine-shared/storage'
import { authBaseUrl, type AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import { restoreActiveRole } from '../permissions/index.ts'
import { getDataPath, type Logger } from '../platform/index.ts'
import { createMemorySecretStore, type SecretStore } from '../secrets/index.ts'
import { type AuthService, createAuthService } from './authService.ts'
import type { Fetch } from './callAccountsService.ts'
import { resolveAuthBaseUrl, usesLocalService } from './serviceAddress.ts'
import {
  type ActivateOrganization,
  type ActivationNeeds,
  createOrganizationActivation,
} from './organizationActivation.ts'
import { AUTH_SESSION_SECRET_ID, type StoredSignIn } from './sessionRecord.ts'

interface Needs extends Omit<ActivationNeeds, 'auth'> {
  /** Keeps the session with a service outside. */
  secrets: SecretStore
  /** Opens the system's browser. */
  openExternal(url: string): Promise<void>
  logger: Logger
}

export interface OpenAccount {
  auth: AuthService
  activateOrganization: ActivateOrganization
  /** Reaches the account service, wherever it is. Nothing else reaches the one inside the application. */
  fetch: Fetch
  dispose(): void
}

/**
 * Signs the person in to the account service that `auth.baseUrl` names, and gives the permission gate their role there.
 * Without that setting the service runs in this process, with one account that needs no sign-in. A change of the setting
 * counts from the next start.
 */
export async function openAccount(needs: Needs): Promise<OpenAccount> {
  const { config, gate, broadcast, secrets, openExternal, logger } = needs
  const baseUrl = config.get(authBaseUrl)
  const local = usesLocalService(baseUrl) ? openLocalAccount(logger) : undefined
  const fetch = local?.fetch ?? globalThis.fetch
  const auth = createAuthService({
    fetch,
    config,
    configuredUrl: baseUrl,
    secrets: local?.secrets ?? secrets,
    broadcast: announceSignIn,
    openExternal,
    logger,
    now: Date.now,
    setTimer: (run, ms) => setTimeout(run, ms).unref(),
    clearTimer: (timer) => clearTimeout(timer as NodeJS.Timeout | undefined),
  })
  const activateOrganization = createOrganizationActivation({ ...needs, auth })

  // The first "New session" needs a role. With a service outside, the role of the last run holds until that one answers.
  restoreActiveRole(gate, config)
  const activated = auth.status().signedIn ? tryToActivateOrganization() : undefined
  if (local) await activated

  /** Nobody hears of a sign-in before their role counts. */
  async function announceSignIn(status: AuthSessionStatus): Promise<void> {
    if (status.signedIn) await tryToActivateOrganization()
    broadcast({ kind: 'auth-status', payload: status })
  }

  async function tryToActivateOrganization(): Promise<void> {
    try {
      await activateOrganization()
    } catch (error) {
      logger.error({ err: error }, 'The active organization could not be found')
    }
  }

  return {
    auth,
    activateOrganization,
    fetch,
    dispose() {
      auth.dispose()
      local?.close()
    },
  }
}

function openLocalAccount(logger: Logger): { fetch: Fetch; secrets: SecretStore; close(): void } {
  const { service, session } = openService(logger)
  const now = new Date().toISOString()
  const record: StoredSignIn = {
    token: session.token,
    user: { ...session.user, lastLoginAt: now },
    expiresAt: null,
    lastVerifiedAt: now,
  }
  return {
    fetch: (url, init) => service.handle(new Request(url, init)),
    // The session is made anew at every start, so no damage on disk can keep the person out.
    secrets: createMemorySecretStore({ [AUTH_SESSION_SECRET_ID]: JSON.stringify(record) }),
    close: () => service.close(),
  }
}

function openService(logger: Logger) {
  const file = getDataPath('account.db')
  const open = () => {
    const service = openAccountService({
      file,
      publicUrl: resolveAuthBaseUrl(undefined),
      outbox: getDataPath('outbox'),
      log: logger,
    })
    try {
      return { service, session: service.openLocalSession() }
    } catch (error) {
      service.close()
      throw error
    }
  }
  try {
    return open()
  } catch (error) {
    if (!isSqliteDamageError(error)) throw error
    const preservedPath = preserveCorruptFile(file)
    logger.error({ err: error, file, preservedPath }, 'The account database is damaged and starts anew')
    return open()
  }
}
