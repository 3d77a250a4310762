import type { ApprovalGate } from '../approvals/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { EnginePort } from './engine.ts'
import type { SessionCleanupNeeds, SessionResource } from './sessionCleanup.ts'
import type { SessionModule } from './sessionModule.ts'
import type { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

/** The services around the sessions, as far as these call them. */
export interface SessionServices
  extends
    Pick<ServiceBase, 'broadcast' | 'config' | 'dataDir' | 'log' | 'now'>,
    Pick<SessionCleanupNeeds, 'clearPartition' | 'sessionDeletionSurfaceCleanup'> {
  engine: EnginePort
  sessionSurfaceRegistration: SessionSurfaceRegistry

  providers: Pick<
    ProviderStore,
    | 'connect'
    | 'getEngineProviderId'
    | 'listModelOptions'
    | 'listProviders'
    | 'resolveModelCapabilities'
    | 'resolveModelReasoning'
  >
  /** Gives sessions their titles. Without it they are named after their first message. */
  askOnce?(question: TitleQuestion): Promise<string>

  approvals: Pick<
    ApprovalGate,
    'buildSessionScope' | 'invalidatePendingApprovals' | 'listPending' | 'listPendingEnvelopes'
  >

  /** Closes what else was open for a session whose engine has been stopped, such as terminals. */
  sessionResourceCleanup?(sessionId: string): Promise<void>
  /** What other services keep for a session and is deleted with it. */
  resources?: readonly SessionResource[]
  modules?: readonly SessionModule[]
}

interface TitleQuestion {
  systemPrompt: string
  userPrompt: string
  providerId: string
  modelId: string
  thinking: false
  timeoutMs: number
  signal: AbortSignal
}
