import type { AgentConfig, AgentResult } from '@loomdesk/engine-agents'
import type {
  AgentTool,
  EngineLogger,
  PromptDelivery,
  ProviderMessage,
  RequestToolApproval,
  TelemetryService,
} from '@loomdesk/engine-shared'
import type { ExecutorOptions } from '../executors/defaultExecutors.ts'
import type { SessionArtifacts, SessionMetadata, SessionService } from '../sessions/index.ts'
import type { ToolExecutors } from '../tools/index.ts'

export type TarvoCoreOptions = SharedOptions &
  (
    | {
        /** Holds the engine's databases, and the folder `sessions` with one folder for each session. */
        dataDir: string
      }
    | {
        /** Keeps the sessions in another way. Whoever opened it closes it. */
        sessionService: SessionService
      }
  )

interface SharedOptions {
  /** For every session, unless it brings its own. */
  capabilities?: RuntimeCapabilities
  logger?: EngineLogger
  telemetry?: TelemetryService
}

/** What only the host can do for its agents. */
export interface RuntimeCapabilities {
  /** Laid over the engine's own, such as `askQuestion`, without which an agent cannot ask. */
  toolExecutors?: ToolExecutors
  /** Without it, every tool call that needs approval is refused. */
  requestToolApproval?: RequestToolApproval
}

/** What a session's agent works with: the agent's own settings, apart from those that the host takes care of. */
export interface SessionConfig extends Omit<AgentConfig, HostSetting> {
  /** Where the agent works. */
  cwd: string
  /** The folder that its files must lie in, and that mentions of files refer to. `cwd` when absent. */
  workspaceRoot?: string
  /** "plan" and "yolo" have a meaning of their own. Everything else is "act". */
  mode?: string
  /** False leaves the built-in tools out. */
  enableTools?: boolean
  /** Offered beside the built-in tools. A name that is taken keeps its tool. */
  extraTools?: readonly AgentTool[]
  /** For the engine's own executors. */
  executorOptions?: ExecutorOptions
}

type HostSetting =
  | 'abortSignal'
  | 'consumePendingUserMessage'
  | 'onMessagesChanged'
  | 'parentAgentId'
  | 'requestToolApproval'
  | 'role'
  | 'tools'
  | 'userFileContentLoader'

/** A message of a person. */
export interface TurnInput {
  prompt: string
  /** Of this message; the session's when absent. */
  mode?: string
  /** Data URLs or bare base64. */
  userImages?: readonly string[]
  /** Absolute, or relative to the session's `cwd`. */
  userFiles?: readonly string[]
  /** The identifier that the user interface chose for the message. The stored message carries it. */
  clientMessageId?: string
}

export interface StartInput extends Partial<Pick<TurnInput, 'prompt' | 'userImages' | 'userFiles'>> {
  config: SessionConfig
  capabilities?: RuntimeCapabilities
  /** The conversation so far. Without one, a session that was stored before goes on where its agent was. */
  initialMessages?: readonly ProviderMessage[]
  /** The session stays live between its turns. Otherwise it ends with the first. */
  interactive?: boolean
  /** Who starts the session. */
  source?: string
  /** Its `clientMessageId` is that of the prompt. */
  sessionMetadata?: SessionMetadata
  /** Called once no crash can lose the prompt any more. Its turn goes on. */
  onPromptStored?: () => void
  /** "local" when absent. */
  environmentId?: string
}

/** How a turn went. A failed or stopped turn has a result too. */
export type TurnResult = AgentResult

export interface StartResult extends Partial<SessionArtifacts> {
  sessionId: string
  /** Of the first turn, when there was a prompt. A session without one is stored with its first turn. */
  result?: TurnResult
}

export interface SendInput extends TurnInput {
  sessionId: string
  /**
   * "queue" runs after the running turn, or at once when there is none. "steer" reaches the running agent at its next
   * step, and becomes the next turn when there is no such step. Without it, the prompt runs now or is refused.
   */
  delivery?: PromptDelivery
}
