import type { ApprovalGate } from '../approvals/index.ts'
import type { MessageAttachments } from '../attachments/index.ts'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { EnginePort } from './engine.ts'
import type { SessionModule } from './sessionModule.ts'
import type { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

/** The services around the sessions, as far as these call them. */
export interface SessionServices extends Pick<
  ServiceBase,
  'broadcast' | 'countEvents' | 'config' | 'dataDir' | 'log' | 'now'
> {
  engine: EnginePort
  sessionSurfaceRegistration: SessionSurfaceRegistry

  providers: Pick<
    ProviderStore,
    | 'connect'
    | 'describeModel'
    | 'getProviderRecord'
    | 'getServiceId'
    | 'listModelOptions'
    | 'listProviders'
    | 'resolveContextWindow'
    | 'resolveModelCapabilities'
    | 'resolveModelReasoning'
  >
  /** Gives sessions their titles. Without it they are named after their first message. */
  askOnce?(question: TitleQuestion): Promise<{ text: string; use: TokenUse }>

  /** Without them, messages take no files along, and the agent cannot find a pasted picture again. */
  attachments?: MessageAttachments

  approvals: Pick<
    ApprovalGate,
    'buildSessionScope' | 'followMode' | 'invalidatePendingApprovals' | 'listOriginals' | 'requests'
  >

  /** All that take part in the life of the sessions. */
  modules: readonly SessionModule[]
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
