/*
 * Puts the application together: it opens the services, hands each the parts of others that it
 * uses, and joins their channels into one dispatch. Where two need each other, the upper one gets
 * a function that reads a constant declared further down. Such a function throws a ReferenceError
 * when it is called before that constant is assigned, so no service may call one while it is being
 * opened. Once the record of services is whole, the engine is started with the modules they bring.
 * Background work waits until the caller runs `start`, and the disposers end it all.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EncryptionService, SavedFile, SystemClipboard } from '@loomdesk/desktop-shell'
import { watchIndexedFolders } from '@loomdesk/engine-core/workspace-index'
import { openAccount, type OpenAccount } from './account/index.ts'
import { openAgents } from './agents/index.ts'
import { openAnalysis } from './analysis/index.ts'
import { openApprovals } from './approvals/index.ts'
import { openArtifacts } from './artifacts/index.ts'
import { openAttachments } from './attachments/index.ts'
import { openAwaySummaries } from './awaySummaries/index.ts'
import { openBackground, type BackgroundDesktop } from './background/index.ts'
import { openBrowser, type BrowserDesktop } from './browser/index.ts'
import { openCheckpoints } from './checkpoints/index.ts'
import { openComments } from './comments/index.ts'
import { createConfigurationTools, openConfig } from './config/index.ts'
import { Confirmations } from './confirmations/index.ts'
import { openContinuations } from './continuations/index.ts'
import { openDeliverables } from './deliverables/index.ts'
import { openDiagnostics } from './diagnostics/index.ts'
import { openDictation } from './dictation/index.ts'
import { openDocuments } from './documents/index.ts'
import { openExports } from './exports/index.ts'
import { openExternalSessions } from './externalSessions/index.ts'
import { openFiles } from './files/index.ts'
import { openFlowboards } from './flowboards/index.ts'
import { openFolders } from './folders/index.ts'
import { openGit } from './git/index.ts'
import { openHooks } from './hooks/index.ts'
import { openInstructions } from './instructions/index.ts'
import { createDispatch, type Dispatch, isDiskFullError, type ServedChannel } from './ipc/index.ts'
import { openJobs } from './jobs/index.ts'
import { openMailbox } from './mailbox/index.ts'
import { openMcp } from './mcp/index.ts'
import { openMemory } from './memory/index.ts'
import { openMonitors } from './monitors/index.ts'
import { AccessLog, PermissionGate } from './permissions/index.ts'
import { openNotebooks } from './notebooks/index.ts'
import { openOllama } from './ollama/index.ts'
import { openPlans } from './plans/index.ts'
import { openPreview } from './preview/index.ts'
import { openProfiles } from './profiles/index.ts'
import { openPlanLaunches, openProjectDeletions, openProjects } from './projects/index.ts'
import { openProviders } from './providers/index.ts'
import { openReviews } from './reviews/index.ts'
import { openRemoteHosts } from './remoteHosts/index.ts'
import { openScheduler, type SchedulerControl } from './scheduler/index.ts'
import { createSecretStore } from './secrets/index.ts'
import type { ServiceBase } from './service/index.ts'
import type { Service, World } from './world/index.ts'
import { openSessions } from './sessions/index.ts'
import type { Disposer } from './shutdown.ts'
import { openSessionTools } from './sessionTools/index.ts'
import { openSideQuestions } from './sideQuestions/index.ts'
import { openSystem } from './system/index.ts'
import { openTerminal } from './terminal/index.ts'
import { openUltra } from './ultra/index.ts'
import { openUpdates, type UpdateDesktop } from './updates/index.ts'
import { openUsage } from './usage/index.ts'
import { openVault } from './vault/index.ts'
import { openVision } from './vision/index.ts'
import { watchFolder } from './watch/index.ts'
import { openWorkflows } from './workflows/index.ts'
import { openWorktrees } from './worktrees/index.ts'

/** What depends on where the application runs. */
interface HostNeeds {
  base: ServiceBase
  version: string
  /** The locale, such as "es-MX". */
  systemLocale: string
  /** Encrypts with a key of the operating system's. */
  encryption?: EncryptionService
  /** Where the desktop keeps that key, unless the operating system does. */
  appDataDir?: string
  /** Shows a web address in the person's own browser. */
  openExternal(url: string): Promise<void>
  /** Has the person choose where a file is saved. Answers its path, or nothing when they cancel. */
  saveFile?(file: SavedFile): Promise<string | undefined>
  /** What the person pastes from. */
  clipboard?: SystemClipboard
  /** What the built-in browser needs of a window. */
  browser?: BrowserDesktop
  /** What a packaged application needs to update itself. */
  updates?: UpdateDesktop | undefined
  /** What an application with a window has besides. */
  background?: BackgroundDesktop
  /** Signs somebody else in than the account service would, such as a pretend person. */
  openAccount?: OpenAccount
  /** Opens services beside those of the application, or in the place of one with the same name. */
  openMore?(world: World): Record<string, Service>
}

export interface Services {
  dispatch: Dispatch
  /** Begins what the window does not wait for. */
  start(): void
  /** How many sessions have agents that would stop if the application ended now. */
  countBusySessions(): number
  sessionExists(sessionId: string): boolean
  /** Whether an automation works there, and no person. */
  isUnattended(sessionId: string): boolean
  findAutomationName(scheduleId: string): string | undefined
  automations: Pick<SchedulerControl, 'readStatus' | 'setAllEnabled'>
  /**
   * To be run in this order. The first keeps further services from being started while the others
   * are closed.
   */
  disposers: readonly Disposer[]
}

/**
 * Builds every service of the application and hands each one what it needs. Nothing here waits for a network.
 *
 * A new service gets a line in the list at the end: `git: openGit(world)`. Its name there is the one that the log calls it
 * by. One that others use is opened above them, and reaches those below it through functions.
 */
export async function openServices({ base, version, systemLocale, ...host }: HostNeeds): Promise<Services> {
  // `host` holds the remaining needs here; whether there is a window stands in `base.host`.
  const { encryption, appDataDir, openExternal, openMore } = host
  const { log } = base
  // Gives the engine's index of folders the application's way of watching them, before any service
  // is opened.
  watchIndexedFolders(watchFolder)
  const updates = openUpdates({
    ...base,
    version,
    desktop: host.updates,
    // `account` is assigned further down, after two awaits. Updates may therefore ask for
    // something only once everything is open.
    ask: (...request) => account.auth.ask(...request),
  })
  const system = await openSystem({
    ...base,
    updater: updates.updater,
    systemLocale,
    openExternal,
    saveFile: host.saveFile,
    // Gathered on each call, so it also covers services that `openMore` adds.
    listProbes: () => listServices().flatMap(({ probes }) => probes ?? []),
  })

  // Creating the store asks for no key yet. That happens with the first value that is stored or
  // read.
  const secrets = createSecretStore({ ...base, encryption })
  // The gate and the account need each other. The account gets the gate itself, and the gate looks
  // the account up through a function.
  const permissions = new PermissionGate({
    accessLog: new AccessLog(base),
    // Looked up on each call, so signing in or out counts at once. It is undefined while nobody is
    // signed in.
    resolveActorId: () => account.auth.status().user?.id,
  })
  // Opened after the secrets and the gate, which it is handed. A replacement from the host gets
  // the same needs.
  const account = await (host.openAccount ?? openAccount)({ ...base, secrets, gate: permissions, openExternal })
  const folders = openFolders({ ...base, listSessionFolders: () => sessions.manager.store.listProjectPaths() })
  const providers = openProviders({
    ...base,
    secrets,
    openExternal,
    onModelsHidden: () => sessions.manager.settings.replaceHiddenSessionModels(),
    // Approvals are opened below, as they use the providers for their reviewers.
    approve: (call) => approvals.gate.approve(call),
  })
  // Asks the store each time, so a key that is entered later is listed as well.
  const listSecrets = () => providers.store.listApiKeys()
  // The folders that were added, then those that sessions work in. A path that is in both appears
  // twice.
  const listKnownFolders = () => [
    ...folders.store.list().map(({ path }) => path),
    ...sessions.manager.store.listProjectPaths(),
  ]
  const confirmations = new Confirmations(base)
  const attachments = openAttachments({ ...base, listSecrets, getSessions: () => sessions.manager })
  const approvals = openApprovals({
    ...base,
    confirmations,
    appDataDir,
    // Any service can guard paths by having `guards`. Those without it add nothing, so a new
    // service needs no change here.
    listGuardedPaths: (workspaceRoot) => listServices().flatMap((service) => service.guards?.(workspaceRoot) ?? []),
    listOpenFolders: (...place) => listServices().flatMap((service) => service.opens?.(...place) ?? []),
    // The first description wins, in the order of the record of services. It is undefined when no
    // service knows the page.
    describePage: (call) => listServices().flatMap((service) => service.describePage?.(call) ?? [])[0],
    reviewers: {
      models: providers,
      listSecrets,
      // What a reviewing model uses is charged to the session whose call it reviews.
      charge: (sessionId, use) => sessions.manager.changes.charge(sessionId, use),
    },
    sessions: {
      getSession: (sessionId) => sessions.manager.store.rawRecord(sessionId),
      setPendingApproval: (sessionId, pending) => sessions.manager.changes.setPendingApproval(sessionId, pending),
      answerInstead: (...request) => sessions.manager.answerInstead(...request),
    },
  })
  // Opens the sessions without their engine, which needs the tools of services that do not exist
  // yet. It is started at the end of this function.
  const sessions = openSessions({
    ...base,
    approvals: approvals.gate,
    folders: folders.store,
    providers: providers.store,
    askOnce: providers.askHelper,
    attachments: attachments.ofMessages,
    // Projects, worktrees, continuations and git are opened below with the session manager in
    // their `world`, so sessions can reach them only through functions.
    requireProjectAccess: (projectId, surface) => projects.access.requireProjectAccess(projectId, surface),
    createInWorktree: (input) => worktrees.copies.createSession(input),
    takeOver: (...request) => continuations.service.takeOver(...request),
    markWorkspaces: (listed) => git.markWorkspaces(listed),
  })
  const profiles = openProfiles({
    ...base,
    sessions: sessions.manager,
    listFolders: () => folders.store.list().map(({ path }) => path),
  })
  // What the services from here on share. Its fields are read right now, so whatever is put here
  // has to be open already; a service opened later is passed beside it or through a function.
  // Fields named here win over those of `base`.
  const world: World = {
    ...base,
    sessions: sessions.manager,
    approvals: approvals.gate,
    providers: providers.store,
    folders: folders.store,
    artifactStore: attachments.artifactStore,
    permissions,
    confirmations,
    secrets,
    askOnce: providers.askOnce,
    askHelper: providers.askHelper,
    listAgents: profiles.listAgents,
    listKnownFolders,
    listSecrets,
    resolveAccountId: () => account.auth.status().user?.id,
  }
  const git = openGit(world)
  // Jobs and plan launches follow below, and plan launches even take the worktrees' copies, so
  // both are fetched when they are needed.
  const worktrees = openWorktrees({ ...world, getJobs: () => jobs.service, getLaunches: () => planLaunches.launches })
  const continuations = openContinuations(world)
  const mailbox = openMailbox(world)
  const memory = openMemory({ ...world, appDataDir })
  const remoteHosts = openRemoteHosts(world)
  const jobs = openJobs({ ...world, resolveRemoteHost: remoteHosts.resolveRemoteHost })
  const ollama = openOllama({
    ...world,
    refreshProviderModels: (providerId) => providers.refresher.refreshProviderModels(providerId),
  })
  // Needs the jobs, the worktrees' copies and Ollama themselves, and so has to stay below all
  // three.
  const agents = openAgents({
    ...world,
    jobs,
    agentCopies: worktrees.agentCopies,
    readyModel: ollama.readyModel,
  })
  // Plans and `ultra` use each other. `ultra` receives the plans directly, so the plans have to
  // call it, the launches and the projects through functions.
  const plans = openPlans({
    ...world,
    onTasksDone: (planId, tasks) => planLaunches.publishTasks(planId, tasks),
    getSharedPlans: () => projects.plans,
    coordinate: (sessionId) => ultra.coordinate(sessionId),
    checkEdits: (sessionId, edits) => ultra.checkEdits(sessionId, edits),
    listAssignments: (sessionId) => ultra.listAssignments(sessionId),
  })
  const ultra = openUltra({
    ...world,
    agents,
    plans,
    copies: worktrees.taskCopies,
    // Instructions are opened further down, so they are read only when a project's text is wanted.
    readProjectText: (folder) => instructions.readProjectText(folder),
  })
  // `ask` is handed over without its object and so must work without `this`. The plans are open by
  // now, while they look up `projects.plans` only when asked.
  const projects = openProjects({ ...world, ask: account.auth.ask, plans })
  // Stands apart from the projects because it needs them, the plans and the worktrees at once.
  const planLaunches = openPlanLaunches({
    ...world,
    service: projects.service,
    plans: plans.store,
    copies: worktrees.copies,
  })
  const workflows = openWorkflows({
    ...world,
    jobs,
    agents,
    plans,
    requireProjectAccess: (projectId, surface) => projects.access.requireProjectAccess(projectId, surface),
    // The scheduler takes the workflows as a whole, so the way back to it has to be a function.
    findUser: (...workflow) => scheduler.control.findWorkflowUser(...workflow),
  })
  const scheduler = openScheduler({ ...world, jobs, memory, workflows })

  const browser = openBrowser({
    ...world,
    registry: sessions.browserSurfaces,
    previews: sessions.previewSurfaces,
    desktop: host.browser,
  })
  // Documents and artifacts get the same callback, so a person's change to either reaches the
  // scheduler in one way.
  const onPersonChange = scheduler.keepConversation
  const documents = openDocuments({ ...world, projects: projects.mirror, onPersonChange })
  const artifacts = openArtifacts({ ...world, documents: documents.service, onPersonChange })

  const instructions = openInstructions(world)

  // Reads the record that is declared below. The functions above that collect probes, guards or
  // page descriptions go through here, and work only once that record is complete.
  const listServices = () => Object.values(services)
  const listSettings = () => listServices().flatMap(({ settings }) => settings ?? [])
  // The order counts: services are started and disposed in it, and the first page description in
  // it wins. A service from `openMore` with a name that is taken keeps the place of the old one in
  // the record. Services that were handed the old one above go on using it.
  const services: Record<string, Service> = {
    config: {
      ...openConfig({ ...base, appDataDir, listSettings }),
      sessionModule: {
        // Made when tools are asked for, since `listSettings` needs the whole record.
        tools: () => createConfigurationTools({ ...world, listSettings, profilesOf: profiles.profilesOf }),
      },
    },
    system,
    updates,
    background: openBackground({ ...base, desktop: host.background }),
    account,
    providers,
    sessions,
    approvals,
    instructions,
    hooks: openHooks(world),
    profiles,
    memory,
    attachments,
    mcp: openMcp({ ...world, openExternal }),
    folders,
    files: openFiles(world),
    documents,
    artifacts,
    deliverables: openDeliverables({ ...world, artifacts: artifacts.services, documents: documents.service }),
    comments: openComments(world),
    analysis: openAnalysis(world),
    notebooks: openNotebooks(world),
    reviews: openReviews({ ...world, plans }),
    git,
    terminal: openTerminal({ ...world, registry: sessions.ptySurfaces }),
    browser,
    ollama,
    usage: openUsage(world),
    vault: openVault({ ...world, clipboard: host.clipboard, pages: browser.pages }),
    vision: openVision(world),
    dictation: openDictation(world),
    remoteHosts,
    // Its servers are jobs, and end with the application.
    preview: openPreview({ ...world, jobs, pages: browser.pages }),
    jobs,
    monitors: openMonitors({ ...world, jobs, plans }),
    agents,
    plans,
    ultra,
    projects,
    planLaunches,
    flowboards: openFlowboards({ ...world, projects }),
    projectDeletions: openProjectDeletions({
      ...world,
      projects,
      // Any service can take part in deleting a project by having a `projectRemoval`; the list is
      // made when it is needed.
      listRemovals: () => listServices().flatMap(({ projectRemoval }) => projectRemoval ?? []),
      trashArtifacts: artifacts.trashOfProject,
    }),
    checkpoints: openCheckpoints(world),
    worktrees,
    workflows,
    scheduler,
    continuations,
    exports: openExports(world),
    diagnostics: openDiagnostics({
      ...world,
      readProjectNotes: memory.readProjectNotes,
      // One object for each service, in the order of the record, and an empty one where a service
      // has nothing to tell.
      listStages: (sessionId) => listServices().map((service) => service.diagnose?.(sessionId) ?? {}),
      getEffectiveConfiguration: instructions.getEffectiveConfiguration,
    }),
    awaySummaries: openAwaySummaries(world),
    mailbox,
    sessionTools: openSessionTools({
      ...world,
      mailbox: mailbox.mailbox,
      openNewSession: sessions.openNewSession,
      // Turns a null folder into undefined, so a project without a copy here looks the same as an
      // unknown one.
      findProjectFolder: (projectId) => projects.mirror.findCopy(projectId)?.repoPath ?? undefined,
    }),
    externalSessions: openExternalSessions({ ...world, openNewSession: sessions.openNewSession }),
    sideQuestions: openSideQuestions({ ...world, mailbox: mailbox.mailbox }),
    ...openMore?.(world),
  }

  // Has to come after the record, because the modules of all services go in at once, also those
  // from `openMore`. It is not awaited: if the engine fails, the other services still open and
  // answer.
  sessions.startEngine(listServices().flatMap(({ sessionModule }) => sessionModule ?? []))
  return {
    ...composeServices(services, permissions, log),
    countBusySessions: () => sessions.manager.activity.countBusy(),
    sessionExists: (sessionId) => sessions.manager.store.get(sessionId) !== null,
    // An unknown session has no marks either and so counts as attended.
    isUnattended: (sessionId) => sessions.manager.store.rawRecord(sessionId)?.marks?.automationRun !== undefined,
    findAutomationName: (scheduleId) => scheduler.control.findName(scheduleId),
    automations: scheduler.control,
  }
}

/** How long until a service is started again for which the disk was full. */
const ROOM_RETRY_MS = 10_000

/**
 * Turns the finished record into what the caller runs: one dispatch, one start and a list of
 * disposers. The three share `isClosing`, through which the first disposer stops the starting.
 */
function composeServices(
  services: Readonly<Record<string, Service>>,
  permissions: PermissionGate,
  log: ServiceBase['log'],
) {
  const all = Object.entries(services)
  // A service without channels adds nothing. If two name the same channel, the later one in the
  // record answers it.
  const channels: Record<string, ServedChannel> = Object.assign({}, ...all.map(([, service]) => service.channels))
  const dispatch = createDispatch({ channels, permissions, log })
  // Read by the loop that starts services and by each retry. It is never set back, so nothing can
  // be started again after closing.
  let isClosing = false
  const startService = (name: string, service: Service) => {
    // The async wrapper turns an error that `start` throws at once into a rejection, so both kinds
    // end in the `catch` below and neither stops the other services.
    const begin = async () => service.start?.({ dispatch })
    begin().catch((error: unknown) => {
      // Other errors are only logged. On a full disk the service is tried again after 10 seconds,
      // and again after each further failure of that kind. The timer does not keep the process
      // alive, and it does nothing once closing has begun.
      log.error({ err: error }, `Error starting ${name}`)
      // What an earlier run has left goes on as soon as there is room to note it.
      if (isDiskFullError(error)) setTimeout(() => isClosing || startService(name, service), ROOM_RETRY_MS).unref()
    })
  }
  const start = async () => {
    for (const [name, service] of all) {
      // The page asks its first questions now. Between two services they are answered.
      // oxlint-disable-next-line no-await-in-loop
      await nextTurn()
      // Asked after the wait, because closing may have begun during it.
      if (isClosing) return
      // Not awaited, so a service that is slow to start does not hold up the next one.
      startService(name, service)
    }
  }
  return {
    dispatch,
    // Returns at once. Errors of single services are caught in `startService`, so there is no
    // result to wait for.
    start: () => void start(),
    disposers: [
      { label: 'start', dispose: () => void (isClosing = true) },
      ...all.flatMap(([label, { dispose }]) => (dispose ? [{ label, dispose }] : [])),
    ],
  }
}
