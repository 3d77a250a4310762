import type { DesktopShell } from '@loomdesk/desktop-shell'
import type { AuthSessionStatus } from '@loomdesk/ipc'
import { buildAccountHandlers, createOrganizationActivation, openAccount } from './account/index.ts'
import { buildFileHandlers } from './files/index.ts'
import { buildFolderHandlers, FolderStore } from './folders/index.ts'
import { broadcastEvent, type HandlerTable } from './ipc/index.ts'
import { AccessLog, PermissionGate, restoreActiveRole } from './permissions/index.ts'
import {
  getConfig,
  getDataDir,
  getDataPath,
  logger,
  readJsonFile,
  setConfig,
  withFileLock,
  writeJsonAtomic,
} from './platform/index.ts'
import { buildProviderHandlers, ModelRefresher, ProviderStore } from './providers/index.ts'
import { createSecretStore } from './secrets/index.ts'
import type { Disposer } from './shutdown.ts'
import { buildSystemHandlers, chooseFirstLanguage } from './system/index.ts'

interface ServicesNeeds {
  shell: Pick<DesktopShell, 'encryption' | 'openExternal' | 'version'>
  systemLocale: string
}

export interface Services {
  /** Serves every interface. */
  handlers: HandlerTable
  /** Begins what the window does not wait for. */
  startBehindWindow(): void
  disposers: readonly Disposer[]
}

/** Builds every service of the application and hands each one what it needs. Nothing here waits for a network. */
export async function openServices({ shell, systemLocale }: ServicesNeeds): Promise<Services> {
  await chooseFirstLanguage({ getConfig, setConfig, systemLocale })
  const stopping = new AbortController()
  const openExternal = (url: string) => shell.openExternal(url)

  const secrets = createSecretStore({ encryption: shell.encryption, log: logger })
  const account = openAccount({ getConfig, secrets, broadcast: announceSignIn, openExternal, logger })
  const gate = new PermissionGate({
    accessLog: new AccessLog({
      getDataPath,
      readJsonFile,
      writeJsonAtomic,
      withFileLock,
      logger,
      now: () => new Date(),
    }),
    resolveActorId: () => account.auth.status().user?.id,
  })
  restoreActiveRole(gate, getConfig)
  const activateOrganization = createOrganizationActivation({
    auth: account.auth,
    gate,
    getConfig,
    setConfig,
    broadcastEvent,
  })
  // The first "New session" needs a role. With a service outside, the role of the last run holds until that one answers.
  const { signedIn, local } = account.auth.status()
  const activated = signedIn ? tryToActivateOrganization() : undefined
  if (local) await activated

  const providers = new ProviderStore({ secrets })
  const refresher = new ModelRefresher({ providers, broadcastEvent, log: logger })
  const folders = new FolderStore({ dataDir: getDataDir() })

  /** Nobody hears of a sign-in before their role counts. */
  async function announceSignIn(status: AuthSessionStatus): Promise<void> {
    if (status.signedIn) await tryToActivateOrganization()
    broadcastEvent({ kind: 'auth-status', payload: status })
  }

  async function tryToActivateOrganization(): Promise<void> {
    try {
      await activateOrganization()
    } catch (error) {
      logger.error({ err: error }, 'The active organization could not be found')
    }
  }

  return {
    handlers: {
      ...buildSystemHandlers({ getConfig, setConfig, capabilities, version: shell.version, openExternal, logger }),
      ...buildAccountHandlers(account),
      'team:activeOrganization': activateOrganization,
      ...buildProviderHandlers({ providers, refresher }),
      ...buildFolderHandlers({ folders, listSessionFolders: () => [] }),
      ...buildFileHandlers({
        resolveCwd: () => '',
        listKnownFolders: () => folders.list().map(({ path }) => path),
      }),
    },
    startBehindWindow() {
      void refresher.refreshAllProviders(stopping.signal)
    },
    disposers: [
      { label: 'background work', dispose: () => stopping.abort() },
      { label: 'account', dispose: () => account.dispose() },
    ],
  }
}

const capabilities = {
  selectFolderDialog: false,
  revealPath: false,
  notify: false,
  hostKind: 'desktop',
  embeddedBrowser: false,
  resumableAttachmentUpload: false,
} as const
