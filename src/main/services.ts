import type { DesktopShell } from '@loomdesk/desktop-shell'
import { killProcessTree, listExecutionEnvironments, setEngineDataDir, TarvoCore } from '@loomdesk/engine-core'
import type { EngineLogger } from '@loomdesk/engine-shared'
import type { AuthSessionStatus } from '@loomdesk/ipc'
import { ApprovalGate, buildApprovalHandlers } from './approvals/index.ts'
import { buildAccountHandlers, createOrganizationActivation, openAccount } from './account/index.ts'
import { buildFileHandlers } from './files/index.ts'
import { buildFolderHandlers, FolderStore } from './folders/index.ts'
import { broadcastEvent, type HandlerTable } from './ipc/index.ts'
import { AccessLog, PermissionGate, restoreActiveRole } from './permissions/index.ts'
import { getConfig, getDataDir, logger, setConfig } from './platform/index.ts'
import { getPreferredModel } from './modelChoice/index.ts'
import { askOnce, buildProviderHandlers, ModelRefresher, ProviderStore } from './providers/index.ts'
import { createSecretStore } from './secrets/index.ts'
import { buildSessionHandlers, EnginePort, SessionManager, SessionSurfaceRegistry } from './sessions/index.ts'
import type { Disposer } from './shutdown.ts'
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

/** Builds every service of the application and hands each one what it needs. Nothing here waits for a network. */
export async function openServices({ shell, systemLocale }: ServicesNeeds): Promise<Services> {
  await chooseFirstLanguage({ getConfig, setConfig, systemLocale })
  const dataDir = getDataDir()
  const stopping = new AbortController()
  const openExternal = (url: string) => shell.openExternal(url)

  const secrets = createSecretStore({ encryption: shell.encryption, log: logger })
  const account = openAccount({ getConfig, secrets, broadcast: announceSignIn, openExternal, logger })
  const gate = new PermissionGate({
    accessLog: new AccessLog({ dataDir }),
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
  const folders = new FolderStore({ dataDir })

  const engine = new EnginePort()
  const surfaces = new SessionSurfaceRegistry({ dataDir, terminateProcess: killProcessTree })
  const sessions: SessionManager = new SessionManager({
    dataDir,
    log: logger,
    now: Date.now,
    broadcastEvent,
    engine,
    sessionSurfaceRegistration: surfaces,
    resolveProvider: (id) => providers.resolveProvider(id),
    listModelOptions: () => providers.listModelOptions(),
    getPreferredModel: (known) => getPreferredModel(providers, known),
    resolveModelReasoning: (id, modelId) => providers.resolveModelReasoning(id, modelId),
    resolveModelContextWindow: (id, modelId) => providers.resolveModelContext(id, modelId)?.contextWindow,
    resolveModelPricing: (id, modelId) => providers.resolveModelPricing(id, modelId),
    resolveModelCapabilities: (id, modelId) => providers.resolveModelCapabilities(id, modelId),
    askOnce: (question) => askOnce(providers, question),
    buildSessionScope: (sessionId) => approvals.buildSessionScope(sessionId),
    invalidatePendingApprovals: (ids) => void approvals.invalidatePendingApprovals(ids),
    listPendingEnvelopes: (ids) => approvals.listPendingEnvelopes(ids),
    listPendingQuestions: (sessionId) => approvals.listPending(sessionId),
  })
  const approvals = new ApprovalGate({
    dataDir,
    broadcastEvent,
    sessions: {
      getSession: (sessionId) => sessions.getRecord(sessionId),
      setPendingApproval: (sessionId, pending) => sessions.setPendingApproval(sessionId, pending),
    },
  })
  const core = startEngine()

  /** Until the engine is there, requests about sessions wait. */
  async function startEngine(): Promise<TarvoCore | undefined> {
    try {
      setEngineDataDir(dataDir)
      const { requestToolApproval, askQuestion, askQuestions } = approvals
      const started = await TarvoCore.create({
        capabilities: { requestToolApproval, toolExecutors: { askQuestion, askQuestions } },
        logger: engineLog,
      })
      engine.connect(started)
      sessions.waitUntilReady().then(releaseOrphanedTurns, () => {})
      sessions.init()
      return started
    } catch (error) {
      logger.error({ err: error }, 'The agent engine could not start')
      sessions.failInitialization(error)
      return undefined
    }
  }

  function releaseOrphanedTurns(): void {
    try {
      sessions.releaseOrphanedRunningSessions()
    } catch (error) {
      logger.error({ err: error }, 'no se pudieron revisar los turnos huérfanos')
    }
  }

  function resolveCwd(sessionId: string): string {
    const session = sessions.getRecord(sessionId)
    if (!session) throw new Error(`Unknown session: ${sessionId}`)
    return session.workspaceRoot
  }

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

  function listSessionFolders(): string[] {
    return sessions.list(true).map(({ projectPath }) => projectPath)
  }

  /** The sessions record what the engine says in the end, and the approvals what becomes of the last cards. */
  async function disposeOfSessions(): Promise<void> {
    const started = await core
    await started?.dispose()
    await sessions.dispose()
    await approvals.dispose()
  }

  return {
    handlers: {
      ...buildSystemHandlers({ getConfig, setConfig, capabilities, version: shell.version, openExternal, logger }),
      ...buildAccountHandlers(account),
      'team:activeOrganization': activateOrganization,
      ...buildProviderHandlers({ providers, refresher }),
      ...buildSessionHandlers({ sessions, permissions: gate, folders, broadcastEvent }),
      ...buildApprovalHandlers({ gate: approvals }),
      ...buildFolderHandlers({ folders, listSessionFolders }),
      ...buildFileHandlers({
        resolveCwd,
        listKnownFolders: () => [...folders.list().map(({ path }) => path), ...listSessionFolders()],
      }),
      'executionEnvironment:list': () => listExecutionEnvironments(),
    },
    startBehindWindow() {
      void refresher.refreshAllProviders(stopping.signal)
    },
    disposers: [
      { label: 'background work', dispose: () => stopping.abort() },
      { label: 'engine', dispose: disposeOfSessions },
      { label: 'account', dispose: () => account.dispose() },
    ],
  }
}

/** The engine writes into the application's log. */
const engineLog: EngineLogger = {
  debug: (message, metadata = {}) => logger.debug(metadata, message),
  log: (message, metadata = {}) => logger[metadata.severity === 'warn' ? 'warn' : 'info'](metadata, message),
  error: (message, metadata = {}) => logger.error(metadata, message),
}

const capabilities = {
  selectFolderDialog: false,
  revealPath: false,
  notify: false,
  hostKind: 'desktop',
  embeddedBrowser: false,
  resumableAttachmentUpload: false,
} as const
