import type { PathScope } from '@loomdesk/engine-core'
import type { ModelInfo } from '@loomdesk/engine-shared'
import type { AgentQuestion, EventEnvelope, ModelCapabilities, ModelOption, ReasoningSupport } from '@loomdesk/ipc'
import type { Logger } from '../platform/index.ts'
import type { ProviderConnection } from '../providers/index.ts'
import type { EnginePort } from './engine.ts'
import type { SessionCleanupNeeds, SessionResource } from './sessionCleanup.ts'
import type { SessionModule } from './sessionModule.ts'
import type { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

/** The services around the sessions, as far as these call them. */
export interface SessionServices extends Pick<SessionCleanupNeeds, 'clearPartition' | 'sessionDeletionSurfaceCleanup'> {
  dataDir: string
  log: Logger
  /** Milliseconds since the epoch. */
  now(): number
  broadcastEvent(event: EventEnvelope): void
  engine: EnginePort
  sessionSurfaceRegistration: SessionSurfaceRegistry

  /** Throws for a provider that is gone, or whose key cannot be read. */
  resolveProvider(providerId: string): ProviderConnection
  /** The models that are not hidden. */
  listModelOptions(): ModelOption[]
  /** The one for a new session, judged by how the given ones used models. */
  getPreferredModel(sessions: readonly { id: string }[]): ModelOption | undefined
  resolveModelReasoning(providerId: string, modelId: string): ReasoningSupport | undefined
  resolveModelContextWindow(providerId: string, modelId: string): number | undefined
  resolveModelPricing(providerId: string, modelId: string): Pick<ModelInfo, 'pricing' | 'pricingWindows'> | undefined
  resolveModelCapabilities(providerId: string, modelId: string): ModelCapabilities
  /** Gives sessions their titles. Without it they are named after their first message. */
  askOnce?(question: TitleQuestion): Promise<string>

  /** What the session's agent may touch at this moment. */
  buildSessionScope(sessionId: string): PathScope
  /** Refuses what the sessions ask the person, and forgets what they were granted. */
  invalidatePendingApprovals(sessionIds: readonly string[]): void
  listPendingEnvelopes(sessionIds: readonly string[]): EventEnvelope<'approval-requested'>[]
  listPendingQuestions(sessionId: string): AgentQuestion[]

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
