import type { DesktopShell } from '@loomdesk/desktop-shell'
import { killProcessTree, listExecutionEnvironments } from '@loomdesk/engine-core'
import {
  allowedCommands,
  authBaseUrl,
  defaultMode,
  deniedCommands,
  effortPreference,
  folderProperties,
  language,
  lastModel,
  logLevel,
  modelContextWindow,
  organizationPolicySettings,
  pathRules,
  primaryAgent,
  quickScopeName,
  resetRedirectUrl,
  type Setting,
  sidebarGroupOrder,
  sidebarSections,
  uiZoom,
  verifyCallbackUrl,
  visionAuxiliaryAgent,
  workspaceKeybindings,
} from '@loomdesk/ipc'
import { buildAccountHandlers, openAccount } from './account/index.ts'
import { ApprovalGate, buildApprovalHandlers, reviewCommandRules } from './approvals/index.ts'
import { openConfigChannels } from './config/index.ts'
import { buildFileHandlers } from './files/index.ts'
import { buildFolderHandlers, FolderStore } from './folders/index.ts'
import { broadcastEvent, type HandlerTable } from './ipc/index.ts'
import { AccessLog, PermissionGate } from './permissions/index.ts'
import { ConfigStore, getConfig, getDataDir, getDataPath, logger, setConfig } from './platform/index.ts'
import { askOnce, buildProviderHandlers, ModelRefresher, ProviderStore } from './providers/index.ts'
import { createSecretStore } from './secrets/index.ts'
import {
  buildSessionHandlers,
  EnginePort,
  SessionManager,
  SessionSurfaceRegistry,
  startEngine,
} from './sessions/index.ts'
import { type Disposer, disposeInOrder } from './shutdown.ts'
import { buildSystemHandlers, chooseFirstLanguage } from './system/index.ts'

interface ServicesNeeds {
  shell: Pick<DesktopShell, 'encryption' | 'openExternal' | 'version'>
  systemLocale: string
}

export interface Services {
  /** Serves every interface. Its type makes sure that no channel is forgotten. */
  handlers: Required<HandlerTable>
  /** Begins what the window does not wait for. */
  startBehindWindow(): void
  disposers: readonly Disposer[]
}

/**
 * Builds every service of the application and hands each one what it needs. Nothing here waits for a network.
 *
 * A new service is built below those that it uses, and reaches those below it through functions. Whatever it answers,
 * starts late or has to close stands at the end.
 */
export async function openServices({ shell, systemLocale }: ServicesNeeds): Promise<Services> {
  const config = new ConfigStore(getDataPath('config.json'))
  await chooseFirstLanguage({ config, systemLocale })
  const dataDir = getDataDir()
  const openExternal = (url: string) => shell.openExternal(url)

  const secrets = createSecretStore({ encryption: shell.encryption, log: logger })
  const permissions = new PermissionGate({
    accessLog: new AccessLog({ dataDir }),
    resolveActorId: () => account.auth.status().user?.id,
  })
  const account = await openAccount({
    getConfig,
    setConfig,
    secrets,
    gate: permissions,
    broadcastEvent,
    openExternal,
    logger,
  })

  const folders = new FolderStore({ dataDir })
  const providers = new ProviderStore({ secrets })
  const refresher = new ModelRefresher({ providers, broadcastEvent, log: logger })

  const approvals = new ApprovalGate({
    dataDir,
    broadcastEvent,
    sessions: {
      getSession: (sessionId) => sessions.getRecord(sessionId),
      setPendingApproval: (sessionId, pending) => sessions.setPendingApproval(sessionId, pending),
    },
  })
  const engine = new EnginePort()
  const sessions = new SessionManager({
    dataDir,
    log: logger,
    now: Date.now,
    broadcastEvent,
    engine,
    sessionSurfaceRegistration: new SessionSurfaceRegistry({ dataDir, terminateProcess: killProcessTree }),
    providers,
    approvals,
    askOnce: (question) => askOnce(providers, question),
  })
  const startingEngine = startEngine({ dataDir, engine, approvals, sessions, log: logger })
  const stopping = new AbortController()
  const configChannels = openConfigChannels({ config, broadcast: broadcastEvent, listSettings: () => settings })
  const stopReview = reviewCommandRules({ config, log: logger })

  return {
    handlers: {
      ...configChannels.handlers,
      ...buildSystemHandlers({ config, version: shell.version, openExternal }),
      ...buildAccountHandlers(account),
      ...buildProviderHandlers({ providers, refresher }),
      ...buildSessionHandlers({ sessions, permissions, folders, broadcastEvent }),
      ...buildApprovalHandlers({ gate: approvals }),
      ...buildFolderHandlers({ folders, listSessionFolders: () => sessions.listProjectPaths() }),
      ...buildFileHandlers({
        resolveCwd: (sessionId) => sessions.resolveCwd(sessionId),
        listKnownFolders: () => [...folders.list().map(({ path }) => path), ...sessions.listProjectPaths()],
      }),
      'executionEnvironment:list': () => listExecutionEnvironments(),
    },
    startBehindWindow() {
      void refresher.refreshAllProviders(stopping.signal)
    },
    disposers: [
      { label: 'background work', dispose: () => stopping.abort() },
      {
        label: 'engine',
        // The sessions record what the engine says in the end, and the approvals what becomes of the last cards.
        dispose: async () => disposeInOrder([await startingEngine, sessions, approvals]),
      },
      { label: 'account', dispose: () => account.dispose() },
      { label: 'settings', dispose: () => disposeInOrder([configChannels, { dispose: stopReview }]) },
    ],
  }
}

/** What people can choose. */
const settings: readonly Setting[] = [
  language,
  uiZoom,
  logLevel,
  workspaceKeybindings,
  sidebarSections,
  sidebarGroupOrder,
  folderProperties,
  authBaseUrl,
  verifyCallbackUrl,
  resetRedirectUrl,
  defaultMode,
  effortPreference,
  lastModel,
  primaryAgent,
  visionAuxiliaryAgent,
  modelContextWindow,
  allowedCommands,
  deniedCommands,
  quickScopeName,
  pathRules,
  ...organizationPolicySettings,
]
