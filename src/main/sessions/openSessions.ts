/*
 * Puts the chat sessions together and hands the application one object with their manager,
 * surfaces, settings, channels and life cycle. The engine port, the surfaces and the manager exist
 * at once, while the engine itself starts later through `startEngine`. That call keeps its promise
 * in `starting`, which `start` and `dispose` both await, so it has to come before them.
 */
import { listExecutionEnvironments } from '@loomdesk/engine-core/host'
import { findRipgrep } from '@loomdesk/engine-core/ripgrep'
import { endProcessTree } from '@loomdesk/engine-core/shell'
import { localizedError } from '@loomdesk/ipc'
import { executionEnvironmentChannels } from '@loomdesk/ipc/areas/executionEnvironment'
import { contextTiers, modelContextWindow } from '@loomdesk/ipc/areas/provider'
import { defaultMode, effortPreference } from '@loomdesk/ipc/areas/session'
import type { ApprovalGate } from '../approvals/index.ts'
import type { FolderStore } from '../folders/index.ts'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { DoctorProbe } from '../system/index.ts'
import { EnginePort, startEngine } from './engine.ts'
import { openNewSession } from './newSessions.ts'
import type { SessionDraft } from './sessionCreation.ts'
import { buildSessionHandlers, type SessionHandlerNeeds } from './sessionHandlers.ts'
import { createSessionManager } from './sessionManager.ts'
import type { SessionModule } from './sessionModule.ts'
import type { SessionServices } from './sessionServices.ts'
import { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

interface Needs
  extends
    ServiceBase,
    Pick<SessionServices, 'askOnce' | 'attachments' | 'providers'>,
    Pick<SessionHandlerNeeds, 'createInWorktree' | 'markWorkspaces' | 'requireProjectAccess' | 'takeOver'> {
  approvals: ApprovalGate
  folders: FolderStore
}

/** Opens the chat sessions. Requests about them wait until `startEngine` has been called. */
export function openSessions(needs: Needs) {
  const { dataDir, host, log, approvals } = needs
  // The manager and `startEngine` must get this same port, as it is what links the sessions to the
  // engine that starts later.
  const engine = new EnginePort()
  const surfaces = new SessionSurfaceRegistry({
    dataDir,
    log,
    hostKind: host,
    // Ends the whole process tree, so that children of a surface's process do not outlive it.
    terminateProcess: (pid) => endProcessTree(pid),
  })
  const manager = createSessionManager({ ...needs, engine, sessionSurfaceRegistration: surfaces })
  // Shared by the request handlers and `openNewSession`, so sessions made for agents work on the
  // same manager and needs.
  const handlerNeeds = { ...needs, sessions: manager }
  // Empty until `startEngine` is called. Before that, `start` does nothing and `dispose` passes on
  // `undefined`.
  let starting: ReturnType<typeof startEngine> | undefined

  return {
    manager,
    /** Makes a session as people do, for an agent of theirs. */
    openNewSession: (input: SessionDraft) => openNewSession(handlerNeeds, input),
    ptySurfaces: surfaces.ptys,
    browserSurfaces: surfaces.browsers,
    previewSurfaces: surfaces.previews,
    settings: [defaultMode, effortPreference, modelContextWindow, contextTiers],
    channels: {
      ...buildSessionHandlers(handlerNeeds),
      ...serve(executionEnvironmentChannels, { 'executionEnvironment:list': () => listExecutionEnvironments() }),
    },
    probes,
    diagnose(sessionId: string) {
      const { providerId, modelId } = manager.store.requireRecord(sessionId)
      // Both ids are needed: a provider without a model still counts as blocked.
      return {
        providers:
          providerId && modelId
            ? { status: 'pass' as const, reasonCode: 'session-provider-selected', metadata: { providerId, modelId } }
            : { status: 'blocked' as const, reasonCode: 'session-provider-not-selected' },
      }
    },
    /** Call it once, when all who take part in the life of sessions are known. Nothing waits for it but the requests. */
    startEngine(participants: readonly SessionModule[]): void {
      // Must come before the start, so that no part of it runs without the participants.
      manager.join(participants)
      // Not awaited, so the caller goes on at once. If the promise rejects, the error reaches
      // whoever awaits `start` or `dispose`.
      starting = startEngine({ dataDir, engine, approvals, sessions: manager.startup, log })
    },
    async start(): Promise<void> {
      // The inner await is for the engine's start, the outer one for the reconciling, which is
      // skipped when the start gave no result.
      await (await starting)?.reconcileDeadSessions()
    },
    async dispose(): Promise<void> {
      // Waits for a start that is still under way, so that its result can be disposed of too.
      await manager.startup.dispose(await starting)
    },
  }
}

const probes: readonly DoctorProbe[] = [
  {
    id: 'tools',
    async look() {
      // Most tools are a part of the application. This one is a program beside it.
      if (await findRipgrep()) return { state: 'ok', detail: 'ripgrep' }
      // A failed look throws instead of returning a state; the second argument is the key of the
      // localized text.
      throw localizedError('The program that searches files does not run.', 'doctor.noSearch')
    },
    cure: 'repairToolCatalog',
  },
]
